/*
 * Builds the script that alters a table: text() goes through the changes in a fixed order, and
 * each step, which an engine's subclass can supply or replace, appends statements that are finally
 * joined by line breaks.
 */
#include "designer/alter_script.h"

#include "sql/literals.h"

using namespace Qt::StringLiterals;

// Call it once per object, since the statements gather in m_statements, which is not emptied.
QString AlterScript::text()
{
    dropKeys();
    for (const ColumnDefinition &column : m_changes.removed)
        dropColumn(column);
    // After the drops, so that a new name may be that of a removed column.
    for (const auto &[before, now] : m_changes.renames())
        renameColumn(before, now);
    for (const KeptColumn &column : m_changes.kept)
        changeColumn(column);
    for (const ColumnDraft &column : m_changes.added)
        addColumn(column);
    m_statements += m_changes.addedKeys();
    if (m_changes.changesComment)
        changeComment();
    // Last, because m_table in the statements before it keeps the name from the constructor.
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
    alter(u"DROP COLUMN "_s + quoted(column.name));
}

void AlterScript::renameColumn(const QString &before, const QString &now)
{
    alter(u"RENAME COLUMN "_s + quoted(before) + u" TO "_s + quoted(now));
}

void AlterScript::changeComment()
{
    // An empty comment is removed with NULL, but written as an empty literal for Oracle types.
    const bool isNull = m_changes.comment.isEmpty() && !isOracleType(m_changes.dialect);
    add(u"COMMENT ON TABLE "_s + m_table + u" IS "_s
        + (isNull ? u"NULL"_s : literal(m_changes.comment)));
}

void AlterScript::renameTable(const QString &name)
{
    alter(u"RENAME TO "_s + quoted(name));
}
