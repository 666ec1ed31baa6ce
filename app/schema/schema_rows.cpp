/*
 * Flattens the loaded schema into the list of rows the tree shows, from databases through schemas,
 * groups and objects down to columns. SchemaRowWriter walks depth first and appends to one result,
 * so a node's place in the list is fixed before its children are added and rows can be taken back
 * by cutting the end. A search runs the same walk with a filter that reports whether anything
 * matched. Nothing is loaded here: lists that are missing, slow or failed turn into note rows.
 */
#include "schema/schema_rows.h"

#include "sql/connect_descriptor.h"

using namespace Qt::StringLiterals;

// addGroup puts the first letter of this in upper case, so a kind that gives an empty text must
// not be among those of objectKinds.
static QString pluralOf(ObjectKind kind)
{
    switch (kind) {
    case ObjectKind::Table:
        return u"tables"_s;
    case ObjectKind::View:
        return u"views"_s;
    case ObjectKind::Sequence:
        return u"sequences"_s;
    case ObjectKind::Routine:
        return u"routines"_s;
    case ObjectKind::Other:
        break;
    }
    return {};
}

static bool hasColumns(ObjectKind kind)
{
    return kind == ObjectKind::Table || kind == ObjectKind::View;
}

// Names what the node's list holds, not the node itself: a group of views gives "Failed to load
// views: ", a table gives "Failed to load columns: ".
static QString failureText(const NodeKey &node)
{
    const QString what = node.kind == NodeKey::Database ? u"schemas"_s
        : node.kind == NodeKey::Group                   ? pluralOf(node.objects)
                                                        : u"columns"_s;
    return u"Failed to load %1: "_s.arg(what);
}

// Good for one write, which moves the result out. It keeps a reference to the sight, which must
// outlive it.
class SchemaRowWriter
{
public:
    explicit SchemaRowWriter(const SchemaSight &sight)
        : m_sight(sight)
        , m_hasSchemas(hasSchemas(sight.dialect))
        , m_kinds(objectKinds(sight.dialect))
    { }

    SchemaRows write()
    {
        // A failure is told even when databases from an earlier load are still listed below it.
        // Without a connection the error is passed over, and the note appears only if there is
        // nothing to list.
        if (!m_sight.databasesError.isEmpty() && m_sight.isConnected) {
            addNote(SchemaRow::Failed, {}, 0,
                    u"Failed to fetch schema: "_s + m_sight.databasesError);
        } else if (m_sight.databases.isEmpty() && !m_sight.isConnected) {
            addNote(SchemaRow::Empty, {}, 0, notConnected());
        } else if (m_sight.databases.isEmpty() && m_sight.databasesAreSlow) {
            addNote(SchemaRow::Loading, {}, 0);
        }
        for (const QString &name : m_sight.databases)
            m_result.databases += addDatabase(name);
        return std::move(m_result);
    }

private:
    // Whether the search leaves out what does not match. Below a node that was found by its name it
    // does not.
    enum Filter { All, Matches };

    static QString notConnected() { return u"Not connected"_s; }
    // Compares as is, so both sides must already be in lower case. An empty search is contained in
    // every name.
    bool matches(const QString &folded) const { return folded.contains(m_sight.search); }
    bool isSearching() const { return !m_sight.search.isEmpty(); }

    // In a search, what the user opened or closed there wins over the default. Outside a search
    // those choices are ignored.
    bool isOpen(const NodeKey &key, bool byItself) const
    {
        return isSearching() ? m_sight.openInSearch.value(key, byItself) : byItself;
    }

    // Adds a node and what it has: children(filter) adds that, and tells whether there was any.
    template <typename Children>
    bool addNode(SchemaRow row, const QString &foldedName, Filter filter, const Children &children)
    {
        // Children append behind this place, so cutting the list back to it removes the node with
        // all it added.
        const qsizetype place = m_result.rows.size();
        // Copied because the row is moved into the list before the key is needed again.
        const NodeKey key = row.key;
        row.canOpen = true;
        m_result.rows.append(std::move(row));
        // The first pass adds only what matches. If it finds nothing but the node's own name
        // matches, a second pass adds everything. This works only because a pass that returns
        // false has left neither rows nor counted tables behind; otherwise they would be there
        // twice.
        const bool hasMatches = filter == Matches && children(Matches);
        if (filter == Matches && !hasMatches && !matches(foldedName)) {
            m_result.rows.resize(place);
            return false;
        }
        // Also below a closed node, whose tables count.
        if (!hasMatches)
            children(All);
        // A node with matches below opens by itself. One found only by its name opens if it was
        // open outside the search.
        const bool opens = isOpen(key, hasMatches || m_sight.open.contains(key));
        // Keeps the node's own row and drops those below it. The count of tables made on the way
        // stays.
        if (!opens)
            m_result.rows.resize(place + 1);
        m_result.rows[place].isOpen = opens;
        return true;
    }

    void addNote(SchemaRow::Type type, const NodeKey &node, int depth, const QString &text = {})
    {
        m_result.rows.append({.type = type, .key = node, .depth = depth, .text = text});
    }

    // What a list has to say beside its entries.
    void addNotes(const NodeKey &node, const LoadedList &list, int depth, const QString &ifEmpty)
    {
        // At most one note per list, with the failure first. A connected list that is still
        // loading, but not yet slow, says nothing, so short waits do not flicker.
        if (!list.error.isEmpty())
            addNote(SchemaRow::Failed, node, depth, failureText(node) + list.error);
        else if (list.isSlow())
            addNote(SchemaRow::Loading, node, depth);
        else if (!list.entries && !list.isLoading && !m_sight.isConnected)
            addNote(SchemaRow::Empty, node, depth, notConnected());
        else if (list.entries && list.entries->isEmpty() && !ifEmpty.isEmpty())
            addNote(SchemaRow::Empty, node, depth, ifEmpty);
    }

    bool addDatabase(const QString &name)
    {
        const NodeKey key = NodeKey::ofDatabase(name);
        const LoadedList &list = m_sight.loaded.list(key);
        SchemaRow row{.key = key, .text = databaseLabel(name)};
        if (m_hasSchemas && list.entries)
            row.detail = QString::number(list.entries->size());
        return addNode(std::move(row), name.toLower(), isSearching() ? Matches : All,
                       [&](Filter filter) {
                           // Here the database's name also serves as the schema's, and the groups
                           // move up to depth 1.
                           if (!m_hasSchemas)
                               return addGroups(key.toSchema(name), 1, filter);
                           // Notes belong to the pass that shows everything. Added while matching,
                           // they would stay when nothing was found and then be added again.
                           if (filter == All)
                               addNotes(key, list, 1, {});
                           bool any = false;
                           if (list.entries) {
                               for (const LoadedEntry &schema : *list.entries)
                                   any |= addSchema(key.toSchema(schema.name), schema, filter);
                           }
                           return any;
                       });
    }

    bool addSchema(const NodeKey &key, const LoadedEntry &schema, Filter filter)
    {
        return addNode({.key = key, .depth = 1, .text = schema.name}, schema.folded, filter,
                       [&](Filter inner) { return addGroups(key, 2, inner); });
    }

    bool addGroups(const NodeKey &schema, int depth, Filter filter)
    {
        bool any = false;
        // The call stands to the right of |= so that it runs for each kind; a short-circuit would
        // leave out every group after the first with a match.
        for (const ObjectKind kind : m_kinds)
            any |= addGroup(schema.toGroup(kind), depth, filter);
        return any;
    }

    bool addGroup(const NodeKey &key, int depth, Filter filter)
    {
        const LoadedList &list = m_sight.loaded.list(key);
        const auto &columns = m_sight.loaded.columnLists(key);
        const QSet<QString> open = openTables(key);
        // Points into the loaded list, which must not change while rows are written.
        QList<const LoadedEntry *> shown;
        if (list.entries) {
            shown.reserve(list.entries->size());
            for (const LoadedEntry &entry : *list.entries) {
                // A table also counts as a match when only one of its loaded columns does.
                if (filter == All || matches(entry.folded) || hasMatch(columns, entry.name))
                    shown.append(&entry);
            }
        }
        // A search hides groups without a match, while the full view keeps an empty group and puts
        // "No tables" or the like below it.
        if (filter == Matches && shown.isEmpty())
            return false;
        // Counted before the group can return as closed, so tables out of sight are included.
        if (key.objects == ObjectKind::Table)
            m_result.tables += int(shown.size());

        QString title = pluralOf(key.objects);
        title[0] = title[0].toUpper();
        SchemaRow row{.key = key, .depth = depth, .text = title, .canOpen = true};
        if (!shown.isEmpty())
            row.detail = QString::number(shown.size());
        row.isOpen = isOpen(key, filter == Matches || m_sight.open.contains(key));
        const bool opens = row.isOpen;
        m_result.rows.append(std::move(row));
        if (!opens)
            return true;
        if (filter == All)
            addNotes(key, list, depth + 1, u"No "_s + pluralOf(key.objects));
        for (const LoadedEntry *entry : std::as_const(shown))
            addObject(key, *entry, depth + 1, filter, columns, open);
        return true;
    }

    void addObject(const NodeKey &group, const LoadedEntry &entry, int depth, Filter filter,
                   const QHash<QString, LoadedList> &columns, const QSet<QString> &open)
    {
        SchemaRow row{.key = group.toObject(entry.name, entry.detail),
                      .depth = depth,
                      .text = entry.name,
                      .detail = entry.detail,
                      .canOpen = hasColumns(group.objects)};
        // Stands for the columns of an object for which none were asked yet. It is static because
        // the reference below may bind to it.
        static const LoadedList nothing;
        const auto found = columns.constFind(entry.name);
        const LoadedList &list = found == columns.constEnd() ? nothing : *found;
        // Loaded columns replace the entry's own detail in the row only; the key keeps the
        // original.
        if (list.entries)
            row.detail = QString::number(list.entries->size());
        const bool showsMatches = filter == Matches && hasMatch(columns, entry.name);
        // While matching, a table opens by itself only for a matching column. One found by its
        // name alone stays closed until the user opens it in the search.
        const bool opens = row.canOpen
            && isOpen(row.key, filter == Matches ? showsMatches : open.contains(entry.name));
        row.isOpen = opens;
        const NodeKey key = row.key;
        m_result.rows.append(std::move(row));
        if (!opens)
            return;
        addNotes(key, list, depth + 1, {});
        if (!list.entries)
            return;
        // With the search "id", an opened table "orders" shows its columns "id" and "user_id" but
        // not "total". A table "grid" matches by its name and shows all of its columns.
        const bool all = filter == All || matches(entry.folded);
        for (const LoadedEntry &column : *list.entries) {
            if (all || matches(column.folded)) {
                m_result.rows.append({.key = key.toColumn(column.name),
                                      .depth = depth + 1,
                                      .text = column.name,
                                      .detail = column.detail,
                                      .isPrimaryKey = column.isPrimaryKey,
                                      .isForeignKey = column.isForeignKey});
            }
        }
    }

    bool hasMatch(const QHash<QString, LoadedList> &columns, const QString &table) const
    {
        const auto found = columns.constFind(table);
        return found != columns.constEnd() && found->entries
            && std::any_of(found->entries->cbegin(), found->entries->cend(),
                           [this](const LoadedEntry &column) { return matches(column.folded); });
    }

    // Of thousands of tables a few are open: to ask for each would cost most of the time.
    QSet<QString> openTables(const NodeKey &group) const
    {
        // Walks the open nodes once per group, so that each entry then needs just a lookup by its
        // name. Names are enough, since all come from the same group.
        QSet<QString> names;
        for (const NodeKey &key : m_sight.open) {
            if (key.kind == NodeKey::Object && key.parent() == group)
                names.insert(key.name);
        }
        return names;
    }

    const SchemaSight &m_sight;
    const bool m_hasSchemas;
    const QList<ObjectKind> m_kinds;
    SchemaRows m_result;
};

SchemaRows rowsInSight(const SchemaSight &sight)
{
    return SchemaRowWriter(sight).write();
}
