/*
 * Holds the tree as keys and builds its rows anew from them. Opening a node or searching ends in
 * showRows(), which combines the keys with what m_loaded has read, fills the model, finds the
 * current row again and signals. Readings come back the same way, while new database names go
 * through reloadAll(), which picks the lists to read. Because the rows are replaced, a row's key
 * must be copied before calling what may rebuild them. A search keeps its own record of opened
 * nodes, so its end brings back the earlier shape, with the path to the selection opened.
 */
#include "schema/schema_explorer_state.h"

#include "editor/query_editor_state.h"
#include "flow/flow.h"
#include "schema/object_actions.h"
#include "schema/object_form.h"
#include "schema/server_wait.h"
#include "sessions/database_session.h"
#include "sql/names.h"
#include "ui/counted.h"
#include "ui/ui_holders.h"

#include <QClipboard>
#include <QGuiApplication>

using namespace Qt::StringLiterals;

SchemaExplorerState::SchemaExplorerState(DatabaseSession &session, DatabaseNames &databases,
                                         QueryEditorState &editor, ObjectActions &actions,
                                         UiHolders &ui)
    : QObject(&session)
    , m_session(session)
    , m_databases(databases)
    , m_editor(editor)
    , m_actions(actions)
    , m_ui(ui)
    , m_loaded(session)
{
    connect(&m_loaded, &LoadedSchema::changed, this, &SchemaExplorerState::showRows);
    connect(&databases, &DatabaseNames::serverChanged, this, &SchemaExplorerState::forgetServer);
    connect(&databases, &DatabaseNames::changed, this, &SchemaExplorerState::reloadAll);
    connect(&session, &DatabaseSession::statusChanged, this, &SchemaExplorerState::noteStatus);
    // The signal names the session it happened in, and a table of the same name may stand in
    // another, so a truncation counts only when it was in this one.
    connect(&actions, &ObjectActions::truncated, this,
            [this](const DatabaseSession *where, const NodeKey &table) {
                if (where == &m_session)
                    m_editor.noteEmptied(table.database, table.name);
            });
    noteStatus();
    // The names may have come, or failed, before the connections above were made; their signal is
    // then past, and the first reading has to be started here.
    if (!databases.names().isEmpty() || !databases.errorText().isEmpty())
        reloadAll();
}

QString SchemaExplorerState::summary() const
{
    const QString databases = counted(m_databaseCount, u"database"_s);
    return m_tableCount < 1 ? databases : databases + u" · "_s + counted(m_tableCount, u"table"_s);
}

bool SchemaExplorerState::canRefresh() const
{
    return m_session.adapter() != nullptr;
}

// What needs the server must not do nothing in silence.
bool SchemaExplorerState::isConnectedOrTells() const
{
    if (!canRefresh())
        m_ui.snackBar.show(notConnectedError().message, SnackBar::Danger);
    return canRefresh();
}

// Points into the model's list, so it must not be used after showRows() has filled that anew. An
// index outside the list, -1 included, gives null, so callers can pass m_currentRow as it is.
const SchemaRow *SchemaExplorerState::row(int index) const
{
    const QList<SchemaRow> &rows = m_rows.rows();
    return index >= 0 && index < rows.size() ? &rows[index] : nullptr;
}

void SchemaExplorerState::noteStatus()
{
    if (m_session.status() == DatabaseSession::Connected && m_databases.names().isEmpty()) {
        constexpr int patience = 200;
        m_namesPatience = QDeadlineTimer(patience, Qt::PreciseTimer);
        // The rows must be shown once more to tell that the names are slow, as there may be no
        // other cause to do so. The shot comes at 210 ms, when the limit of 200 has expired.
        QTimer::singleShot(patience + 10, Qt::PreciseTimer, this, &SchemaExplorerState::showRows);
    }
    // Without an adapter the refresh may not get to its end, and a flag left standing would make
    // refreshAll() return at once from then on.
    m_refreshing = m_refreshing && m_session.adapter();
    showRows();
}

// Another server has other things of the same names.
void SchemaExplorerState::forgetServer()
{
    m_open.clear();
    m_openInSearch.clear();
    m_hasOpenedFirst = false;
    m_selected.reset();
    m_currentRow = -1;
    m_loaded.clear();
}

// Works once per server, so that a first database which the user has closed is not opened again by
// the next reading. As long as there are no names, the chance is kept.
void SchemaExplorerState::openFirstDatabase()
{
    if (m_hasOpenedFirst || m_databases.names().isEmpty())
        return;
    m_hasOpenedFirst = true;
    const NodeKey first = NodeKey::ofDatabase(m_databases.names().first());
    m_open << first << first.toSchema(u"public"_s);
}

// After every reading of the names: what is open is read anew, with the closed lists in it, which
// the search covers. A closed database is read when it is next opened, unless a search shows it.
void SchemaExplorerState::reloadAll()
{
    openFirstDatabase();
    // Begins as the databases with something loaded and loses those that are read again; what
    // remains is dropped. With a and b loaded, a and c open, and a and c the names, a and c are
    // read and b is dropped.
    QSet<QString> closed = m_loaded.databases();
    QList<NodeKey> nodes;
    for (const QString &name : m_databases.names()) {
        const NodeKey database = NodeKey::ofDatabase(name);
        const bool isSearched = isSearching() && closed.contains(name);
        if (!m_open.contains(database) && !isSearched)
            continue;
        closed.remove(name);
        nodes += listsWithin(database);
    }
    for (const QString &name : std::as_const(closed))
        m_loaded.drop(NodeKey::ofDatabase(name));
    showRows();
    if (m_refreshing)
        startFlow("Refreshing the schema failed", finishRefresh(std::move(nodes)));
    else
        m_loaded.load(nodes);
}

QCoro::Task<void> SchemaExplorerState::finishRefresh(QList<NodeKey> nodes)
{
    const bool wereRead = co_await whileAlive(this, m_loaded.reload(std::move(nodes)));
    m_refreshing = false;
    if (wereRead && m_databases.errorText().isEmpty())
        m_ui.snackBar.show(u"Schema tree refreshed"_s, SnackBar::Success);
    Q_EMIT rowsChanged();
}

QCoro::Task<void> SchemaExplorerState::reload(QList<NodeKey> nodes, QString message)
{
    const bool wereRead = co_await whileAlive(this, m_loaded.reload(std::move(nodes)));
    if (wereRead)
        m_ui.snackBar.show(message, SnackBar::Success);
}

void SchemaExplorerState::refreshAll()
{
    if (m_refreshing || !canRefresh())
        return;
    // Set before the names are asked for, since reloadAll() looks at it when they arrive to choose
    // finishRefresh(), which clears it.
    m_refreshing = true;
    Q_EMIT rowsChanged();
    m_databases.refreshSchema();
}

// Tells whether what stands below a node is a list to be read. A schema has fixed groups below it
// and a column has nothing; a database has a list of schemas only where the engine knows them.
bool SchemaExplorerState::needsList(const NodeKey &node) const
{
    switch (node.kind) {
    case NodeKey::Database:
        return hasSchemas(m_session.dialect());
    case NodeKey::Group:
        return true;
    case NodeKey::Object:
        return canSelectAll(node);
    case NodeKey::Schema:
    case NodeKey::Column:
        break;
    }
    return false;
}

// All that a new reading of the node covers.
QList<NodeKey> SchemaExplorerState::listsWithin(const NodeKey &node) const
{
    return m_loaded.readWithin(node) + openListsWithin(node);
}

// Lists that are in sight as soon as the node is open, and its own.
QList<NodeKey> SchemaExplorerState::openListsWithin(const NodeKey &node) const
{
    const bool flat = !hasSchemas(m_session.dialect());
    // Climbs from the key to the node and fails at the first closed one; the node itself is not
    // asked. With table orders and its group open but schema public closed, the climb from orders
    // to the database fails at public. An engine without schemas has no such level to open, so
    // there it is passed over. The kinds must grow with depth, as the climb stops at the node's
    // level when the key is from another branch.
    const auto isInSight = [&](NodeKey key) {
        while (key != node && key.kind > node.kind) {
            if (!m_open.contains(key) && !(flat && key.kind == NodeKey::Schema))
                return false;
            key = key.parent();
        }
        return key == node;
    };
    QList<NodeKey> nodes;
    if (needsList(node))
        nodes.append(node);
    for (const NodeKey &key : m_open) {
        if (key != node && needsList(key) && isInSight(key))
            nodes.append(key);
    }
    return nodes;
}

void SchemaExplorerState::setOpen(const NodeKey &node, bool open)
{
    if (isSearching())
        m_openInSearch.insert(node, open);
    else if (open)
        m_open.insert(node);
    else
        m_open.remove(node);
    if (!open) {
        m_loaded.giveUp(node);
        showRows();
        return;
    }
    QList<NodeKey> missing = openListsWithin(node);
    // Leaves what was never read and what failed, so opening a node again also tries a failed list
    // again.
    missing.removeIf([this](const NodeKey &key) {
        const LoadedList &list = m_loaded.list(key);
        return list.isLoading || (list.entries && list.error.isEmpty());
    });
    showRows();
    m_loaded.load(missing);
}

void SchemaExplorerState::activate(int index)
{
    select(index);
    const SchemaRow *row = this->row(index);
    if (!row)
        return;
    const SchemaRow chosen = *row;
    if (chosen.type == SchemaRow::Failed) {
        if (!isConnectedOrTells())
            return;
        // The failed row of the list of databases belongs to no database, so the names are read
        // again; otherwise the key names the list that failed.
        if (chosen.key.database.isEmpty())
            m_databases.refreshSchema();
        else
            m_loaded.load({chosen.key});
    } else if (chosen.type == SchemaRow::Node && chosen.canOpen) {
        setOpen(chosen.key, !chosen.isOpen);
    } else if (chosen.type == SchemaRow::Node && chosen.key.kind == NodeKey::Column) {
        QGuiApplication::clipboard()->setText(chosen.text);
        m_ui.snackBar.show(u"Copied: "_s + chosen.text);
    } else if (chosen.type == SchemaRow::Node && !m_textsUnderWay.contains(chosen.key)) {
        startFlow("Opening the text of an object failed", openText(chosen.key));
    }
}

QCoro::Task<void> SchemaExplorerState::openText(NodeKey node)
{
    const DdlScope scope{{}, SchemaObject{node.objects, node.schema, node.name, node.detail}};
    const CancelToken cancel;
    // Until the answer is there, a second click on the same node asks for nothing, so it does not
    // lead to two tabs.
    m_textsUnderWay.insert(node);
    try {
        const QPointer<DatabaseAdapter> adapter = m_session.adapter();
        if (!adapter)
            throw notConnectedError();
        QCoro::Task<DdlText> asked = adapter->ddl(node.database, scope, cancel);
        const DdlText ddl
            = co_await whileAlive(this, answerInSight(m_ui.dialogs, std::move(asked), cancel));
        m_editor.addTab(ddl.text(), node.database, node.name);
    } catch (const EngineError &error) {
        const QString kind = node.objects == ObjectKind::Routine ? u"routine"_s : u"sequence"_s;
        if (!cancel.isCancelled())
            m_ui.snackBar.show(u"Failed to fetch %1 DDL: "_s.arg(kind) + error.message,
                               SnackBar::Danger);
    }
    // Reached after a caught error too, or the object could not be opened again.
    m_textsUnderWay.remove(node);
}

void SchemaExplorerState::stepIn()
{
    const SchemaRow *current = row(m_currentRow);
    if (!current || !current->canOpen)
        return;
    m_typing = QDeadlineTimer();
    if (!current->isOpen)
        setOpen(NodeKey(current->key), true);
    else if (const SchemaRow *next = row(m_currentRow + 1); next && next->depth > current->depth)
        select(m_currentRow + 1);
}

void SchemaExplorerState::stepOut()
{
    const SchemaRow *current = row(m_currentRow);
    if (!current)
        return;
    m_typing = QDeadlineTimer();
    if (current->isOpen) {
        setOpen(NodeKey(current->key), false);
        return;
    }
    // The parent is the nearest row above with a smaller depth. From the last of the depths 0, 1,
    // 2, 2 the climb passes index 2 and ends at index 1; from depth 0 it ends at -1 and nothing is
    // selected.
    int parent = m_currentRow;
    while (parent >= 0 && row(parent)->depth >= current->depth)
        --parent;
    if (parent >= 0)
        select(parent);
}

void SchemaExplorerState::typeAhead(const QString &letter)
{
    constexpr int pauseMilliseconds = 1000;
    const bool goesOn = !m_typing.hasExpired();
    m_typed = (goesOn ? m_typed : QString()) + letter.toLower();
    m_typing = QDeadlineTimer(pauseMilliseconds);
    const int count = int(m_rows.rows().size());
    // With the current row 4, a fresh letter looks from row 5, so that the same letter after a
    // pause goes to the next match. A letter typed within the second looks from row 4 itself,
    // which may still fit: "o" found orders, and "or" stays there.
    const int first = std::max(0, m_currentRow + (goesOn ? 0 : 1));
    for (int i = 0; i < count; ++i) {
        // Wraps round, so that rows above the start are tried last. Without rows the loop does not
        // run and nothing is divided by zero.
        const int index = (first + i) % count;
        const SchemaRow &row = m_rows.rows()[index];
        if (row.type == SchemaRow::Node && row.text.startsWith(m_typed, Qt::CaseInsensitive)) {
            // Not select(), which ends the typing and would cut "or" down to "r".
            moveTo(index);
            return;
        }
    }
}

void SchemaExplorerState::selectAll(int index)
{
    const SchemaRow *row = this->row(index);
    if (!row || row->type != SchemaRow::Node || !canSelectAll(row->key))
        return;
    const NodeKey node = row->key;
    select(index);
    const Dialect dialect = m_session.dialect();
    const QString statement
        = buildLimitedSelect(dialect, u"*", 100, qualifyName(dialect, node.schema, node.name));
    runInEditor(statement + QLatin1Char(';'), node.database);
}

void SchemaExplorerState::runInEditor(const QString &sql, const QString &database)
{
    m_editor.updateActiveTab(sql, m_databases.hasServerLevel() ? database : QString());
}

void SchemaExplorerState::goOnInEditor(const QString &sql, const QString &database)
{
    // Not before: a page that closes gives the keyboard back to the tree.
    connect(&m_editor, &QueryEditorState::ran, &m_editor, &QueryEditorState::textReplaced,
            Qt::SingleShotConnection);
    runInEditor(sql, database);
}

void SchemaExplorerState::refresh(int index)
{
    if (const SchemaRow *row = this->row(index))
        refresh(NodeKey(row->key));
}

void SchemaExplorerState::refresh(NodeKey node)
{
    if (!isConnectedOrTells())
        return;
    if (node.database.isEmpty()) {
        refreshAll();
        return;
    }
    if (node.kind == NodeKey::Object && !canSelectAll(node))
        node = node.parent(); // nothing stands below it
    // The names are put together before a column gives way to its table below. A refresh of column
    // id tells "Refreshed columns for shop.public.orders" and reads that table's list; a group
    // tells just "Refreshed shop.public".
    const QString schema = hasSchemas(m_session.dialect())
        ? node.database + QLatin1Char('.') + node.schema
        : node.database;
    const QString object = schema + QLatin1Char('.') + node.name;
    QString message = u"Refreshed "_s + schema;
    if (node.kind == NodeKey::Column) {
        message = u"Refreshed columns for "_s + object;
        node = node.parent();
    } else if (node.kind == NodeKey::Object) {
        message = u"Refreshed "_s + object;
    } else if (node.kind == NodeKey::Database) {
        message = u"Schema refreshed for "_s + node.database;
    }
    // What was never read is read when it is opened.
    startFlow("Refreshing the schema failed", reload(listsWithin(node), message));
}

QVariantList SchemaExplorerState::menuEntries(int index) const
{
    QVariantList entries;
    for (const SchemaMenuEntry &entry : menu(index))
        entries.append(QVariant::fromValue(entry));
    return entries;
}

QList<SchemaMenuEntry> SchemaExplorerState::menu(int index) const
{
    const SchemaRow *row = this->row(index);
    return row && row->type == SchemaRow::Node ? schemaMenu(row->key, m_session.dialect())
                                               : QList<SchemaMenuEntry>();
}

void SchemaExplorerState::renameDatabase(const QString &before, const QString &now)
{
    // Keys cannot change inside a set, whose places follow from their hashes, so a new one is
    // filled. m_loaded comes last: rows shown on its signal then find the open nodes and the
    // selection under the new name.
    QSet<NodeKey> open;
    for (const NodeKey &key : std::as_const(m_open))
        open.insert(key.inRenamed(before, now));
    m_open = open;
    if (m_selected)
        m_selected->key = m_selected->key.inRenamed(before, now);
    m_loaded.rename(before, now);
}

void SchemaExplorerState::renameTable(const QString &database, const QString &schema,
                                      const QString &before, const QString &now)
{
    // Fits the table and its columns, as the selection may be on one of these. A view of the same
    // name differs in its kind and stays as it is.
    const auto isTable = [&](const NodeKey &key) {
        return (key.kind == NodeKey::Object || key.kind == NodeKey::Column)
            && key.objects == ObjectKind::Table && key.name == before && key.schema == schema
            && (database.isEmpty() || key.database == database);
    };
    QList<NodeKey> renamed;
    for (const NodeKey &key : m_open.values()) {
        if (!isTable(key))
            continue;
        m_open.remove(key);
        renamed.append(key);
        renamed.last().name = now;
        m_open.insert(renamed.last());
    }
    // Else the next row would be the current one until the new names are read, and its menu drops.
    const QString place = database.isEmpty() ? m_databases.names().value(0) : database;
    m_loaded.renameTable(
        NodeKey::ofDatabase(place).toSchema(schema).toGroup(ObjectKind::Table).toObject(before),
        now);
    if (m_selected && isTable(m_selected->key))
        m_selected->key.name = now;
    showRows();
    m_loaded.load(renamed); // its columns were known under the old name
}

void SchemaExplorerState::choose(const SchemaMenuEntry &entry)
{
    const Dialect dialect = m_session.dialect();
    // A form comes first; of the four actions that have none, two are named below and the rest are
    // Truncate and Drop, which one flag tells apart.
    if (auto form = objectForm(entry, dialect, m_ui.pageRegistry))
        openForm(entry.node, std::move(*form));
    else if (entry.action == SchemaAction::Refresh)
        refresh(NodeKey(entry.node));
    else if (entry.action == SchemaAction::Disconnect)
        m_actions.disconnectSessions(&m_session, entry.node.database);
    else
        m_actions.dropObject(
            &m_session, dropRequest(dialect, entry.node, entry.action == SchemaAction::Truncate));
}

void SchemaExplorerState::openForm(const NodeKey &node, ObjectForm form)
{
    form.properties.insert(u"database"_s, m_databases.hasServerLevel() ? node.database : QString());
    if (form.leadsBackToTree)
        form.properties.insert(u"explorer"_s, QVariant::fromValue(this));
    m_actions.openObjectDialog(&m_session, form.page, std::move(form.properties));
}

// The next lists on the way down that were never read.
QList<NodeKey> SchemaExplorerState::unreadLists() const
{
    QList<NodeKey> unread;
    // Also notes the list when it was neither read nor failed. A failed one gives false but is not
    // noted, so readAll() does not ask for it again and searchesAll() can still become true.
    const auto isRead = [&](const NodeKey &node) {
        const LoadedList &list = m_loaded.list(node);
        if (!list.entries && list.error.isEmpty())
            unread.append(node);
        return list.entries != nullptr;
    };
    for (const QString &name : m_databases.names()) {
        const NodeKey database = NodeKey::ofDatabase(name);
        QList<NodeKey> schemas;
        if (!hasSchemas(m_session.dialect())) {
            schemas.append(database.toSchema(name));
        } else if (isRead(database)) {
            for (const LoadedEntry &schema : *m_loaded.list(database).entries)
                schemas.append(database.toSchema(schema.name));
        }
        for (const NodeKey &schema : std::as_const(schemas)) {
            for (const ObjectKind kind : objectKinds(m_session.dialect())) {
                const NodeKey group = schema.toGroup(kind);
                // isRead() must stand first, as it has to note an unread group also where the
                // objects have no columns to look for.
                if (!isRead(group) || !canSelectAll(group.toObject(name)))
                    continue;
                for (const LoadedEntry &object : *m_loaded.list(group).entries)
                    isRead(group.toObject(object.name));
            }
        }
    }
    return unread;
}

bool SchemaExplorerState::searchesAll() const
{
    return unreadLists().isEmpty();
}

void SchemaExplorerState::readAll()
{
    if (isConnectedOrTells() && !m_readingAll)
        startFlow("Reading the whole schema failed", readLevels());
}

QCoro::Task<void> SchemaExplorerState::readLevels()
{
    m_readingAll = true;
    Q_EMIT rowsChanged();
    // Each round asks anew, since an unread list hides what lies below it: the objects can be
    // asked for once the schemas are known. A lost connection ends the rounds early.
    for (int level = 0; level < 3 && m_session.adapter(); ++level) // schemas, objects, columns
        co_await whileAlive(this, m_loaded.reload(unreadLists()));
    m_readingAll = false;
    Q_EMIT rowsChanged();
}

void SchemaExplorerState::setSearch(const QString &search)
{
    if (m_search == search)
        return;
    m_typing = QDeadlineTimer();
    const bool wasSearching = isSearching();
    m_search = search;
    // Just the step from a search to none: going from "or" to "ord" keeps what was opened. The
    // order counts, as showSelected() opens nodes whose lists readWhatWasGivenUp() then looks for.
    if (wasSearching && !isSearching()) {
        m_openInSearch.clear();
        showSelected();
        readWhatWasGivenUp();
    }
    showRows();
}

// Whoever closes a node that the search shows ends its reading, also where the tree has it open.
void SchemaExplorerState::readWhatWasGivenUp()
{
    QList<NodeKey> missing;
    for (const QString &name : m_databases.names()) {
        const NodeKey database = NodeKey::ofDatabase(name);
        if (m_open.contains(database))
            missing += openListsWithin(database);
    }
    // Unlike in setOpen(), a failed list is left alone here: nobody has asked to try it again.
    missing.removeIf([this](const NodeKey &key) {
        const LoadedList &list = m_loaded.list(key);
        return list.isLoading || list.entries || !list.error.isEmpty();
    });
    m_loaded.load(missing);
}

// What was found stays in sight when the tree is whole again.
void SchemaExplorerState::showSelected()
{
    if (!m_selected || m_selected->key.database.isEmpty())
        return;
    for (NodeKey key = m_selected->key; key.kind != NodeKey::Database;) {
        key = key.parent();
        m_open.insert(key);
    }
}

void SchemaExplorerState::select(int index)
{
    m_typing = QDeadlineTimer(); // what is typed next begins anew
    moveTo(index);
}

void SchemaExplorerState::moveTo(int index)
{
    const SchemaRow *row = this->row(index);
    if (!row || index == m_currentRow)
        return;
    m_selected = *row;
    m_currentRow = index;
    Q_EMIT rowsChanged();
}

void SchemaExplorerState::showRows()
{
    const SchemaRows rows = rowsInSight({.loaded = m_loaded,
                                         .dialect = m_session.dialect(),
                                         .isConnected = m_session.adapter() != nullptr,
                                         .databases = m_databases.names(),
                                         .databasesError = m_databases.errorText(),
                                         .databasesAreSlow = m_namesPatience.hasExpired(),
                                         .open = m_open,
                                         .search = m_search.trimmed().toLower(),
                                         .openInSearch = m_openInSearch});
    // The order counts: findCurrentRow() searches the new rows, and the signal comes last, when
    // the counts and the current row match them.
    m_rows.show(rows.rows, m_session.dialect());
    m_databaseCount = rows.databases;
    m_tableCount = rows.tables;
    findCurrentRow();
    Q_EMIT rowsChanged();
}

// The selection follows its thing. When that is gone it goes to what took the place, or to the node
// above; during a search it waits.
void SchemaExplorerState::findCurrentRow()
{
    if (!m_selected)
        return;
    const QList<SchemaRow> &rows = m_rows.rows();
    const auto find = [&rows](const auto &fits) {
        const auto found = std::find_if(rows.cbegin(), rows.cend(), fits);
        return found == rows.cend() ? -1 : int(found - rows.cbegin());
    };
    const int before = std::exchange(
        m_currentRow, find([this](const SchemaRow &row) { return row.standsFor(*m_selected); }));
    if (m_currentRow >= 0 || isSearching())
        return;
    const bool wasNode = m_selected->type == SchemaRow::Node;
    // A row that is no node carries the key of the node it stands below, so that node is its home
    // already.
    NodeKey home = wasNode ? m_selected->key.parent() : m_selected->key;
    // The old index is tried, then the one above, if the row there lies below the home. If orders
    // at 5 is dropped, what moved up to 5 is taken; if it was the last of its group, 5 belongs
    // elsewhere and the row at 4 is taken.
    for (const int near : {before, before - 1}) {
        const SchemaRow *row = this->row(near);
        if (row && row->key != home && row->key.isWithin(home))
            m_currentRow = near;
        if (m_currentRow >= 0)
            break;
    }
    // Climbs until a node above is in sight. Past the database there is nothing to try, so the row
    // may stay at -1; m_selected then keeps the old thing, which is found again when it comes
    // back.
    while (m_currentRow < 0) {
        m_currentRow = find([&home](const SchemaRow &row) {
            return row.type == SchemaRow::Node && row.key == home;
        });
        if (home.kind == NodeKey::Database)
            break;
        home = home.parent();
    }
    if (const SchemaRow *row = this->row(m_currentRow))
        m_selected = *row;
}
