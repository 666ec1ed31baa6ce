#pragma once

#include "storage/profiles/storage_host_form_state.h"
#include "storage/storage_connector.h"
#include "ui/engine_objects.h"

#include <QCoroTask>

class SessionOpeners;
struct StoreHolders;
struct UiHolders;

// What the buttons of a StorageHostFormPage do.
class StorageHostFormActions : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON
    // What the user chooses a new store from: with name, description, badge and isSftp.
    Q_PROPERTY(QVariantList kinds READ kinds CONSTANT)

public:
    StorageHostFormActions(StoreHolders &store, const StorageConnector &connector,
                           SessionOpeners &openers, UiHolders &ui);
    static StorageHostFormActions *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<StorageHostFormActions>(engine);
    }

    static QVariantList kinds();
    // Fills the form with a stored profile.
    Q_INVOKABLE void edit(StorageHostFormState *form, const QString &profileId) const;
    Q_INVOKABLE void testConnection(StorageHostFormState *form);
    // Ends with the form's signal saved(). A new store is opened, unless it was wanted by the page
    // that opened the form.
    Q_INVOKABLE void save(StorageHostFormState *form, bool returnSavedProfile);

private:
    QCoro::Task<void> test(StorageHostFormState *form);

    StoreHolders &m_store;
    const StorageConnector &m_connector;
    SessionOpeners &m_openers;
    UiHolders &m_ui;
};
