/*
 * Shows a small window of fixed size without touching the stored preferences. A preferences store
 * that keeps nothing answers theme and language from the system, and the UI holders built on it go
 * to the QML engine before the page loads.
 */
#include "shell/data_in_use.h"

#include "platform/preferences_store.h"
#include "ui/module_file.h"
#include "ui/theme_presets.h"
#include "ui/ui_holders.h"

#include <QGuiApplication>
#include <QLocale>
#include <QPalette>
#include <QQmlEngine>
#include <QQuickView>

using namespace Qt::StringLiterals;

// The user's own belong to the other program, so the system says what the window looks like.
class SystemPreferences : public PreferencesStore
{
public:
    QVariant value(const QString &name) const override
    {
        if (name == "activeThemeId"_L1)
            return firstThemePreset(m_isDark).id;
        // Indonesian gives "id"; any other system language, such as German, gives "en".
        if (name == "language"_L1)
            return QLocale::system().language() == QLocale::Indonesian ? u"id"_s : u"en"_s;
        return {};
    }
    QStringList names() const override { return {}; }
    void setValue(const QString &, const QVariant &) override { }
    QString save() override { return {}; }

private:
    // Lightness runs from 0 to 255, so a window colour of 30 counts as dark and one of 240 does
    // not. Read once, at construction.
    const bool m_isDark = QGuiApplication::palette().color(QPalette::Window).lightness() < 128;
};

struct MessageHolders
{
    // Declared before ui, which is built from it and has to be destroyed first.
    SystemPreferences preferences;
    UiHolders ui{preferences, nullptr, nullptr};
};

void tellDataInUse(QQuickView &window, const QString &otherComputer)
{
    // Bindings read the holders until the last view is gone: they go after the engine.
    auto holders = std::make_shared<MessageHolders>();
    QObject::connect(window.engine(), &QObject::destroyed,
                     [holders]() mutable { holders.reset(); });
    window.engine()->addImportPath(u"qrc:/qt/qml"_s);
    holders->ui.giveTo(window.engine());
    QQuickWindow::setTextRenderType(QQuickWindow::NativeTextRendering);
    window.setTitle(u"KORVEL"_s);
    // Has to precede setSource(), which creates the root object with these values.
    window.setInitialProperties({{u"otherComputer"_s, otherComputer}});
    window.setSource(moduleFile(u"Shell", u"DataInUse"));
    window.setMinimumSize(window.size());
    window.setMaximumSize(window.size());
    window.show();
    window.requestActivate();
}
