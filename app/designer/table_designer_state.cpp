/*
 * Keeps a draft of a table beside the definition read from the server and derives the script from
 * the difference. load() either begins an empty draft or reads the table, and read() hands the
 * result to take(), which begins the form or moves its edits onto a newer definition. Edits end in
 * noteChange(), which settles the draft, rebuilds the script and tells the views. save() may count
 * NULL values first and then gives the text to run(), which reads the table again when it was
 * changed meanwhile or when a script stopped halfway.
 */
#include "designer/table_designer_state.h"

#include "engines/database_adapter.h"
#include "flow/flow.h"
#include "sql/names.h"
#include "sql/script.h"
#include "sql/types.h"

using namespace Qt::StringLiterals;

TableDesignerState::~TableDesignerState()
{
    // A read or a count may still be under way on the server.
    m_cancel.cancel();
}

void TableDesignerState::componentComplete()
{
    load();
}

static DesignedServer serverOf(DatabaseSession *session)
{
    if (!session)
        return {};
    DesignedServer server{.dialect = session->serviceDialect()};
    // Whatever the session is used to, these scripts run under modes of their own.
    if (isMySqlType(server.dialect))
        server.dialect = {EngineId::MySql, true};
    if (const DatabaseAdapter *adapter = session->adapter())
        server.isMariaDb = adapter->serverVersion().contains("MariaDB"_L1, Qt::CaseInsensitive);
    const EngineRow &row = session->profile().engine.row();
    // Outside the Postgres family this is simply true; within it the row of the engine decides.
    server.makesUuids = !isPostgresFamilyType(server.dialect) || row.uuidHelpers;
    return server;
}

void TableDesignerState::load()
{
    m_errorText.clear();
    // There is nothing to read for a new table. begin() can be called outside of a try here,
    // because it throws only for tasks that look for an existing column.
    if (m_task == CreateTable) {
        m_server = serverOf(m_session);
        begin();
        return;
    }
    Q_EMIT changed();
    startFlow("Reading a table for its form failed", read());
}

TableDesignerState::Reading TableDesignerState::readTable(const EngineCatalog &catalog,
                                                          EngineSession &session,
                                                          const TableName &table)
{
    return {.table = catalog.readTable(session, table)};
}

// What a rebuild must give back.
static bool isSet(EngineSession &session, const QString &statement)
{
    // No rows count as not set, the same as a zero in the first cell.
    const auto rows = session.query(statement);
    return rows->rowCount() > 0 && rows->cell(0, 0).integer != 0;
}

QCoro::Task<void> TableDesignerState::read()
{
    const QPointer<DatabaseAdapter> adapter = m_session ? m_session->adapter() : nullptr;
    try {
        if (!adapter)
            throw notConnectedError();
        const bool isSqlite = isSqliteType(m_session->dialect());
        // Works on copies of the name and the flag and calls a static reader, so it does not
        // depend on this object while it runs.
        const auto work = [name = TableName{m_schema, m_table},
                           isSqlite](const EngineCatalog &catalog, EngineSession &session) {
            Reading reading = readTable(catalog, session, name);
            if (!isSqlite)
                return reading;
            reading.checksForeignKeys = isSet(session, u"PRAGMA foreign_keys"_s);
            const QString statistics
                = u"SELECT count(*) FROM sqlite_master WHERE name = 'sqlite_stat1'"_s;
            // The table sqlite_stat1 exists only after ANALYZE has run, and selecting from a
            // missing table is an error. So sqlite_master is asked first, and the second query is
            // skipped when the answer is 0.
            reading.hasStatistics = isSet(session, statistics)
                && isSet(session,
                         u"SELECT count(*) FROM sqlite_stat1 WHERE tbl = %1"_s.arg(
                             textLiteral({EngineId::Sqlite}, reading.table.name)));
            return reading;
        };
        // A new token for each read, so that an earlier cancel() does not stop this one.
        m_cancel = CancelToken();
        const Reading reading
            = co_await whileAlive(this, adapter->readCatalog(m_database, work, m_cancel));
        // Stays inside the try: take() and begin() throw an EngineError when the table cannot be
        // changed here or the column is gone, and the form shows it like a failed read.
        take(reading);
    } catch (const EngineError &error) {
        m_errorText = error.message;
        m_isLoaded = false;
        Q_EMIT changed();
    }
}

[[noreturn]] static void throwNoColumn(const QString &name)
{
    throw EngineError(EngineError::Server, u"The table has no column \"%1\" any more."_s.arg(name));
}

void TableDesignerState::take(const Reading &reading)
{
    m_server = serverOf(m_session);
    m_server.checksForeignKeys = reading.checksForeignKeys;
    m_server.hasStatistics = reading.hasStatistics;
    if (!canModifyTable(m_server.dialect, reading.table)) {
        throw EngineError(EngineError::NotSupported, u"This definition cannot be changed here."_s);
    }
    // m_first has no columns until begin() has succeeded once, so this is the first read and there
    // are no edits to carry over.
    if (m_first.columns.isEmpty()) {
        m_definition = reading.table;
        begin();
        return;
    }
    // From here on the form has edits. They are moved onto the new definition, and m_isHalfDone
    // tells whether the table changed through a script of ours that stopped partway.
    const TableDraft moved
        = movedDraft(m_server.dialect, m_draft, m_definition, reading.table, m_isHalfDone);
    if (!rowsAreColumns()) { // it may have its new name already
        // columnAt(0) still reads the old draft through the old m_place, so the column has to be
        // found before m_draft is replaced.
        const auto shown = std::ranges::find(moved.columns, columnAt(0).writtenName(),
                                             &ColumnDraft::writtenName);
        if (shown == moved.columns.end())
            throwNoColumn(columnAt(0).existingName);
        m_place = int(shown - moved.columns.begin());
    }
    // Fields and dialogs that are in use stay where the columns do.
    const bool areOthers = !std::ranges::equal(
        moved.columns, m_draft.columns, {}, &ColumnDraft::writtenName, &ColumnDraft::writtenName);
    if (areOthers)
        beginResetModel();
    m_draft = moved;
    m_definition = reading.table;
    // The new state of the table becomes the one to compare with, so isTouched() tells whether
    // edits are still left to run.
    m_first = draftOf(m_server.dialect, m_definition);
    m_isLoaded = true;
    if (areOthers)
        endResetModel();
    noteChange();
    Q_EMIT reloaded();
}

void TableDesignerState::begin()
{
    beginResetModel();
    if (m_task == CreateTable)
        m_draft = newTableDraft(m_server, m_schema);
    else
        m_draft = draftOf(m_server.dialect, m_definition);
    if (m_task == AddColumn) {
        m_draft.columns.append(newColumnDraft(m_server.dialect));
    } else if (m_task == DuplicateColumn) {
        ColumnDraft copy{.sourceName = m_column,
                         .copiesRows = true,
                         .nameWhenEmpty = m_column + u"_copy"_s,
                         .name = m_column + u"_copy"_s};
        // If the source is gone, the type stays empty, but the search further down then throws
        // before the form shows it.
        for (const ColumnDefinition &column : std::as_const(m_definition.columns)) {
            if (column.name == m_column)
                copy.type = column.type;
        }
        m_draft.columns.append(copy);
    }
    // Right for a column just appended: with three columns in the table the new one is the fourth,
    // at place 3. Modifying a column sets its own place below, and forms of a whole table do not
    // use m_place.
    m_place = int(m_draft.columns.size()) - 1;
    if (m_task == ModifyColumn || m_task == DuplicateColumn) {
        // For a copy this only makes sure that its source exists. The copy itself has no
        // existingName and is not taken for it.
        const auto column
            = std::ranges::find(m_draft.columns, m_column, &ColumnDraft::existingName);
        if (column == m_draft.columns.end()) {
            // An empty draft makes rowCount() 0, so no row is left to ask for. The reset has to be
            // ended before the throw, or the views would wait for it forever.
            m_draft = {};
            endResetModel();
            throwNoColumn(m_column);
        }
        if (m_task == ModifyColumn)
            m_place = int(column - m_draft.columns.begin());
    }
    m_first = m_draft;
    m_isLoaded = true;
    endResetModel();
    noteChange();
}

// A form of one column has the single row 0, which placeOf() turns into m_place. The row has to be
// in range; edit() makes sure of it with hasRow() first.
ColumnDraft &TableDesignerState::columnAt(int row)
{
    return m_draft.columns[placeOf(row)];
}

const ColumnDraft &TableDesignerState::columnAt(int row) const
{
    return m_draft.columns.at(placeOf(row));
}

ColumnEdits TableDesignerState::edits() const
{
    // The cast lets const methods use the same helper. They have to keep to its questions, such as
    // flag() or typeChoices(), and leave setters to edit().
    return {m_server, m_definition, const_cast<TableDraft &>(m_draft)};
}

void TableDesignerState::noteChange()
{
    // Has to come before the script, which is built from the settled draft.
    edits().settle();
    m_script = m_task == CreateTable ? buildCreateTableSql(m_server, m_draft)
                                     : buildModifyTableScript(m_server, m_definition, m_draft);
    // All rows are reported, not just the edited one, since the edits are made with the whole
    // draft in view. Without rows there is no valid index to name.
    if (rowCount() > 0)
        Q_EMIT dataChanged(index(0), index(rowCount() - 1));
    Q_EMIT changed();
}

// The one way to change a column in place. It compares the column before and after, so a field
// that writes back the value it shows causes no new script and no signal.
template <typename Edit> void TableDesignerState::edit(int row, Edit change)
{
    if (!m_isLoaded || !hasRow(row))
        return;
    const ColumnDraft before = columnAt(row);
    change(columnAt(row));
    if (columnAt(row) != before)
        noteChange();
}

bool TableDesignerState::isTouched() const
{
    return m_draft != m_first;
}

void TableDesignerState::setTableName(const QString &name)
{
    if (m_draft.name == name)
        return;
    m_draft.name = name;
    noteChange();
}

void TableDesignerState::setComment(const QString &comment)
{
    if (m_draft.comment == comment)
        return;
    m_draft.comment = comment;
    noteChange();
}

bool TableDesignerState::hasComments() const
{
    // SQLite has no comments on tables or columns.
    return !isSqliteType(m_server.dialect);
}

int TableDesignerState::keyColumnCount() const
{
    return int(std::ranges::count_if(m_draft.columns, [](const ColumnDraft &column) {
        return column.isPrimaryKey && !column.isRemoved;
    }));
}

int TableDesignerState::columnCount() const
{
    // Unlike rowCount(), this leaves out columns that are marked as removed but still shown.
    return int(std::ranges::count(m_draft.columns, false, &ColumnDraft::isRemoved));
}

static QString referenceText(const ColumnDraft &column)
{
    if (!column.hasReference())
        return {};
    const QString schema = column.referencedSchema.isEmpty()
        ? QString()
        : column.referencedSchema + QLatin1Char('.');
    // Gives "public.users(id) [CASCADE]", or "users(id) [CASCADE]" when no schema is set.
    return schema + column.referencedTable + QLatin1Char('(') + column.referencedColumn + u") ["_s
        + column.onDeleteAction + QLatin1Char(']');
}

QString TableDesignerState::columnReference() const
{
    return m_isLoaded && m_task == ModifyColumn ? referenceText(columnAt(0)) : QString();
}

QString TableDesignerState::sourceType() const
{
    return m_isLoaded && m_task == DuplicateColumn ? columnAt(0).type : QString();
}

bool TableDesignerState::copiesRows() const
{
    return m_isLoaded && rowCount() > 0 && columnAt(0).copiesRows;
}

void TableDesignerState::setCopiesRows(bool copies)
{
    edit(0, [copies](ColumnDraft &column) { column.copiesRows = copies; });
}

void TableDesignerState::setName(int row, const QString &name)
{
    edit(row, [&name](ColumnDraft &column) { column.name = name; });
}

QString TableDesignerState::writtenName(int row) const
{
    return hasRow(row) ? columnAt(row).writtenName() : QString();
}

void TableDesignerState::setParameter(int row, const QString &parameter)
{
    edit(row, [&](ColumnDraft &column) { edits().setParameter(column, parameter); });
}

void TableDesignerState::setFlag(int row, int flag, bool isOn)
{
    edit(row, [&](ColumnDraft &column) {
        // A flag that is disabled stays as it is, whatever the view sends.
        if (edits().flag(column, ColumnFlag(flag)).isEnabled)
            edits().setFlag(column, ColumnFlag(flag), isOn);
    });
}

QString TableDesignerState::flagHint(int row, int flag) const
{
    return hasRow(row) ? edits().flag(columnAt(row), ColumnFlag(flag)).hint : QString();
}

void TableDesignerState::setDefault(int row, const QString &text)
{
    edit(row, [&text](ColumnDraft &column) { column.defaultValue = text; });
}

void TableDesignerState::setCheck(int row, const QString &text)
{
    edit(row, [&text](ColumnDraft &column) { column.checkExpression = text; });
}

QStringList TableDesignerState::typeChoices(int row) const
{
    return edits().typeChoices(columnAt(row));
}

QString TableDesignerState::markedType(int row) const
{
    return edits().markedType(columnAt(row));
}

void TableDesignerState::pickType(int row, const QString &type)
{
    edit(row, [&](ColumnDraft &column) { edits().pickType(column, type); });
}

QVariantMap TableDesignerState::reference(int row) const
{
    const ColumnDraft &column = columnAt(row);
    // A reference without a schema points into the schema of the form, so the dialog is given that
    // one.
    return {{u"schema"_s, column.referencedSchema.isEmpty() ? m_schema : column.referencedSchema},
            {u"table"_s, column.referencedTable},
            {u"column"_s, column.referencedColumn},
            {u"action"_s, column.onDeleteAction}};
}

void TableDesignerState::setReference(int row, const QVariantMap &reference)
{
    const auto text
        = [&reference](const char *key) { return reference.value(QLatin1String(key)).toString(); };
    // All parts are set in one edit, so the script is never built from half a reference. A key
    // missing from the map gives an empty text.
    edit(row, [&](ColumnDraft &column) {
        column.isForeignKey = true; // into the schema that the dialog was given
        column.referencedTable = text("table");
        column.referencedColumn = text("column");
        column.onDeleteAction = text("action");
    });
}

int TableDesignerState::addColumn()
{
    // The count before the insertion is the row of the new column, as it goes to the end.
    const int row = rowCount();
    beginInsertRows({}, row, row);
    ColumnDraft column = newColumnDraft(m_server.dialect);
    if (m_task == ModifyTable)
        column.nameWhenEmpty = u"new_col"_s;
    m_draft.columns.append(column);
    endInsertRows();
    noteChange();
    return row;
}

void TableDesignerState::removeColumn(int row)
{
    // A table keeps at least one column. Marked ones do not count: of three columns with two
    // marked, the third cannot go.
    if (columnCount() < 2 || row < 0 || row >= rowCount())
        return;
    // A column without an existingName lives only in the draft and can simply be taken out. One
    // that the server knows stays in the draft, so that the script can drop it and restoreColumn()
    // can bring it back.
    if (columnAt(row).existingName.isEmpty()) {
        beginRemoveRows({}, row, row);
        m_draft.columns.removeAt(placeOf(row));
        endRemoveRows();
    } else {
        columnAt(row).isRemoved = true;
    }
    noteChange();
}

void TableDesignerState::restoreColumn(int row)
{
    edit(row, [](ColumnDraft &column) { column.isRemoved = false; });
}

void TableDesignerState::moveColumn(int from, int to)
{
    if (m_task != CreateTable || from == to || qMin(from, to) < 0 || qMax(from, to) >= rowCount())
        return;
    // Qt wants the row before which the moved one lands, counted before the move, while
    // QList::move() takes the final place. Moving row 0 to 1 therefore passes 2; passing 1 would
    // mean no move, which Qt refuses. Upwards, from 3 to 1, both are 1.
    beginMoveRows({}, from, from, {}, to > from ? to + 1 : to);
    m_draft.columns.move(from, to);
    endMoveRows();
    noteChange();
}

void TableDesignerState::save(SchemaChange *change, const QString &text)
{
    if (text.trimmed() == noChanges()) {
        Q_EMIT nothingToDo();
        return;
    }
    // Only a column that becomes NOT NULL through this form needs the count; one that was so
    // before cannot hold NULL values.
    const bool isNewlySet
        = m_task == ModifyColumn && columnAt(0).notNull && !m_first.columns.at(placeOf(0)).notNull;
    if (isNewlySet && !isCommentOnly(m_server.dialect, text))
        startFlow("Counting NULL values failed", countNulls(change, text));
    else
        run(change, text);
}

// Takes the text by value and the change as a QPointer, because it goes on after save() has
// returned and the change may be gone by then.
QCoro::Task<void> TableDesignerState::countNulls(QPointer<SchemaChange> change, QString text)
{
    const QPointer<DatabaseAdapter> adapter = m_session ? m_session->adapter() : nullptr;
    qint64 count = 0;
    if (adapter) {
        // Uses the names the server knows now, from the definition and existingName. New names in
        // the draft do not exist until the script has run.
        const QString sql = u"SELECT COUNT(*) FROM "_s
            + qualifyName(m_server.dialect, m_schema, m_definition.name) + u" WHERE "_s
            + quoteIdentifier(m_server.dialect, columnAt(0).existingName) + u" IS NULL"_s;
        m_cancel = CancelToken();
        // m_cancel may be replaced by another read during the wait, so the token of this query is
        // kept to be asked afterwards.
        const CancelToken cancel = m_cancel;
        m_isCounting = true;
        Q_EMIT changed();
        try {
            const auto rows = co_await whileAlive(this, adapter->queryIn(m_database, sql, cancel));
            // Not every engine counts in whole numbers.
            count = rows->rowCount() > 0 ? rows->cell(0, 0).toText().toLongLong() : 0;
        } catch (const EngineError &) {
            // The server says the same of the statement itself.
        }
        m_isCounting = false;
        Q_EMIT changed();
        // A cancelled query can leave the count at 0, just like a column without NULL values.
        // Without this test the script would run after all.
        if (cancel.isCancelled())
            co_return;
    }
    if (count > 0)
        Q_EMIT nullsFound(count);
    else if (change)
        run(change, text);
}

void TableDesignerState::run(SchemaChange *change, const QString &text)
{
    // A new table has no earlier definition to compare with, so it goes without a check.
    if (m_task == CreateTable) {
        change->defineTable(text, m_database, {});
        return;
    }
    // Shared by the check, which sets it, and the handler of failed(), which reads it to tell an
    // outdated form from other failures. Both lambdas hold it, as they outlast this call.
    const auto isOutdated = std::make_shared<std::atomic_bool>(false);
    const auto check = [before = m_definition, isOutdated](const EngineCatalog &catalog,
                                                           EngineSession &session) {
        TableDefinition now;
        try {
            now = catalog.readTable(session, {before.schema, before.name});
        } catch (const EngineError &error) {
            // An answer of the server is passed over here and the script goes ahead; an error of
            // another kind ends the attempt.
            if (error.kind != EngineError::Server)
                throw;
            return; // the server says it better of the statement itself
        }
        if (now == before)
            return;
        *isOutdated = true;
        // Stops the script before it meets a table that the form has not seen. The flag is set
        // first, so the handler of failed() already finds it.
        throw EngineError(EngineError::Server, u"The table was changed meanwhile."_s);
    };
    // Either way the table is another one than the form knows.
    const auto readAgain = [this](bool isHalfDone) {
        m_isHalfDone = isHalfDone;
        startFlow("Reading a table again failed", read());
    };
    // Running again with the same change would otherwise add a second pair of handlers, and the
    // old ones would still look at the flag of the earlier run.
    disconnect(change, nullptr, this, nullptr);
    connect(change, &SchemaChange::restLeft, this, [readAgain] { readAgain(true); });
    // After any other failure the definition is still taken as current, so the draft stays as it
    // is and can be corrected.
    connect(change, &SchemaChange::failed, this, [isOutdated, readAgain] {
        if (*isOutdated)
            readAgain(false);
    });
    change->defineTable(text, m_database, check);
}

int TableDesignerState::rowCount(const QModelIndex &parent) const
{
    // The list is flat, so a row has no children. Before the draft is filled there is no row
    // either, also in a form of one column.
    if (parent.isValid() || m_draft.columns.isEmpty())
        return 0;
    return rowsAreColumns() ? int(m_draft.columns.size()) : 1;
}

QVariant TableDesignerState::data(const QModelIndex &index, int role) const
{
    if (!index.isValid())
        return {};
    const ColumnDraft &column = columnAt(index.row());
    // Packs one fact about each flag into a number, with the flag's value as the position of its
    // bit: if flags 0 and 2 hold, the result is 1 + 4 = 5. The loop relies on Check being the last
    // ColumnFlag.
    const auto flags = [&](bool FlagState::*fact) {
        int bits = 0;
        for (int flag = 0; flag <= int(ColumnFlag::Check); ++flag)
            bits |= int(edits().flag(column, ColumnFlag(flag)).*fact) << flag;
        return bits;
    };
    const QString base = baseTypeName(column.type).trimmed();
    switch (role) {
    case Name:
        return column.name;
    case TypeText:
        return withTypeParameter(column.type, {});
    case Parameter:
        return typeParameterOf(column.type);
    case ParameterLabel:
        return typeTakesParameter(m_server.dialect, base) ? typeParameterLabel(base) : QString();
    case IsPrimaryKey:
        return column.isPrimaryKey;
    case HasDefault:
        return column.hasDefault;
    case HasCheck:
        return column.hasCheck;
    case FlagsOn:
        return flags(&FlagState::isOn);
    case FlagsEnabled: {
        // In the form of one column, a column with a reference does not offer the primary key.
        // Clearing its bit leaves the other flags as they are.
        const int keyOfReference = m_task == ModifyColumn && column.hasReference()
            ? 1 << int(ColumnFlag::PrimaryKey)
            : 0;
        return flags(&FlagState::isEnabled) & ~keyOfReference;
    }
    case DefaultText:
        return column.defaultValue;
    case CheckText:
        return column.checkExpression;
    case Reference:
        return referenceText(column);
    case IsRemoved:
        return column.isRemoved;
    default:
        return {};
    }
}

QHash<int, QByteArray> TableDesignerState::roleNames() const
{
    // The names under which QML delegates read the roles; a role missing here cannot be reached by
    // name.
    return {{Name, "name"},
            {TypeText, "typeText"},
            {Parameter, "parameter"},
            {ParameterLabel, "parameterLabel"},
            {IsPrimaryKey, "isPrimaryKey"},
            {HasDefault, "hasDefault"},
            {HasCheck, "hasCheck"},
            {FlagsOn, "flagsOn"},
            {FlagsEnabled, "flagsEnabled"},
            {DefaultText, "defaultText"},
            {CheckText, "checkText"},
            {Reference, "reference"},
            {IsRemoved, "isRemoved"}};
}
