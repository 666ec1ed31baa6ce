/*
 * Holds what is typed into a connection form, converts it from and to ConnectionSettings and
 * checks it. load() fills the fields and takes the snapshots with which later edits are compared;
 * settings() builds the trimmed result for tests and saves. Edits emit changed(), to which the
 * object itself listens, to note whether host or port is newer than a connect descriptor and to
 * drop the errors of edited fields. validate() collects the problems, stores them by field name
 * and opens the sections they belong to.
 */
#include "connections/connection_form_state.h"

#include "sql/connect_descriptor.h"
#include "ui/file_paths.h"

#include <QRegularExpression>
#include <QStandardPaths>

using namespace Qt::StringLiterals;

// The entries may stand anywhere in the host and in any case, so a port typed behind the name does
// no harm. Each begins with a dot: the bare domain without a name before it does not match.
bool isManagedCloudHost(const QString &host)
{
    static constexpr QLatin1StringView managedCloudHostSuffixes[] = {
        ".database.azure.com"_L1,  ".sql.goog"_L1,           ".oraclecloud.com"_L1,
        ".rds.aliyuncs.com"_L1,    ".ondigitalocean.com"_L1, ".neon.tech"_L1,
        ".supabase.co"_L1,         ".supabase.com"_L1,       ".aivencloud.com"_L1,
        ".cockroachlabs.cloud"_L1, ".psdb.cloud"_L1,         ".tidbcloud.com"_L1,
        ".yugabyte.cloud"_L1,      ".render.com"_L1,         ".timescale.com"_L1,
    };
    return std::ranges::any_of(managedCloudHostSuffixes, [&](QLatin1StringView suffix) {
        return host.contains(suffix, Qt::CaseInsensitive);
    });
}

ConnectionFormState::ConnectionFormState(QObject *parent)
    : QObject(parent)
{
    connect(this, &ConnectionFormState::changed, this, &ConnectionFormState::noteNewerAddress);
    connect(this, &ConnectionFormState::changed, this,
            &ConnectionFormState::dropErrorsOfEditedFields);
    // Edits of the route count as edits of the form, so isChanged is read again and an error at
    // useSSH can go.
    connect(&m_route, &RouteForm::changed, this, &ConnectionFormState::changed);
    load({});
}

void ConnectionFormState::load(const ConnectionSettings &settings)
{
    m_id = settings.id;
    m_folderId = settings.folderId;
    m_engine = settings.engine;
    m_name = settings.name;
    m_host = settings.host;
    // A new connection gets the usual port of its engine, whatever the settings say. A stored port
    // of 0 shows as an empty field.
    const int port = m_id.isEmpty() ? defaultPortForEngine(m_engine) : settings.port;
    m_port = port == 0 ? QString() : QString::number(port);
    m_database = settings.database;
    m_allDatabases = settings.allDatabases;
    m_username = settings.username;
    m_password = settings.password;

    m_useSSL = settings.useSSL;
    m_sslMode = settings.sslMode;
    m_caCertSource = settings.caCertSource;
    m_caCertId = settings.caCertId;
    m_caCertPath = settings.caCertPath;

    m_folder = QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation);
    if (isSqlite() && !settings.database.isEmpty()) {
        m_filePath = settings.database;
        m_fileName = fileNameOfPath(m_filePath);
        // With the name a.db, "/data/a.db" leaves "/data/" and then "/data". For "/a.db" the
        // single slash stays, as it is the root folder itself.
        m_folder = m_filePath.chopped(m_fileName.size());
        if (m_folder.size() > 1)
            m_folder.chop(1);
        // The path now stands in the file fields; left here, it would turn up as a database name
        // after a switch to a server engine.
        m_database.clear();
    }

    m_route.setSettings(settings.route, settings.useSSH);
    // Read back from the route form instead of copied from the argument, so isRouteChanged()
    // compares two results of the same conversion.
    m_loadedRoute = m_route.settings();
    m_linkedSshClientId = settings.useSSH ? settings.linkedSshClientId : QString();

    m_sslExpanded = m_useSSL;
    m_routeExpanded = settings.useSSH || settings.route.useJumpHost || settings.route.useProxy;
    Q_EMIT expandedChanged();
    setErrors({});
    // Needs the engine, the host and m_useSSL in place, and must precede the snapshot below, or
    // encryption switched on here would count as an edit.
    checkManagedCloudSsl();
    // The loaded address counts as seen. Otherwise the changed() below would take host and port
    // for newly typed and put them over a loaded descriptor.
    m_seenHost = m_host;
    m_seenPort = m_port;
    m_seenDatabase = m_database;
    m_isHostNewer = m_isPortNewer = false;
    // Taken from the fields, not from the argument, so that trimming and the usual port do not
    // make a fresh form look changed.
    m_loaded = this->settings();
    Q_EMIT changed();
}

ConnectionSettings ConnectionFormState::settings() const
{
    ConnectionSettings settings;
    settings.id = m_id;
    settings.folderId = m_folderId;
    settings.engine = m_engine;
    settings.name = m_name.trimmed();
    // The server fields may still hold text from another engine; for a file they are left out of
    // the result, though not cleared in the form.
    if (isSqlite()) {
        settings.database = filePath();
    } else {
        settings.host = m_host.trimmed();
        settings.port = portFromText(m_port);
        settings.allDatabases = showsAllDatabases();
        settings.database = m_database.trimmed();
        settings.username = m_username.trimmed();
        // Not trimmed, unlike its neighbours: spaces can be part of a password.
        settings.password = m_password;
    }
    settings.useSSL = m_useSSL;
    settings.sslMode = sslModeToStore(m_engine, m_useSSL, m_sslMode);
    settings.caCertSource = m_caCertSource;
    settings.caCertId = m_caCertId;
    settings.caCertPath = m_caCertPath.trimmed();
    settings.useSSH = m_route.useSSH();
    settings.route = m_route.settings();
    settings.linkedSshClientId = m_linkedSshClientId;
    // A database field can hold a whole connect descriptor with its own host and port. If it names
    // host a and port 1521 and the user then types host b, only the host is replaced. An empty
    // host or a wrong port, which is 0, leaves the descriptor's value.
    auto descriptor = isSqlite() ? std::nullopt : ConnectDescriptor::fromText(settings.database);
    if (descriptor && (m_isHostNewer || m_isPortNewer)) {
        if (m_isHostNewer && !settings.host.isEmpty())
            descriptor->host = settings.host;
        if (m_isPortNewer && settings.port != 0)
            descriptor->port = QString::number(settings.port);
        settings.database = descriptor->text();
    }
    // Has to follow the replacement above, so that it reads the descriptor with the newer host and
    // port.
    settings.readConnectDescriptor();
    return settings;
}

// What was typed last holds.
void ConnectionFormState::noteNewerAddress()
{
    // Each exchange stores the present text and compares it with the one before. The database
    // comes first: a newly typed one outdoes earlier edits of host and port, while the lines below
    // can mark later ones again.
    if (std::exchange(m_seenDatabase, m_database) != m_database)
        m_isHostNewer = m_isPortNewer = false;
    // With |= the mark outlasts signals in which the host did not move, and the exchange runs even
    // when the mark is already set.
    m_isHostNewer |= std::exchange(m_seenHost, m_host) != m_host;
    m_isPortNewer |= std::exchange(m_seenPort, m_port) != m_port;
}

static const QStringList sqliteExtensions{u"db"_s, u"sqlite"_s, u"sqlite3"_s, u"db3"_s};

static void addFileNameProblem(QList<FieldProblem> &problems, const QString &field,
                               const QString &name, const QString &missingText)
{
    if (name.trimmed().isEmpty())
        problems.append({field, missingText});
    else if (!hasAllowedExtension(name.trimmed(), sqliteExtensions))
        problems.append(
            {field, u"SQLite file must have a valid extension (.db, .sqlite, .sqlite3, .db3)"_s});
}

QList<FieldProblem> ConnectionFormState::fileProblems() const
{
    QList<FieldProblem> problems;
    // An existing file is judged by its path alone. For a new one folder and name are checked
    // apart, so each message stands below its own field.
    if (!m_createsFile) {
        addFileNameProblem(problems, u"filePath"_s, m_filePath, u"SQLite file path is required"_s);
        return problems;
    }
    if (m_folder.trimmed().isEmpty())
        problems.append({u"folder"_s, u"Database folder is required"_s});
    addFileNameProblem(problems, u"fileName"_s, m_fileName, u"Database name is required"_s);
    return problems;
}

static QString portProblem(const QString &text)
{
    // Separates text that is no number from a number out of range: "abc" fails here, while "70000"
    // passes and is refused by portFromText() below.
    static const QRegularExpression integer(u"^[+-]?\\d+$"_s);
    if (text.isEmpty())
        return u"Port is required"_s;
    if (!integer.match(text).hasMatch())
        return u"Port must be a valid number"_s;
    return portFromText(text) == 0 ? u"Invalid port number (1-65535)"_s : QString();
}

QList<FieldProblem> ConnectionFormState::serverProblems() const
{
    QList<FieldProblem> problems;
    // The host is asked of settings(), after the connect descriptor was read, while the port is
    // checked as typed.
    if (settings().host.isEmpty())
        problems.append({u"host"_s, u"Host is required"_s});
    if (const QString text = portProblem(m_port.trimmed()); !text.isEmpty())
        problems.append({u"port"_s, text});
    if (!m_engine.row().namesService && !showsAllDatabases() && m_database.trimmed().isEmpty())
        problems.append({u"database"_s, databaseLabel() + u" is required"_s});
    return problems;
}

QList<FieldProblem> ConnectionFormState::problems() const
{
    QList<FieldProblem> problems;
    if (m_name.trimmed().isEmpty())
        problems.append({u"name"_s, u"Connection name is required"_s});
    // A file uses neither server nor route, so what is left in those fields cannot block it.
    if (isSqlite())
        return problems + fileProblems();
    problems += serverProblems();
    // A route problem without a field of its own is shown at the switch useSSH.
    for (const RouteProblem &problem : m_route.problems())
        problems.append({problem.field.isEmpty() ? u"useSSH"_s : problem.field, problem.text});
    return problems;
}

bool ConnectionFormState::validate()
{
    const QList<FieldProblem> found = problems();
    if (!isSqlite())
        m_route.validateConnectionRoute();
    QVariantMap errors;
    for (const auto &[field, text] : found) {
        // Names with a dot belong to the route form, which shows its problems itself; their
        // section is opened here all the same. If a field has several problems, the last text
        // stays in the map.
        if (!field.contains(u'.'))
            errors.insert(field, text);
        openSectionOf(field);
    }
    setErrors(errors);
    if (!found.isEmpty())
        Q_EMIT problemsShown();
    return found.isEmpty();
}

void ConnectionFormState::showProblem(const QString &field, const QString &text)
{
    // Everything before the last dot: "jump.password" gives "jump", "port" gives an empty text.
    // Any other place than "jump" goes to the server's login.
    const QString place = field.section(u'.', 0, -2);
    if (place.isEmpty()) {
        // Replaces the whole map, so earlier messages in this form disappear.
        setErrors({{field, text}});
    } else {
        QObject *login = place == "jump"_L1 ? m_route.jump() : m_route.server();
        login->setProperty("errors", QVariantMap{{field.section(u'.', -1), text}});
    }
    openSectionOf(field);
    Q_EMIT problemsShown();
}

void ConnectionFormState::openSectionOf(const QString &field)
{
    if (field == "name"_L1)
        m_identityExpanded = true;
    else if (field.startsWith("caCert"_L1))
        m_sslExpanded = true;
    else if (field.contains(u'.') || field == "useSSH"_L1)
        m_routeExpanded = true;
    else
        m_serverExpanded = true;
    Q_EMIT expandedChanged();
}

QVariant ConnectionFormState::valueOf(const QString &field) const
{
    // useSSH is a property of the route form, not of this object; property() would find nothing
    // under that name.
    return field == "useSSH"_L1 ? QVariant(m_route.useSSH())
                                : property(field.toLatin1().constData());
}

void ConnectionFormState::setErrors(const QVariantMap &errors)
{
    m_errors = errors;
    m_wrongValues.clear();
    // Keeps the value each error was found with. Without it, dropErrorsOfEditedFields() could not
    // tell an edited field from an untouched one.
    for (auto error = errors.keyBegin(); error != errors.keyEnd(); ++error)
        m_wrongValues.insert(*error, valueOf(*error));
    Q_EMIT errorsChanged();
}

// Nothing is called wrong while it is being typed.
void ConnectionFormState::dropErrorsOfEditedFields()
{
    // Runs after every change of any field, so it compares values instead of asking which field
    // moved. An error once dropped does not return when the old text is typed again.
    const auto isEdited = [this](const auto &error) {
        return valueOf(error.key()) != m_wrongValues.value(error.key());
    };
    if (m_errors.removeIf(isEdited) > 0)
        Q_EMIT errorsChanged();
}

void ConnectionFormState::forgetId()
{
    m_id.clear();
    Q_EMIT changed();
}

void ConnectionFormState::linkSshClient(const QString &clientId, const RouteSettings &route)
{
    m_linkedSshClientId = clientId;
    if (!clientId.isEmpty()) {
        // Linking switches the tunnel on and makes the client's route the new base of comparison,
        // so only edits after it count in isRouteChanged(). Without an id, route and base stay.
        m_route.setSettings(route, true);
        m_loadedRoute = m_route.settings();
    }
    Q_EMIT changed();
}

bool ConnectionFormState::isRouteChanged() const
{
    return m_route.settings() != m_loadedRoute;
}

void ConnectionFormState::onEngineChanged(const QString &type)
{
    const auto engine = EngineType::fromText(type);
    // Without this return, choosing the same engine again would overwrite a port the user has
    // typed.
    if (engine == m_engine)
        return;
    m_engine = engine;
    // The port always follows the new engine, even if another was typed; the host and the names
    // stay.
    m_port = QString::number(defaultPortForEngine(engine));
    if (engine.row().namesService)
        m_allDatabases = false;
    if (isSqlite()) {
        m_useSSL = false;
        m_sslAutoEnabled = false;
        m_route.turnTunnelOff();
        m_sslExpanded = false;
        m_routeExpanded = false;
        Q_EMIT expandedChanged();
    }
    // The messages were found by the rules of the former engine and may name fields that are no
    // longer in use.
    setErrors({});
    Q_EMIT changed();
}

void ConnectionFormState::setHost(const QString &host)
{
    if (host == m_host)
        return;
    m_host = host;
    // Before the signal, so that whoever reads the form on changed() finds the host and its
    // encryption in agreement.
    checkManagedCloudSsl();
    Q_EMIT changed();
}

void ConnectionFormState::checkManagedCloudSsl()
{
    if (!m_engine.row().managedCloudSsl)
        return;
    // Leaving such a host takes away only the mark of automatic switching; encryption stays on. If
    // it was on already, the mark is not set.
    if (!isManagedCloudHost(m_host)) {
        m_sslAutoEnabled = false;
    } else if (!m_useSSL) {
        m_useSSL = true;
        m_sslAutoEnabled = true;
        m_sslExpanded = true;
        Q_EMIT expandedChanged();
    }
}

void ConnectionFormState::onShowAllDatabasesChanged(bool all)
{
    if (all == m_allDatabases)
        return;
    m_allDatabases = all;
    // What the user has named stays behind the ticked box: it says where to connect.
    const QString usual = defaultDatabaseForEngine(m_engine);
    // Only the usual name is cleared and put back. With "sales" in the field, ticking and
    // unticking changes nothing; an empty field gets the usual name on unticking.
    if (all && m_database == usual)
        m_database.clear();
    else if (!all && m_database.isEmpty())
        m_database = usual;
    Q_EMIT changed();
}

void ConnectionFormState::setUseSSL(bool use)
{
    m_useSSL = use;
    // From here on the setting is the user's own choice, no longer an automatic one. Switching off
    // also forgets the certificate's path, but not the id of a saved one.
    m_sslAutoEnabled = false;
    if (!use)
        m_caCertPath.clear();
    Q_EMIT changed();
}

void ConnectionFormState::setSslMode(const QString &mode)
{
    m_sslMode = mode;
    Q_EMIT changed();
}

bool ConnectionFormState::caCertificateRequired() const
{
    const QString mode = sslMode();
    // Asks the mode in effect for the engine, not the stored text. Modes such as "verify-ca" and
    // "verify-full" both match.
    return mode.startsWith("verify"_L1);
}

bool ConnectionFormState::importsCaCert() const
{
    // A certificate from the saved ones needs no import, and without a path there is nothing to
    // import.
    return !isSqlite() && m_useSSL && m_caCertSource != "saved"_L1 && m_savesCaCert
        && !m_caCertPath.trimmed().isEmpty();
}

void ConnectionFormState::setCreatesFile(bool creates)
{
    m_createsFile = creates;
    updateSqliteTargetPath();
}

void ConnectionFormState::setFolder(const QString &folder)
{
    m_folder = folder;
    updateSqliteTargetPath();
}

void ConnectionFormState::setFileName(const QString &name)
{
    m_fileName = name;
    updateSqliteTargetPath();
}

void ConnectionFormState::updateSqliteTargetPath()
{
    // The setters of folder, name and createsFile all end here and leave the signal to this
    // method. For an existing file the path stays as typed.
    if (m_createsFile) {
        const QString folder = m_folder.trimmed();
        const QString name = m_fileName.trimmed();
        // "/data" and "/data/" both give "/data/new_database.db" while the name is empty;
        // fileProblems() still reports the missing name. Without a folder the path is empty.
        m_filePath = folder.isEmpty() ? QString()
                                      : folder + (folder.endsWith(u'/') ? u""_s : u"/"_s)
                + (name.isEmpty() ? u"new_database.db"_s : name);
    }
    Q_EMIT changed();
}

void ConnectionFormState::setSaving(bool saving)
{
    // Being busy has a signal of its own, so it does not set off the work tied to changed().
    m_isSaving = saving;
    Q_EMIT busyChanged();
}

void ConnectionFormState::setTesting(bool testing)
{
    m_isTesting = testing;
    Q_EMIT busyChanged();
}
