/*
 * Makes the state and the actions of a storage tab together on the first request and finds them
 * again by tab id. Both lookups go through find(), which reads the session only when no browser
 * exists yet, so the host's data is copied once. When the number of sessions changes, dropClosed()
 * deletes browsers without a session, and pointers handed out for them end there.
 */
#include "storage/browser/file_browsers.h"

#include "sessions/workspace_sessions_notifier.h"

#include <QJSEngine>

using namespace Qt::StringLiterals;

struct FileBrowsers::Browser
{
    Browser(const QString &tabId, const StorageHost &host, FileBrowsers &all)
        : tabId(tabId)
        , state(host, all.m_connector, all.m_ui)
        , actions(state, all.m_queue, all.m_ui)
    {
        // Else the engine would own what its code gets.
        QJSEngine::setObjectOwnership(&state, QJSEngine::CppOwnership);
        QJSEngine::setObjectOwnership(&actions, QJSEngine::CppOwnership);
    }

    const QString tabId;
    // Must stand before the actions, which are built with a reference to it and destroyed first.
    FileBrowserState state;
    FileBrowserActions actions;
};

FileBrowsers::FileBrowsers(WorkspaceSessionsNotifier &sessions, const StorageConnector &connector,
                           TransferQueue &queue, UiHolders &ui)
    : m_sessions(sessions)
    , m_connector(connector)
    , m_queue(queue)
    , m_ui(ui)
{
    connect(&sessions, &WorkspaceSessionsNotifier::countChanged, this, &FileBrowsers::dropClosed,
            Qt::QueuedConnection);
}

// Defined here, where Browser is complete: the unique_ptr needs that to delete it.
FileBrowsers::~FileBrowsers() = default;

static const WorkspaceSession *sessionOf(const WorkspaceSessionsNotifier &sessions,
                                         const QString &tabId)
{
    for (const WorkspaceSession &session : sessions.sessions()) {
        if (session.id == tabId)
            return &session;
    }
    return nullptr;
}

FileBrowsers::Browser *FileBrowsers::find(const QString &tabId)
{
    for (const auto &browser : m_browsers) {
        if (browser->tabId == tabId)
            return browser.get();
    }
    const WorkspaceSession *session = sessionOf(m_sessions, tabId);
    if (!session || !session->isStorage)
        return nullptr;
    StorageHost host;
    host.id = session->profileId();
    host.displayName = session->profile["displayName"_L1].toString();
    host.protocol = session->profile["protocol"_L1].toString();
    // Held by pointer, so that a growing vector does not move objects that QML and the actions
    // refer to.
    m_browsers.push_back(std::make_unique<Browser>(tabId, host, *this));
    return m_browsers.back().get();
}

FileBrowserState *FileBrowsers::browserOf(const QString &tabId)
{
    Browser *browser = find(tabId);
    return browser ? &browser->state : nullptr;
}

FileBrowserActions *FileBrowsers::actionsOf(const QString &tabId)
{
    Browser *browser = find(tabId);
    return browser ? &browser->actions : nullptr;
}

// After the pages of the closed tabs are gone.
void FileBrowsers::dropClosed()
{
    std::erase_if(m_browsers,
                  [this](const auto &browser) { return !sessionOf(m_sessions, browser->tabId); });
}
