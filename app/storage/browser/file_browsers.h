#pragma once

#include "storage/browser/file_browser_actions.h"
#include "storage/browser/file_browser_state.h"
#include "ui/engine_objects.h"

class WorkspaceSessionsNotifier;

// The browsers of the open storage tabs. Each is made when its page first asks for it, and gone
// with its tab.
class FileBrowsers : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    FileBrowsers(WorkspaceSessionsNotifier &sessions, const StorageConnector &connector,
                 TransferQueue &queue, UiHolders &ui);
    ~FileBrowsers() override;
    static FileBrowsers *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<FileBrowsers>(engine);
    }

    // Null for a tab that is no storage tab.
    Q_INVOKABLE FileBrowserState *browserOf(const QString &tabId);
    Q_INVOKABLE FileBrowserActions *actionsOf(const QString &tabId);

private:
    struct Browser;
    Browser *find(const QString &tabId);
    void dropClosed();

    WorkspaceSessionsNotifier &m_sessions;
    const StorageConnector &m_connector;
    TransferQueue &m_queue;
    UiHolders &m_ui;
    std::vector<std::unique_ptr<Browser>> m_browsers;
};
