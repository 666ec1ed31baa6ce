#pragma once

#include "sessions/query_result_state.h"
#include "sql/connect_descriptor.h"
#include "store/history/query_tab_dao.h"
#include "ui/sql_document.h"

// One tab of the query editor: its text, where it runs and what its last run came to.
class QueryTab : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("The editor makes its tabs")
    Q_PROPERTY(SqlDocument *document READ document CONSTANT)
    Q_PROPERTY(QString title READ title NOTIFY changed)
    Q_PROPERTY(QString target READ target NOTIFY changed)
    Q_PROPERTY(QString database READ database NOTIFY changed)
    Q_PROPERTY(bool autoCommit READ autoCommit NOTIFY changed)
    Q_PROPERTY(bool hasOpenChanges READ hasOpenChanges NOTIFY changed)
    Q_PROPERTY(QueryResultState result READ result NOTIFY resultChanged)
    Q_PROPERTY(QString undoneNote READ undoneNote NOTIFY changed)
    Q_PROPERTY(QString changeNote READ changeNote NOTIFY changed)

public:
    QueryTab(const StoredQueryTab &stored, QObject *parent);

    QString id() const { return m_id; }
    SqlDocument *document() { return &m_document; }
    QString title() const { return m_title; }
    QString database() const { return m_database; } // empty: where the session stands
    QString target() const { return connectionTarget(m_database); } // as people read it
    bool followsProfile() const { return m_followsProfile; } // nobody has chosen its database
    bool autoCommit() const { return m_autoCommit; }
    // It wrote in the transaction that is open now.
    bool hasOpenChanges() const { return m_hasOpenChanges; }
    QueryResultState result() const { return m_result; }
    // That what the result tells of is undone, or may be; else empty.
    QString undoneNote() const { return m_undoneNote; }
    // Why the rows may be others by now; else empty. Nothing is read again for it.
    QString changeNote() const { return m_changeNote; }
    // Rows that were edited in the grid and are not applied, and their table.
    int unappliedRows() const { return m_unappliedRows; }
    QString unappliedTable() const { return m_unappliedTable; }

    bool isBlank() const { return m_document.text().trimmed().isEmpty(); }
    StoredQueryTab toStored(int index) const;

    void rename(const QString &title); // it is never titled by its text again
    void suggestTitle(const QString &title);
    void setDatabase(const QString &database);
    void renameDatabase(const QString &before, const QString &now);
    void followProfile(const QString &database);
    void setAutoCommit(bool autoCommit);
    void setHasOpenChanges(bool hasChanges);
    void setUnappliedRows(int count, const QString &table);
    void setResult(const QueryResultState &result);
    void noteUndone(const QString &note);
    void noteChange(const QString &what); // "... was rolled back"

Q_SIGNALS:
    void changed();
    void resultChanged();

private:
    template <typename Value> void change(Value &member, const Value &value);

    const QString m_id;
    SqlDocument m_document;
    QString m_title;
    QString m_database;
    bool m_followsProfile = false;
    bool m_hasCustomTitle = false;
    bool m_autoCommit = true;
    bool m_hasOpenChanges = false;
    QueryResultState m_result;
    QString m_undoneNote;
    QString m_changeNote;
    int m_unappliedRows = 0;
    QString m_unappliedTable;
};
