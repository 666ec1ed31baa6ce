#pragma once

#include "store/profiles/profile_list_page_state.h"
#include "ui/engine_objects.h"

class StorageHostsNotifier;
class WorkspaceSessionsNotifier;

// The list page of the file stores.
class StorageListPageState : public ProfileListPageState
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    StorageListPageState(StorageHostsNotifier &hosts, FoldersNotifier &folders,
                         WorkspaceSessionsNotifier &sessions);
    static StorageListPageState *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<StorageListPageState>(engine);
    }

protected:
    WriteResult deleteProfile(const QString &id) override;

private:
    StorageHostsNotifier &m_hosts;
};

// Of a protocol's badge; transparent: the theme's accent.
QColor storageProtocolColor(const QString &protocol);
