#include "designer/alter_script.h"

#include "sql/literals.h"

QString AlterScript::text()
{
    dropKeys();
    for (const ColumnDefinition &column : m_changes.removed)
        dropColumn(column);
    for (const auto &[before, now] : m_changes.renames())
        renameColumn(before, now);
    for (const KeptColumn &column : m_changes.kept)
        changeColumn(column);
    for (const ColumnDraft &column : m_changes.added)
        addColumn(column);
    m_statements += m_changes.addedKeys();
    if (m_changes.changesComment)
        changeComment();
    if (!m_changes.newName.isEmpty())
        renameTable(m_changes.newName);
    return m_statements.join(QLatin1Char('\n'));
}

QString AlterScript::literal(const QString &text) const
{
    return textLiteral(m_changes.dialect, text);
}

void AlterScript::dropColumn(const ColumnDefinition &column)
{
    alter(QStringLiteral("DROP COLUMN ") + quoted(column.name));
}

void AlterScript::renameColumn(const QString &before, const QString &now)
{
    alter(QStringLiteral("RENAME COLUMN ") + quoted(before) + QStringLiteral(" TO ") + quoted(now));
}

void AlterScript::changeComment()
{
    const bool isNull = m_changes.comment.isEmpty() && !isOracleType(m_changes.dialect);
    add(QStringLiteral("COMMENT ON TABLE ") + m_table + QStringLiteral(" IS ")
        + (isNull ? QStringLiteral("NULL") : literal(m_changes.comment)));
}

void AlterScript::renameTable(const QString &name)
{
    alter(QStringLiteral("RENAME TO ") + quoted(name));
}
