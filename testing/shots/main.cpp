// The program behind `./dev shot`: draws screens as pictures, without a display.
#include "shot.h"

#include "testing/fixtures/awaited.h"
#include "testing/fixtures/standin_services.h"
#include "ui/module_file.h"

#include <QAccessible>
#include <QApplication>
#include <QCommandLineParser>
#include <QDir>
#include <QElapsedTimer>
#include <QPainter>
#include <QQmlComponent>
#include <QQmlEngine>
#include <QTemporaryDir>

#include <cstdio>
#include <map>

using namespace Qt::StringLiterals;

using Screen = std::function<void(ShotStage &)>;

struct ShotOptions
{
    QString theme;
    QString language;
    QSize size;
};

// A static inside the function is built on first use. ShotSource objects in other files register
// before main in no fixed order, and a map at file level might not exist yet. Being a std::map, it
// lists the screens by name.
static std::map<QString, Screen> &screens()
{
    static std::map<QString, Screen> all;
    return all;
}

ShotSource::ShotSource(const char *name, Screen screen)
{
    // A name used twice keeps the screen registered last, without a message.
    screens()[QString::fromLatin1(name)] = std::move(screen);
}

void ShotStage::showPage(const QUrl &file, const QVariantMap &properties)
{
    // A page that opens makes the stack deeper, so an unchanged depth counts as failure. The flag
    // is only ever added to, and draw reads it once the scene is over.
    const int depth = holders.pages.depth();
    holders.pages.show(file, properties);
    m_failed |= holders.pages.depth() == depth;
}

void ShotStage::showHome(HomeSections::Index section)
{
    program.homeSections.selectSection(section);
    view.setSource(moduleFile(u"Shell", u"AppRoot"));
}

// Searches depth first and returns the first match. A hidden item ends the search below it, and an
// item counts only if it has a press() method and its accessible name equals the text exactly.
static QQuickItem *findShown(QQuickItem *item, const QString &name)
{
    if (!item->isVisible())
        return nullptr;
    const QAccessibleInterface *described = QAccessible::queryAccessibleInterface(item);
    const bool canBePressed = item->metaObject()->indexOfMethod("press()") >= 0;
    if (canBePressed && described && described->text(QAccessible::Name) == name)
        return item;
    for (QQuickItem *child : item->childItems()) {
        if (QQuickItem *found = findShown(child, name))
            return found;
    }
    return nullptr;
}

void ShotStage::press(const QString &name)
{
    wait(50); // the page is laid out
    QQuickItem *item = findShown(view.contentItem(), name);
    // A missing item does not stop the scene; the rest of it runs and draw then refuses to save
    // the picture.
    m_failed |= !item || !QMetaObject::invokeMethod(item, "press");
}

void ShotStage::type(const QString &text)
{
    // Keys go to the window and so to the item with the focus. Tab and Return carry real key codes
    // because controls act on these; other characters have code 0 and only their text.
    for (const QChar character : text) {
        for (const QEvent::Type step : {QEvent::KeyPress, QEvent::KeyRelease}) {
            const int key = character == u'\t' ? Qt::Key_Tab
                : character == u'\r'           ? Qt::Key_Return
                                               : 0;
            QKeyEvent event(step, key, {}, QString(character));
            QCoreApplication::sendEvent(&view, &event);
        }
    }
}

void ShotStage::wait(int milliseconds)
{
    QElapsedTimer clock;
    clock.start();
    // Events are handled meanwhile, so that answers, timers and animations go on. It may return
    // late if one handler takes long.
    while (clock.elapsed() < milliseconds)
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents, 20);
}

// The screen in every theme, three of them side by side.
static QImage drawInAllThemes(ShotStage &stage)
{
    static constexpr int columns = 3;
    const QList<ThemePreset> &presets = themePresets();
    const QSize size = stage.view.size();
    // Adding columns - 1 before dividing rounds the number of lines up: 12 presets give 14 / 3 = 4
    // lines, 13 would give 5.
    QImage sheet(size.width() * columns, size.height() * int((presets.size() + 2) / columns),
                 QImage::Format_RGB32);
    QPainter painter(&sheet);
    for (int place = 0; place < presets.size(); ++place) {
        stage.holders.settings.setTheme(presets[place].id);
        stage.wait(300); // the colours move there
        painter.drawImage(place % columns * size.width(), place / columns * size.height(),
                          stage.view.grabWindow());
    }
    return sheet;
}

// Text without exactly two sides gives an invalid size, and a side that is no number becomes 0, as
// in 1280x0 for "1280xabc". QSize::isEmpty is true for both, which is how main rejects them.
static QSize parseSize(const QString &text)
{
    const QStringList sides = text.split(u'x');
    return sides.size() == 2 ? QSize(sides[0].toInt(), sides[1].toInt()) : QSize();
}

static bool draw(const QString &name, const ShotOptions &options, const QString &file)
{
    // Declared before the context, so that the folder outlives it, and put in the environment
    // before the context is built. A new folder for each picture keeps stored data of one out of
    // the next.
    const QTemporaryDir home;
    qputenv("XDG_DATA_HOME", home.path().toLocal8Bit());
    const bool wantsAllThemes = options.theme == "all"_L1;
    const ThemePreset &theme = themePreset(options.theme); // the first one for "all"
    AppContext context(standInServices({{u"activeThemeId"_s, theme.id},
                                        {u"darkMode"_s, theme.isDark},
                                        {u"language"_s, options.language}}));
    ShotStage stage(context);
    QQuickView &view = stage.view;

    // The import path and the context's objects have to be in the engine before setSource, which
    // loads the QML that uses them.
    view.engine()->addImportPath(u"qrc:/qt/qml"_s);
    context.giveTo(view.engine());
    awaited(context.store.vault.refresh());
    view.setResizeMode(QQuickView::SizeRootObjectToView);
    view.resize(options.size);
    view.setSource(QUrl(u"qrc:/shots/Stage.qml"_s));
    if (!view.rootObject())
        return false;
    // Else it lies on the first button, which shows its tool tip.
    QCursor::setPos(options.size.width() + 100, options.size.height() + 100);
    view.show();
    // at throws for an unknown name; main passes names it has found in the map.
    screens().at(name)(stage);
    stage.wait(400);
    if (stage.hasFailed()) {
        std::fprintf(stderr, "%s cannot be shown\n", qPrintable(name));
        return false;
    }

    const bool saved = (wantsAllThemes ? drawInAllThemes(stage) : view.grabWindow()).save(file);
    if (!saved)
        std::fprintf(stderr, "%s cannot be written\n", qPrintable(file));
    return saved;
}

int main(int argc, char *argv[])
{
    QApplication app(argc, argv);
    QCommandLineParser parser;
    parser.addOptions(
        {{u"theme"_s, u"The preset to draw in; \"all\" puts the twelve on one sheet"_s, u"ID"_s,
          u"midnight_navy"_s},
         {u"language"_s, u"en or id"_s, u"CODE"_s, u"en"_s},
         {u"size"_s, u"The size of the window"_s, u"WxH"_s, u"1280x800"_s},
         {u"all"_s, u"Draw every screen into a folder"_s, u"FOLDER"_s}});
    parser.addHelpOption();
    parser.process(app);

    const ShotOptions options{parser.value(u"theme"_s), parser.value(u"language"_s),
                              parseSize(parser.value(u"size"_s))};
    if (options.size.isEmpty()) {
        std::fprintf(stderr, "--size wants a width and a height: 1280x800\n");
        return 2;
    }
    // An unknown id yields some other preset instead of an error, so comparing the ids is what
    // finds a mistyped one.
    if (options.theme != "all"_L1 && themePreset(options.theme).id != options.theme) {
        std::fprintf(stderr, "--theme wants \"all\" or one of these:\n");
        for (const ThemePreset &theme : themePresets())
            std::fprintf(stderr, "  %s\n", qPrintable(theme.id));
        return 2;
    }

    const QString folder = parser.value(u"all"_s);
    if (!folder.isEmpty()) {
        QDir().mkpath(folder);
        // A screen that fails does not end the loop: &= still calls draw for the rest, and the
        // exit code becomes 1. Code 2 is for wrong arguments.
        bool allDrawn = true;
        for (const auto &[name, screen] : screens())
            allDrawn &= draw(name, options, QDir(folder).filePath(name + u".png"_s));
        return allDrawn ? 0 : 1;
    }

    const QStringList arguments = parser.positionalArguments();
    if (arguments.size() != 2 || !screens().contains(arguments.first())) {
        std::fprintf(stderr, "Wanted: SCREEN FILE.png. The screens are:\n");
        for (const auto &[name, screen] : screens())
            std::fprintf(stderr, "  %s\n", qPrintable(name));
        return 2;
    }
    return draw(arguments[0], options, arguments[1]) ? 0 : 1;
}
