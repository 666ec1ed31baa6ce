#pragma once

#include "ssh/profiles/route_form.h"
#include "store/profiles/connection_settings.h"

// One field that is wrong, by the name of its property, and the message below it.
struct FieldProblem
{
    QString field;
    QString text;

    bool operator==(const FieldProblem &) const = default;
};

// What stands in the fields of a ConnectionFormPage, and the rules among them. Fields that the
// engine does not use keep what was typed.
class ConnectionFormState : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(bool isNew READ isNew NOTIFY changed)
    Q_PROPERTY(QString engine READ engineText WRITE onEngineChanged NOTIFY changed)
    Q_PROPERTY(bool isSqlite READ isSqlite NOTIFY changed)
    Q_PROPERTY(QString name MEMBER m_name NOTIFY changed)

    Q_PROPERTY(QString host READ host WRITE setHost NOTIFY changed)
    Q_PROPERTY(QString port MEMBER m_port NOTIFY changed)
    Q_PROPERTY(QString database MEMBER m_database NOTIFY changed)
    Q_PROPERTY(QString databaseLabel READ databaseLabel NOTIFY changed)
    Q_PROPERTY(QString engineNote READ engineNote NOTIFY changed)
    Q_PROPERTY(bool offersAllDatabases READ canShowAllDatabases NOTIFY changed)
    Q_PROPERTY(
        bool allDatabases READ showsAllDatabases WRITE onShowAllDatabasesChanged NOTIFY changed)
    Q_PROPERTY(QString username MEMBER m_username NOTIFY changed)
    Q_PROPERTY(QString password MEMBER m_password NOTIFY changed)

    Q_PROPERTY(bool useSSL READ useSSL WRITE setUseSSL NOTIFY changed)
    Q_PROPERTY(bool sslAutoEnabled READ isSslAutoEnabled NOTIFY changed)
    Q_PROPERTY(QString sslMode READ sslMode WRITE setSslMode NOTIFY changed)
    Q_PROPERTY(QStringList sslModes READ sslModes NOTIFY changed)
    Q_PROPERTY(bool caCertificateRequired READ caCertificateRequired NOTIFY changed)
    Q_PROPERTY(QString caCertSource MEMBER m_caCertSource NOTIFY changed)
    Q_PROPERTY(QString caCertId MEMBER m_caCertId NOTIFY changed)
    Q_PROPERTY(QString caCertPath MEMBER m_caCertPath NOTIFY changed)
    Q_PROPERTY(bool savesCaCert MEMBER m_savesCaCert NOTIFY changed)
    Q_PROPERTY(QString caCertName MEMBER m_caCertName NOTIFY changed)

    Q_PROPERTY(bool createsFile READ createsFile WRITE setCreatesFile NOTIFY changed)
    Q_PROPERTY(QString filePath MEMBER m_filePath NOTIFY changed)
    Q_PROPERTY(QString folder READ folder WRITE setFolder NOTIFY changed)
    Q_PROPERTY(QString fileName READ fileName WRITE setFileName NOTIFY changed)

    Q_PROPERTY(RouteForm *route READ route CONSTANT)
    Q_PROPERTY(QString linkedSshClientId READ linkedSshClientId NOTIFY changed)

    Q_PROPERTY(QVariantMap errors READ errors NOTIFY errorsChanged)

    Q_PROPERTY(bool identityExpanded MEMBER m_identityExpanded NOTIFY expandedChanged)
    Q_PROPERTY(bool serverExpanded MEMBER m_serverExpanded NOTIFY expandedChanged)
    Q_PROPERTY(bool sslExpanded MEMBER m_sslExpanded NOTIFY expandedChanged)
    Q_PROPERTY(bool routeExpanded MEMBER m_routeExpanded NOTIFY expandedChanged)

    Q_PROPERTY(bool isSaving READ isSaving NOTIFY busyChanged)
    Q_PROPERTY(bool isTesting READ isTesting NOTIFY busyChanged)
    Q_PROPERTY(bool isChanged READ isChanged NOTIFY changed)

public:
    explicit ConnectionFormState(QObject *parent = nullptr);

    // Fills all fields. Settings without an id are a new connection.
    void load(const ConnectionSettings &settings);
    // What the fields say, for a test and for a save alike. Wrong ports are 0.
    ConnectionSettings settings() const;

    // All that is wrong with the fields in use, in the order in which they stand.
    QList<FieldProblem> problems() const;
    // Shows the problems below their fields, for which closed sections open. True when there are
    // none.
    bool validate();
    void showProblem(const QString &field, const QString &text);

    // The next save stores a new connection: the edited one was deleted.
    void forgetId();
    // An empty id takes the link away and leaves the fields alone.
    void linkSshClient(const QString &clientId, const RouteSettings &route);
    bool isRouteChanged() const; // since it was loaded or linked

    bool isNew() const { return m_id.isEmpty(); }
    const EngineType &engine() const { return m_engine; }
    QString engineText() const { return m_engine.text(); }
    void onEngineChanged(const QString &type);
    bool isSqlite() const { return m_engine.isFile(); }

    QString host() const { return m_host; }
    void setHost(const QString &host);
    QString databaseLabel() const { return databaseFieldLabel(m_engine); }
    QString engineNote() const { return QString::fromLatin1(m_engine.row().note); }
    bool canShowAllDatabases() const { return offersAllDatabases(m_engine); }
    bool showsAllDatabases() const { return m_allDatabases && canShowAllDatabases(); }
    void onShowAllDatabasesChanged(bool all);

    bool useSSL() const { return m_useSSL; }
    void setUseSSL(bool use);
    bool isSslAutoEnabled() const
    {
        return m_sslAutoEnabled && m_engine.row().managedCloudSsl; // the engine may be another now
    }
    QString sslMode() const { return sslModeWhileOn(m_engine, m_sslMode); }
    void setSslMode(const QString &mode);
    QStringList sslModes() const { return sslModesWhileOn(m_engine); }
    bool caCertificateRequired() const;
    bool importsCaCert() const;
    QString caCertName() const { return m_caCertName; }

    bool createsFile() const { return m_createsFile; }
    void setCreatesFile(bool creates);
    QString filePath() const { return m_filePath.trimmed(); }
    QString folder() const { return m_folder; }
    void setFolder(const QString &folder);
    QString fileName() const { return m_fileName; }
    void setFileName(const QString &name);

    RouteForm *route() { return &m_route; }
    QString linkedSshClientId() const { return m_linkedSshClientId; }

    QVariantMap errors() const { return m_errors; }

    bool isSaving() const { return m_isSaving; }
    void setSaving(bool saving);
    bool isTesting() const { return m_isTesting; }
    void setTesting(bool testing);
    bool isBusy() const { return m_isSaving || m_isTesting; }
    bool isChanged() const
    {
        return settings() != m_loaded || m_route.savesKeys() || m_savesCaCert;
    }

Q_SIGNALS:
    void changed();
    void errorsChanged();
    void expandedChanged();
    void busyChanged();
    // The messages stand: the first wrong field wants the focus.
    void problemsShown();
    void saved(const QString &profileId);

private:
    void checkManagedCloudSsl();
    void updateSqliteTargetPath();
    void openSectionOf(const QString &field);
    QVariant valueOf(const QString &field) const;
    void setErrors(const QVariantMap &errors);
    void dropErrorsOfEditedFields();
    void noteNewerAddress();
    QList<FieldProblem> serverProblems() const;
    QList<FieldProblem> fileProblems() const;

    QString m_id;
    QString m_folderId;
    EngineType m_engine;
    QString m_name;
    QString m_host;
    QString m_port;
    QString m_database;
    // As noteNewerAddress() has last seen them.
    QString m_seenHost;
    QString m_seenPort;
    QString m_seenDatabase;
    bool m_isHostNewer = false; // than a connect descriptor in the field of the database
    bool m_isPortNewer = false;
    bool m_allDatabases = false;
    QString m_username;
    QString m_password;

    bool m_useSSL = false;
    bool m_sslAutoEnabled = false;
    QString m_sslMode;
    QString m_caCertSource;
    QString m_caCertId;
    QString m_caCertPath;
    bool m_savesCaCert = false;
    QString m_caCertName;

    bool m_createsFile = false;
    QString m_filePath;
    QString m_folder;
    QString m_fileName = QStringLiteral("new_database.db");

    RouteForm m_route;
    RouteSettings m_loadedRoute;
    QString m_linkedSshClientId;
    ConnectionSettings m_loaded;

    QVariantMap m_errors;
    QVariantMap m_wrongValues; // what stood in the fields when their errors were found

    bool m_identityExpanded = true;
    bool m_serverExpanded = true;
    bool m_sslExpanded = false;
    bool m_routeExpanded = false;
    bool m_isSaving = false;
    bool m_isTesting = false;
};

// Hosts of database services that take encrypted connections only.
bool isManagedCloudHost(const QString &host);
