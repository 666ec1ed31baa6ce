/*
 * Builds the one set of objects that the views share and hands it to the QML engine. The
 * constructor passes earlier members to later ones and registers what closing needs: a question
 * about unsaved forms and a save of the settings. giveTo then publishes the members to an engine,
 * except closingSteps, which stays with the C++ side.
 */
#include "ui/ui_holders.h"

#include "ui/fonts.h"

#include <QCoreApplication>

using namespace Qt::StringLiterals;

#ifdef KORVEL_VIEWS_FROM_SOURCE
// Qt keeps what it has compiled of the views, also when a view that they build on has changed: the
// first start of a new build would crash.
static void compileViewsAnew()
{
    qputenv("QML_DISABLE_DISK_CACHE", "1");
}
// Runs while the application object is being built, so the variable is set before an engine loads
// its first file.
Q_COREAPP_STARTUP_FUNCTION(compileViewsAnew)
#endif

static QCoro::Task<void> save(SettingsNotifier *settings)
{
    settings->saveSettings();
    co_return;
}

// Members are built in the order in which the header declares them, whatever this list says. One
// that takes another, as links takes snackBar and translator, must be declared after it.
UiHolders::UiHolders(PreferencesStore &preferences, FileDialogs *fileDialogs,
                     UrlLauncher *urlLauncher)
    : closingSteps(nullptr)
    , settings(preferences, nullptr)
    , palette(settings, nullptr)
    , translator(settings, nullptr)
    , snackBar(nullptr)
    , doublePresses(nullptr)
    , dialogs(nullptr)
    , unsavedForms(dialogs)
    , pages(nullptr)
    , pageRegistry(nullptr)
    , filePicker(fileDialogs, nullptr)
    , links(urlLauncher, snackBar, translator, nullptr)
    , tours(preferences, dialogs, nullptr)
{
    closingSteps.add(&settings, [this] { return save(&settings); });
    closingSteps.addQuestion(&unsavedForms, [this] { return unsavedForms.mayLoseAll(); });
}

QCoro::Task<bool> UiHolders::confirm(QString titleKey, QString textKey, QString agreeKey,
                                     DialogAction::Role role)
{
    const DialogQuestion question{.title = translator.translate(titleKey),
                                  .text = translator.translate(textKey),
                                  .actions
                                  = {{translator.translate(u"cancel"_s), {}, DialogAction::Dismiss},
                                     {translator.translate(agreeKey), true, role}}};
    const QVariant answer = co_await dialogs.ask(question);
    // The cancel action carries an empty value and the agreeing one carries true, so an empty
    // answer reads as false.
    co_return answer.toBool();
}

void UiHolders::giveTo(QJSEngine *engine)
{
    loadFonts();
    // A filter on the application sees events before their receivers do, whichever window they are
    // meant for.
    qApp->installEventFilter(&doublePresses);
    setEngineObject(engine, &settings);
    setEngineObject(engine, &palette);
    setEngineObject(engine, &translator);
    setEngineObject(engine, &snackBar);
    setEngineObject(engine, &doublePresses);
    setEngineObject(engine, &dialogs);
    setEngineObject(engine, &unsavedForms);
    setEngineObject(engine, &pages);
    setEngineObject(engine, &pageRegistry);
    setEngineObject(engine, &filePicker);
    setEngineObject(engine, &links);
    setEngineObject(engine, &tours);
}
