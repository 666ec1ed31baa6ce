#pragma once

#include "engines/catalog.h"
#include "sessions/database_session.h"

#include <QQmlParserStatus>

// Builds what forms do with one table or view, from what the catalogue tells about its columns.
class TableStatements : public QObject, public QQmlParserStatus
{
    Q_OBJECT
    QML_ELEMENT
    Q_INTERFACES(QQmlParserStatus)
    Q_PROPERTY(DatabaseSession *session MEMBER m_session REQUIRED)
    Q_PROPERTY(QString database MEMBER m_database REQUIRED)
    Q_PROPERTY(QString schema MEMBER m_schema REQUIRED)
    Q_PROPERTY(QString table MEMBER m_table REQUIRED)
    Q_PROPERTY(bool loaded READ isLoaded NOTIFY loadedChanged)
    Q_PROPERTY(QString errorText READ errorText NOTIFY loadedChanged)
    Q_PROPERTY(QString copyProblem READ copyProblem NOTIFY loadedChanged)

public:
    using QObject::QObject;

    bool isLoaded() const { return m_isLoaded; }
    QString errorText() const { return m_errorText; } // why it will never be loaded

    QString copyProblem() const; // why the table cannot be duplicated; empty: it can
    // What a copy with its indexes and constraints lacks all the same; empty: nothing.
    Q_INVOKABLE QString missingInCopy() const;

    Q_INVOKABLE bool hasColumn(const QString &name) const;
    // "*" without a column; a limit that is no number is 100.
    Q_INVOKABLE QString select(const QString &limit, bool distinct, const QString &column) const;
    // Empty until the columns are there: the copy must have them all.
    Q_INVOKABLE QString duplicate(const QString &newName, bool withRows, bool withIndexes) const;

    void classBegin() override { }
    void componentComplete() override;

Q_SIGNALS:
    void loadedChanged();

private:
    QCoro::Task<void> load();

    QPointer<DatabaseSession> m_session;
    QString m_database;
    QString m_schema;
    QString m_table;
    QList<ColumnSummary> m_columns;
    QString m_storedText; // SQLite's own text of the table
    QStringList m_besideTable; // what SQLite keeps in texts of their own: indexes, triggers
    bool m_isLoaded = false;
    QString m_errorText;
};
