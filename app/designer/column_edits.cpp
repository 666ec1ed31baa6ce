/*
 * Decides which flags and types a column of a table draft can have, and writes the user's choices
 * into that draft. `flag` works out what a form shows for one flag, while `setFlag`, `pickType`
 * and `setParameter` change the column without asking whether the change is allowed. `settle` then
 * takes back what other fields rule out, so it belongs after each edit. What the server already
 * has comes from m_table and is found by the column's existing name; the dialect in m_server
 * decides most special cases.
 */
#include "designer/column_edits.h"

#include "sql/names.h"
#include "sql/types.h"

using namespace Qt::StringLiterals;

// Matches by existing name, so a column that was renamed in the draft still finds its definition.
// A new column has no existing name and gets null, as does one that m_table does not list. The
// pointer leads into m_table.columns and holds only while that list is unchanged.
const ColumnDefinition *ColumnEdits::definitionOf(const ColumnDraft &column) const
{
    const auto found
        = std::ranges::find(m_table.columns, column.existingName, &ColumnDefinition::name);
    return column.existingName.isEmpty() || found == m_table.columns.end() ? nullptr : &*found;
}

// SQLite counts the one integer that is the whole key.
bool ColumnEdits::canCount(const ColumnDraft &column) const
{
    if (!canAutoIncrement(m_server.dialect, column.type))
        return false;
    if (!isSqliteType(m_server.dialect))
        return true;
    // Removed columns are left out: with `id` and `code` in the key, removing `code` brings the
    // count to 1 and `id` can count again.
    const auto keys = std::ranges::count_if(
        m_draft.columns, [](const ColumnDraft &one) { return one.isPrimaryKey && !one.isRemoved; });
    return column.isPrimaryKey && keys == 1;
}

// A key over this column and others, which a flag cannot stand for.
QString ColumnEdits::keyWithOthers(const ColumnDraft &column, ColumnFlag flag) const
{
    // Gives the text to put behind a flag's name: key `uq` over a and b becomes " uq (a, b)", a
    // nameless one " (a, b)". Empty text means that the key has one column or does not contain
    // this one. Both parts go into one arg() call, so a percent sign in a name is not taken for a
    // placeholder.
    const auto told = [&column](const QString &name, const QStringList &columns) {
        const bool isLong = columns.size() > 1 && columns.contains(column.existingName);
        return isLong ? u" %1(%2)"_s.arg(name.isEmpty() ? name : name + QLatin1Char(' '),
                                         columns.join(", "_L1))
                      : QString();
    };
    if (column.existingName.isEmpty())
        return {};
    // Looked up only while the column has no such key of its own; a flag that is on must stay free
    // to be turned off.
    if (flag == ColumnFlag::Unique && !column.unique) {
        for (const UniqueKey &key : m_table.uniqueKeys) {
            if (const QString text = told(key.name, key.columns); !text.isEmpty())
                return text;
        }
    }
    if (flag == ColumnFlag::ForeignKey && !column.isForeignKey) {
        for (const ForeignKey &key : m_table.foreignKeys) {
            if (const QString text = told(key.name, key.columns); !text.isEmpty())
                return text;
        }
    }
    return {};
}

FlagState ColumnEdits::flag(const ColumnDraft &column, ColumnFlag flag) const
{
    const ColumnDefinition *definition = definitionOf(column);
    const bool isComputed = definition && !definition->generatedAs.isEmpty();
    const QString computed = u" (the column is computed)"_s;
    switch (flag) {
    case ColumnFlag::PrimaryKey:
        return {column.isPrimaryKey, true, u"Primary Key"_s};
    case ColumnFlag::NotNull: {
        // Comes before all other cases: with a default of NULL the flag shows as off, whatever the
        // draft still holds until `settle` clears it.
        if (column.defaultsToNull())
            return {false, false, u"NOT NULL (Disabled when default is NULL)"_s};
        // The server sets it for these columns, and keeps it there.
        const bool isStored = definition && column.notNull && !isSqliteType(m_server.dialect);
        // In the PostgreSQL family only identity columns count here. A serial column is an
        // ordinary one with a default, and its NOT NULL can be dropped.
        const bool isNumbered = isStored && column.autoIncrement && definition->isAutoIncrement
            && (!isPostgresFamilyType(m_server.dialect) || !definition->identity.isEmpty());
        // Both reasons need a stored column whose NOT NULL is on, so a flag that is off is never
        // locked by them. The key is named first where both apply.
        const QString reason = isStored && column.isPrimaryKey
            ? u" (the column is in the primary key)"_s
            : isNumbered ? u" (the server numbers the column)"_s
                         : QString();
        // Only turning it on is barred; a computed column that already has NOT NULL goes on to the
        // general answer below.
        if (isComputed && m_server.isMariaDb && !column.notNull)
            return {false, false, u"NOT NULL"_s + computed};
        return {column.notNull, reason.isEmpty(), u"NOT NULL"_s + reason};
    }
    case ColumnFlag::Unique: {
        const QString others = keyWithOthers(column, flag);
        return {column.unique, others.isEmpty(), u"UNIQUE"_s + others};
    }
    case ColumnFlag::AutoIncrement: {
        const bool can = canCount(column) && !isComputed;
        // An existing column shows the flag as it is but locked, whether on or off.
        if (definition && (isSqlServerType(m_server.dialect) || isOracleType(m_server.dialect)))
            return {column.autoIncrement, false,
                    u"Auto Increment (new columns only on this server)"_s};
        // A flag that is on stays enabled even where the type could not get it now, otherwise
        // there would be no way to turn it off. The UUID flag follows the same rule.
        return {column.autoIncrement, can || column.autoIncrement,
                can ? u"Auto Increment"_s
                    : u"Auto Increment (not available for %1)"_s.arg(column.type)};
    }
    case ColumnFlag::Uuid: {
        const bool can = m_server.canMakeUuid(column.type) && !isComputed;
        return {column.uuidDefault, can || column.uuidDefault,
                can ? u"Auto-generate UUID"_s
                    : u"UUID generation (not available for %1)"_s.arg(column.type)};
    }
    case ColumnFlag::ForeignKey: {
        const QString others = keyWithOthers(column, flag);
        return {column.isForeignKey, others.isEmpty(), u"Foreign Key"_s + others};
    }
    case ColumnFlag::Default:
        return {column.hasDefault, !isComputed,
                u"Default value"_s + (isComputed ? computed : QString())};
    case ColumnFlag::Check:
        return {column.hasCheck, true, u"CHECK constraint"_s};
    }
    return {};
}

void ColumnEdits::setFlag(ColumnDraft &column, ColumnFlag flag, bool isOn)
{
    // A column gets its values in one way.
    const auto fillBy = [&column, isOn](bool ColumnDraft::*way) {
        // Clears all three before setting the chosen one, as the other order would clear that one
        // too. Turning UUID on thus drops a default value, while turning UUID off leaves the other
        // two as they are.
        if (isOn)
            column.autoIncrement = column.uuidDefault = column.hasDefault = false;
        column.*way = isOn;
    };
    switch (flag) {
    case ColumnFlag::PrimaryKey:
        column.isPrimaryKey = isOn;
        break;
    case ColumnFlag::NotNull:
        column.notNull = isOn;
        break;
    case ColumnFlag::Unique:
        column.unique = isOn;
        break;
    case ColumnFlag::AutoIncrement:
        fillBy(&ColumnDraft::autoIncrement);
        break;
    case ColumnFlag::Uuid:
        fillBy(&ColumnDraft::uuidDefault);
        break;
    case ColumnFlag::Default:
        fillBy(&ColumnDraft::hasDefault);
        break;
    case ColumnFlag::Check:
        column.hasCheck = isOn;
        break;
    case ColumnFlag::ForeignKey: // on: by its dialog alone
        if (isOn)
            break;
        // Without the flag no part of the reference may stay behind. The action goes back to what
        // a fresh draft has, so its initial value is defined in ColumnDraft alone.
        column.isForeignKey = false;
        column.referencedSchema.clear();
        column.referencedTable.clear();
        column.referencedColumn.clear();
        column.onDeleteAction = ColumnDraft().onDeleteAction;
        break;
    }
}

QStringList ColumnEdits::typeChoices(const ColumnDraft &column) const
{
    QStringList choices = columnTypeChoices(m_server.dialect);
    // Names for a new column only: they stand for an integer and its counter.
    if (!column.existingName.isEmpty() && isPostgresFamilyType(m_server.dialect)) {
        choices.removeIf([](const QString &type) { return type.endsWith("serial"_L1); });
    }
    const QString marked = markedType(column);
    // The picker needs an entry for the type that the column has, even if the dialect's list does
    // not offer it.
    if (!choices.contains(marked, Qt::CaseInsensitive))
        choices.prepend(marked);
    return choices;
}

QString ColumnEdits::markedType(const ColumnDraft &column) const
{
    const QString choice = columnTypeChoiceFor(m_server.dialect, column.type);
    return choice.isEmpty() ? withTypeParameter(column.type, {}) : choice;
}

void ColumnEdits::pickType(ColumnDraft &column, const QString &type)
{
    // Its own type keeps the length and sign that no entry has; so does the one that it came with.
    const ColumnDefinition *definition = definitionOf(column);
    if (type == markedType(column))
        return;
    // A copy with the server's type tells which entry stood for the column at first. Going from
    // varchar(80) to text and back to varchar therefore restores varchar(80), not varchar with the
    // default length.
    ColumnDraft stored = column;
    stored.type = definition ? definition->type : column.type;
    if (definition && type == markedType(stored)) {
        column.type = stored.type;
        return;
    }
    // Any other type starts with the dialect's default parameter, if it takes one; the parameter
    // of the type before is not carried over.
    column.type = typeTakesParameter(m_server.dialect, type)
        ? withTypeParameter(type, defaultTypeParameter(m_server.dialect, type))
        : type;
}

void ColumnEdits::setParameter(ColumnDraft &column, const QString &parameter)
{
    column.type = withTypeParameter(column.type, parameter);
}

void ColumnEdits::settle()
{
    // Goes through all columns, not just the edited one: in SQLite a second key column stops the
    // first from counting.
    for (ColumnDraft &column : m_draft.columns) {
        if (column.defaultsToNull())
            column.notNull = false;
        const ColumnDefinition *definition = definitionOf(column);
        // Taken out of the key and put back: the server lets no NULL in there.
        if (definition && column.isPrimaryKey && !definition->isNullable
            && !isSqliteType(m_server.dialect))
            column.notNull = true;
        // While the type is the server's own, what the column already has may stay even if it
        // could not be newly chosen. SQLite is the exception for counting, since there a change of
        // the key alone can end it. Both assignments below only ever clear a flag.
        const bool isOwn = definition && definition->type == column.type;
        column.autoIncrement = column.autoIncrement
            && (canCount(column)
                || (isOwn && definition->isAutoIncrement && !isSqliteType(m_server.dialect)));
        column.uuidDefault = column.uuidDefault && (isOwn || m_server.canMakeUuid(column.type));
    }
}
