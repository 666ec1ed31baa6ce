/*
 * Drives a running program from outside: xdotool moves the mouse and presses keys, while the
 * accessibility bus tells what the windows show. start() must come first, since it finds the bus
 * and fills m_bus and m_root, on which every look at the window rests. A look is a fresh walk over
 * the tree of items; only sayings() keeps the objects it has met. Because the program answers in
 * its own time, the checks repeat their look until it fits or patience runs out, and the mouse
 * steps wait in placeOf() until an item rests.
 */
#include "program_process.h"

#include "testing/fixtures/known_user.h"

#include <QDBusArgument>
#include <QDBusMessage>
#include <QDBusObjectPath>
#include <QDBusVariant>
#include <QDir>
#include <QStandardPaths>
#include <QTest>

#include <unistd.h>

// In milliseconds, and only an upper limit: a wait ends as soon as its condition holds.
static constexpr int patience = 30000;
static constexpr auto accessible = "org.a11y.atspi.Accessible";

// Bits of org.a11y.atspi.Accessible.GetState
static constexpr uint focusedState = 1u << 12;
static constexpr uint showingState = 1u << 25;
static constexpr uint visibleState = 1u << 30;

// Only the first star is a wildcard. The length check keeps the parts before and after it from
// sharing characters: "ab*ba" does not fit "aba", which has 3 characters where at least 4 are
// needed.
static bool fits(const QString &name, const QString &wanted)
{
    const qsizetype star = wanted.indexOf('*');
    return star < 0 ? name == wanted
                    : name.size() >= wanted.size() - 1 && name.startsWith(wanted.left(star))
            && name.endsWith(wanted.mid(star + 1));
}

static bool oneFits(const QStringList &names, const QString &wanted)
{
    return std::any_of(names.begin(), names.end(),
                       [&wanted](const QString &name) { return fits(name, wanted); });
}

ProgramProcess::ProgramProcess(const QString &program)
{
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert("QT_LINUX_ACCESSIBILITY_ALWAYS_ON", "1");
    // Gives lines such as "warning: text", which closeWindow() searches for.
    environment.insert("QT_MESSAGE_PATTERN", "%{type}: %{message}");
    // We ask for items that may just have gone, of which newer versions of Qt warn.
    environment.insert("QT_LOGGING_RULES",
                       environment.value("QT_LOGGING_RULES")
                           + ";qt.accessibility.atspi.warning=false");
    m_program.setProcessEnvironment(environment);
    m_program.setProgram(program);
    // Qt's messages usually go to standard error; merged, they reach m_log through the one signal
    // below.
    m_program.setProcessChannelMode(QProcess::MergedChannels);
    QObject::connect(&m_program, &QProcess::readyRead,
                     [this] { m_log += QString::fromUtf8(m_program.readAll()); });
}

// Asks each process to end, the program before the bus launcher that it depends on, and kills what
// is still there after five seconds.
ProgramProcess::~ProgramProcess()
{
    for (QProcess *process : {&m_program, &m_launcher}) {
        if (process->state() == QProcess::NotRunning)
            continue;
        process->terminate();
        if (!process->waitForFinished(5000))
            process->kill();
        // Also needed after kill(), which does not wait for the end itself.
        process->waitForFinished();
    }
    QDBusConnection::disconnectFromBus(m_bus);
}

// The order matters: settings before the program reads them, the bus before the program that
// reports to it, and the focus last, because the first key needs it.
bool ProgramProcess::start(User user)
{
    const QString settings
        = QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation);
    // Existing preferences stay, so a walk can start the program again on what an earlier run
    // saved.
    if (user == Known && !QFile::exists(settings + "/korvel/preferences.json"))
        writeKnownUser(settings);
    const QString launcher = QStandardPaths::findExecutable(
        "at-spi-bus-launcher", {"/usr/libexec", "/usr/lib/at-spi2-core", "/usr/lib"});
    // The program may have a session bus of its own.
    const QProcessEnvironment environment = m_program.processEnvironment();
    m_launcher.setProcessEnvironment(environment);
    m_launcher.start(launcher, {"--launch-immediately"});
    const QString sessionBus = environment.value("DBUS_SESSION_BUS_ADDRESS");
    QString address;
    // Asked repeatedly, because the call fails until the launcher has taken its name on the
    // session bus.
    const auto hasBus = [&address, &sessionBus] {
        const QDBusMessage reply
            = QDBusConnection::connectToBus(sessionBus, sessionBus)
                  .call(QDBusMessage::createMethodCall("org.a11y.Bus", "/org/a11y/bus",
                                                       "org.a11y.Bus", "GetAddress"));
        address = reply.arguments().value(0).toString();
        return reply.type() == QDBusMessage::ReplyMessage;
    };
    if (!QTest::qWaitFor(hasBus, patience))
        return false;
    // The address doubles as the name of the connection, by which ask() and the destructor find it
    // again.
    m_bus = address;
    QDBusConnection::connectToBus(address, m_bus);

    m_program.start();
    const Item registry{"org.a11y.atspi.Registry", "/org/a11y/atspi/accessible/root", {}};
    const auto isThere = [&] {
        const QList<Item> programs = childrenOf(registry);
        if (programs.isEmpty())
            return false;
        // The children of the registry's root are the programs on this bus. The first is taken, so
        // no other one may be registered there.
        m_root = programs.first();
        return true;
    };
    // A key that comes before the window has the focus is lost.
    return QTest::qWaitFor(isThere, patience)
        && QTest::qWaitFor([this] { return !namesAtFocus().isEmpty(); }, patience);
}

// Presses the key up to three times and gives the program ten seconds after each.
bool ProgramProcess::closeWindow()
{
    const auto hasEnded = [this] { return m_program.state() == QProcess::NotRunning; };
    // A window manager that has just started may miss its first key.
    for (int tries = 0; tries < 3 && !hasEnded(); ++tries) {
        press({"alt+F4"});
        (void)QTest::qWaitFor(hasEnded, patience / 3);
    }
    return hasEnded() && m_program.exitStatus() == QProcess::NormalExit && m_program.exitCode() == 0
        && !m_log.contains("warning:") && !m_log.contains("critical:");
}

// The tables under net/ list the sockets of the whole network namespace, and the links under fd/
// those of the process, so a socket counts only if it is in both. Unix sockets, such as those to
// D-Bus, are in none of the four tables.
bool ProgramProcess::usesNetwork() const
{
    const QString process = QString("/proc/%1/").arg(m_program.processId());
    QStringList sockets; // the tenth column tells a socket's number
    for (const char *protocol : {"tcp", "tcp6", "udp", "udp6"}) {
        QFile table(process + "net/" + protocol);
        // A table can be absent, for example those for IPv6.
        if (!table.open(QFile::ReadOnly))
            continue;
        // simplified() removes the leading blanks and folds the others, without which the columns
        // could not be counted; section 9 is the tenth. A socket 12345 becomes "socket:[12345]",
        // just as the link in fd/ reads. The heading and the empty last line give entries that no
        // link matches.
        for (const QString &line : QString::fromLatin1(table.readAll()).split('\n'))
            sockets << "socket:[" + line.simplified().section(' ', 9, 9) + ']';
    }
    // System is needed because these links point to no existing file, and QDir would leave them
    // out.
    const QFileInfoList open
        = QDir(process + "fd")
              .entryInfoList(QDir::AllEntries | QDir::System | QDir::NoDotAndDotDot);
    return std::any_of(open.begin(), open.end(), [&](const QFileInfo &file) {
        std::string target(100, 0);
        // readlink() writes no closing zero, so the length decides; a failure gives -1 and thus an
        // empty text, which is not in the list.
        const ssize_t length = readlink(qPrintable(file.filePath()), target.data(), target.size());
        return sockets.contains(QString::fromLatin1(target.data(), std::max<ssize_t>(length, 0)));
    });
}

// An item counts only if it has a valid rectangle, since find() reports its place.
bool ProgramProcess::shows(const QString &name)
{
    if (QTest::qWaitFor([&] { return find(name).isValid(); }, patience))
        return true;
    qInfo() << "Not" << name << "but" << names();
    return false;
}

// True at the first look that finds nothing, so also when the item has not appeared yet. Where
// that matters, wait with shows() first.
bool ProgramProcess::hides(const QString &name)
{
    return QTest::qWaitFor([&] { return !find(name).isValid(); }, patience);
}

bool ProgramProcess::focuses(const QString &name)
{
    if (QTest::qWaitFor([&] { return oneFits(namesAtFocus(), name); }, patience))
        return true;
    qInfo() << "The focus is not at" << name << "but at" << namesAtFocus();
    return false;
}

// Presses the key at least once, even if the item already has the focus, and gives up after 30
// presses.
bool ProgramProcess::moveTo(const QString &name, const QString &key)
{
    for (int tries = 0; tries < 30; ++tries) {
        // Remembered to notice that the focus has moved; looking at once could still find the old
        // item.
        const QStringList before = namesAtFocus();
        // In the SQL text Tab is typed.
        press({key == "Tab" && before.contains("SQL EDITOR") ? "ctrl+Tab" : key});
        // On a busy machine the window manager still takes the focus for a moment, and the key.
        if (!QTest::qWaitFor([&] { return namesAtFocus() != before; }, patience / 10))
            qInfo() << key << "moved nothing at" << before;
        if (oneFits(namesAtFocus(), name))
            return true;
    }
    return false;
}

// The name must match exactly, without a star, and so must the whole text. Of several fields with
// that name, one that holds the text is enough.
bool ProgramProcess::holds(const QString &field, const QString &text)
{
    QStringList held;
    const auto isHeld = [&] {
        held.clear();
        walk(m_root, [&](const Item &item) {
            if (item.name == field) {
                QString content
                    = ask(item, "org.a11y.atspi.Text", "GetText", {0, -1}).value(0).toString();
                // Qt's text documents separate paragraphs with this character, while the walks
                // write line breaks.
                held.append(content.replace(QChar::ParagraphSeparator, '\n'));
            }
            return held.contains(text) ? Walk::Stop : Walk::On;
        });
        return held.contains(text);
    };
    if (QTest::qWaitFor(isHeld, patience))
        return true;
    qInfo() << field << "holds" << held;
    return false;
}

bool ProgramProcess::click(const QString &name, const QString &within)
{
    const QRect frame = within.isEmpty() ? QRect() : placeOf(within);
    // If the frame is not found, this stops here: an invalid one would make placeOf() search
    // everywhere.
    return (within.isEmpty() || frame.isValid()) && use(placeOf(name, frame), {"click", "1"});
}

bool ProgramProcess::tripleClick(const QString &name)
{
    return use(placeOf(name), {"click", "--repeat", "3", "--delay", "50", "1"});
}

bool ProgramProcess::openMenu(const QString &name)
{
    // Button 3 is the right one.
    return use(placeOf(name), {"click", "3"});
}

bool ProgramProcess::pointAt(const QString &name)
{
    return use(placeOf(name), {});
}

bool ProgramProcess::scrollDown(const QString &over, int notches)
{
    // X11 reports the wheel as buttons; 5 is one notch down.
    return use(placeOf(over), {"click", "--repeat", QString::number(notches), "5"});
}

bool ProgramProcess::drag(const QString &name, const QString &onto)
{
    const QPoint to = placeOf(onto).center();
    const QRect place = placeOf(name);
    QStringList events{"mousedown", "1"};
    // The pointer travels in ten short steps with pauses, so that the program sees a movement and
    // not a jump. From x = 100 to x = 200 it stops at 110, 120 and so on, the last step landing on
    // the target itself.
    for (int step = 1; step <= 10; ++step) {
        const QPoint on = place.center() + (to - place.center()) * step / 10;
        events += {"mousemove", QString::number(on.x()), QString::number(on.y()), "sleep", "0.02"};
    }
    return use(place, events + QStringList{"mouseup", "1"});
}

// Moves to the middle of the place and does the events in the same xdotool call. An invalid place,
// which is what placeOf() returns on failure, runs nothing and gives false.
bool ProgramProcess::use(const QRect &place, const QStringList &events) const
{
    const QPoint at = place.center();
    const QStringList move{"mousemove", QString::number(at.x()), QString::number(at.y())};
    return place.isValid() && QProcess::execute("xdotool", move + events) == 0;
}

// Goes to whatever has the focus and reports no failure; the caller has to check the effect.
void ProgramProcess::press(const QStringList &keys)
{
    QProcess::execute("xdotool", QStringList{"key", "--delay", "30"} + keys);
}

void ProgramProcess::type(const QString &text)
{
    // xdotool leaves line breaks out.
    const QStringList lines = text.split('\n');
    // Return is pressed between lines, not after the last: "a\n\nb" becomes a, Return, Return, b.
    // The "--" keeps a line that starts with a dash, such as an SQL comment, from being taken for
    // an option.
    for (qsizetype i = 0; i < lines.size(); ++i) {
        if (i > 0)
            press({"Return"});
        if (!lines.at(i).isEmpty())
            QProcess::execute("xdotool", {"type", "--delay", "5", "--", lines.at(i)});
    }
}

QRect ProgramProcess::placeOf(const QString &name, const QRect &within)
{
    QRect place;
    // Views may still be placing what they show.
    const auto rests = [&] {
        // Two looks in a row must find the same rectangle, so the first can never suffice: it is
        // compared with a null one.
        const QRect before = std::exchange(place, find(name, within));
        return place.isValid() && place == before;
    };
    if (QTest::qWaitFor(rests, patience))
        return place;
    qInfo() << "Not" << name << "but" << names();
    return {};
}

QStringList ProgramProcess::names() const
{
    QStringList all;
    walk(m_root, [&all](const Item &item) {
        if (!item.name.isEmpty())
            all.append(item.name);
        return Walk::On;
    });
    return all;
}

// Unlike walk(), asks for no state, so hidden objects are met too.
void ProgramProcess::meetAllBelow(const Item &item)
{
    for (const Item &child : childrenOf(item)) {
        m_met.insert(child.path, child);
        meetAllBelow(child);
    }
}

QStringList ProgramProcess::sayings()
{
    meetAllBelow(m_root);
    QStringList all;
    // Includes objects met in earlier calls that have since left the tree. Those that no longer
    // answer give empty texts, which are dropped below. The order is that of a hash, so callers
    // cannot rely on it.
    for (const Item &item : std::as_const(m_met)) {
        all.append(nameOf(item));
        all.append(ask(item, "org.a11y.atspi.Text", "GetText", {0, -1}).value(0).toString());
    }
    all.removeDuplicates();
    all.removeAll(QString());
    return all;
}

// The property comes wrapped in a variant; without an answer each step yields a default, and the
// name is empty.
QString ProgramProcess::nameOf(const Item &item) const
{
    return ask(item, "org.freedesktop.DBus.Properties", "Get", {accessible, "Name"})
        .value(0)
        .value<QDBusVariant>()
        .variant()
        .toString();
}

// Blocks until the reply. An error gives an empty list, since an item can vanish between two
// calls; callers therefore read with value(0) and not first().
QVariantList ProgramProcess::ask(const Item &item, const char *interface, const char *method,
                                 const QVariantList &arguments) const
{
    QDBusMessage call = QDBusMessage::createMethodCall(item.service, item.path, interface, method);
    call.setArguments(arguments);
    const QDBusMessage reply = QDBusConnection(m_bus).call(call);
    return reply.type() == QDBusMessage::ReplyMessage ? reply.arguments() : QVariantList();
}

QList<ProgramProcess::Item> ProgramProcess::childrenOf(const Item &item) const
{
    const QVariantList answer = ask(item, accessible, "GetChildren");
    if (!answer.value(0).canConvert<QDBusArgument>())
        return {};
    QList<Item> children;
    // Must be const: on a QDBusArgument that is not, beginArray() and beginStructure() mean
    // writing.
    const auto list = answer.first().value<QDBusArgument>();
    list.beginArray();
    while (!list.atEnd()) {
        QDBusObjectPath path;
        Item child;
        list.beginStructure();
        // Each child comes as the bus name of its program and its object path; walk() fills in the
        // rest.
        list >> child.service >> path;
        list.endStructure();
        child.path = path.path();
        children.append(child);
    }
    return children;
}

// Visits what is below the item, not the item itself, each parent before its children. A visitor's
// Stop ends the whole walk through all levels.
ProgramProcess::Walk ProgramProcess::walk(const Item &item, const Visit &visit) const
{
    for (Item child : childrenOf(item)) {
        // The states come as a list of 32-bit words, and the three bits used here are all in the
        // first. No answer counts as 0, hence as invisible.
        const auto states
            = qdbus_cast<QList<uint>>(ask(child, accessible, "GetState").value(0)).value(0);
        // Leaves out everything below as well, whereas an item that is visible but not showing is
        // only not visited itself: its children are still looked at.
        if (!(states & visibleState))
            continue;
        if (states & showingState) {
            child.focused = states & focusedState;
            child.name = nameOf(child);
            if (visit(child) == Walk::Stop)
                return Walk::Stop;
        }
        if (walk(child, visit) == Walk::Stop)
            return Walk::Stop;
    }
    return Walk::On;
}

// Those of what is around the item with the focus come first.
QStringList ProgramProcess::namesAtFocus() const
{
    QStringList found;
    walk(m_root, [&found](const Item &item) {
        // An item without a name is listed too, so start() can tell that the focus is somewhere.
        if (item.focused)
            found.append(item.name);
        return Walk::On;
    });
    return found;
}

QRect ProgramProcess::find(const QString &name, const QRect &within) const
{
    QRect found;
    walk(m_root, [&](const Item &item) {
        if (!fits(item.name, name))
            return Walk::On;
        const QRect place = extentsOf(item);
        // The item must lie wholly within the frame; otherwise the search goes on to the next of
        // that name.
        if (within.isValid() && !within.contains(place))
            return Walk::On;
        found = place;
        return Walk::Stop;
    });
    return found;
}

QRect ProgramProcess::extentsOf(const Item &item) const
{
    // The 0 asks for screen coordinates, which xdotool's mousemove expects. Without an answer the
    // rectangle is null, and callers take the item as not there.
    const QVariantList answer = ask(item, "org.a11y.atspi.Component", "GetExtents", {0u});
    if (!answer.value(0).canConvert<QDBusArgument>())
        return {};
    int x = 0;
    int y = 0;
    int width = 0;
    int height = 0;
    const auto extents = answer.first().value<QDBusArgument>();
    extents.beginStructure();
    extents >> x >> y >> width >> height;
    extents.endStructure();
    return {x, y, width, height};
}
