/*
 * Holds the schema, object and column lists of one session and reads them from the server in the
 * background. load() marks lists as loading and puts their nodes into the Reading of their
 * database; read() works that off round by round, with readLists() asking the catalog on the
 * session's thread, and store() puts the answers into m_lists and m_columns. Nodes that arrive
 * during a round wait for the next. giveUp(), drop(), rename() and clear() take nodes out of the
 * same Reading, so an answer counts only if its node is still in running when the round ends.
 */
#include "schema/loaded_schema.h"

#include "flow/flow.h"
#include "sessions/database_session.h"

static constexpr int patienceMilliseconds = 200;

// Shared between m_readings and the read() that works it off, so nodes can be taken out while
// read() is suspended. A node asked for again during a round stands in both sets.
struct LoadedSchema::Reading
{
    QSet<NodeKey> waiting;
    QSet<NodeKey> running;
    CancelToken cancel;
};

// The functions down to readLists() run on the session's thread.

using Answers = QHash<NodeKey, LoadedList>;
using Entries = QList<LoadedEntry>;

// What did not change stays the same object: to free ten thousand names would hold up the window.
static void give(LoadedList &answer, const Entries &entries)
{
    if (!answer.entries || *answer.entries != entries)
        answer.entries = std::make_shared<const Entries>(entries);
}

static LoadedEntry entryOf(const QString &name, const QString &detail = {})
{
    return {.name = name, .folded = name.toLower(), .detail = detail};
}

// One question for all nodes. When the server refuses it, each is asked for alone, so that only
// those fail that must.
template <typename Ask>
static void answer(Answers &answers, const QList<NodeKey> &nodes, const Ask &ask)
{
    // objectsOf() takes the first node for granted, so an empty list has to end here.
    if (nodes.isEmpty())
        return;
    try {
        // The answer must have one list per node in the order of the nodes, as they are matched by
        // position alone.
        const QList<Entries> lists = ask(nodes);
        for (qsizetype i = 0; i < nodes.size(); ++i)
            give(answers[nodes[i]], lists[i]);
    } catch (const EngineError &error) {
        // Any other kind of error ends the whole reading; read() then gives its message to the
        // nodes that were asked for.
        if (error.kind != EngineError::Server)
            throw;
        if (nodes.size() == 1) {
            // Only the error is set: the entries of the last reading stay in the answer.
            answers[nodes.first()].error = error.message;
            return;
        }
        // If three nodes are refused together, three single questions follow, and a refusal of the
        // second marks the second alone.
        for (const NodeKey &node : nodes)
            answer(answers, {node}, ask);
    }
}

static QList<Entries> schemasOf(const EngineCatalog &catalog, EngineSession &session,
                                const QList<NodeKey> &databases)
{
    QList<Entries> lists;
    for (const NodeKey &database : databases) {
        Entries entries;
        for (const QString &name : catalog.schemas(session, database.database))
            entries.append(entryOf(name));
        lists.append(entries);
    }
    return lists;
}

static QList<Entries> objectsOf(const EngineCatalog &catalog, EngineSession &session,
                                const QList<NodeKey> &groups)
{
    QStringList schemas;
    QList<ObjectKind> kinds;
    QHash<NodeKey, qsizetype> places;
    for (const NodeKey &group : groups) {
        // The size before the insertion is the position of the group in the question, and so the
        // index of its list.
        places.insert(group, places.size());
        if (!schemas.contains(group.schema))
            schemas.append(group.schema);
        if (!kinds.contains(group.objects))
            kinds.append(group.objects);
    }
    // One list per group from the start: a group without objects comes back empty, which differs
    // from never read.
    QList<Entries> lists(groups.size());
    const NodeKey database = NodeKey::ofDatabase(groups.first().database);
    for (const SchemaObject &object : catalog.objects(session, schemas, kinds)) {
        // Schemas and kinds are asked for crosswise. For the tables of a and the views of b, the
        // answer may also hold views of a and tables of b; these have no place and are passed
        // over.
        const auto place = places.constFind(database.toSchema(object.schema).toGroup(object.kind));
        if (place != places.constEnd())
            lists[*place].append(entryOf(object.name, object.routineType));
    }
    return lists;
}

static QList<Entries> columnsOf(const EngineCatalog &catalog, EngineSession &session,
                                const QList<NodeKey> &objects)
{
    QList<TableName> tables;
    for (const NodeKey &object : objects)
        tables.append({object.schema, object.name});
    QList<Entries> lists;
    for (const QList<ColumnSummary> &columns : catalog.columns(session, tables)) {
        Entries entries;
        for (const ColumnSummary &column : columns) {
            LoadedEntry entry = entryOf(column.name, column.dataType);
            entry.isPrimaryKey = column.isPrimaryKey;
            entry.isForeignKey = column.isForeignKey;
            entries.append(entry);
        }
        // Sorted without regard to case; stable, so that names such as Id and id, which fold to
        // the same text, keep the order of the catalog.
        std::stable_sort(entries.begin(), entries.end(), [](const auto &one, const auto &other) {
            return one.folded < other.folded;
        });
        lists.append(entries);
    }
    return lists;
}

// The answers hold the lists of the last reading, and take those of this one.
static Answers readLists(const EngineCatalog &catalog, EngineSession &session, Answers answers)
{
    QList<NodeKey> databases, relations, routines, objects;
    const QList<NodeKey> nodes = answers.keys();
    for (const NodeKey &node : nodes) {
        (node.kind == NodeKey::Database            ? databases
             : node.kind == NodeKey::Object        ? objects
             : node.objects == ObjectKind::Routine ? routines
                                                   : relations)
            .append(node);
    }
    const auto with = [&](const auto &read) {
        return [&](const QList<NodeKey> &asked) { return read(catalog, session, asked); };
    };
    answer(answers, databases, with(schemasOf));
    // Tables and the like are asked for apart from routines, so a refusal of one question does not
    // split up the other.
    answer(answers, relations, with(objectsOf));
    answer(answers, routines, with(objectsOf));
    answer(answers, objects, with(columnsOf));
    return answers;
}

LoadedSchema::LoadedSchema(DatabaseSession &session)
    : m_session(session)
{ }

LoadedSchema::~LoadedSchema()
{
    tellWatchers();
    for (const auto &reading : std::as_const(m_readings))
        reading->cancel.cancel();
}

const LoadedList &LoadedSchema::list(const NodeKey &node) const
{
    // Callers get a reference in any case; an unknown node reads as a list without entries, error
    // or loading. A reference into the hashes holds only until they change.
    static const LoadedList nothing;
    if (node.kind == NodeKey::Object) {
        const auto &columns = columnLists(node.parent());
        const auto found = columns.constFind(node.name);
        return found == columns.constEnd() ? nothing : *found;
    }
    const auto found = m_lists.constFind(node);
    return found == m_lists.constEnd() ? nothing : *found;
}

const QHash<QString, LoadedList> &LoadedSchema::columnLists(const NodeKey &group) const
{
    static const QHash<QString, LoadedList> nothing;
    const auto found = m_columns.constFind(group);
    return found == m_columns.constEnd() ? nothing : *found;
}

QList<NodeKey> LoadedSchema::readWithin(const NodeKey &node) const
{
    QList<NodeKey> nodes;
    const auto add = [&](const NodeKey &key, const LoadedList &list) {
        if (list.entries && key.isWithin(node))
            nodes.append(key);
    };
    for (auto list = m_lists.constBegin(); list != m_lists.constEnd(); ++list)
        add(list.key(), *list);
    for (auto group = m_columns.constBegin(); group != m_columns.constEnd(); ++group) {
        for (auto table = group->constBegin(); table != group->constEnd(); ++table)
            add(group.key().toObject(table.key()), *table);
    }
    return nodes;
}

QSet<QString> LoadedSchema::databases() const
{
    QSet<QString> names;
    for (auto node = m_lists.keyBegin(); node != m_lists.keyEnd(); ++node)
        names.insert(node->database);
    for (auto group = m_columns.keyBegin(); group != m_columns.keyEnd(); ++group)
        names.insert(group->database);
    return names;
}

// Unlike load(), this creates nothing: a null result tells store() and giveUp() that the list is
// gone.
LoadedList *LoadedSchema::find(const NodeKey &node)
{
    if (node.kind != NodeKey::Object) {
        const auto found = m_lists.find(node);
        return found == m_lists.end() ? nullptr : &*found;
    }
    const auto group = m_columns.find(node.parent());
    if (group == m_columns.end())
        return nullptr;
    const auto found = group->find(node.name);
    return found == group->end() ? nullptr : &*found;
}

void LoadedSchema::load(const QList<NodeKey> &nodes)
{
    if (!m_session.adapter() || nodes.isEmpty())
        return;
    QStringList idle;
    for (const NodeKey &node : nodes) {
        // A null pointer here means that no read() runs for this database. Otherwise the node just
        // joins the waiting ones, and the running read() takes it in its next round.
        std::shared_ptr<Reading> &reading = m_readings[node.database];
        if (!reading) {
            reading = std::make_shared<Reading>();
            idle.append(node.database);
        }
        reading->waiting.insert(node);
        LoadedList &list
            = node.kind == NodeKey::Object ? m_columns[node.parent()][node.name] : m_lists[node];
        // A list that is loading already keeps its deadline, so repeated requests do not put off
        // the moment when it counts as slow.
        if (!list.isLoading)
            list.patience = QDeadlineTimer(patienceMilliseconds, Qt::PreciseTimer);
        list.isLoading = true;
    }
    // Started only after the loop, so that the first round finds all nodes of its database and
    // asks for them together.
    for (const QString &database : std::as_const(idle))
        startFlow("Reading the schema failed", read(database));
    // Time alone makes isSlow() true and no signal tells of it, so views are told to look again 10
    // ms after the 200 ms have passed.
    QTimer::singleShot(patienceMilliseconds + 10, Qt::PreciseTimer, this, [this] {
        if (!m_readings.isEmpty())
            Q_EMIT changed();
    });
    Q_EMIT changed();
}

QCoro::Task<void> LoadedSchema::read(QString database)
{
    const std::shared_ptr<Reading> reading = m_readings.value(database);
    while (!reading->waiting.isEmpty()) {
        // From here on, load() fills a fresh waiting set. The token is new as well, since the last
        // one may have been cancelled.
        reading->running = std::exchange(reading->waiting, {});
        reading->cancel = CancelToken();
        Answers answers;
        QString failure;
        if (DatabaseAdapter *adapter = m_session.adapter()) {
            // The old entries go along so that give() can keep the same object where nothing
            // changed.
            Answers known;
            for (const NodeKey &node : std::as_const(reading->running))
                known[node].entries = list(node).entries;
            const auto work = [known](const EngineCatalog &catalog, EngineSession &session) {
                return readLists(catalog, session, known);
            };
            QCoro::Task<Answers> step = adapter->readCatalog(database, work, reading->cancel);
            try {
                answers = co_await whileAlive(this, std::move(step));
            } catch (const EngineError &error) {
                if (m_session.adapter()) // else the tab was disconnected, which it says itself
                    failure = error.message;
            }
        }
        // Taken only now, after the wait: nodes that were given up, dropped or renamed in the
        // meantime are no longer in it, and their answers are lost on purpose.
        QList<NodeKey> nodes = std::exchange(reading->running, {}).values();
        // Lists first whose entries decide which others there are.
        std::sort(nodes.begin(), nodes.end(),
                  [](const NodeKey &one, const NodeKey &other) { return one.kind < other.kind; });
        for (const NodeKey &node : std::as_const(nodes)) {
            LoadedList answer = answers.value(node);
            // Reached when the step failed as a whole. Without a connection the failure is empty
            // too, and the list just stops loading.
            if (!answer.entries && answer.error.isEmpty())
                answer.error = failure;
            // A node asked for again during this round stays loading, so reload() waits for the
            // newer answer.
            answer.isLoading = reading->waiting.contains(node);
            store(node, answer);
        }
        tellWatchers();
        Q_EMIT changed();
    }
    // After clear(), a later load() may have put another Reading under this name, which must not
    // be removed.
    if (m_readings.value(database) == reading)
        m_readings.remove(database);
}

void LoadedSchema::store(const NodeKey &node, const LoadedList &answer)
{
    // The database comes first in the round: if its new list lacks schema b, the groups of b are
    // dropped, and their answers from the same round end here instead of bringing them back.
    LoadedList *list = find(node);
    if (!list)
        return; // what it belongs to has just gone
    list->error = answer.error;
    list->isLoading = answer.isLoading;
    // Without new entries the old ones stay, next to the error.
    if (answer.entries) {
        list->entries = answer.entries;
        dropVanished(node, *answer.entries);
    }
}

// What a new list no longer names.
void LoadedSchema::dropVanished(const NodeKey &node, const QList<LoadedEntry> &entries)
{
    const bool isGroup = node.kind == NodeKey::Group;
    // Columns have no lists below them, and a group without column lists has nothing to lose.
    if (node.kind == NodeKey::Object || (isGroup && columnLists(node).isEmpty()))
        return;
    QSet<QString> names;
    for (const LoadedEntry &entry : entries)
        names.insert(entry.name);
    if (isGroup) {
        m_columns[node].removeIf(
            [&names](const auto &table) { return !names.contains(table.key()); });
        return;
    }
    // Both hashes have group keys, so one test serves for both. The list of the database itself
    // has another kind and stays.
    const auto isGone = [&](const auto &list) {
        return list.key().kind == NodeKey::Group && list.key().database == node.database
            && !names.contains(list.key().schema);
    };
    m_lists.removeIf(isGone);
    m_columns.removeIf(isGone);
}

QCoro::Task<bool> LoadedSchema::reload(QList<NodeKey> nodes)
{
    const QPointer<LoadedSchema> self(this);
    load(nodes);
    const auto isLoading = [this](const NodeKey &node) { return list(node).isLoading; };
    // A watcher is woken by any change, not just by its own nodes, so the state is looked at again
    // after each wait.
    while (std::any_of(nodes.cbegin(), nodes.cend(), isLoading)) {
        const Answer<bool> next;
        m_watchers.append(next);
        co_await next.wait();
        // The object may have been destroyed during the wait; nothing of it may be touched before
        // this test.
        if (!self)
            throw FlowAbandoned();
    }
    co_return m_session.adapter()
        && std::all_of(nodes.cbegin(), nodes.cend(),
                       [this](const NodeKey &node) { return list(node).error.isEmpty(); });
}

void LoadedSchema::tellWatchers()
{
    // The list is emptied before anyone is woken, so a reload() that has to wait again joins the
    // next list and not the one being walked through.
    for (const Answer<bool> &watcher : std::exchange(m_watchers, {}))
        watcher.give(true);
}

void LoadedSchema::giveUp(const NodeKey &node)
{
    const std::shared_ptr<Reading> reading = m_readings.value(node.database);
    if (!reading)
        return;
    // The test also resets the list it picks, which ends its loading. Lists that have entries are
    // left alone and go on being read.
    const auto isUnwanted = [&](const NodeKey &one) {
        LoadedList *list = one.isWithin(node) ? find(one) : nullptr;
        if (!list || list->entries)
            return false;
        *list = {};
        return true;
    };
    reading->waiting.removeIf(isUnwanted);
    // One step carries all nodes of the round and cannot be stopped in part. The rest goes back to
    // waiting, and the loop in read() asks for it again with a new token.
    if (reading->running.removeIf(isUnwanted) > 0) {
        // What was asked for together with it starts again.
        reading->waiting += std::exchange(reading->running, {});
        reading->cancel.cancel();
    }
    tellWatchers();
}

void LoadedSchema::drop(const NodeKey &node)
{
    if (const auto reading = m_readings.value(node.database)) {
        const auto isWithin = [&node](const NodeKey &one) { return one.isWithin(node); };
        reading->waiting.removeIf(isWithin);
        reading->running.removeIf(isWithin);
        // As long as other nodes are running the step goes on; the answers of the dropped ones are
        // not stored.
        if (reading->running.isEmpty())
            reading->cancel.cancel();
    }
    const auto isWithin = [&node](const auto &list) { return list.key().isWithin(node); };
    m_lists.removeIf(isWithin);
    m_columns.removeIf(isWithin);
    tellWatchers();
    // The hash of columns has groups as keys, so the filter above cannot reach a single table. The
    // test for the group keeps the operator from creating an empty one.
    if (node.kind == NodeKey::Object && m_columns.contains(node.parent()))
        m_columns[node.parent()].remove(node.name);
}

template <typename Lists>
static void renameKeys(Lists &lists, const QString &before, const QString &now)
{
    // Keys of a hash cannot be changed in place, so it is built anew; keys of other databases go
    // over as they are.
    Lists renamed;
    for (auto list = lists.cbegin(); list != lists.cend(); ++list)
        renamed.insert(list.key().inRenamed(before, now), *list);
    lists = renamed;
}

void LoadedSchema::rename(const QString &before, const QString &now)
{
    if (const auto reading = m_readings.value(before)) {
        // With both sets empty, the answers for the old name are stored nowhere and read() ends
        // after this round.
        reading->waiting.clear();
        reading->running.clear();
        reading->cancel.cancel();
    }
    renameKeys(m_lists, before, now);
    renameKeys(m_columns, before, now);
    tellWatchers();
}

void LoadedSchema::renameTable(const NodeKey &table, const QString &now)
{
    LoadedList *const group = find(table.parent());
    if (!group || !group->entries)
        return;
    // Entries are shared and constant, so a changed copy takes their place; whoever holds the old
    // list keeps it unchanged.
    Entries entries = *group->entries;
    for (LoadedEntry &entry : entries) {
        if (entry.name == table.name)
            entry = entryOf(now, entry.detail);
    }
    group->entries = std::make_shared<const Entries>(entries);
    if (const auto columns = m_columns.find(table.parent()); columns != m_columns.end())
        columns->insert(now, columns->take(table.name));
}

void LoadedSchema::clear()
{
    // Taking the readings out first lets a load() after this start its own, while the old read()
    // finds nothing left to do and ends.
    for (const auto &reading : std::exchange(m_readings, {})) {
        reading->waiting.clear();
        reading->running.clear();
        reading->cancel.cancel();
    }
    m_lists.clear();
    m_columns.clear();
    tellWatchers();
    Q_EMIT changed();
}
