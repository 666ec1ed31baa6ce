#include "shell/start_up.h"

#include "flow/flow.h"
#include "platform/displays.h"
#include "platform/window_manager.h"
#include "shell/app_context.h"
#include "shell/closing_window.h"
#include "shell/widget_palette.h"
#include "ui/module_file.h"

#include <QFontDatabase>
#include <QGuiApplication>
#include <QImageReader>
#include <QLoggingCategory>
#include <QQmlComponent>
#include <QQmlEngine>
#include <QQuickView>
#include <QStyleHints>
#include <QThreadPool>

#include <stdexcept>

using namespace Qt::StringLiterals;

Q_LOGGING_CATEGORY(startUpLog, "korvel.startup")

QRect mainWindowPlace(const QRect &visibleArea)
{
    const QSize size = QSize(1280, 800).boundedTo(visibleArea.size());
    QRect place({}, size);
    place.moveCenter(visibleArea.center());
    return place;
}

static void setUpMainWindow(WindowManager &manager, const Displays *displays,
                            const QColor &background)
{
    manager.setTitle(u"KORVEL"_s);
    manager.hideTitleBar();
    manager.restoreToNormal();
    if (displays) {
        const QRect visibleArea = displays->visibleArea();
        manager.setPlace(mainWindowPlace(visibleArea), visibleArea);
    }
    manager.setMinimumSize({800, 600});
    manager.setBackground(background);
}

static void loadEnvironment(AppEnvironment &environment)
{
    const QString error = environment.load(u":/korvel/.env"_s);
    if (!error.isEmpty())
        qCWarning(startUpLog, "Failed to load .env file: %ls", qUtf16Printable(error));
}

static void initHostedBackend(AppContext &context)
{
    if (const auto settings = BackendSettings::from(context.environment))
        context.account.setBackend(*settings);
    context.support.uploader().setStore(SupportStore::from(context.environment));
}

// No deployment brings the settings of a messaging project.
static void initCloudMessaging()
{
    qCInfo(startUpLog, "Push messaging is not configured");
}

void initMessagingApp(PushMessaging &platform, const PushMessagingOptions &options)
{
    const auto existing = platform.defaultApp();
    if (!existing)
        platform.createDefaultApp(options);
    else if (existing->apiKey != options.apiKey || existing->storageBucket != options.storageBucket)
        throw std::runtime_error("A default app of another messaging project exists already");
}

void pushMessageBackgroundHandler(PushMessaging &platform, const PushMessagingOptions &options,
                                  const PushMessage &message)
{
    initMessagingApp(platform, options);
    qCInfo(startUpLog, "Background push message: %ls — %ls", qUtf16Printable(message.id),
           qUtf16Printable(message.title.value_or(u"null"_s)));
}

// What the first frame asks for besides its views: the fonts of the system, the texts, and the
// plugins for pictures. Qt and the Translator keep it, so that the UI thread finds it at hand.
static void readAhead(const QString &languageCode)
{
    QFontDatabase::families();
    Translator::table(languageCode);
    QImageReader::supportedImageFormats();
}

void startUp(QQuickView &window, AppContext &context)
{
    QThreadPool::globalInstance()->start(
        [language = context.ui.translator.languageCode()] { readAhead(language); });
    window.engine()->addImportPath(u"qrc:/qt/qml"_s);
    // This thread waits here: the one that reads the views needs it to set up Qt's own modules.
    const QQmlComponent modulesAhead(window.engine(), moduleFile(u"Ui", u"Pressable"));
    // From here on it needs nobody.
    const QUrl root = moduleFile(u"Shell", u"AppRoot");
    const QQmlComponent rootAhead(window.engine(), root, QQmlComponent::Asynchronous);

    auto *manager = context.services.find<WindowManager>();
    if (manager) {
        const AppPalette &palette = context.ui.palette;
        setUpMainWindow(*manager, context.services.find<Displays>(), palette.background());
        // It shows at the edges of a window that grows.
        QObject::connect(&palette, &AppPalette::presetChanged, &window, [manager, &palette] {
            manager->setBackground(palette.preset().background);
        });
    }
    loadEnvironment(context.environment);
    initHostedBackend(context);
    initCloudMessaging();

    // Scaled glyphs would blur the small sizes.
    QQuickWindow::setTextRenderType(QQuickWindow::NativeTextRendering);
    // macOS would let Tab stop at text fields only.
    QGuiApplication::styleHints()->setTabFocusBehavior(Qt::TabFocusAllControls);
    keepWidgetsInColour(context.ui.palette);
    const auto *closing = new ClosingWindow(window, context.ui.closingSteps);
    QObject::connect(closing, &ClosingWindow::answerMissed, &context.ui.dialogs,
                     &DialogService::opened);
    context.giveTo(window.engine());
    const QQmlComponent sectionAhead(window.engine(), context.homeSections.currentPage(),
                                     QQmlComponent::Asynchronous);
    window.setSource(root);
    // Only behind the first frame: opening them takes time, and when the key store asks for a
    // password the user should see who wants it.
    QObject::connect(
        &window, &QQuickWindow::frameSwapped, &window,
        [&context] {
            context.startupGate.refreshVaultOnce();
            context.security.start();
            context.account.start();
            context.updateOffer.checkForUpdates();
        },
        Qt::SingleShotConnection);
    if (manager)
        manager->showActive();
    else
        window.show();
}
