#include "figure.h"

#include "testing/fixtures/known_user.h"

#include <QElapsedTimer>
#include <QFile>
#include <QProcess>
#include <QRect>
#include <QTcpServer>
#include <QTemporaryDir>
#include <QThread>
#include <QtEndian>

#include <algorithm>
#include <functional>
#include <iterator>
#include <set>
#include <stdexcept>

using namespace Qt::StringLiterals;

// How long the program takes from the start of its process to the first frame of its home screen,
// against a bare window that is started in turn with it. The frame is seen where a user would see
// it: in the memory of the display.

static constexpr int rounds = 15;

// A display of our own, whose picture lies in a file.
class Display
{
public:
    Display()
    {
        m_server.start(u"Xvfb"_s,
                       {"-displayfd", "1", "-screen", "0", "1280x800x24", "-nolisten", "tcp",
                        "-fbdir", m_folder.path()});
        if (!m_server.waitForReadyRead(20000))
            throw std::runtime_error("no virtual display: " + m_server.errorString().toStdString());
        m_name = ':' + m_server.readLine().trimmed();
        m_file.setFileName(m_folder.filePath(u"Xvfb_screen0"_s));
        if (!m_file.open(QIODevice::ReadOnly))
            throw std::runtime_error("the display's picture cannot be read");
        m_dump = m_file.map(0, m_file.size());
        // An XWD dump: its head, the colour map in entries of 12 bytes, then the rows.
        m_rowBytes = head(12);
        m_pixels = m_dump + head(0) + head(19) * 12;
    }

    ~Display()
    {
        m_server.terminate();
        m_server.waitForFinished();
    }

    QString name() const { return QString::fromLatin1(m_name); }

    // Whether something is drawn there: more than one colour.
    bool showsSomething(const QRect &area) const
    {
        std::set<quint32> colours;
        for (int y = area.top(); y <= area.bottom() && colours.size() < 2; y += 2) {
            for (int x = area.left(); x <= area.right(); ++x)
                colours.insert(reinterpret_cast<const quint32 *>(m_pixels + y * m_rowBytes)[x]
                               & 0xFFFFFF);
        }
        return colours.size() > 1;
    }

private:
    quint32 head(int field) const { return qFromBigEndian<quint32>(m_dump + field * 4); }

    QTemporaryDir m_folder;
    QProcess m_server;
    QByteArray m_name;
    QFile m_file;
    const uchar *m_dump = nullptr;
    const uchar *m_pixels = nullptr;
    quint32 m_rowBytes = 0;
};

struct Candidate
{
    QString program;
    QList<QRect> drawn; // where the first frame that counts shows something
    std::vector<double> milliseconds;
    std::vector<double> megabytes;
};

// A program that runs on the display and goes with this object.
class Run
{
public:
    Run(const QString &program, const Display &display, const QString &home)
    {
        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        environment.insert("DISPLAY", display.name());
        environment.insert("QT_QPA_PLATFORM", "xcb");
        environment.insert("QT_QUICK_BACKEND", "software");
        environment.insert("QT_FORCE_STDERR_LOGGING", "1");
        environment.insert("QT_LOGGING_RULES", "qt.scenegraph.time.renderloop=true");
        environment.insert("HOME", home);
        // A desktop has this bus; without one, programs search for it in vain.
        environment.insert("DBUS_SESSION_BUS_ADDRESS", "unix:path=" + home + "/no-bus");
        for (const char *folder : {"XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_CACHE_HOME"})
            environment.insert(folder, home + '/' + folder);
        process.setProcessEnvironment(environment);
        process.start(program, {}, QIODevice::ReadOnly);
        if (!process.waitForStarted())
            throw std::runtime_error(program.toStdString() + " does not start");
    }
    ~Run()
    {
        process.kill();
        process.waitForFinished();
    }

    double residentMegabytes() const
    {
        QFile status(u"/proc/%1/status"_s.arg(process.processId()));
        if (!status.open(QIODevice::ReadOnly))
            throw std::runtime_error("its memory cannot be read");
        for (const QByteArray &line : status.readAll().split('\n')) {
            if (line.startsWith("VmRSS:"))
                return line.mid(6).simplified().split(' ').first().toDouble() / 1024;
        }
        throw std::runtime_error("its memory cannot be read");
    }

    // Frames drawn since the last call.
    int frames()
    {
        process.waitForReadyRead(1);
        return int(process.readAllStandardError().count("renderloop"));
    }

    QProcess process;
};

static void measure(Candidate &candidate, const Display &display, const QString &home)
{
    const auto isDrawn = [&display](const QRect &area) { return display.showsSomething(area); };
    if (std::ranges::any_of(candidate.drawn, isDrawn))
        throw std::runtime_error("the display still shows the last program");
    QElapsedTimer clock;
    clock.start();
    const Run run(candidate.program, display, home);
    while (!std::ranges::all_of(candidate.drawn, isDrawn)) {
        if (clock.elapsed() > 60000)
            throw std::runtime_error(candidate.program.toStdString() + " shows nothing");
        QThread::usleep(100);
    }
    candidate.milliseconds.push_back(double(clock.nsecsElapsed()) / 1e6);
    QThread::msleep(500);
    candidate.megabytes.push_back(run.residentMegabytes());
}

static double median(std::vector<double> values)
{
    std::ranges::nth_element(values, values.begin() + values.size() / 2);
    return values[values.size() / 2];
}

static int restingFrames(const QString &program, const Display &display, const QString &home)
{
    Run run(program, display, home);
    QThread::msleep(4000);
    if (run.frames() == 0)
        throw std::runtime_error("the program does not tell its frames");
    QThread::msleep(2000);
    return run.frames();
}

static QList<Figure> measureStart()
{
    const QTemporaryDir home;
    // Signed in, at an account service that takes calls and never answers. Nor does the address of
    // the updates.
    writeKnownUser(home.filePath(u"XDG_CONFIG_HOME"_s), u"korvel"_s, R"("auth_session": "sealed")");
    QTcpServer silence;
    silence.listen(QHostAddress::LocalHost);
    qputenv("KORVEL_BACKEND_URL", "http://127.0.0.1:" + QByteArray::number(silence.serverPort()));
    qputenv("KORVEL_BACKEND_KEY", "key");
    qputenv("KORVEL_UPDATE_CONFIG_URL", qgetenv("KORVEL_BACKEND_URL"));
    const Display display;
    // The sign and the selected entry of the side menu, and the section beside it.
    Candidate korvel{
        KORVEL_PROGRAM, {{20, 22, 36, 36}, {20, 90, 220, 26}, {280, 10, 980, 780}}, {}, {}};
    Candidate bare{KORVEL_BARE_WINDOW, {{500, 300, 280, 200}}, {}, {}};
    for (int round = 0; round < rounds; ++round) {
        for (Candidate *candidate : {&bare, &korvel}) {
            measure(*candidate, display, home.path());
            QThread::msleep(200); // the server clears the screen behind a program that ended
        }
    }
    // In pairs, since the machine itself is faster at some moments than at others.
    std::vector<double> ratios;
    std::ranges::transform(korvel.milliseconds, bare.milliseconds, std::back_inserter(ratios),
                           std::divides());
    return {{"start: to the first frame / bare window", median(ratios), "x", 1.3},
            {"start: to the first frame", median(korvel.milliseconds), "ms"},
            {"start: bare window", median(bare.milliseconds), "ms"},
            {"start: memory", median(korvel.megabytes), "MB"},
            {"start: memory of the bare window", median(bare.megabytes), "MB"},
            {"start: frames in 2 s at rest",
             double(restingFrames(korvel.program, display, home.path())), "", 0}};
}

static const FigureSource start("start", measureStart);
