#pragma once

#include "platform/preferences_store.h"
#include "ui/app_settings.h"
#include "ui/engine_objects.h"

#include <QObject>
#include <QTimer>
#include <QtQml/qqmlregistration.h>

// Holds the user's settings, read before the first window shows. A change holds at once and is
// stored a moment after the last one, so that a dragged slider does not write sixty times.
class SettingsNotifier : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON
    Q_PROPERTY(bool darkMode READ darkMode NOTIFY changed)
    Q_PROPERTY(QString activeThemeId READ activeThemeId NOTIFY changed)
    Q_PROPERTY(double queryTimeout READ queryTimeout NOTIFY changed)
    Q_PROPERTY(bool autoFormat READ autoFormat NOTIFY changed)
    Q_PROPERTY(bool saveHistory READ saveHistory NOTIFY changed)
    Q_PROPERTY(QString maxRows READ maxRows NOTIFY changed)
    Q_PROPERTY(bool syncConnections READ syncConnections NOTIFY changed)
    Q_PROPERTY(bool syncKeys READ syncKeys NOTIFY changed)
    Q_PROPERTY(bool syncSshClients READ syncSshClients NOTIFY changed)
    Q_PROPERTY(bool syncStorageHosts READ syncStorageHosts NOTIFY changed)
    Q_PROPERTY(bool syncSavedQueries READ syncSavedQueries NOTIFY changed)
    Q_PROPERTY(QString language READ language NOTIFY changed)

public:
    SettingsNotifier(PreferencesStore &preferences, QObject *parent);
    static SettingsNotifier *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<SettingsNotifier>(engine);
    }

    const AppSettings &settings() const { return m_settings; }
    // Where a room keeps a choice of its own pages.
    PreferencesStore &preferences() const { return m_preferences; }
    bool darkMode() const { return m_settings.darkMode; }
    QString activeThemeId() const { return m_settings.activeThemeId; }
    double queryTimeout() const { return m_settings.queryTimeout; }
    bool autoFormat() const { return m_settings.autoFormat; }
    bool saveHistory() const { return m_settings.saveHistory; }
    QString maxRows() const { return m_settings.maxRows; }
    bool syncConnections() const { return m_settings.syncConnections; }
    bool syncKeys() const { return m_settings.syncKeys; }
    bool syncSshClients() const { return m_settings.syncSshClients; }
    bool syncStorageHosts() const { return m_settings.syncStorageHosts; }
    bool syncSavedQueries() const { return m_settings.syncSavedQueries; }
    QString language() const { return m_settings.language; }

    Q_INVOKABLE void setTheme(const QString &presetId); // sets dark mode to the preset's kind
    Q_INVOKABLE void setDarkMode(bool dark); // switches to the first preset of that kind
    Q_INVOKABLE void setQueryTimeout(double seconds);
    Q_INVOKABLE void setAutoFormat(bool on);
    Q_INVOKABLE void setSaveHistory(bool on);
    Q_INVOKABLE void setSyncConnections(bool on);
    Q_INVOKABLE void setSyncKeys(bool on);
    Q_INVOKABLE void setSyncSshClients(bool on);
    Q_INVOKABLE void setSyncStorageHosts(bool on);
    Q_INVOKABLE void setSyncSavedQueries(bool on);
    Q_INVOKABLE void setLanguage(const QString &code);

    // Everything syncs again, as for a new user.
    void resetSync();
    // Stores what is not stored yet; the program's end calls it.
    void saveSettings();

Q_SIGNALS:
    void changed();

private:
    void loadSettings();
    template <typename Value> void change(Value AppSettings::*field, const Value &value);
    void replace(AppSettings settings);

    PreferencesStore &m_preferences;
    AppSettings m_settings;
    AppSettings m_stored;
    QTimer m_saveDelay;
};
