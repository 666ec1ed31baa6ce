/*
 * Keeps two copies of the settings: the current ones and those last known to be stored. Setters
 * alter a copy of the current ones and hand it on to be compared, taken over and announced, which
 * also restarts a timer. When that fires, the fields in which the two copies differ are written.
 * Loading and saving share one table of names and fields, so a setting that is missing there is
 * neither read nor stored.
 */
#include "ui/settings_notifier.h"

#include "ui/theme_presets.h"

#include <QLoggingCategory>

#include <algorithm>

using namespace Qt::StringLiterals;

Q_LOGGING_CATEGORY(settingsLog, "korvel.settings")

static constexpr double shortestTimeout = 10;
static constexpr double longestTimeout = 600;

// Calls the function with the stored name of every setting and its field.
template <typename Function> static void forEachField(Function function)
{
    // The names are keys in the store: after a renaming, what is stored under the old one is no
    // longer found.
    function("darkMode", &AppSettings::darkMode);
    function("activeThemeId", &AppSettings::activeThemeId);
    function("queryTimeout", &AppSettings::queryTimeout);
    function("autoFormat", &AppSettings::autoFormat);
    function("saveHistory", &AppSettings::saveHistory);
    function("maxRows", &AppSettings::maxRows);
    function("syncConnections", &AppSettings::syncConnections);
    function("syncKeys", &AppSettings::syncKeys);
    function("syncSshClients", &AppSettings::syncSshClients);
    function("syncStorageHosts", &AppSettings::syncStorageHosts);
    function("syncSavedQueries", &AppSettings::syncSavedQueries);
    function("language", &AppSettings::language);
}

// For example, 5 becomes 10, 45 stays and 900 becomes 600.
static double validTimeout(double seconds)
{
    return std::clamp(seconds, shortestTimeout, longestTimeout);
}

SettingsNotifier::SettingsNotifier(PreferencesStore &preferences, QObject *parent)
    : QObject(parent)
    , m_preferences(preferences)
{
    m_saveDelay.setSingleShot(true);
    // Each start begins the 300 ms anew: ten changes that are 50 ms apart lead to one save, 300 ms
    // after the last.
    m_saveDelay.setInterval(300);
    connect(&m_saveDelay, &QTimer::timeout, this, &SettingsNotifier::saveSettings);
    loadSettings();
}

void SettingsNotifier::loadSettings()
{
    forEachField([this](const char *name, auto field) {
        auto &setting = m_settings.*field;
        const QVariant stored = m_preferences.value(QString::fromLatin1(name));
        // Nothing is stored under this name, so the default of AppSettings stays.
        if (!stored.isValid())
            return;
        // The types must match exactly, as nothing is converted: a switch that is stored as the
        // text "true" is logged and keeps its default.
        if (stored.metaType() == QMetaType::fromType<std::decay_t<decltype(setting)>>())
            setting = stored.value<std::decay_t<decltype(setting)>>();
        else
            qCWarning(settingsLog, "Error loading %s setting: it is stored as %s", name,
                      stored.typeName());
    });
    // Copied before the corrections below, so that these count as changes and get written. A
    // corrected timeout starts no timer by itself and waits for the next save.
    m_stored = m_settings;
    // An early release sold a theme that no longer exists.
    if (m_settings.activeThemeId == "retired_theme"_L1) {
        m_settings.activeThemeId = themePresets().first().id;
        m_saveDelay.start();
    }
    m_settings.queryTimeout = validTimeout(m_settings.queryTimeout);
    qCInfo(settingsLog, "Settings loaded successfully: saveHistory=%s",
           m_settings.saveHistory ? "true" : "false");
}

void SettingsNotifier::saveSettings()
{
    // A direct call may come while the timer still runs, which would then only repeat the work.
    m_saveDelay.stop();
    // A switch that was turned on and off again within the delay equals the stored copy, and
    // nothing is written.
    if (m_settings == m_stored)
        return;
    // Only what this program changed: another one may have stored the rest meanwhile.
    forEachField([this](const char *name, auto field) {
        if (m_settings.*field != m_stored.*field)
            m_preferences.setValue(QString::fromLatin1(name), m_settings.*field);
    });
    const QString error = m_preferences.save();
    // After a failure the stored copy stays as it was, so the same fields still differ and the
    // next save tries them again. No timer is started for that here.
    if (!error.isEmpty()) {
        qCWarning(settingsLog, "Error in _saveSettings: %ls", qUtf16Printable(error));
        return;
    }
    m_stored = m_settings;
    qCInfo(settingsLog, "Settings saved successfully: saveHistory=%s",
           m_settings.saveHistory ? "true" : "false");
}

void SettingsNotifier::replace(AppSettings settings)
{
    // Equal settings neither signal nor restart the timer, so a control that writes back the value
    // it has just read sets nothing off.
    if (settings == m_settings)
        return;
    m_settings = std::move(settings);
    m_saveDelay.start();
    Q_EMIT changed();
}

template <typename Value>
void SettingsNotifier::change(Value AppSettings::*field, const Value &value)
{
    // The change is made on a copy, so that replace can still compare it with the settings in
    // force.
    AppSettings settings = m_settings;
    settings.*field = value;
    replace(std::move(settings));
}

void SettingsNotifier::setTheme(const QString &presetId)
{
    // Both fields change in one step, so no listener sees the darkness of one preset with the id
    // of another. The id is taken from the preset that was found, not from the argument.
    const ThemePreset &preset = themePreset(presetId);
    AppSettings settings = m_settings;
    settings.darkMode = preset.isDark;
    settings.activeThemeId = preset.id;
    replace(std::move(settings));
}

void SettingsNotifier::setDarkMode(bool dark)
{
    setTheme(firstThemePreset(dark).id);
}

void SettingsNotifier::setQueryTimeout(double seconds)
{
    // Limited before the comparison: with 600 in force, a request for 700 also gives 600 and
    // changes nothing.
    change(&AppSettings::queryTimeout, validTimeout(seconds));
}

void SettingsNotifier::setAutoFormat(bool on)
{
    change(&AppSettings::autoFormat, on);
}
void SettingsNotifier::setSaveHistory(bool on)
{
    change(&AppSettings::saveHistory, on);
}
void SettingsNotifier::setSyncConnections(bool on)
{
    change(&AppSettings::syncConnections, on);
}
void SettingsNotifier::setSyncKeys(bool on)
{
    change(&AppSettings::syncKeys, on);
}
void SettingsNotifier::setSyncSshClients(bool on)
{
    change(&AppSettings::syncSshClients, on);
}
void SettingsNotifier::setSyncStorageHosts(bool on)
{
    change(&AppSettings::syncStorageHosts, on);
}
void SettingsNotifier::setSyncSavedQueries(bool on)
{
    change(&AppSettings::syncSavedQueries, on);
}
void SettingsNotifier::resetSync()
{
    const AppSettings usual;
    // Each field goes through change on its own, so up to five signals may go out, while the
    // restarted timer gathers them into one save.
    for (const auto field :
         {&AppSettings::syncConnections, &AppSettings::syncKeys, &AppSettings::syncSshClients,
          &AppSettings::syncStorageHosts, &AppSettings::syncSavedQueries})
        change(field, usual.*field);
}
void SettingsNotifier::setLanguage(const QString &code)
{
    change(&AppSettings::language, code);
}
