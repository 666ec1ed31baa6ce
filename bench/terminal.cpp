// A terminal against the plain `ssh` client, whose output is read and dropped: the same server, the
// same key, both in a pseudo-terminal of the same size.
#include "figure.h"

#include "bench/stand_still.h"
#include "ssh/terminal/terminal_view.h"
#include "testing/fixtures/terminal_fixture.h"
#include "ui/module_file.h"

#include <QProcess>
#include <QQmlEngine>
#include <QQuickView>
#include <QTemporaryFile>

#include <libssh/libssh.h>
#include <poll.h>
#include <pty.h>
#include <sys/wait.h>

using namespace Qt::StringLiterals;

static constexpr int columns = 160;
static constexpr int rows = 50;
static constexpr int megabytes = 50;
// The window must show this as a whole line, while the peer only looks for its bytes in the
// output.
static const char done[] = "all-shown";

// The terminal in a window that is drawn by the processor.
class TerminalWindow
{
public:
    explicit TerminalWindow(const QString &keyFile)
        : m_session(fixture.save(fixture.profile(
                        {{"port", SshServers::instance().port(SshServers::Interactive)},
                         {"authMethod", "privateKey"},
                         {"privateKeySource", "file"},
                         {"privateKeyPath", keyFile}})),
                    fixture.services)
    {
        // Qt requires this choice before the first QQuickWindow is made.
        QQuickWindow::setGraphicsApi(QSGRendererInterface::Software);
        view = std::make_unique<QQuickView>();
        view->engine()->addImportPath(u"qrc:/qt/qml"_s);
        fixture.ui.giveTo(view->engine());
        fixture.giveTo(view->engine());
        // The import path, the objects for the engine and this property all have to be in place
        // before setSource() loads the screen.
        view->setInitialProperties({{u"session"_s, QVariant::fromValue(&m_session)}});
        view->setSource(moduleFile(u"Ssh", u"TerminalScreen"));
        view->setResizeMode(QQuickView::SizeRootObjectToView);
        // The window is sized from the cell of the font: a cell of 8 by 16 pixels would give 1296
        // by 816. The check at the end throws if the terminal did not come out at 160 columns.
        const QSize cell = TerminalPicture(1).cellSize();
        view->resize(columns * cell.width() + 16, rows * cell.height() + 16);
        view->show();
        view->requestActivate();
        // The prompt shows that the shell is ready. What is typed before that could not be
        // measured.
        waitFor([this] { return lastLine().endsWith(QLatin1Char('$')); });
        if (m_session.terminal().use([](auto &terminal) { return terminal.columns(); }) != columns)
            throw std::runtime_error("the terminal has another size");
    }

    void type(const QByteArray &bytes) { m_session.type(bytes); }

    // The lowest line that is not empty.
    QString lastLine()
    {
        return m_session.terminal().use([](const TerminalEmulator &terminal) {
            // Goes up from the bottom and stops at the top of the screen, so the scrollback is not
            // searched. An empty screen gives an empty string, which ends with no prompt, and
            // waiting goes on.
            for (int64_t line = terminal.endLine() - 1; line >= terminal.screenLine(); --line) {
                const std::string text = textOfRow(terminal, line);
                if (!text.empty())
                    return QString::fromStdString(text);
            }
            return QString();
        });
    }
    // Takes the visible screen alone: a word that has scrolled out of it is no longer found.
    QStringList lines()
    {
        return m_session.terminal().use([](const TerminalEmulator &terminal) {
            return QString::fromStdString(
                       textIn(terminal, {{terminal.screenLine(), 0}, {terminal.endLine(), 0}}))
                .split(QLatin1Char('\n'));
        });
    }

    // Returns with the first frame that is drawn after the condition holds.
    void waitFor(const std::function<bool()> &condition)
    {
        // Once true it stays true, so a condition that held when the frame was begun still counts
        // when that frame has been swapped.
        bool holds = false;
        QEventLoop loop;
        // The loop is the context of both connections and of the timer, so all three end with this
        // call.
        QObject::connect(view.get(), &QQuickWindow::frameSwapped, &loop, [&] {
            if (holds)
                loop.quit();
        });
        // What the frame shows was in the terminal before it was begun.
        QObject::connect(view.get(), &QQuickWindow::afterAnimating, &loop,
                         [&] { holds = holds || condition(); });
        QTimer::singleShot(20'000, &loop, [&loop] { loop.exit(1); });
        // Asks for a frame even when nothing changes. Otherwise a condition that already holds
        // might wait for a frame that does not come.
        view->update();
        if (loop.exec() != 0)
            throw std::runtime_error("the terminal stands at: " + lastLine().toStdString());
    }

    // Declared before the session, which is built from its profile and services, and therefore
    // destroyed after it.
    TerminalFixture fixture;

private:
    TerminalSession m_session;

public:
    std::unique_ptr<QQuickView> view; // goes before what it shows
};

// The plain client, in a pseudo-terminal of its own.
class SshClient
{
public:
    explicit SshClient(const QString &keyFile)
    {
        // These strings are made before the fork, so that the child has little left to do before
        // it becomes ssh.
        const QByteArray key = keyFile.toLocal8Bit();
        const QByteArray port
            = QByteArray::number(SshServers::instance().port(SshServers::Interactive));
        const QByteArray login = SshServers::user().toLatin1() + "@127.0.0.1";
        winsize size{rows, columns, 0, 0};
        m_child = forkpty(&m_terminal, nullptr, nullptr, &size);
        if (m_child == 0) {
            setenv("TERM", "xterm-256color", 1);
            // The empty configuration keeps the settings of this machine's user out. The two host
            // key options prevent a question that nobody would answer, and leave no entry behind.
            execlp("ssh", "ssh", "-q", "-F", "/dev/null", "-i", key.constData(), "-o",
                   "StrictHostKeyChecking=no", "-o", "UserKnownHostsFile=/dev/null", "-p",
                   port.constData(), login.constData(), nullptr);
            // Reached only if ssh cannot be started. A plain exit would run the exit handlers and
            // flush the buffers that the child has copied from the benchmark.
            _exit(1);
        }
        readUntil("$ ");
    }
    ~SshClient()
    {
        kill(m_child, SIGKILL);
        // Collects the killed child, which would otherwise remain as a zombie.
        waitpid(m_child, nullptr, 0);
        close(m_terminal);
    }

    void type(const QByteArray &bytes) const
    {
        if (write(m_terminal, bytes.constData(), size_t(bytes.size())) != bytes.size())
            throw std::runtime_error("the client takes nothing");
    }
    // Reads until the text has appeared and drops everything up to its end. What came after it
    // stays for the next call, so a prompt that arrives in the same read is not lost.
    void readUntil(const QByteArray &end)
    {
        while (!m_unread.contains(end)) {
            char bytes[65536];
            const ssize_t count = read(m_terminal, bytes, sizeof bytes);
            if (count <= 0)
                throw std::runtime_error("the client ended: " + m_unread.toStdString());
            // Keeps just enough of the old bytes to find an end that is split between two reads:
            // if one read ends in a dollar sign and the next starts with the blank, the prompt is
            // still seen. The 50 MB do not pile up in memory.
            m_unread = m_unread.right(end.size()) + QByteArray(bytes, count);
        }
        m_unread.remove(0, m_unread.indexOf(end) + end.size());
    }

private:
    int m_terminal = -1;
    pid_t m_child = 0;
    QByteArray m_unread;
};

// A pseudo-terminal of this machine that has as much to do as the one of the plain client. Without
// it, the system's worker for all of them falls asleep between the lines of our server, which then
// needs up to three times as long for the same text.
class BusyTerminal
{
public:
    BusyTerminal()
    {
        m_script.setStandardOutputFile(QProcess::nullDevice());
        // The program script runs yes in a new pseudo-terminal. Its copy of the session and its
        // own output both go to the null device.
        m_script.start(
            u"script"_s,
            {u"-q"_s, u"-c"_s, u"yes an ordinary line of a log"_s, QProcess::nullDevice()});
        if (!m_script.waitForStarted())
            throw std::runtime_error("script: " + m_script.errorString().toStdString());
    }
    ~BusyTerminal()
    {
        m_script.terminate();
        m_script.waitForFinished();
    }

private:
    QProcess m_script;
};

// How long the server needs to echo a key, without a terminal.
class EchoTimes : public HopJob
{
public:
    // The list is shared because the job itself is given away to the route, while bareEcho() reads
    // the times afterwards.
    explicit EchoTimes(std::shared_ptr<QList<double>> times)
        : m_times(std::move(times))
    { }

    void run(ssh_session session, const CancelToken &) override
    {
        const ssh_channel channel = ssh_channel_new(session);
        if (ssh_channel_open_session(channel) != SSH_OK
            || ssh_channel_request_pty(channel) != SSH_OK
            || ssh_channel_request_shell(channel) != SSH_OK)
            throw std::runtime_error("the bare channel has no shell");
        char bytes[1000];
        // The greeting and the prompt have to be read first, or the first measured read would
        // return them in place of an echo.
        for (QByteArray seen; !seen.contains("$ ");)
            seen += QByteArray(bytes, ssh_channel_read(channel, bytes, sizeof bytes, 0));
        for (int i = 0; i < 60; ++i) {
            QElapsedTimer timer;
            timer.start();
            // No line end is sent, so the shell runs nothing and only the echo comes back. The
            // blocking read returns with the first bytes that arrive.
            ssh_channel_write(channel, "x", 1);
            ssh_channel_read(channel, bytes, sizeof bytes, 0);
            m_times->append(double(timer.nsecsElapsed()) / 1e6);
        }
        ssh_channel_free(channel);
    }

private:
    const std::shared_ptr<QList<double>> m_times;
};

// Sorts its own copy. For 60 values it takes place 30, the upper of the two in the middle; an
// empty list gives 0.
static double median(QList<double> values)
{
    std::sort(values.begin(), values.end());
    return values.value(values.size() / 2);
}

static double bareEcho(TerminalWindow &window, const QString &keyFile)
{
    RouteSpec route;
    HopLogin login;
    login.method = HopLogin::Key;
    login.keyFile = keyFile;
    route.hops = {{u"127.0.0.1"_s, SshServers::instance().port(SshServers::Interactive),
                   SshServers::user(), login}};
    const auto times = std::make_shared<QList<double>>();
    // The callback holds this by reference, so the function must not return before it has been
    // set.
    std::atomic_bool ended = false;
    const auto opened
        = openSshRoute(route, &window.fixture.verifier, std::make_unique<EchoTimes>(times),
                       {{}, [&ended](const std::optional<RouteError> &) { ended = true; }});
    // Handles events while it waits, so that the window on this thread stays alive.
    while (!ended)
        QCoreApplication::processEvents(QEventLoop::AllEvents, 10);
    // The callback drops the error it is given, so a route that failed shows here, by its empty
    // list.
    if (times->isEmpty())
        throw std::runtime_error("the bare channel echoes nothing");
    return median(*times);
}

// The second number in statm is the resident size in pages. With pages of 4096 bytes, 25600 of
// them make about 104.9 MB, counted in millions of bytes.
static double megabytesInMemory()
{
    QFile file(u"/proc/self/statm"_s);
    if (!file.open(QFile::ReadOnly))
        throw std::runtime_error("The size of the process cannot be read");
    return file.readAll().split(' ')[1].toDouble() * double(sysconf(_SC_PAGESIZE)) / 1e6;
}

static double megabytesOfScrollback()
{
    const double before = megabytesInMemory();
    TerminalEmulator terminal(columns, rows, 10'000);
    // The extra lines fill the screen, so that the scrollback really holds its 10,000.
    for (int i = 0; i < 10'000 + rows; ++i)
        terminal.feed(std::string(80, char('a' + i % 26)) + "\r\n");
    // The terminal is still alive here, so its lines are part of the second reading.
    return megabytesInMemory() - before;
}

static void writeText(QFile &file)
{
    QByteArray text;
    // The lines differ in length: number 4 has no repeated part, number 5 has one and number 7 has
    // three. The block ends with a whole line just past a million bytes and is written 50 times.
    for (int number = 0; text.size() < 1'000'000; ++number) {
        text += "line " + QByteArray::number(number) + " of an ordinary log: "
            + QByteArray("the request took longer than expected ").repeated(number % 4) + '\n';
    }
    for (int i = 0; i < megabytes; ++i)
        file.write(text);
    file.flush();
    // A QTemporaryFile is open to its owner alone, but the shell on the server may belong to
    // another user.
    file.setPermissions(file.permissions() | QFile::ReadOther);
}

// What the machine itself does to a thread that has nothing to do.
static double idleStandStill()
{
    // StandStill counts on timer events, so an event loop has to run for the whole time.
    const StandStill standStill;
    QEventLoop loop;
    QTimer::singleShot(4000, &loop, &QEventLoop::quit);
    loop.exec();
    return standStill.milliseconds();
}

static FigureSource figures("terminal", [] {
    // Measured before the window exists, since memory that the window had freed could be reused by
    // the emulator and would not show as growth.
    QList<Figure> figures{{"10000 lines in the scrollback", megabytesOfScrollback(), "MB", 20}};
    QTemporaryFile text(u"/tmp/korvel-text-XXXXXX"_s);
    if (!text.open())
        throw std::runtime_error("no file for the text");
    writeText(text);
    // In two parts, so that the command itself does not hold the word.
    const QByteArray command = "cat " + text.fileName().toLocal8Bit() + "; echo all-''shown\r";

    // The key has no passphrase, so neither side stops to ask for one.
    const QString key = SshServers::instance().addKey({"-t", "ed25519", "-N", ""});
    // First: behind a fork, each page of memory is slow to write to once, and the window has many.
    SshClient peer(key);
    TerminalWindow window(key);
    double best = 1e9;
    double bestOfPeer = 1e9;
    double longestStandStill = 0;
    for (int run = 0; run < 5; ++run) {
        QElapsedTimer timer;
        {
            // Both live only in this block: the other terminal has to be gone before the plain
            // client takes its turn. The clock starts after they are set up and leaves out their
            // start.
            const BusyTerminal busyTerminal;
            const StandStill standStill;
            timer.start();
            window.type(command);
            window.waitFor([&] { return window.lines().contains(QLatin1String(done)); });
            best = std::min(best, double(timer.nsecsElapsed()) / 1e9);
            longestStandStill = std::max(longestStandStill, standStill.milliseconds());
        }
        // The word must be off the screen before the next run, or its wait would be over at once.
        window.type("clear\r");
        window.waitFor([&] { return !window.lines().contains(QLatin1String(done)); });
        timer.start();
        peer.type(command);
        peer.readUntil(done);
        bestOfPeer = std::min(bestOfPeer, double(timer.nsecsElapsed()) / 1e9);
        // Reads on to the prompt, so that no rest of this run is left for the next one.
        peer.readUntil("$ ");
    }
    // Both times are the best of five runs. If the window took 1.2 s and plain ssh 1.0 s, the
    // figure would be 1.2.
    figures << Figure{"50 MB of text: time of plain ssh", best / bestOfPeer, "x", 1.5}
            << Figure{"50 MB of text", best, "s"}
            << Figure{"longest stand-still meanwhile", longestStandStill, "ms", 16}
            << Figure{"longest stand-still of an idle window", idleStandStill(), "ms"};

    QList<double> times;
    for (int run = 0; run < 5; ++run) {
        window.type("yes\r");
        // A y in the middle row shows that the output is in full flow before the interrupt is
        // sent.
        window.waitFor([&] { return window.lines().value(rows / 2) == "y"_L1; });
        QElapsedTimer timer;
        timer.start();
        // The byte that Control+C sends. The terminal answers it with the ^C that the next line
        // waits for.
        window.type("\003");
        window.waitFor([&] { return window.lines().filter(u"^C"_s).size() > 0; });
        times << double(timer.nsecsElapsed()) / 1e6;
        // What is typed too soon goes with the interrupt.
        window.waitFor([&] { return window.lastLine().endsWith(QLatin1Char('$')); });
        window.type("clear\r");
        window.waitFor([&] { return window.lines().filter(u"^C"_s).isEmpty(); });
    }
    figures << Figure{"Control+C during yes, longest of five",
                      *std::max_element(times.cbegin(), times.cend()), "ms", 100};

    times.clear();
    for (int press = 0; press < 60; ++press) {
        // Read before the key is sent, so that the echo shows as a change. The presses are not
        // followed by a line end, and each one makes the line longer.
        const QString before = window.lastLine();
        QElapsedTimer timer;
        timer.start();
        // Goes to the window as an event, not through type(), so that the handling of keys is
        // measured too.
        QKeyEvent key(QEvent::KeyPress, Qt::Key_X, {}, u"x"_s);
        QCoreApplication::sendEvent(window.view.get(), &key);
        window.waitFor([&] { return window.lastLine() != before; });
        times << double(timer.nsecsElapsed()) / 1e6;
    }
    // Takes the share of the server and the connection out: a median of 12 ms with a bare echo of
    // 3 ms leaves 9 ms for the terminal itself.
    const double bare = bareEcho(window, key);
    figures << Figure{"key press to echo, less the bare channel", median(times) - bare, "ms", 16}
            << Figure{"echo of the bare channel", bare, "ms"};
    return figures;
});
