#pragma once

#include "designer/table_changes.h"

// Changes a table by single statements, in an order in which each of them can run: what is in the
// way of others goes first.
class AlterScript
{
public:
    virtual ~AlterScript() = default;
    QString text();

protected:
    explicit AlterScript(const TableChanges &changes)
        : m_changes(changes)
        , m_table(changes.qualifiedTable())
    { }
    Q_DISABLE_COPY_MOVE(AlterScript)

    virtual void dropKeys() = 0;
    virtual void changeColumn(const KeptColumn &column) = 0;
    virtual void addColumn(const ColumnDraft &column) = 0;
    // Most engines have these in common.
    virtual void dropColumn(const ColumnDefinition &column);
    virtual void renameColumn(const QString &before, const QString &now);
    virtual void changeComment();
    virtual void renameTable(const QString &name);

    void add(const QString &statement) { m_statements.append(statement + QLatin1Char(';')); }
    void alter(const QString &action) { m_statements.append(m_changes.alter(action)); }
    QString quoted(const QString &name) const { return m_changes.quoted(name); }
    QString literal(const QString &text) const;

    const TableChanges &m_changes;
    const QString m_table;
    QStringList m_statements;
};
