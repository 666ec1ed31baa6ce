/*
 * Keeps a flat list of tree rows and brings it up to date with as few disturbances for the view as
 * it can. show trims what is equal at both ends, changesTo splits the rest into removals and
 * insertions, and replace carries them out with the signals Qt requires. Only after that are texts
 * and flags of the remaining rows refreshed. Depth and open state are plain roles, so for Qt this
 * is a list, not a tree.
 */
#include "schema/schema_tree_model.h"

#include "schema/schema_menu.h"
#include "ui/one_line.h"

#include <unordered_set>

using namespace Qt::StringLiterals;

// One step for the view.
void SchemaTreeModel::replace(qsizetype first, qsizetype count, const QList<SchemaRow> &rows)
{
    if (count > 0) {
        // Qt takes the last row as inclusive: first 4 and count 2 announce rows 4 to 5. The list
        // may change only between the begin and end calls.
        beginRemoveRows({}, int(first), int(first + count) - 1);
        m_rows.remove(first, count);
        endRemoveRows();
    }
    if (!rows.isEmpty()) {
        beginInsertRows({}, int(first), int(first + rows.size()) - 1);
        m_rows = m_rows.first(first) + rows + m_rows.sliced(first);
        endInsertRows();
    }
}

// Compares identity alone, so a row whose count or open state changed is kept and updated rather
// than removed.
struct SameThing
{
    bool operator()(const SchemaRow &one, const SchemaRow &other) const
    {
        return one.standsFor(other);
    }
};

// Where old rows and new rows take turns: [first, first + count) of the old ones gives way to rows.
struct SchemaTreeModel::Change
{
    // Counted in the old list, as it was before any of the changes.
    qsizetype first;
    qsizetype count;
    QList<SchemaRow> rows;
};

// A few tables that came and went must not take those between them from the screen. Where more
// differs, as while a search is typed, one change for all is faster than many.
QList<SchemaTreeModel::Change> SchemaTreeModel::changesTo(const QList<SchemaRow> &rows,
                                                          qsizetype first, qsizetype oldEnd,
                                                          qsizetype newEnd) const
{
    constexpr qsizetype mostChanges = 50;
    const QList<Change> one{{first, oldEnd - first, rows.sliced(first, newEnd - first)}};
    // Where one side is empty there is nothing to keep, so a single insertion or removal does.
    if (first == oldEnd || first == newEnd)
        return one;
    struct Hash
    {
        // Must use just what standsFor compares; with the text or detail in it, a row that changed
        // would no longer be found.
        size_t operator()(const SchemaRow *row) const { return qHash(row->key, size_t(row->type)); }
    };
    struct Same
    {
        bool operator()(const SchemaRow *a, const SchemaRow *b) const { return a->standsFor(*b); }
    };
    // Holds pointers into the current rows, which stay untouched until the changes are complete.
    std::unordered_set<const SchemaRow *, Hash, Same> kept;
    for (qsizetype i = first; i < oldEnd; ++i)
        kept.insert(&m_rows[i]);
    QList<Change> changes;
    qsizetype old = first;
    qsizetype next = first;
    while (old < oldEnd || next < newEnd) {
        if (old < oldEnd && next < newEnd && m_rows[old].standsFor(rows[next])) {
            ++old;
            ++next;
            continue;
        }
        // First collects new rows unknown to the old list, then skips old ones up to the next that
        // stays. Old rows A, B, C and new rows X, B, Y give a change at 0 that swaps A for X and
        // one at 2 that swaps C for Y, while B stays.
        Change change{old, 0, {}};
        while (next < newEnd && !kept.contains(&rows[next]))
            change.rows.append(rows[next++]);
        while (old < oldEnd && !(next < newEnd && m_rows[old].standsFor(rows[next])))
            ++old;
        change.count = old - change.first;
        changes.append(change);
        // This also ends the loop when rows have changed their order. A kept row whose old place
        // is already passed moves neither index, so empty changes pile up until the limit gives
        // way to the single change.
        if (changes.size() > mostChanges)
            return one;
    }
    return changes;
}

void SchemaTreeModel::show(const QList<SchemaRow> &rows, const Dialect &dialect)
{
    // Set before any row changes, because the view may ask for HasMenu as soon as rows are
    // inserted.
    m_dialect = dialect;
    const auto [oldStart, newStart]
        = std::mismatch(m_rows.cbegin(), m_rows.cend(), rows.cbegin(), rows.cend(), SameThing());
    // The search from the end stops where the one from the start did, so no row counts for both.
    // With one new row at 4 among ten old ones, the start covers 4 rows and the end 6, which
    // leaves an insertion at 4.
    const auto [oldEnd, newEnd]
        = std::mismatch(m_rows.crbegin(), std::make_reverse_iterator(oldStart), rows.crbegin(),
                        std::make_reverse_iterator(newStart), SameThing());
    const QList<Change> changes
        = changesTo(rows, oldStart - m_rows.cbegin(), oldEnd.base() - m_rows.cbegin(),
                    newEnd.base() - rows.cbegin());
    // From the last to the first, since each change shifts the rows behind it and would make later
    // places wrong.
    for (auto change = changes.crbegin(); change != changes.crend(); ++change)
        replace(change->first, change->count, change->rows);

    // What is said of the rows that stayed.
    const auto changed = std::mismatch(m_rows.cbegin(), m_rows.cend(), rows.cbegin()).first;
    // Both lists now name the same things in the same order and length, which the comparison above
    // relies on, as it checks no end for the new rows.
    if (changed == m_rows.cend())
        return;
    const int first = int(changed - m_rows.cbegin());
    m_rows = rows;
    Q_EMIT dataChanged(index(first), index(int(m_rows.size()) - 1));
}

int SchemaTreeModel::rowCount(const QModelIndex &parent) const
{
    // Rows have no children for Qt, whatever their depth.
    return parent.isValid() ? 0 : int(m_rows.size());
}

static QString iconOf(const NodeKey &key, const QString &routineType)
{
    switch (key.kind) {
    case NodeKey::Database:
        return u"storage"_s;
    case NodeKey::Schema:
        return u"device_hub"_s;
    case NodeKey::Column:
        return {};
    case NodeKey::Group:
    case NodeKey::Object:
        break;
    }
    const bool isGroup = key.kind == NodeKey::Group;
    switch (key.objects) {
    case ObjectKind::Table:
        return isGroup ? u"table_chart"_s : u"view_headline"_s;
    case ObjectKind::View:
        return u"visibility"_s;
    case ObjectKind::Sequence:
        return u"format_list_numbered"_s;
    case ObjectKind::Routine:
        // For a group the detail is a count or empty, so a group of routines gets the icon for
        // functions.
        return routineType == "PROCEDURE"_L1 ? u"settings"_s : u"functions"_s;
    case ObjectKind::Other:
        break;
    }
    return {};
}

static QString kindOf(const NodeKey &key)
{
    // Indexed by the number of the object kind, so the order must follow ObjectKind. Other has no
    // word here and must not occur in an object's key.
    static const char *const objects[] = {"table", "view", "sequence", "routine"};
    switch (key.kind) {
    case NodeKey::Database:
        return u"database"_s;
    case NodeKey::Schema:
        return u"schema"_s;
    case NodeKey::Group:
        return {};
    case NodeKey::Object:
        return QString::fromLatin1(objects[int(key.objects)]);
    case NodeKey::Column:
        return u"column"_s;
    }
    return {};
}

static QString descriptionOf(const SchemaRow &row)
{
    if (row.type != SchemaRow::Node)
        return {};
    QStringList words{kindOf(row.key)};
    if (row.canOpen)
        words.append(row.isOpen ? u"open"_s : u"closed"_s);
    if (row.isPrimaryKey)
        words.append(u"primary key"_s);
    if (row.isForeignKey)
        words.append(u"foreign key"_s);
    if (!row.detail.isEmpty()) {
        // An open table with three loaded columns reads "table, open, 3 cols". What cannot open
        // gives its detail without a unit, as in "column, primary key, bigint".
        const char *unit = !row.canOpen         ? "%1"
            : row.key.kind == NodeKey::Database ? "%1 schema(s)"
            : row.key.kind == NodeKey::Group    ? "%1 item(s)"
            : row.detail == "1"_L1              ? "%1 col"
                                                : "%1 cols";
        words.append(QString::fromLatin1(unit).arg(row.detail));
    }
    // A group has no word for its kind, and the empty one would leave a comma at the start.
    words.removeAll(QString());
    return words.join(u", "_s);
}

QVariant SchemaTreeModel::data(const QModelIndex &index, int role) const
{
    if (!index.isValid())
        return {};
    const SchemaRow &row = m_rows.at(index.row());
    switch (role) {
    case IsNode:
        return row.type == SchemaRow::Node;
    case IsLoading:
        return row.type == SchemaRow::Loading;
    case HasFailed:
        return row.type == SchemaRow::Failed;
    case Icon:
        return row.type == SchemaRow::Node ? iconOf(row.key, row.detail) : QString();
    case Text:
        return onOneLine(row.text);
    case Detail:
        return onOneLine(row.detail);
    case Description:
        return descriptionOf(row);
    case Depth:
        return row.depth;
    case CanOpen:
        return row.canOpen;
    case IsOpen:
        return row.isOpen;
    case IsPrimaryKey:
        return row.isPrimaryKey;
    case IsForeignKey:
        return row.isForeignKey;
    case CanSelectAll:
        // A note carries the key of the node whose list it stands for. Without the test of the
        // type, the loading row below a table would offer what the table does.
        return row.type == SchemaRow::Node && canSelectAll(row.key);
    case HasMenu:
        return row.type == SchemaRow::Node && !schemaMenu(row.key, m_dialect).isEmpty();
    default:
        return {};
    }
}

QHash<int, QByteArray> SchemaTreeModel::roleNames() const
{
    // The view's delegates bind to these names, so a change here has to be made there too.
    return {{IsNode, "isNode"},
            {IsLoading, "isLoading"},
            {HasFailed, "hasFailed"},
            {Icon, "icon"},
            {Text, "text"},
            {Detail, "detail"},
            {Description, "description"},
            {Depth, "depth"},
            {CanOpen, "canOpen"},
            {IsOpen, "isOpen"},
            {IsPrimaryKey, "isPrimaryKey"},
            {IsForeignKey, "isForeignKey"},
            {CanSelectAll, "canSelectAll"},
            {HasMenu, "hasMenu"}};
}
