#include "connections/save_connection_form.h"

#include "connections/connection_form_state.h"
#include "connections/form_files.h"
#include "flow/flow.h"
#include "flow/on_worker.h"
#include "ssh/profiles/key_import.h"
#include "store/store_holders.h"
#include "ui/module_file.h"
#include "ui/ui_holders.h"

using namespace Qt::StringLiterals;

// Ends the save with a message below the field.
struct FieldRefused
{
    QString field;
    QString text;
};

static QString nameOr(const QString &typed, const QString &words, const ConnectionSave &save)
{
    return typed.trimmed().isEmpty() ? words + save.connection.name : typed.trimmed();
}

static QCoro::Task<void> importRouteKeys(RouteForm *form, ConnectionSave *save)
{
    const KeyImport import = co_await importKeys(form, save->connection.name);
    if (!import.error.isEmpty())
        throw FieldRefused{import.wrongField, import.error};
    save->connection.route = import.route;
    save->newKeys += import.newKeys;
    save->routeChanged |= !import.newKeys.isEmpty();
}

static QCoro::Task<void> importCaCertificate(QString typedName, ConnectionSave *save)
{
    ConnectionSettings &connection = save->connection;
    const QString name = nameOr(typedName, u"Cert for "_s, *save);
    const QString path = connection.caCertPath;
    const auto read = [path] { return readCertificateFile(path); };
    const CertificateFile file = co_await onWorker(read);
    if (!file.error.isEmpty())
        throw FieldRefused{u"caCertPath"_s, file.error};
    connection.caCertSource = u"saved"_s;
    connection.caCertId = generateUuidV4();
    save->newKeys.append({{"id"_L1, connection.caCertId},
                          {"name"_L1, name},
                          {"key_type"_L1, u"CA Certificate"_s},
                          {"private_key"_L1, file.pem},
                          {"passphrase"_L1, u""_s}});
}

// False when the user cancelled.
static QCoro::Task<bool> askForLinkedProfiles(ConnectionSave *save, UiHolders &ui)
{
    auto asked = ui.dialogs.open(moduleFile(u"Connections", u"LinkedProfilesPrompt"));
    const QVariant answer = co_await std::move(asked);
    const QVariantMap choices = answer.toMap();
    save->createSshClient = choices.value(u"ssh"_s).toBool();
    save->createSftpProfile = choices.value(u"sftp"_s).toBool();
    co_return !choices.isEmpty();
}

static QCoro::Task<bool> createNewFile(QString path, UiHolders &ui)
{
    const auto create = [path] { return createDatabaseFile(path); };
    const QString error = co_await onWorker(create);
    if (error.isEmpty())
        co_return true;
    const QString text
        = u"Failed to create SQLite database file at:\n%1\n\nError: %2"_s.arg(path, error);
    co_await ui.dialogs.tell(u"Error Creating Database"_s, text);
    co_return false;
}

static QString store(ConnectionFormState *form, ConnectionSave save,
                     ConnectionFormServices services)
{
    const SavedConnection saved = services.store.connections.saveConnection(std::move(save));
    switch (saved.result.outcome) {
    case WriteResult::Ok:
        return saved.connection.id;
    case WriteResult::Gone:
        form->forgetId();
        services.ui.snackBar.show(
            u"This connection was deleted meanwhile. Save again to store it as a new one."_s,
            SnackBar::Danger);
        break;
    case WriteResult::Failed:
        services.ui.snackBar.show(u"The connection was not saved: "_s + saved.result.errorText,
                                  SnackBar::Danger);
        break;
    }
    return {};
}

QCoro::Task<QString> saveConnectionForm(ConnectionFormState *form, ConnectionFormServices services)
{
    ConnectionSave save;
    save.connection = form->settings();
    save.routeChanged = form->isRouteChanged();
    const ConnectionSettings &connection = save.connection;

    if (connection.engine.isFile() && form->createsFile()) {
        const bool isCreated
            = co_await whileAlive(form, createNewFile(connection.database, services.ui));
        if (!isCreated)
            co_return QString();
    }
    if (form->isNew() && connection.useSSH) {
        save.createSftpProfile = true;
        if (connection.linkedSshClientId.isEmpty()) {
            const bool isAnswered
                = co_await whileAlive(form, askForLinkedProfiles(&save, services.ui));
            if (!isAnswered)
                co_return QString();
        }
    }
    try {
        if (connection.useSSH)
            co_await whileAlive(form, importRouteKeys(form->route(), &save));
        if (form->importsCaCert())
            co_await whileAlive(form, importCaCertificate(form->caCertName(), &save));
    } catch (const FieldRefused &refused) {
        form->showProblem(refused.field, refused.text);
        co_return QString();
    }
    co_return store(form, std::move(save), services);
}
