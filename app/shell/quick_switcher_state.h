#pragma once

#include "ui/engine_objects.h"

#include <QObject>
#include <QVariantList>

class PageRegistry;
struct StoreHolders;
class WorkspaceSessionsNotifier;

// The saved profiles that fit a search, for one more tab of the workspace.
class QuickSwitcherState : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON
    Q_PROPERTY(QString search READ search WRITE setSearch NOTIFY changed)
    // Groups that are not empty, with title, type and rows; a row has id, badge, title, subtitle
    // and isOpen.
    Q_PROPERTY(QVariantList groups READ groups NOTIFY changed)
    // What can be made on the spot, with text, iconName, type and page.
    Q_PROPERTY(QVariantList creations READ creations CONSTANT)

public:
    QuickSwitcherState(StoreHolders &store, WorkspaceSessionsNotifier &sessions,
                       const PageRegistry &pages);
    static QuickSwitcherState *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<QuickSwitcherState>(engine);
    }

    QString search() const { return m_search; }
    void setSearch(const QString &search);
    QVariantList groups() const;
    QVariantList creations() const;

Q_SIGNALS:
    void changed();

private:
    QVariantList databaseRows() const;
    QVariantList sshRows() const;
    QVariantList storageRows() const;
    bool isOpen(const QString &profileId, bool isSsh) const;

    StoreHolders &m_store;
    WorkspaceSessionsNotifier &m_sessions;
    const PageRegistry &m_pages;
    QString m_search;
};
