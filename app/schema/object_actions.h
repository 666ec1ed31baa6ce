#pragma once

#include "schema/drop_request.h"

#include <QCoroTask>
#include <QUrl>

class DatabaseSession;
struct UiHolders;

// The frames of all that changes an object from the tree: a form that ends with the text of its
// success, and the question before something is taken away.
class ObjectActions : public QObject
{
    Q_OBJECT

public:
    explicit ObjectActions(UiHolders &ui)
        : m_ui(ui)
    { }

    // The page gets the session under that name, and the other properties.
    void openObjectDialog(DatabaseSession *session, const QUrl &page, QVariantMap properties);
    void dropObject(DatabaseSession *session, const DropRequest &request);

private:
    QCoro::Task<void> open(QUrl page, QVariantMap properties);
    QCoro::Task<void> drop(QPointer<DatabaseSession> session, DropRequest request);

    UiHolders &m_ui;
};

// "shop · public · orders": where a form will change something.
QString contextSubtitle(const QString &database, const QString &schema, const QString &table = {},
                        const QString &column = {});
