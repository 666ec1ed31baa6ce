/*
 * Gives a QML dialog the choices for a foreign key and holds what is chosen. Session, database and
 * schema are set from outside, componentComplete() starts the first read, and a later change of
 * table reads the columns again. Reading runs as coroutines, so the lists fill in after the call
 * that asked for them.
 */
#pragma once

#include "engines/catalog.h"
#include "sessions/database_session.h"

#include <QQmlParserStatus>
#include <QVariantList>

// The tables of a schema and the columns of the chosen one, for the dialog of a foreign key. Lists
// are entries for a choice: {text, value}.
class ForeignKeyChoices : public QObject, public QQmlParserStatus
{
    Q_OBJECT
    QML_ELEMENT
    Q_INTERFACES(QQmlParserStatus)
    Q_PROPERTY(DatabaseSession *session MEMBER m_session REQUIRED)
    Q_PROPERTY(QString database MEMBER m_database REQUIRED)
    Q_PROPERTY(QString schema MEMBER m_schema REQUIRED)
    Q_PROPERTY(QString table READ table WRITE setTable NOTIFY changed)
    Q_PROPERTY(QString column READ column WRITE setColumn NOTIFY changed)
    Q_PROPERTY(QVariantList tables READ tables NOTIFY changed)
    Q_PROPERTY(QVariantList columns READ columns NOTIFY changed)
    Q_PROPERTY(QVariantList actions READ actions CONSTANT)
    Q_PROPERTY(bool loading READ isLoading NOTIFY changed)
    Q_PROPERTY(QString errorText READ errorText NOTIFY changed)

public:
    using QObject::QObject;

    QString table() const { return m_table; }
    void setTable(const QString &table);
    QString column() const { return m_column; } // empty: none is chosen
    void setColumn(const QString &column);
    QVariantList tables() const;
    QVariantList columns() const;
    QVariantList actions() const;
    bool isLoading() const { return m_isLoading; }
    QString errorText() const { return m_errorText; }

    void classBegin() override { }
    void componentComplete() override;

Q_SIGNALS:
    // One signal for all properties that notify, so bindings to each of them are evaluated again
    // whichever one changed.
    void changed();

private:
    QCoro::Task<void> loadTables();
    QCoro::Task<void> loadColumns();
    QString schemaToRead() const;

    QPointer<DatabaseSession> m_session;
    QString m_database;
    QString m_schema;
    QString m_table;
    QString m_column;
    QStringList m_tables;
    QList<ColumnSummary> m_columns;
    QString m_errorText;
    // True from the start, so that the dialog counts as loading before the first read begins.
    bool m_isLoading = true;
    // Until this is set, setTable() stores the name and reads nothing.
    bool m_isComplete = false;
};
