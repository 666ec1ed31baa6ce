#pragma once

#include "ui/app_palette.h"
#include "ui/closing_steps.h"
#include "ui/dialog_service.h"
#include "ui/double_presses.h"
#include "ui/external_links.h"
#include "ui/file_picker.h"
#include "ui/guided_tours.h"
#include "ui/page_registry.h"
#include "ui/page_stack.h"
#include "ui/settings_notifier.h"
#include "ui/snack_bar.h"
#include "ui/translator.h"
#include "ui/unsaved_forms.h"

// The holders that every view needs, in building order. The program owns one set; a test of views
// makes its own. It must outlive the engine.
struct UiHolders
{
    UiHolders(PreferencesStore &preferences, FileDialogs *fileDialogs, UrlLauncher *urlLauncher);

    // Before the engine loads the first file.
    void giveTo(QJSEngine *engine);

    // Asks in the user's language, each text by its key. True only when the user has agreed.
    QCoro::Task<bool> confirm(QString titleKey, QString textKey, QString agreeKey,
                              DialogAction::Role role);

    ClosingSteps closingSteps;
    SettingsNotifier settings;
    AppPalette palette;
    Translator translator;
    SnackBar snackBar;
    DoublePresses doublePresses;
    DialogService dialogs;
    UnsavedForms unsavedForms;
    PageStack pages;
    PageRegistry pageRegistry;
    FilePicker filePicker;
    ExternalLinks links;
    GuidedTours tours;
};
