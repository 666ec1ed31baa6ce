#pragma once

#include "connections/connection_form_state.h"
#include "connections/save_connection_form.h"
#include "ui/engine_objects.h"

#include <QVariantList>

// What a ConnectionFormPage shows beside its fields, and what its buttons do.
class ConnectionFormActions : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON
    // Entries of an AppComboBox.
    Q_PROPERTY(QVariantList sshClients READ sshClients NOTIFY listsChanged)
    Q_PROPERTY(bool hasUnreadableSshClients READ hasUnreadableSshClients NOTIFY listsChanged)
    Q_PROPERTY(QVariantList certificates READ certificates NOTIFY listsChanged)
    // Whether saved connections can reach the user's other devices.
    Q_PROPERTY(bool canSync READ canSync CONSTANT)

public:
    explicit ConnectionFormActions(ConnectionFormServices services);
    static ConnectionFormActions *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<ConnectionFormActions>(engine);
    }

    QVariantList sshClients() const;
    bool hasUnreadableSshClients() const;
    QVariantList certificates() const;
    bool canSync() const;
    // For a profile with the given engine.
    Q_INVOKABLE QVariantList engines(const QString &current) const;

    // Fills the form with a stored connection; an empty id stands for a new one.
    Q_INVOKABLE void edit(ConnectionFormState *form, const QString &profileId) const;
    // An empty id keeps the route and takes the link away.
    Q_INVOKABLE void applySshClientProfile(ConnectionFormState *form,
                                           const QString &clientId) const;
    // How many other profiles follow the form's route.
    Q_INVOKABLE int countSharedWith(ConnectionFormState *form) const;

    Q_INVOKABLE void pickSqliteFolder(ConnectionFormState *form);
    Q_INVOKABLE void startConnectionTest(ConnectionFormState *form);
    // Ends with the form's signal saved(). A new connection is opened, unless it was wanted by the
    // page that opened the form.
    Q_INVOKABLE void saveConnectionForm(ConnectionFormState *form, bool returnSavedProfile);

Q_SIGNALS:
    void listsChanged();

private:
    bool validate(ConnectionFormState *form) const;
    QCoro::Task<void> pickFolder(ConnectionFormState *form);
    QCoro::Task<void> test(ConnectionFormState *form);
    QCoro::Task<void> save(ConnectionFormState *form, bool opensSession);

    const ConnectionFormServices m_services;
};
