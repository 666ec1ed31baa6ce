#include "ssh/terminal/terminal_text.h"

#include <QDir>
#include <QProcess>
#include <QTemporaryDir>
#include <QTest>

using namespace Qt::StringLiterals;

static QByteArray recording(const QString &name)
{
    QFile file(QStringLiteral(KORVEL_RECORDINGS "/") + name);
    return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
}

static std::string_view view(const QByteArray &bytes)
{
    return {bytes.constData(), size_t(bytes.size())};
}

static QString rowText(const TerminalEmulator &terminal, int64_t line)
{
    return QString::fromStdString(textOfRow(terminal, line));
}

static QStringList screen(const TerminalEmulator &terminal)
{
    QStringList rows;
    for (int64_t line = terminal.screenLine(); line < terminal.endLine(); ++line)
        rows << rowText(terminal, line);
    while (!rows.isEmpty() && rows.last().isEmpty())
        rows.removeLast();
    return rows;
}

static QString wholeText(const TerminalEmulator &terminal)
{
    return QString::fromStdString(
               textIn(terminal, {{terminal.firstLine(), 0}, {terminal.endLine(), 0}}))
        .trimmed();
}

// A tmux with one pane and nothing else in its window.
class Tmux
{
public:
    Tmux() { m_environment.insert("LANG", "C.UTF-8"); }
    ~Tmux() { run({"kill-server"}); }

    QString run(const QStringList &arguments)
    {
        QProcess process;
        process.setProcessEnvironment(m_environment);
        process.start("tmux",
                      QStringList{"-u", "-S", m_folder.filePath("socket"), "-f", "/dev/null"}
                          + arguments);
        process.waitForFinished();
        return QString::fromUtf8(process.readAll());
    }

    QStringList rows()
    {
        QStringList rows;
        for (QString row : run({"capture-pane", "-p"}).split('\n')) {
            while (row.endsWith(' '))
                row.chop(1);
            rows << row;
        }
        while (!rows.isEmpty() && rows.last().isEmpty())
            rows.removeLast();
        return rows;
    }

private:
    QTemporaryDir m_folder;
    QProcessEnvironment m_environment = QProcessEnvironment::systemEnvironment();
};

class TestTerminalEmulator : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void showsWhatProgramsDraw_data()
    {
        QTest::addColumn<QString>("name");
        for (const char *name : {"bash", "vim", "less", "top", "tmux"})
            QTest::newRow(name) << name;
    }
    void showsWhatProgramsDraw()
    {
        QFETCH(QString, name);
        const QByteArray bytes = recording(name);
        TerminalEmulator terminal;
        terminal.feed(view(bytes));
        const QStringList rows = screen(terminal);
        QVERIFY(!rows.isEmpty());

        for (int size = 1; size <= 97; ++size) {
            TerminalEmulator other;
            for (qsizetype at = 0; at < bytes.size(); at += size)
                other.feed(view(bytes.mid(at, size)));
            QCOMPARE(screen(other), rows);
        }

        Tmux tmux;
        tmux.run({"new-session", "-d", "-x", "80", "-y", "24",
                  "stty raw -echo; cat " KORVEL_RECORDINGS "/" + name + "; sleep 100", ";", "set",
                  "status", "off"});
        QTRY_COMPARE_WITH_TIMEOUT(tmux.rows(), rows, 20'000);
    }

    void understands_data()
    {
        QTest::addColumn<QByteArray>("bytes");
        QTest::addColumn<QStringList>("rows");
        const auto row = [](const char *name, const char *bytes, const QStringList &rows) {
            QTest::newRow(name) << QByteArray(bytes) << rows;
        };
        row("the last column waits", "12345678\r\n9", {"12345678", "9"});
        row("the next character wraps",
            "12345678"
            "9",
            {"12345678", "9"});
        row("a tab behind a full row", "12345678\tx", {"12345678", "x"});
        row("nothing to erase or shift behind a full row",
            "12345678\033[m\033[K\033[J\033[X\033[P\033[@x", {"12345678", "x"});
        row("no wrapping", "\033[?7l123456789", {"12345679"});
        row("half a wide character", "\xe6\xbc\xa2\xe5\xad\x97\033[2Gx", {" x\xe5\xad\x97"});
        row("wide in the last column", "1234567\xe6\xbc\xa2", {"1234567", "\xe6\xbc\xa2"});
        row("wide upon the last character", "12345678\r\033[7C\xe6\xbc\xa2",
            {"12345678", "\xe6\xbc\xa2"});
        row("wide without a place", "\033[?7l12345678\xe6\xbc\xa2", {"12345678"});
        row("accents", "e\xcc\x81|", {"e\xcc\x81|"});
        row("nothing to put an accent on", "\xcc\x81\033[2bx", {"x"});
        row("what is not UTF-8", "a\xff\xc3(\xe6\xbc|",
            {"a\xef\xbf\xbd\xef\xbf\xbd(\xef\xbf\xbd|"});
        row("repeated", "-\033[3b|", {"----|"});
        row("frames", "\033(0lqk\033(Bq", {"\xe2\x94\x8c\xe2\x94\x80\xe2\x94\x90q"});
        row("British", "#\033(A#\033)0\016q\017#\033(B#", {"#\xc2\xa3\xe2\x94\x80\xc2\xa3#"});
        row("a set unknown here", "\033(0q\033(1q", {"\xe2\x94\x80q"});
        row("strings", "a\033]0;title\007b\033P+q\033\\c\033_x\033\\d\033ktitle\033\\e", {"abcde"});
        row("unknown sequences", "a\033[>4;1m\033[?1006h\033[1 q\033[22;0tb\033%Gc", {"abc"});
        row("controls within a sequence", "ab\033[\b2Cx", {"ab x"});
        row("scroll region", "1\r\n2\r\n3\r\n4\033[2;3r\033[3H\n\033[4Hx", {"1", "3", "", "x"});
        row("insert and delete", "abcdef\033[3G\033[2@\033[1G\033[P", {"b  cdef"});
        row("a full-screen program leaves", "shell\033[?1049h\033[Hvim\033[?1049l$", {"shell$"});
    }
    void understands()
    {
        QFETCH(QByteArray, bytes);
        QFETCH(QStringList, rows);
        TerminalEmulator terminal(8, 4);
        terminal.feed(view(bytes));
        QCOMPARE(screen(terminal), rows);
    }

    void answers()
    {
        TerminalEmulator terminal;
        terminal.feed("\033[5;7H\033[6n\033[5n\033[c\033[>c\033[?6n");
        QCOMPARE(terminal.takeAnswers(), std::string("\033[5;7R\033[0n\033[?1;2c\033[>0;0;0c"));
        QCOMPARE(terminal.takeAnswers(), std::string());
    }

    void tellsTheColorsShown_data()
    {
        QTest::addColumn<QByteArray>("question");
        QTest::addColumn<QByteArray>("answer");
        const QByteArray text = "rgb:cccc/cccc/cccc";
        const QByteArray ground = "rgb:1e1e/1e1e/1e1e";
        QTest::newRow("text") << QByteArray("\033]10;?\007") << "\033]10;" + text + "\007";
        QTest::newRow("ground") << QByteArray("\033]11;?\033\\") << "\033]11;" + ground + "\033\\";
        QTest::newRow("both") << QByteArray("\033]10;?;?\007")
                              << "\033]10;" + text + "\007\033]11;" + ground + "\007";
        QTest::newRow("inverse") << QByteArray("\033[?5h\033]11;?\007")
                                 << "\033]11;" + text + "\007";
        QTest::newRow("to set one") << QByteArray("\033]11;#ffffff\007") << QByteArray();
        QTest::newRow("a title") << QByteArray("\033]0;11;?\007") << QByteArray();
        QTest::newRow("another string") << QByteArray("\033P11;?\033\\") << QByteArray();
        QTest::newRow("broken off") << QByteArray("\033]11;?\033[m\033\\\033\\") << QByteArray();
    }
    void tellsTheColorsShown()
    {
        QFETCH(QByteArray, question);
        TerminalEmulator terminal;
        for (const char byte : question)
            terminal.feed({&byte, 1});
        QTEST(QByteArray::fromStdString(terminal.takeAnswers()), "answer");
    }

    void knowsColors_data()
    {
        QTest::addColumn<QByteArray>("sequence");
        QTest::addColumn<int>("kind");
        QTest::addColumn<int>("red");
        QTest::newRow("named") << QByteArray("31") << int(TerminalColor::Palette) << 1;
        QTest::newRow("bright") << QByteArray("91") << int(TerminalColor::Palette) << 9;
        QTest::newRow("256") << QByteArray("38;5;200") << int(TerminalColor::Palette) << 200;
        QTest::newRow("256 with colons")
            << QByteArray("38:5:200") << int(TerminalColor::Palette) << 200;
        QTest::newRow("true") << QByteArray("38;2;9;8;7") << int(TerminalColor::Rgb) << 9;
        QTest::newRow("true with colons")
            << QByteArray("38:2:9:8:7") << int(TerminalColor::Rgb) << 9;
        QTest::newRow("with a colour space")
            << QByteArray("38:2::9:8:7") << int(TerminalColor::Rgb) << 9;
        QTest::newRow("behind an underline's")
            << QByteArray("58;5;3;38;5;200") << int(TerminalColor::Palette) << 200;
        QTest::newRow("reset") << QByteArray("31;0") << int(TerminalColor::Ordinary) << 0;
    }
    void knowsColors()
    {
        QFETCH(QByteArray, sequence);
        TerminalEmulator terminal;
        terminal.feed(view("\033[" + sequence + "mx"));
        const TerminalStyle style = terminal.row(0).cells.front().style;
        QTEST(int(style.text.kind), "kind");
        QTEST(int(style.text.red), "red");
        QCOMPARE(int(style.traits), 0);
    }

    void erasesInTheColorOfTheGround()
    {
        TerminalEmulator terminal(8, 3);
        terminal.feed("\033[44m\033[K\033[0m");
        QCOMPARE(terminal.row(0).cells.size(), size_t(8));
        QCOMPARE(int(terminal.row(0).cells.back().style.ground.red), 4);
    }

    void copiesLinesAsTheyWereWritten()
    {
        TerminalEmulator terminal(10, 5);
        terminal.feed("one two/three four   \r\nnext");
        const TerminalRange line = lineAt(terminal, {1, 3});
        QCOMPARE(textIn(terminal, line), std::string("one two/three four"));
        QCOMPARE(textIn(terminal, wordAt(terminal, {0, 8})), std::string("two/three"));
        QCOMPARE(textIn(terminal, {{0, 0}, {4, 0}}), std::string("one two/three four\nnext\n"));
    }

    void keepsItsLimitOfLines()
    {
        TerminalEmulator terminal(20, 5, 100);
        for (int i = 0; i < 1000; ++i)
            terminal.feed(std::to_string(i) + "\r\n");
        QCOMPARE(terminal.screenLine() - terminal.firstLine(), int64_t(100));
        // Places stay with their text.
        QCOMPARE(rowText(terminal, 950), "950");
        terminal.feed("\033[3J");
        QCOMPARE(terminal.screenLine(), terminal.firstLine());
        QCOMPARE(rowText(terminal, terminal.firstLine()), "996");
    }

    void wrapsAnew()
    {
        TerminalEmulator terminal(20, 5);
        QString text;
        for (int i = 0; i < 30; ++i)
            text += u"line %1 is long enough to be wrapped\n"_s.arg(i);
        text += "$ a half-typed command of several rows";
        terminal.feed(text.replace('\n', "\r\n").toStdString());
        const QString before = wholeText(terminal);
        for (const int columns : {7, 50, 13, 80, 20}) {
            terminal.resize(columns, 5);
            QCOMPARE(wholeText(terminal), before);
        }
        // Behind a full-screen program nothing moves.
        const QStringList rows = screen(terminal);
        terminal.feed("\033[?1049h");
        terminal.resize(9, 5);
        terminal.resize(20, 5);
        terminal.feed("\033[?1049l");
        QCOMPARE(screen(terminal), rows);
    }

    void staysBehindAFullRow()
    {
        for (const int columns : {10, 12}) {
            TerminalEmulator terminal(10, 5);
            terminal.feed("0123456789");
            terminal.resize(columns, 6);
            terminal.feed("next");
            QCOMPARE(wholeText(terminal), "0123456789next");
        }
    }

    void startsAnewBelowAllText()
    {
        TerminalEmulator terminal(20, 4);
        terminal.feed("$ vim\r\n\033[?1049h\033[H\033[?1h\033[?2004h\033[31mnot saved\r\nnor this");
        terminal.startAnew();
        QVERIFY(!terminal.hasApplicationCursorKeys() && !terminal.hasBracketedPaste());
        QCOMPARE(wholeText(terminal), "$ vim\nnot saved\nnor this");
        terminal.feed("\033[2Jnew");
        QVERIFY(wholeText(terminal).startsWith("$ vim\nnot saved\nnor this"));
        QCOMPARE(terminal.row(terminal.screenLine()).cells.front().style, TerminalStyle());
    }

    void keepsTheLastScreen()
    {
        TerminalEmulator terminal(20, 4);
        terminal.feed("$ vim\r\n\033[?1049h\033[H1\r\n2\r\n3\r\nstatus\033[H");
        terminal.keepScreen();
        QCOMPARE(screen(terminal), QStringList({"1", "2", "3", "status"}));
        terminal.resize(20, 2); // as the message about the lost connection makes it
        QCOMPARE(screen(terminal), QStringList({"3", "status"}));
        terminal.resize(20, 6);
        terminal.startAnew();
        terminal.feed("\033[2Jnew");
        QCOMPARE(wholeText(terminal).trimmed(), "$ vim\n1\n2\n3\nstatus\nnew");
    }

    void typingEndsALostString()
    {
        TerminalEmulator terminal(20, 4);
        terminal.feed("\033Pgarbage of a program file\r\n$ ");
        terminal.endLostString();
        terminal.feed("seen");
        QCOMPARE(screen(terminal), QStringList{"seen"});
    }
};

QTEST_GUILESS_MAIN(TestTerminalEmulator)
#include "tst_terminal_emulator.moc"
