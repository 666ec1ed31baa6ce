#pragma once

#include "ui/engine_objects.h"

#include <QtQml/qqmlregistration.h>

#include <functional>

class QueryHistoryNotifier;
struct StoreHolders;

// Deletes chosen kinds of saved data for good.
class ClearAppData : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON
    // Deleted profiles go from the user's account too.
    Q_PROPERTY(bool isCloudLinked READ isCloudLinked NOTIFY isCloudLinkedChanged)

public:
    // As SavedKind, for views.
    enum Kind {
        Connections = 1,
        SshClients = 2,
        StorageHosts = 4,
        QueryHistory = 8,
        SavedQueries = 16,
        KnownHosts = 32,
        AllKinds = 63
    };
    Q_ENUM(Kind)

    // The last function deletes what is kept outside of the local store; it runs when
    // everything goes.
    ClearAppData(StoreHolders &store, QueryHistoryNotifier &history,
                 std::function<void()> wipeRest);
    static ClearAppData *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<ClearAppData>(engine);
    }

    bool isCloudLinked() const;

    // Answers what failed, and then nothing was deleted; else an empty text.
    Q_INVOKABLE QString clearSelected(int kinds, bool everything);

Q_SIGNALS:
    void isCloudLinkedChanged();

private:
    void readListsAgain();

    StoreHolders &m_store;
    QueryHistoryNotifier &m_history;
    const std::function<void()> m_wipeRest;
};
