#pragma once

#include "flow/cancel_token.h"
#include "schema/drop_request.h"

#include <QCoroTask>
#include <QUrl>

class DatabaseSession;
class WorkspaceParts;
struct UiHolders;

// The frames of all that changes an object from the tree: a form that ends with the text of its
// success, and the question before something is taken away.
class ObjectActions : public QObject
{
    Q_OBJECT

public:
    ObjectActions(WorkspaceParts &parts, UiHolders &ui)
        : m_parts(parts)
        , m_ui(ui)
    { }

    // The page gets the session under that name, and the other properties.
    void openObjectDialog(DatabaseSession *session, const QUrl &page, QVariantMap properties);
    void dropObject(DatabaseSession *session, const DropRequest &request);
    // Ends the sessions of others on a database, after a question.
    void disconnectSessions(DatabaseSession *session, const QString &database);

Q_SIGNALS:
    void truncated(DatabaseSession *session, const NodeKey &table);

private:
    QCoro::Task<void> open(QPointer<DatabaseSession> session, QUrl page, QVariantMap properties);
    QCoro::Task<void> drop(QPointer<DatabaseSession> session, DropRequest request);
    QCoro::Task<DropRequest> prepared(QPointer<DatabaseSession> session, DropRequest request,
                                      CancelToken cancel);
    QCoro::Task<void> disconnect(QPointer<DatabaseSession> session, QString database);
    void tell(DatabaseSession *session, const QString &text, const QVariantMap &result);

    WorkspaceParts &m_parts;
    UiHolders &m_ui;
    bool m_preparesDrop = false;
};
