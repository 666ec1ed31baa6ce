#pragma once

#include "flow/cancel_token.h"
#include "sessions/database_session.h"

// The script that brings a node of the schema tree back, for a page that shows it. Reading it ends
// with the page.
class DdlViewer : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(DatabaseSession *session MEMBER m_session REQUIRED)
    Q_PROPERTY(QString database MEMBER m_database)
    Q_PROPERTY(QString schema MEMBER m_schema)
    Q_PROPERTY(QString kind MEMBER m_kind)
    Q_PROPERTY(QString name MEMBER m_name)
    Q_PROPERTY(QString routineType MEMBER m_routineType)
    Q_PROPERTY(bool loading READ isLoading NOTIFY changed)
    Q_PROPERTY(QString errorText READ errorText NOTIFY changed)
    Q_PROPERTY(QString missing READ missing NOTIFY changed)
    Q_PROPERTY(bool isCut READ isCut NOTIFY changed)

public:
    // Filling an editor takes longer than anyone waits for more.
    static constexpr qsizetype shownLength = 1 << 20;

    using QObject::QObject;
    ~DdlViewer() override;

    bool isLoading() const { return m_loading; }
    QString errorText() const { return m_errorText; }
    QString missing() const { return m_missing; } // what the script does not bring back
    bool isCut() const { return m_isCut; } // only its beginning is shown

    Q_INVOKABLE void load();
    Q_INVOKABLE void copyAll();
    // In a new tab, which runs nothing.
    Q_INVOKABLE void openInEditor();

Q_SIGNALS:
    void changed();
    void loaded(const QString &shownText);

private:
    QCoro::Task<void> read();

    QPointer<DatabaseSession> m_session;
    QString m_database; // empty where the session has but one
    QString m_schema;
    QString m_kind; // "Database", "Schema", "Table", "View", "Sequence" or "Routine"
    QString m_name;
    QString m_routineType;
    CancelToken m_cancel;
    QString m_text;
    QString m_errorText;
    QString m_missing;
    bool m_isCut = false;
    bool m_loading = false;
};
