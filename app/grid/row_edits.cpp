/*
 * Keeps the edits that the user makes in result rows until they are written, and finds their rows
 * again in newer results. Each edited row has a number in m_rows, while m_places leads from rows
 * of the shown table to these numbers, so an edit can outlive its table and one edit can have
 * several places. setCellValue() records a change and publish() hands everything to the model. A
 * new result empties m_places; once its table is known, settle() calls pair() to fill it by key.
 * applyAll() sends the pending rows and marks them as saved or failed; saved ones stay until newer
 * rows arrive. Pending edits belong to one table and server at a time, m_source and
 * m_editedServer.
 */
#include "grid/row_edits.h"

#include "engines/cell_text.h"
#include "flow/busy_mark.h"
#include "flow/flow.h"
#include "flow/on_worker.h"
#include "grid/row_failure.h"
#include "sessions/database_session.h"
#include "sql/typed_values.h"
#include "ui/counted.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;

QList<ColumnValue> RowEdits::EditedRow::values() const
{
    QList<ColumnValue> values;
    for (const CellEdit &edit : cells)
        values.append({edit.column, edit.after});
    return values;
}

RowEdits::RowEdits(QueryEditorState &editor, QueryTab &tab, ResultModel &model)
    : QObject(&tab)
    , m_editor(editor)
    , m_tab(tab)
    , m_model(model)
    , m_shown(editor, tab, model, [this] { return settle(); })
    , m_sender(editor, tab)
    , m_selected(model, m_shown, m_sender)
{
    connect(&model, &ResultModel::resultChanged, this, &RowEdits::takeResult);
    connect(&editor.session(), &DatabaseSession::profileChanged, this, &RowEdits::changed);
    connect(&m_shown, &ResultSource::changed, this, &RowEdits::changed);
    connect(&m_sender, &RowSender::changed, this, &RowEdits::changed);
    connect(&m_selected, &SelectedRowsWriter::deleted, this, &RowEdits::dropEditsOf);
    connect(&m_selected, &SelectedRowsWriter::failed, this, &RowEdits::failed);
    connect(&m_selected, &SelectedRowsWriter::noted, this, &RowEdits::noted);
    connect(&editor, &QueryEditorState::databaseRenamed, this,
            [this](const QString &before, const QString &now) {
                // The edits hold a source of their own beside that of the shown rows, so the new
                // name has to reach both.
                m_shown.renameDatabase(before, now);
                if (m_source.database == before)
                    m_source.database = now;
            });
    // Rows written in the transaction are no longer stored, so their marks go; pending edits stay.
    // dropSaved() comes last because it publishes, and that reads the deleted rows from
    // m_selected.
    connect(&editor, &QueryEditorState::rolledBack, this, [this] {
        m_formerKeys.clear();
        m_selected.noteRollback();
        dropSaved(true);
    });
    connect(&editor, &QueryEditorState::committed, this, [this] {
        // No rollback can bring an older key back after a commit, so from here on rows are looked
        // for by their present key alone.
        m_formerKeys.clear();
        for (auto &[number, row] : m_rows) {
            row.isUncommitted = false;
            row.formerKeys.clear();
        }
        m_selected.noteCommit();
    });
}

// Saved rows are still in m_rows but do not count.
int RowEdits::count() const
{
    return int(std::count_if(m_rows.begin(), m_rows.end(),
                             [](const auto &row) { return row.second.state == State::Pending; }));
}

QString RowEdits::summary() const
{
    const int edited = count();
    QString text = counted(edited, u"row"_s) + u" edited"_s;
    // A set, because several places may share one number. With three pending rows, one of them
    // without a place, the text ends in ", 1 not in this result".
    QSet<int> inSight;
    for (const int number : m_places)
        inSight.insert(number);
    const auto missing = std::count_if(m_rows.begin(), m_rows.end(), [&inSight](const auto &row) {
        return row.second.state == State::Pending && !inSight.contains(row.first);
    });
    if (missing > 0)
        text += u", %1 not in this result"_s.arg(missing);
    return text;
}

void RowEdits::takeResult()
{
    // What keepCursor() noted serves for one result only. The cursor is taken off the grid until
    // findCursor() knows its new row.
    m_cursor = std::exchange(m_leavingCursor, {});
    if (m_cursor)
        Q_EMIT cursorMoved(-1);
    m_shown.startAnew();
    m_selected.startAnew();
    // Places are row numbers of the table that has left and mean nothing in the new one.
    m_places.clear();
    if (m_model.cells().table())
        dropSaved(false); // these rows tell what is stored
    publish();
    // The answer leads through settle() to pair(), which gives the edits their places. Without
    // pending edits the question can wait.
    if (count() > 0)
        m_shown.prepare();
    Q_EMIT rowsTaken();
}

// Pending rows stay in either case. With uncommittedOnly, saved rows that were committed stay as
// well.
void RowEdits::dropSaved(bool uncommittedOnly)
{
    std::erase_if(m_rows, [uncommittedOnly](const auto &row) {
        return row.second.state != State::Pending && (!uncommittedOnly || row.second.isUncommitted);
    });
    // Places go after their rows: publish() looks up each place with at(), which throws for a
    // number that is gone.
    m_places.removeIf([this](const auto &place) { return !m_rows.contains(place.value()); });
    publish();
}

QCoro::Task<void> RowEdits::settle()
{
    co_await whileAlive(this, pair());
    co_await whileAlive(this, findCursor());
}

// Notes the keys by which the row under the cursor can be found in the next result. To be called
// while the old table is still shown, since the key is read from it.
void RowEdits::keepCursor(int tableRow)
{
    m_leavingCursor.reset();
    const std::optional<EditSource> &source = m_shown.table();
    // Where nothing can be written it does no harm that another row comes under the cursor.
    if (tableRow < 0 || !source || source->isReadOnly())
        return;
    const QList<SqlValue> key = keyOfRow(*m_model.cells().table(), *source, tableRow);
    m_leavingCursor = {*source, {.number = 0, .keys = {key}}};
    const auto place = m_places.constFind(quint32(tableRow));
    if (place == m_places.constEnd() || m_rows.at(*place).state != State::Saved)
        return;
    // The table still has the key from before the edit. If id 7 was saved as 9, both 7 and 9 are
    // noted, so the row is found whether or not the write lasts.
    QList<SqlValue> written = key;
    for (const CellEdit &edit : m_rows.at(*place).cells) {
        const qsizetype part = source->key.indexOf(edit.column);
        if (part < 0)
            continue;
        written[part] = edit.after;
        const int column = int(source->columns.indexOf(edit.column));
        // A typed number is held as text; in a column of numbers it has to enter the key as a
        // number, as a received key would.
        const bool isTyped = edit.after.kind == ValueKind::Text;
        if (isTyped && isNumber(m_model.cells().storedKind(tableRow, column)))
            written[part].kind = ValueKind::Decimal;
    }
    m_leavingCursor->row.keys.append(written);
}

QCoro::Task<void> RowEdits::findCursor()
{
    if (!m_cursor || !m_shown.table()) // newer rows have come meanwhile
        co_return;
    const EditSource shown = *m_shown.table();
    if (!shown.isSameTable(m_cursor->source) || shown.key != m_cursor->source.key)
        co_return;
    // The shared pointer keeps the table alive for the worker, and tells afterwards whether it is
    // still the one on the screen.
    const std::shared_ptr<const ResultTable> table = m_model.cells().table();
    const auto find = [table, columns = keyColumns(shown), row = m_cursor->row] {
        return pairRows(*table, columns, {row});
    };
    const PairedRows places = co_await whileAlive(this, onWorker(find));
    // A join may show the row several times; the cursor goes to the first of them in the table.
    if (table == m_model.cells().table() && !places.isEmpty())
        Q_EMIT cursorMoved(int(std::ranges::min(places.keys())));
}

// Finds the rows of the edits in a table that came later, and drops what is stored by now.
QCoro::Task<void> RowEdits::pair()
{
    // Callers make sure that the table is known, as it is dereferenced unchecked.
    const EditSource shown = *m_shown.table();
    // A key says nothing about rows of another table or server. The edits then stay pending
    // without a place.
    if (count() == 0 || !shown.isSameTable(m_source) || shown.key != m_source.key
        || shown.isReadOnly() || m_shown.server() != m_editedServer)
        co_return;
    // The newer result may have other columns or another order of them, and publish() finds
    // columns by their position in m_source.
    m_source = shown;
    QList<WantedRow> wanted;
    for (const auto &[number, row] : m_rows) {
        // After a rollback the row may be back under a key that it had earlier in the transaction,
        // so those are looked for too.
        wanted.append({number, row.formerKeys});
        wanted.last().keys.append(row.key);
    }
    const std::shared_ptr<const ResultTable> table = m_model.cells().table();
    const auto find = [table, columns = keyColumns(m_source), wanted] {
        return pairRows(*table, columns, wanted);
    };
    const PairedRows places = co_await whileAlive(this, onWorker(find));
    // The places found are those of a table that has been replaced; the newer one gets its own
    // pairing.
    if (table != m_model.cells().table())
        co_return;
    for (const auto &[place, number] : places.asKeyValueRange()) {
        const auto row = m_rows.find(number);
        if (row == m_rows.end()) // taken back meanwhile
            continue;
        m_places.insert(place, number);
        // The row may have been found by a former key, and the next update has to name the one
        // that is stored.
        row->second.key = keyOfRow(*table, m_source, place);
    }
    compareWithStored();
    publish();
}

// Holds the pending edits against freshly read values. With an edit from 5 to 6, a stored 6 ends
// the edit, while a stored 7 becomes its new "before" and 6 stays to be written.
void RowEdits::compareWithStored()
{
    const ResultTable &table = *m_model.cells().table();
    for (const auto &[place, number] : m_places.asKeyValueRange()) {
        EditedRow &row = m_rows.at(number);
        if (row.state != State::Pending)
            continue;
        QList<CellEdit> open;
        for (CellEdit &edit : row.cells) {
            const int column = int(m_source.columns.indexOf(edit.column));
            // The newer result may lack the column. There is nothing to compare with then, so the
            // value known before is kept.
            const CellView stored = column < 0 ? viewOf(edit.before) : table.cell(place, column);
            const CellView after = viewOf(edit.after);
            // Compared as text because a typed value and a stored one may differ in kind; null is
            // compared apart, so that it does not pass for a text.
            if (stored.isNull() != after.isNull() || cellText(stored) != cellText(after))
                open.append({edit.column, stored.toValue(), edit.after});
        }
        row.cells = open;
    }
    std::erase_if(m_rows, [](const auto &row) {
        return row.second.state == State::Pending && row.second.cells.isEmpty();
    });
    m_places.removeIf([this](const auto &place) { return !m_rows.contains(place.value()); });
}

// What the grid shows of the edits.
void RowEdits::publish()
{
    // The model gets the whole state each time, not the difference. Edits without a place are left
    // out of the cells but still count for the tab.
    EditedCells cells;
    ResultModel::RowNotes notes;
    for (const auto &[place, number] : m_places.asKeyValueRange()) {
        const EditedRow &row = m_rows.at(number);
        for (const CellEdit &edit : row.cells) {
            // No break after a match: a result may have the same column twice, and both show the
            // new value.
            for (qsizetype i = 0; i < m_source.columns.size(); ++i) {
                if (m_source.columns.at(i) == edit.column)
                    cells.insert({place, int(i)}, edit.after);
            }
        }
        const ResultModel::RowState state = row.state == State::Saved ? ResultModel::SavedRow
            : row.failure.isEmpty()                                   ? ResultModel::EditedRow
                                                                      : ResultModel::FailedRow;
        notes.insert(place, {state, row.failure});
    }
    m_model.showEdits(cells, notes, m_selected.deletedRows());
    m_tab.setUnappliedRows(count(), m_source.table);
    Q_EMIT changed();
}

// The first place in the table when the row is shown more than once, or -1 when this result does
// not have it.
int RowEdits::tableRowOf(int number) const
{
    int first = -1;
    for (const auto &[place, own] : m_places.asKeyValueRange()) {
        if (own == number && (first < 0 || int(place) < first))
            first = int(place);
    }
    return first;
}

// A cell carries its own rows and may outlive the result it was opened in. The same table object
// means that its row number still fits m_places.
bool RowEdits::isShown(const GridCell &cell) const
{
    return cell.rows.table() == m_model.cells().table();
}

// A cell opened before the table was known takes the answer that came since, but only while its
// rows are on the screen; the answer is about those.
std::optional<EditSource> RowEdits::sourceOf(const GridCell &cell) const
{
    return cell.source || !isShown(cell) ? cell.source : m_shown.table();
}

std::optional<int> RowEdits::numberOf(const GridCell &cell) const
{
    if (isShown(cell)) {
        const auto place = m_places.constFind(quint32(cell.row));
        return place == m_places.constEnd() ? std::nullopt : std::optional(*place);
    }
    const std::optional<EditSource> source = sourceOf(cell);
    if (!source || !source->isSameTable(m_source) || source->key != m_source.key)
        return std::nullopt;
    // The row number of an older result is no help here, so the edit is found by key, among
    // pending ones only.
    const QList<SqlValue> key = keyOfRow(*cell.rows.table(), *source, cell.row);
    const auto found = std::find_if(m_rows.begin(), m_rows.end(), [&key](const auto &row) {
        return row.second.state == State::Pending && row.second.key == key;
    });
    return found == m_rows.end() ? std::nullopt : std::optional(found->first);
}

void RowEdits::openCell(int tableRow, int column)
{
    if (tableRow >= 0)
        startFlow("Opening a cell failed", askAndOpen(tableRow, column));
}

QCoro::Task<void> RowEdits::askAndOpen(int tableRow, int column)
{
    // Only the latest request is answered. If a second cell is opened while the first one waits,
    // the first finds the counter one higher and emits nothing.
    const int wanted = ++m_wantedCell;
    const std::shared_ptr<const ResultTable> table = m_model.cells().table();
    co_await whileAlive(this, m_shown.askForAMoment());
    if (wanted == m_wantedCell && table == m_model.cells().table())
        Q_EMIT cellReady(cellAt(tableRow, column));
}

// The cell takes rows, source and server along as they are now, so it stays readable when the
// result changes. A row out of range gives an empty cell.
GridCell RowEdits::cellAt(int tableRow, int column) const
{
    GridCell cell;
    if (tableRow < 0 || tableRow >= m_model.cells().rowCount())
        return cell;
    cell.rows = m_model.cells();
    cell.source = m_shown.table();
    cell.server = m_shown.server();
    cell.row = tableRow;
    cell.column = column;
    return cell;
}

bool RowEdits::mayBeWritable(int tableRow, int column) const
{
    // While the table is unknown the answer is yes; lockReason() decides later.
    return tableRow >= 0 && readOnlyReason().isEmpty()
        && (!m_shown.table() || isWritable(tableRow, column));
}

// Empty when the cell can be written. The order matters: a source read from another server must
// not be judged, and the checks further down need a source.
QString RowEdits::lockReason(const GridCell &cell) const
{
    const std::optional<EditSource> source = sourceOf(cell);
    if (cell.isValid() && cell.server != m_shown.currentServer())
        return u"Read-only: "_s + ResultSource::leadsElsewhere();
    if (!cell.isValid() || (!source && (!isShown(cell) || m_shown.error().isEmpty())))
        return u"Read-only: the key has not been read yet."_s;
    // Without a source, only a cell of the shown rows with an error gets this far.
    if (!source)
        return m_shown.error();
    if (source->isReadOnly())
        return source->readOnlyReason;
    // The shown table has the values and keys from before the write, so another edit would start
    // from outdated ones.
    if (isShown(cell)) {
        const std::optional<int> number = numberOf(cell);
        if (m_selected.isDeleted(cell.row)
            || (number && m_rows.at(*number).state != State::Pending))
            return u"Saved. Run the query again to edit this row."_s;
    }
    // An expression in the query has no column in the table, and a generated column cannot be set.
    const ColumnSummary *target = source->tableColumn(source->columns.value(cell.column));
    if (!target || target->isGenerated)
        return u"This value is computed."_s;
    // All pending edits are written together to one table by one key, so a second table or server
    // has to wait.
    if (count() > 0
        && (!source->isSameTable(m_source) || source->key != m_source.key
            || cell.server != m_editedServer)) {
        return u"Apply or revert the edits in %1 first."_s.arg(m_source.table);
    }
    return {};
}

CellContent RowEdits::content(const GridCell &cell) const
{
    if (!cell.isValid())
        return {};
    CellContent content = contentOf(cell.shown());
    content.takesLines = cell.rows.storedKind(cell.row, cell.column) == ValueKind::Text;
    return content;
}

// Returns why the text was refused, or nothing when it was taken or changes nothing.
QString RowEdits::setCell(const GridCell &cell, const QString &text)
{
    if (const QString reason = lockReason(cell); !reason.isEmpty())
        return reason;
    const CellView received = cell.received();
    const CellContent before = contentOf(received);
    // Null differs from empty text here: typing nothing over a null is an edit.
    if (const CellContent shown = content(cell); !shown.isNull && shown.text == text)
        return {};
    // Typing the received text again ends the edit. The received value itself is used, so its kind
    // is kept and nothing is parsed.
    if (!before.isNull && before.isTypable && before.text == text) {
        setCellValue(cell, received.toValue());
        return {};
    }
    QString typed = text;
    // Otherwise an edit of one word would also change each line end: "a\nb" is stored as "a\r\nb"
    // where the value had such ends before.
    if (before.endsLinesWithCrLf)
        typed.replace(QLatin1Char('\n'), "\r\n"_L1);
    const EditSource source = *sourceOf(cell);
    // Neither the source nor the column can be missing, as lockReason() has ruled that out.
    const ColumnSummary *target = source.tableColumn(source.columns.value(cell.column));
    const std::optional<SqlValue> value
        = typedCellValue(m_editor.dialect(), target->fullType, received.kind, typed);
    if (!value)
        return u"Enter the bytes as 0x and hex digits."_s;
    setCellValue(cell, *value);
    return {};
}

QString RowEdits::setCellNull(const GridCell &cell)
{
    const QString reason = lockReason(cell);
    if (reason.isEmpty())
        setCellValue(cell, {});
    return reason;
}

void RowEdits::setCellValue(const GridCell &cell, const SqlValue &value)
{
    const EditSource source = *sourceOf(cell);
    const ResultTable &table = *cell.rows.table();
    // The first pending edit settles the table and server for those that follow.
    if (count() == 0) {
        m_source = source;
        m_editedServer = cell.server;
    }
    const SqlValue received = cell.received().toValue();
    std::optional<int> number = numberOf(cell);
    if (!number) {
        number = ++m_lastNumber;
        const QList<SqlValue> key = keyOfRow(table, source, cell.row);
        m_rows[*number].key = key;
        // If the row was written under another key in this transaction, a rollback would bring
        // that key back.
        m_rows[*number].formerKeys = m_formerKeys.of(source, key);
        // A cell of an older result gets no place here; pair() looks for its row among the shown
        // ones.
        if (isShown(cell))
            m_places.insert(quint32(cell.row), *number);
    }
    EditedRow &row = m_rows.at(*number);
    row.failure.clear();
    const QString name = source.columns.at(cell.column);
    // One edit per column, measured against the received value. From 5 to 6 and then back to 5
    // leaves none, and a row without edits is dropped.
    row.cells.removeIf([&name](const CellEdit &edit) { return edit.column == name; });
    if (value != received)
        row.cells.append({name, received, value});
    if (row.cells.isEmpty()) {
        // The reference row dangles after this.
        m_rows.erase(*number);
        m_places.removeIf([&number](const auto &place) { return place.value() == *number; });
    }
    publish();
    // A join may show the row in other places too, and newer rows in another one.
    if (count() > 0 && m_shown.table())
        startFlow("Finding the edited rows failed", pair());
    else if (count() > 0)
        m_shown.prepare();
}

bool RowEdits::canRevert(const GridCell &cell) const
{
    const std::optional<int> number = cell.isValid() ? numberOf(cell) : std::nullopt;
    return number && m_rows.at(*number).state == State::Pending
        && cell.rows.isEdited(cell.row, cell.column);
}

void RowEdits::revertCell(const GridCell &cell)
{
    if (canRevert(cell))
        setCellValue(cell, cell.received().toValue());
}

void RowEdits::revertAll()
{
    // Saved rows stay, because the shown table still has their old values and the grid needs the
    // new ones over them.
    std::erase_if(m_rows, [](const auto &row) { return row.second.state == State::Pending; });
    m_places.removeIf([this](const auto &place) { return !m_rows.contains(place.value()); });
    publish();
}

bool RowEdits::staysOpen() const
{
    // A write can still be taken back if the engine allows it and a transaction is open or will be
    // opened for lack of auto-commit.
    return m_source.canRollBack && (m_editor.isTransactionOpen() || !m_tab.autoCommit());
}

static RowChange changeOf(RowChange::Kind kind, const QList<SqlValue> &key)
{
    RowChange change;
    change.kind = kind;
    change.key = key;
    return change;
}

QString RowEdits::statements() const
{
    // For reading, not for running: 103 pending rows give 100 statements and "-- and 3 more", and
    // a long statement is cut at 10,000 characters.
    constexpr int most = 100;
    const RowTarget target = m_source.rowTarget();
    QStringList lines;
    for (const auto &[number, row] : m_rows) {
        if (row.state != State::Pending || lines.size() == most)
            continue;
        RowChange change = changeOf(RowChange::Update, row.key);
        change.values = row.values();
        lines.append(rowChangeStatement(m_editor.dialect(), target, change).sql.left(10'000)
                     + QLatin1Char(';'));
    }
    if (count() > most)
        lines.append(u"-- and %1 more"_s.arg(count() - most));
    return lines.join(QLatin1Char('\n'));
}

QString RowEdits::nameOf(int tableRow, const QList<SqlValue> &key) const
{
    return ::rowName(m_source, m_model.numberOfRow(tableRow), key);
}

QString RowEdits::rowName(const GridCell &cell) const
{
    const int number = isShown(cell) ? m_model.numberOfRow(cell.row) : 0;
    const EditSource source = sourceOf(cell).value_or(EditSource());
    return ::rowName(source, number, keyOfRow(*cell.rows.table(), source, cell.row));
}

QString RowEdits::placeOf(const EditSource &source) const
{
    const bool isFile = m_editor.session().profile().engine.isFile();
    // In a file the schema main goes without saying and the folder is left out: "the table t in
    // the database shop.db".
    const QString schema = isFile && source.schema == "main"_L1 ? QString() : source.schema;
    return u"the table %1 in the database %2"_s.arg(
        schema.isEmpty() ? source.table : schema + u'.' + source.table,
        isFile ? QFileInfo(source.database).fileName() : source.database);
}

QString RowEdits::editedPlace() const
{
    return placeOf(m_source);
}

QString RowEdits::selectedPlace() const
{
    const QList<quint32> &rows = m_model.selectedRows();
    // Empty whenever the selection could not be written anyway.
    if (!m_shown.table() || m_shown.table()->isReadOnly() || rows.isEmpty())
        return {};
    const QString one
        = rows.size() == 1 ? rowName(cellAt(int(rows.first()), 0)) : u"%1 rows"_s.arg(rows.size());
    return one + " of "_L1 + placeOf(*m_shown.table());
}

void RowEdits::apply()
{
    if (count() > 0 && !isWriting())
        startFlow("Applying edits failed", applyAll());
}

QCoro::Task<void> RowEdits::applyAll()
{
    m_errorText.clear();
    // Checked before anything is sent: the same keys on another server may belong to quite
    // different rows.
    if (m_editedServer != m_shown.currentServer()) {
        m_errorText = u"Apply changes failed: "_s + ResultSource::leadsElsewhere();
        Q_EMIT changed();
        co_return;
    }
    // The outcome speaks of positions in changes, and numbers leads from these back to the edits.
    // Pointers into m_rows would not do, as rows may be dropped during the wait.
    QList<int> numbers;
    QList<RowChange> changes;
    for (auto &[number, row] : m_rows) {
        if (row.state != State::Pending)
            continue;
        row.failure.clear();
        numbers.append(number);
        changes.append(changeOf(RowChange::Update, row.key));
        changes.last().values = row.values();
    }
    // Held in an optional so that the mark can be lifted before the results are announced, and
    // still falls on an early end.
    std::optional<BusyMark<RowSender>> writing;
    writing.emplace(&m_sender, &RowSender::setWriting);
    if (!m_editor.isTransactionOpen())
        m_formerKeys.clear(); // a typed COMMIT has kept them
    const RowsOutcome outcome
        = co_await whileAlive(this, m_sender.write(m_source, std::move(changes), true));
    const bool isUncommitted = m_sender.isUncommitted(m_source);
    // Rows that were read meanwhile may have ended an edit.
    const auto rowOf = [this, &numbers](int place) {
        // A position outside the list, such as a failedRow of -1, becomes the number -1, which
        // finds no row.
        const auto row = m_rows.find(numbers.value(place, -1));
        return row == m_rows.end() ? nullptr : &row->second;
    };
    // The written changes are the first ones: with 2 written of 5, positions 0 and 1 are saved and
    // the others stay pending.
    for (int i = 0; i < outcome.written; ++i) {
        if (EditedRow *row = rowOf(i)) {
            row->state = State::Saved;
            row->isUncommitted = isUncommitted;
            // Remembered for later edits of this row, which setCellValue() gives these keys in
            // case of a rollback.
            if (isUncommitted)
                m_formerKeys.note(m_source, row->key, row->values());
        }
    }
    int failedRow = -1;
    if (EditedRow *row = rowOf(outcome.failedRow)) {
        failedRow = tableRowOf(numbers.at(outcome.failedRow));
        row->failure = rowsFailure(m_source, outcome, nameOf(failedRow, row->key));
        m_errorText = u"Apply changes failed: "_s + row->failure;
    } else if (outcome.error) {
        // An error without a row to blame, or whose edit is gone, is told for the whole write.
        m_errorText = u"Apply changes failed: "_s + rowsFailure(m_source, outcome, {});
    }
    // Lifted before publish(), so that whoever hears changed() no longer finds a write in
    // progress.
    writing.reset();
    publish();
    if (failedRow >= 0)
        Q_EMIT rowWanted(failedRow);
    // A dialog that was cancelled is gone with its message.
    if (m_sender.isCancelled() && outcome.error && (outcome.mayBeSaved || outcome.written > 0))
        Q_EMIT failed(m_errorText);
    if (!outcome.error)
        Q_EMIT applied();
    // Comes last, since newer rows empty m_places, which failedRow was taken from.
    if (outcome.written > 0)
        co_await whileAlive(this, m_sender.readAgain());
}

static QString newKeyReason()
{
    return u"A selected row was saved with another key. Run the query again first."_s;
}

// The shown table still has the key from before the save. If id 7 was saved as 9, deleting or
// copying by 7 would miss the row or meet another one.
bool RowEdits::haveSelectedNewKeys() const
{
    return std::ranges::any_of(m_model.selectedRows(), [this](quint32 tableRow) {
        const auto place = m_places.constFind(tableRow);
        if (place == m_places.constEnd() || m_rows.at(*place).state != State::Saved)
            return false;
        return std::ranges::any_of(m_rows.at(*place).cells, [this](const CellEdit &edit) {
            return m_source.key.contains(edit.column);
        });
    });
}

void RowEdits::deleteSelected()
{
    if (haveSelectedNewKeys())
        Q_EMIT failed(u"Delete failed: "_s + newKeyReason());
    else
        m_selected.deleteRows();
}

void RowEdits::duplicateSelected()
{
    if (haveSelectedNewKeys()) {
        Q_EMIT failed(u"Duplicate failed: "_s + newKeyReason());
        return;
    }
    SelectedRowsWriter::NewValues edits;
    // Pending edits go along into the copies, by row of the table.
    for (const auto &[place, number] : m_places.asKeyValueRange()) {
        const EditedRow &row = m_rows.at(number);
        if (row.state == State::Pending)
            edits[place] = row.values();
    }
    m_selected.copyRows(edits);
}

void RowEdits::dropEditsOf(const QBitArray &deleted)
{
    for (const auto &[place, number] : m_places.asKeyValueRange()) {
        // The bits must reach up to the last place. Places are removed after the loop, which walks
        // over them, and a row shown twice loses both.
        if (deleted.testBit(place))
            m_rows.erase(number);
    }
    m_places.removeIf([this](const auto &place) { return !m_rows.contains(place.value()); });
    publish();
}
