/*
 * Starts the program several times over one data folder and checks which process keeps the window
 * and what the others do. The folder is set once through the environment, which the started
 * processes inherit, and its files stay from one test to the next. Windows are counted and
 * compared from outside with xdotool, and snapshots of the files show whether a start has written
 * anything. The last test plays the other owner itself, by holding the lock file.
 */
#include "program_process.h"

#include <QDir>
#include <QDirIterator>
#include <QFileInfo>
#include <QGuiApplication>
#include <QStandardPaths>
#include <QTest>
#include <QWindow>

#include <memory>

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

using Files = QMap<QString, std::pair<QDateTime, QByteArray>>;

// One program works with a data folder: whoever starts it again gets the window that is there.
class TestSecondStart : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    // A socket address on Linux has room for 108 bytes. The slash, the 100 letters and "/korvel"
    // make 1 + 100 + 7 = 108, before the home folder is even counted.
    void initTestCase()
    {
        // Long enough that no socket could be reached by it.
        m_data = QDir::homePath() + '/' + QString(100, 'd') + "/korvel";
        // The variable takes the parent folder, as the program adds "korvel" itself.
        qputenv("XDG_DATA_HOME", QFile::encodeName(QFileInfo(m_data).path()));
    }

    void bringsTheWindowBack_data()
    {
        QTest::addColumn<bool>("isMinimised");
        QTest::newRow("minimised") << true;
        QTest::newRow("covered") << false;
    }
    void bringsTheWindowBack()
    {
        QFETCH(bool, isMinimised);
        ProgramProcess program(KORVEL_PROGRAM);
        QVERIFY(program.start());
        QVERIFY(program.click("Settings"));
        QVERIFY(program.shows("Dark Mode"));
        // Read while the program's window is the active one. The same number after the second
        // start means the old window came back, not a new one.
        const QString window = output("xdotool", {"getactivewindow"});
        if (isMinimised)
            QProcess::execute("xdotool", {"windowminimize", window});
        QWindow other; // where the user goes on to work
        other.showMaximized();
        QVERIFY(QTest::qWaitForWindowActive(&other));
        program.press({"a"});
        // Taken after the last input, so that a difference later can come from the second start
        // alone.
        const Files before = saved();

        QCOMPARE(QProcess::execute(KORVEL_PROGRAM, {}), 0);
        QTRY_COMPARE(output("xdotool", {"getactivewindow"}), window);
        QVERIFY(program.shows("Dark Mode"));
        QVERIFY(saved() == before);
        QVERIFY2(program.closeWindow(), qPrintable(program.log()));
    }

    // Whoever is signed in to the computer twice does not see that window.
    void tellsOfAnotherDesktop()
    {
        ProgramProcess program(KORVEL_PROGRAM);
        QVERIFY(program.start());
        // sh takes the program's path as $0. The loop ends once a window shows on the new display,
        // and the script's result is that of kill, so 0 also means the program was still running
        // then. Without a window, timeout ends the wait after 20 seconds with another code.
        const QString script
            = "\"$0\" & until xdotool search --name KORVEL; do sleep 0.1; done; kill $!";
        QCOMPARE(QProcess::execute("timeout",
                                   {"20", "xvfb-run", "-a", "sh", "-c", script, KORVEL_PROGRAM}),
                 0);
        QVERIFY2(program.closeWindow(), qPrintable(program.log()));
    }

    // As a backup does that is put back over the files of the program that runs.
    void outlivesItsFiles()
    {
        ProgramProcess program(KORVEL_PROGRAM);
        QVERIFY(program.start());
        // A lock stays with the removed file, which the first program still has open. A later
        // start finds no such file and must notice the running program in another way.
        QVERIFY(QFile::remove(m_data + "/program.lock"));
        // timeout passes on the program's own exit code, so 0 means that the second start left by
        // itself within 20 seconds.
        QCOMPARE(QProcess::execute("timeout", {"20", KORVEL_PROGRAM}), 0);
        QCOMPARE(windows(), 1);
        QVERIFY2(program.closeWindow(), qPrintable(program.log()));
    }

    void opensOneWindowForManyStarts()
    {
        for (int round = 0; round < 10; ++round) {
            // A QProcess can be neither copied nor moved, so the vector holds pointers.
            std::vector<std::unique_ptr<QProcess>> starts;
            for (int i = 0; i < 3; ++i) {
                starts.push_back(std::make_unique<QProcess>());
                starts.back()->start(KORVEL_PROGRAM, {});
            }
            // Starting counts as running, so the number begins at 3 and has to fall to 1: one
            // start keeps the window and two leave with code 0.
            const auto running = [&starts] {
                return std::ranges::count_if(starts, [](const auto &start) {
                    return start->state() != QProcess::NotRunning;
                });
            };
            QTRY_COMPARE_WITH_TIMEOUT(running(), 1, 30000);
            QCOMPARE(windows(), 1);
            for (const auto &start : starts) {
                if (start->state() == QProcess::NotRunning)
                    QCOMPARE(start->exitCode(), 0);
                start->kill(); // the next round finds what a killed program leaves
            }
            // A process that is still dying could hold the lock or show a window in the next
            // round.
            for (const auto &start : starts)
                start->waitForFinished();
        }
    }

    // What lies in a restored backup holds nobody up, whoever runs meanwhile.
    void startsOnACopy()
    {
        ProgramProcess program(KORVEL_PROGRAM);
        QVERIFY(program.start());
        const QString copy = QDir::homePath() + "/copy";
        QVERIFY(QDir().mkdir(copy));
        // The target exists, so cp puts the folder inside it as copy/korvel. That is why copy
        // itself becomes XDG_DATA_HOME. The files are copied while their program runs, lock file
        // included.
        QCOMPARE(QProcess::execute("cp", {"-a", m_data, copy}), 0);
        QProcess second;
        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        environment.insert("XDG_DATA_HOME", copy);
        second.setProcessEnvironment(environment);
        second.start(KORVEL_PROGRAM, {});
        QTRY_COMPARE_WITH_TIMEOUT(windows(), 2, 30000);
        second.kill();
        second.waitForFinished();
    }

    void saysWhoHasTheFolder_data()
    {
        QTest::addColumn<QByteArray>("computer");
        QTest::addColumn<QString>("message");
        QTest::newRow("another computer") << QByteArray("office") << "KORVEL is open on office";
        QTest::newRow("this one") << QSysInfo::machineHostName().toUtf8()
                                  << "KORVEL does not answer";
    }
    void saysWhoHasTheFolder()
    {
        QFETCH(QByteArray, computer);
        QFETCH(QString, message);
        // Without O_CREAT the file must be there from an earlier test. O_CLOEXEC keeps the lock
        // out of the program started below, which would otherwise inherit it.
        const int lock = open(qPrintable(m_data + "/program.lock"), O_RDWR | O_CLOEXEC);
        QCOMPARE(flock(lock, LOCK_EX | LOCK_NB), 0);
        QFile host(m_data + "/program.host");
        QVERIFY(host.open(QIODevice::WriteOnly));
        // The name written here decides the message: a foreign one is shown as the owner, while
        // our own leads to "does not answer", as this test holds the lock but answers nobody.
        host.write(computer);
        host.close();
        const Files before = saved();

        ProgramProcess program(KORVEL_PROGRAM);
        QVERIFY(program.start());
        QVERIFY(program.shows(message));
        program.press({"Escape"});
        QTRY_COMPARE(program.id(), 0);
        // A start that is turned away must leave the files as they were, the host name included.
        QVERIFY(saved() == before);
        close(lock);
    }

private:
    // Gives an empty text if the program cannot be started. Trimming drops the line end, so that
    // window numbers compare equal.
    static QString output(const QString &program, const QStringList &arguments)
    {
        QProcess process;
        process.start(program, arguments);
        process.waitForFinished();
        return QString::fromUtf8(process.readAllStandardOutput()).trimmed();
    }

    // xdotool prints one number a line, so two lines make 2 and no output makes 0. The anchored
    // pattern leaves out windows that merely contain the name.
    static qsizetype windows()
    {
        return output("xdotool", {"search", "--onlyvisible", "--name", "^KORVEL$"})
            .split('\n', Qt::SkipEmptyParts)
            .size();
    }

    // All files of data and settings.
    Files saved() const
    {
        // Times are kept beside the contents, so a file rewritten with the same bytes counts as
        // changed too. The map also shows files that came or went.
        Files files;
        const QString settings
            = QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation) + "/korvel";
        for (const QString &folder : {m_data, settings}) {
            QDirIterator entries(folder, QDir::Files | QDir::Hidden, QDirIterator::Subdirectories);
            while (entries.hasNext()) {
                QFile file(entries.next());
                if (file.open(QIODevice::ReadOnly))
                    files[file.fileName()] = {entries.fileInfo().lastModified(), file.readAll()};
            }
        }
        return files;
    }

    QString m_data;
};

int main(int argc, char *argv[])
{
    QCoreApplication::setApplicationName("korvel"); // the program's own folders
    // A QGuiApplication, because one test opens a QWindow of its own.
    QGuiApplication application(argc, argv);
    TestSecondStart test;
    return QTest::qExec(&test, argc, argv);
}
#include "tst_second_start.moc"
