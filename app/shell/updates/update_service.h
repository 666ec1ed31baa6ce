#pragma once

#include "shell/updates/update_manifest.h"
#include "ui/engine_objects.h"

#include <QCoroTask>
#include <QObject>
#include <QtQml/qqmlregistration.h>

class AppEnvironment;
class ExternalLinks;
class PackageInformation;
class PreferencesStore;
class QNetworkAccessManager;

// What is known of newer versions. Replaced whole.
struct UpdateCheckState
{
    enum Outcome { NotChecked, Failed, UpToDate, Skipped, Available };

    Outcome outcome = NotChecked;
    bool isChecking = false;
    bool forceUpdate = false; // only with an update that can be had
    UpdateManifest manifest; // of the last check that worked
    QString error; // of the last one, if it failed
};

// Asks the makers' address for the newest version, and hands the address of that to the user's
// browser. It never downloads or starts anything itself. A copy of the program that knows no
// address asks nobody.
class UpdateService : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON
    Q_PROPERTY(bool isEnabled READ isEnabled NOTIFY changed)
    Q_PROPERTY(int outcome READ outcome NOTIFY changed)
    Q_PROPERTY(bool isChecking READ isChecking NOTIFY changed)
    Q_PROPERTY(bool forceUpdate READ forceUpdate NOTIFY changed)
    Q_PROPERTY(QString latestVersion READ latestVersion NOTIFY changed)
    Q_PROPERTY(QString releaseNotes READ releaseNotes NOTIFY changed)
    // Of the address that the browser would open, as it is sent: a name that only looks like a
    // known one shows. Empty without an address.
    Q_PROPERTY(QString downloadHost READ downloadHost NOTIFY changed)

public:
    enum Outcome {
        NotChecked = UpdateCheckState::NotChecked,
        Failed = UpdateCheckState::Failed,
        UpToDate = UpdateCheckState::UpToDate,
        Skipped = UpdateCheckState::Skipped,
        Available = UpdateCheckState::Available
    };
    Q_ENUM(Outcome)

    UpdateService(const AppEnvironment &environment, const PackageInformation *package,
                  PreferencesStore &preferences, ExternalLinks &links);
    ~UpdateService() override;
    static UpdateService *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<UpdateService>(engine);
    }

    const UpdateCheckState &state() const { return m_state; }
    bool isEnabled() const { return !manifestUrl().isEmpty(); }
    int outcome() const { return m_state.outcome; }
    bool isChecking() const { return m_state.isChecking; }
    bool forceUpdate() const { return m_state.forceUpdate; }
    QString latestVersion() const { return m_state.manifest.latestVersion; }
    QString releaseNotes() const { return m_state.manifest.releaseNotes; }
    QString downloadHost() const;

    // Never fails: the state tells how it went. A check that the user asks for also finds the
    // version that was skipped. The last check counts, whenever earlier ones are answered.
    QCoro::Task<void> checkForUpdates(bool manual);
    // The present version is not offered again, but by a check that the user asks for.
    Q_INVOKABLE void skipVersion();
    Q_INVOKABLE void openDownloadUrl();

Q_SIGNALS:
    void changed();

private:
    QUrl manifestUrl() const;
    void judge(const UpdateManifest &manifest, bool manual);
    void setState(const UpdateCheckState &state);

    const AppEnvironment &m_environment;
    const RunningVersion m_running;
    PreferencesStore &m_preferences;
    ExternalLinks &m_links;
    std::unique_ptr<QNetworkAccessManager> m_network; // made for the first check
    UpdateCheckState m_state;
    int m_checks = 0;
};
