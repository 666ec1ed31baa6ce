/*
 * Builds the text of an INSERT that appends, skips or updates rows, in MySQL's syntax or with ON
 * CONFLICT for the other dialects. modeOf() first reduces the wanted mode to one that columns and
 * key allow. insertStatement() and conflictClause() both go by that reduced mode, so that the
 * opening words and the closing clause agree. Names are quoted here, while the row lists go in as
 * they come.
 */
#include "engines/insert_statement.h"

#include "sql/names.h"

using namespace Qt::StringLiterals;

static QStringList updatedColumns(const InsertTarget &target)
{
    QStringList columns = target.columns;
    columns.removeIf([&target](const QString &column) { return target.key.contains(column); });
    return columns;
}

InsertMode modeOf(const InsertTarget &target)
{
    if (target.mode != InsertMode::Update)
        return target.mode;
    if (target.key.isEmpty())
        return InsertMode::Append;
    // With key (id) and columns (id) nothing is left to set, and Update becomes Ignore; with (id,
    // name) it stays Update.
    return updatedColumns(target).isEmpty() ? InsertMode::Ignore : InsertMode::Update;
}

bool hasWholeKey(const InsertTarget &target)
{
    const auto isGiven = [&](const QString &column) { return target.columns.contains(column); };
    // all_of() is true for an empty key, hence the test in front.
    return !target.key.isEmpty() && std::ranges::all_of(target.key, isGiven);
}

// MySQL updates whatever row shares any unique key with the new one, also where that has another
// primary key. A query of two rows in the place of one value is an error that it raises only there.
// It stands in a condition, so that the value keeps its type.
static QString ownRowsOnly(const Dialect &dialect, const InsertTarget &target,
                           const QString &column)
{
    QStringList sameKey;
    for (const QString &part : target.key)
        sameKey.append(u"%1 = VALUES(%1)"_s.arg(quoteIdentifier(dialect, part)));
    // Both results of the outer IF are the same value: only its condition matters, which fails
    // when a part of the key differs.
    return u"%1 = IF(IF(%2, 1, (SELECT 1 UNION ALL SELECT 2)), VALUES(%1), VALUES(%1))"_s.arg(
        quoteIdentifier(dialect, column), sameKey.join(" AND "_L1));
}

static QString conflictClause(const Dialect &dialect, const InsertTarget &target)
{
    const InsertMode mode = modeOf(target);
    const bool isMySql = isMySqlType(dialect);
    // MySQL's Ignore is said at the head of the statement, by INSERT IGNORE.
    if (mode == InsertMode::Append || (isMySql && mode == InsertMode::Ignore))
        return {};
    if (mode == InsertMode::Ignore)
        return u" ON CONFLICT DO NOTHING"_s;
    const QStringList updated = updatedColumns(target);
    QStringList changes;
    // Update as the mode guarantees that first() exists. The loop sets this column once more, to
    // the same value.
    if (isMySql)
        changes.append(ownRowsOnly(dialect, target, updated.first()));
    for (const QString &column : updated) {
        const QString name = quoteIdentifier(dialect, column);
        changes.append(name + (isMySql ? u" = VALUES(%1)"_s.arg(name) : u" = excluded."_s + name));
    }
    return (isMySql
                ? u" ON DUPLICATE KEY UPDATE "_s
                : u" ON CONFLICT (%1) DO UPDATE SET "_s.arg(quoteIdentifiers(dialect, target.key)))
        + changes.join(", "_L1);
}

QString insertStatement(const Dialect &dialect, const InsertTarget &target, const QString &rows)
{
    const bool isIgnore = isMySqlType(dialect) && modeOf(target) == InsertMode::Ignore;
    return QLatin1String(isIgnore ? "INSERT IGNORE INTO " : "INSERT INTO ")
        + qualifyName(dialect, target.schema, target.table) + u" ("_s
        + quoteIdentifiers(dialect, target.columns) + u") VALUES "_s + rows
        + conflictClause(dialect, target);
}
