/*
 * Checks the parts of the desktop platform that work without a window: stored preferences, the
 * placing of a window with its frame, the environment file and the launching of other programs.
 * Most tests work in a temporary folder of their own, where write() prepares a file and read()
 * gives back its JSON in a form that can be compared. The preference tests go through
 * JsonPreferences and then look at the file itself, since what value() answers and what is on disk
 * may differ.
 */
#include "platform/app_environment.h"
#include "platform/desktop/desktop_services.h"
#include "platform/desktop/json_preferences.h"
#include "testing/fixtures/full_disk.h"

#include <QDir>
#include <QJsonDocument>
#include <QRegularExpression>
#include <QTemporaryDir>
#include <QTest>

#include <fcntl.h>
#include <unistd.h>

class TestPlatform : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void keepsPreferencesByType()
    {
        const QTemporaryDir folder;
        // The folder "new" does not exist yet, so save() has to create it.
        const QString file = folder.filePath("new/preferences.json");
        // Values that are easily confused once stored: 90.0 looks like a whole number, "1" like a
        // number, false like an absent value, and an empty list like none at all.
        const QHash<QString, QVariant> values{{"truth", false},
                                              {"number", 90.5},
                                              {"whole", 90.0},
                                              {"text", "1"},
                                              {"texts", QStringList{"a", ""}},
                                              {"none", QStringList()}};
        JsonPreferences written(file);
        for (auto value = values.begin(); value != values.end(); ++value)
            written.setValue(value.key(), value.value());
        QCOMPARE(written.save(), "");
        // A second object has to get the values from the file, not from the memory of the first.
        const JsonPreferences read(file);
        for (auto value = values.begin(); value != values.end(); ++value)
            QCOMPARE(read.value(value.key()), value.value());
        QVERIFY(!read.value("absent").isValid());
    }

    void keepsTheFrameInSight_data()
    {
        QTest::addColumn<QRect>("content");
        QTest::addColumn<QRect>("area");
        QTest::addColumn<QRect>("place");
        QTest::newRow("room for both")
            << QRect(320, 140, 1280, 800) << QRect(0, 0, 1920, 1080) << QRect(320, 140, 1280, 800);
        // With the frame the height would be 738 + 30 + 4 = 772, more than the 738 there are. The
        // content shrinks to 738 - 34 = 704 and starts at 30, below the title bar. The width of
        // 1280 + 8 fits into 1366, so x stays 43.
        QTest::newRow("1366 x 768 with a panel")
            << QRect(43, 0, 1280, 738) << QRect(0, 0, 1366, 738) << QRect(43, 30, 1280, 704);
        // Too large both ways: 1280 - 8 = 1272 and 800 - 34 = 766, moved in by the left and the
        // top margin.
        QTest::newRow("1280 x 800")
            << QRect(0, 0, 1280, 800) << QRect(0, 0, 1280, 800) << QRect(4, 30, 1272, 766);
    }
    void keepsTheFrameInSight()
    {
        QFETCH(QRect, content);
        QFETCH(QRect, area);
        QTEST(placeWithFrame(content, QMargins(4, 30, 4, 4), area), "place");
    }

    void doesNotUndoWhatOthersWrite()
    {
        const QTemporaryDir folder;
        const QString file = folder.filePath("preferences.json");
        write(file, R"({"language": "en", "old": true})");
        JsonPreferences preferences(file);
        // Another writer changes the file after it was loaded. save() must bring in only the keys
        // set here: "language" stays "id" and the unknown "later" survives, while "old" goes,
        // because an invalid value removes its key.
        write(file, R"({"language": "id", "old": true, "later": {"kept": [1, null]}})");
        preferences.setValue("autoFormat", false);
        preferences.setValue("old", {});
        QCOMPARE(preferences.save(), "");
        QCOMPARE(read(file),
                 QByteArray(R"({"autoFormat":false,"language":"id","later":{"kept":[1,null]}})"));
        QCOMPARE(preferences.value("language"), "en"); // until the next start

        // Where somebody has deleted them, nothing but a part would be left.
        QVERIFY(QFile::remove(file));
        // With the file gone there is nothing to merge into, so all that the object holds is
        // written: "language" as it was loaded, "en", and not just the key set last. "later" was
        // never loaded and does not return.
        preferences.setValue("autoFormat", true);
        QCOMPARE(preferences.save(), "");
        QCOMPARE(read(file), QByteArray(R"({"autoFormat":true,"language":"en"})"));
    }

    void setsADamagedFileAside()
    {
        const QTemporaryDir folder;
        const QString file = folder.filePath("preferences.json");
        // Cut off in the middle of a text, so it does not parse as JSON.
        write(file, "{\"language\": \"i");
        // Must stand before the object is made. The test also fails if the announced warning does
        // not come.
        QTest::ignoreMessage(QtWarningMsg, QRegularExpression("damaged and are kept as"));
        JsonPreferences preferences(file);
        QVERIFY(!preferences.value("language").isValid());
        preferences.setValue("language", "en");
        QCOMPARE(preferences.save(), "");
        QCOMPARE(read(file), QByteArray(R"({"language":"en"})"));
        // The damaged content must survive byte for byte under another name, while the usual name
        // holds a sound file again.
        const QStringList kept = QDir(folder.path()).entryList({"*damaged*"});
        QCOMPARE(kept.size(), 1);
        QFile damaged(folder.filePath(kept.first()));
        QVERIFY(damaged.open(QIODevice::ReadOnly));
        QCOMPARE(damaged.readAll(), "{\"language\": \"i");
    }

    void neverOverwritesWhatItCannotRead()
    {
        const QTemporaryDir folder;
        const QString file = folder.filePath("preferences.json");
        QVERIFY(QDir().mkpath(file)); // also root cannot read a folder as a file
        QTest::ignoreMessage(QtWarningMsg, QRegularExpression("cannot be read"));
        JsonPreferences preferences(file);
        preferences.setValue("language", "id");
        // The save fails and leaves what is in the way untouched, yet the value set before still
        // holds in memory.
        QVERIFY(preferences.save().contains("cannot be read"));
        QVERIFY(QFileInfo(file).isDir());
        QCOMPARE(preferences.value("language"), "id");
    }

    void goesOnAfterAFailedWrite()
    {
        const QTemporaryDir folder;
        write(folder.filePath("korvel"), "a file where the folder should be");
        JsonPreferences preferences(folder.filePath("korvel/preferences.json"));
        preferences.setValue("language", "id");
        QVERIFY(preferences.save().contains("cannot be created"));
        QVERIFY(QFile::remove(folder.filePath("korvel")));
        // Nothing is set again before this save: a change whose write failed has to stay pending
        // until one works.
        QCOMPARE(preferences.save(), "");
        QCOMPARE(read(folder.filePath("korvel/preferences.json")),
                 QByteArray(R"({"language":"id"})"));

        // A text of 1000 letters does not fit into a room of 500. Both rounds must report the
        // error, and the file must afterwards still hold its former content, not a part of the new
        // one.
        preferences.setValue("long", QString(1000, 'x'));
        for (const int room : {500, 0}) { // for the lock as well, and for nothing
            const FullDisk disk(room);
            const QString error = preferences.save();
            QVERIFY2(error.contains("cannot be written: File too large"), qPrintable(error));
        }
        QCOMPARE(read(folder.filePath("korvel/preferences.json")),
                 QByteArray(R"({"language":"id"})"));
    }

    void readsTheEnvironmentFile()
    {
        const QTemporaryDir folder;
        const QString file = folder.filePath(".env");
        AppEnvironment environment;
        // load() answers a text that tells what failed, empty on success. Until a load has worked,
        // value() throws. A file with nothing but blank lines and comments counts as failed too.
        QVERIFY(!environment.load(file).isEmpty());
        QVERIFY_EXCEPTION_THROWN((void)environment.value("A"), std::logic_error);
        write(file, "\n# nothing\n");
        QVERIFY(!environment.load(file).isEmpty());
        // One line for each rule: comments are skipped; the first "=" divides, so A is "1=2";
        // spaces and the carriage return around name and value go; quotes around a value go; "C="
        // is present but empty; a line without "=" gives no entry.
        write(file, "# A=0\n A = 1=2 \r\nB='x y'\nC=\nno value\n");
        QCOMPARE(environment.load(file), "");
        QCOMPARE(environment.value("A"), "1=2");
        QCOMPARE(environment.value("B"), "x y");
        QCOMPARE(environment.value("C"), "");
        QVERIFY(!environment.value("no value"));

        QVERIFY(!environment.hasBackend());
        write(file, "BACKEND_URL=https://sync.example.com\n");
        QCOMPARE(environment.load(file), "");
        // The address alone is not enough; the key has to be there as well.
        QVERIFY(!environment.hasBackend());
        write(file, "BACKEND_URL=https://sync.example.com\nBACKEND_KEY=key\n");
        QCOMPARE(environment.load(file), "");
        QVERIFY(environment.hasBackend());
    }

    void givesNoOpenFilesToOtherPrograms()
    {
#ifndef __linux__
        QSKIP("The system starts programs itself");
#endif
        // dup() never copies the close-on-exec flag, so a started program would inherit this
        // descriptor. The launcher has to set the flag on descriptors that it did not open itself.
        const int file = dup(STDERR_FILENO); // as careless libraries open theirs
        QCOMPARE(fcntl(file, F_GETFD), 0);
        DesktopUrlLauncher().open(QUrl("https://example.com"));
        QCOMPARE(fcntl(file, F_GETFD), FD_CLOEXEC);
        close(file);
    }

private:
    static void write(const QString &file, const QByteArray &content)
    {
        // Opening for writing alone empties an existing file, and the destructor closes it, so the
        // whole content is there when the helper returns.
        QFile target(file);
        QVERIFY(target.open(QIODevice::WriteOnly));
        target.write(content);
    }

    static QByteArray read(const QString &file)
    {
        QFile source(file);
        // Parsing and writing again drops the layout and sorts the keys, which is why the expected
        // texts are compact and alphabetical. A file that cannot be opened gives an empty result.
        return source.open(QIODevice::ReadOnly)
            ? QJsonDocument::fromJson(source.readAll()).toJson(QJsonDocument::Compact)
            : QByteArray();
    }
};

// Runs with a QCoreApplication only, so the tests need no display.
QTEST_GUILESS_MAIN(TestPlatform)
#include "tst_platform.moc"
