#include "grid/row_edits.h"

#include "engines/cell_text.h"
#include "flow/flow.h"
#include "flow/next_signal.h"
#include "flow/on_worker.h"
#include "grid/row_failure.h"
#include "sql/typedvalues.h"

RowEdits::RowEdits(QueryEditorState &editor, QueryTab &tab, ResultModel &model)
    : QObject(&tab)
    , m_editor(editor)
    , m_tab(tab)
    , m_model(model)
{
    connect(&model, &ResultModel::resultChanged, this, &RowEdits::takeResult);
    connect(&editor, &QueryEditorState::rolledBack, this, [this] { dropSaved(true); });
    connect(&editor, &QueryEditorState::committed, this, [this] {
        for (auto &[number, row] : m_rows)
            row.isUncommitted = false;
    });
}

int RowEdits::count() const
{
    return int(std::count_if(m_rows.begin(), m_rows.end(),
                             [](const auto &row) { return row.second.state == State::Pending; }));
}

QString RowEdits::summary() const
{
    const int edited = count();
    QString text = QStringLiteral("%1 %2 edited")
                       .arg(edited)
                       .arg(edited == 1 ? QStringLiteral("row") : QStringLiteral("rows"));
    QSet<int> inSight;
    for (const int number : m_places)
        inSight.insert(number);
    const auto missing = std::count_if(m_rows.begin(), m_rows.end(), [&inSight](const auto &row) {
        return row.second.state == State::Pending && !inSight.contains(row.first);
    });
    if (missing > 0)
        text += QStringLiteral(", %1 not in this result").arg(missing);
    return text;
}

QString RowEdits::readOnlyReason() const
{
    return m_shown ? m_shown->readOnlyReason : m_questionError;
}

void RowEdits::takeResult()
{
    m_shown.reset();
    m_questionError.clear();
    m_places.clear();
    if (m_model.cells().table())
        dropSaved(false); // these rows tell what is stored
    publish();
    if (count() > 0)
        prepare();
}

void RowEdits::dropSaved(bool uncommittedOnly)
{
    std::erase_if(m_rows, [uncommittedOnly](const auto &row) {
        return row.second.state != State::Pending && (!uncommittedOnly || row.second.isUncommitted);
    });
    m_places.removeIf([this](const auto &place) { return !m_rows.contains(place.value()); });
    publish();
}

void RowEdits::prepare()
{
    if (!m_shown && !m_asking && m_model.hasRows())
        startFlow("Asking for the table of a result failed", ask());
}

QCoro::Task<void> RowEdits::ask()
{
    while (m_asking)
        co_await whileAlive(this, nextSignal(this, &RowEdits::answered));
    if (m_shown || !m_model.hasRows())
        co_return;
    m_asking = true;
    m_questionError.clear();
    const std::shared_ptr<const ResultTable> table = m_model.cells().table();
    std::optional<EditSource> source;
    QString error;
    try {
        source = co_await whileAlive(this, m_editor.results()->editSource(m_tab.result()));
    } catch (const EngineError &failure) {
        error = QStringLiteral("Read-only: the key could not be read. ") + failure.message;
    }
    m_asking = false;
    if (table == m_model.cells().table()) {
        m_shown = std::move(source);
        m_questionError = error; // no answer: the next try asks again
        if (m_shown && count() > 0)
            co_await whileAlive(this, pair());
    }
    Q_EMIT changed();
    Q_EMIT answered();
}

// Finds the rows of the edits in a table that came later, and drops what is stored by now.
QCoro::Task<void> RowEdits::pair()
{
    if (!m_shown->isSameTable(m_source) || m_shown->key != m_source.key || m_shown->isReadOnly())
        co_return;
    m_source = *m_shown;
    WantedKeys wanted;
    for (const auto &[number, row] : m_rows) {
        QList<CellView> key;
        for (const SqlValue &value : row.key)
            key.append(viewOf(value));
        wanted.insert(keyForm(key), number);
    }
    QList<int> columns;
    for (const QString &column : m_source.key)
        columns.append(int(m_source.columns.indexOf(column)));
    const std::shared_ptr<const ResultTable> table = m_model.cells().table();
    const auto find = [table, columns, wanted] { return pairRows(*table, columns, wanted); };
    const PairedRows places = co_await whileAlive(this, onWorker(find));
    if (table != m_model.cells().table())
        co_return;
    for (const auto &[place, number] : places.asKeyValueRange()) {
        if (m_rows.contains(number)) // not taken back meanwhile
            m_places.insert(place, number);
    }
    compareWithStored();
    publish();
}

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
            const CellView stored = column < 0 ? viewOf(edit.before) : table.cell(place, column);
            const CellView after = viewOf(edit.after);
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
    EditedCells cells;
    ResultModel::RowNotes notes;
    for (const auto &[place, number] : m_places.asKeyValueRange()) {
        const EditedRow &row = m_rows.at(number);
        for (const CellEdit &edit : row.cells) {
            for (qsizetype i = 0; i < m_source.columns.size(); ++i) {
                if (m_source.columns.at(i) == edit.column)
                    cells.insert({place, int(i)}, edit.after);
            }
        }
        const ResultModel::RowState state = row.state == State::Deleted ? ResultModel::DeletedRow
            : row.state == State::Saved                                 ? ResultModel::SavedRow
            : row.failure.isEmpty()                                     ? ResultModel::EditedRow
                                                                        : ResultModel::FailedRow;
        notes.insert(place, {state, row.failure});
    }
    m_model.showEdits(cells, notes);
    m_tab.setUnappliedRows(count(), m_source.table);
    Q_EMIT changed();
}

const RowEdits::EditedRow *RowEdits::rowAt(int tableRow) const
{
    const auto place = m_places.constFind(quint32(tableRow));
    return place == m_places.constEnd() ? nullptr : &m_rows.at(*place);
}

int RowEdits::tableRowOf(int number) const
{
    int first = -1;
    for (const auto &[place, own] : m_places.asKeyValueRange()) {
        if (own == number && (first < 0 || int(place) < first))
            first = int(place);
    }
    return first;
}

QList<SqlValue> RowEdits::keyAt(int tableRow) const
{
    QList<SqlValue> key;
    const ResultTable &table = *m_model.cells().table();
    for (const QString &column : m_shown->key)
        key.append(table.cell(tableRow, int(m_shown->columns.indexOf(column))).toValue());
    return key;
}

int RowEdits::numberOf(int tableRow)
{
    if (const auto place = m_places.constFind(quint32(tableRow)); place != m_places.constEnd())
        return *place;
    m_rows[++m_lastNumber].key = keyAt(tableRow);
    m_places.insert(quint32(tableRow), m_lastNumber);
    return m_lastNumber;
}

void RowEdits::openCell(int tableRow, int column)
{
    if (tableRow >= 0)
        startFlow("Opening a cell failed", askAndOpen(tableRow, column));
}

QCoro::Task<void> RowEdits::askAndOpen(int tableRow, int column)
{
    const std::shared_ptr<const ResultTable> table = m_model.cells().table();
    co_await whileAlive(this, ask());
    if (table == m_model.cells().table())
        Q_EMIT cellReady(tableRow, column);
}

QString RowEdits::lockReason(int tableRow, int column) const
{
    if (!m_shown && m_questionError.isEmpty())
        return QStringLiteral("Read-only: the key has not been read yet.");
    if (!m_shown || m_shown->isReadOnly())
        return readOnlyReason();
    const EditedRow *row = rowAt(tableRow);
    if (row && row->state != State::Pending)
        return QStringLiteral("Saved. Run the query again to edit this row.");
    const ColumnSummary *target = m_shown->tableColumn(m_shown->columns.value(column));
    if (!target || target->isGenerated)
        return QStringLiteral("This value is computed.");
    if (count() > 0 && (!m_shown->isSameTable(m_source) || m_shown->key != m_source.key)) {
        return QStringLiteral("Apply or revert the edits in %1 first.").arg(m_source.table);
    }
    return {};
}

CellContent RowEdits::content(int tableRow, int column) const
{
    return contentOf(m_model.cells().cell(tableRow, column));
}

QString RowEdits::setCell(int tableRow, int column, const QString &text)
{
    if (!lockReason(tableRow, column).isEmpty())
        return lockReason(tableRow, column);
    const CellView received = m_model.cells().table()->cell(tableRow, column);
    const CellContent before = contentOf(received);
    if (const CellContent shown = content(tableRow, column); !shown.isNull && shown.text == text)
        return {};
    if (!before.isNull && before.isTypable && before.text == text) {
        setCellValue(tableRow, column, received.toValue());
        return {};
    }
    QString typed = text;
    if (before.endsLinesWithCrLf)
        typed.replace(QLatin1Char('\n'), QLatin1String("\r\n"));
    const ColumnSummary *target = m_shown->tableColumn(m_shown->columns.value(column));
    const std::optional<SqlValue> value
        = typedCellValue(m_editor.dialect(), target->fullType, received.kind, typed);
    if (!value)
        return QStringLiteral("Enter the bytes as 0x and hex digits.");
    setCellValue(tableRow, column, *value);
    return {};
}

void RowEdits::setCellNull(int tableRow, int column)
{
    if (lockReason(tableRow, column).isEmpty())
        setCellValue(tableRow, column, {});
}

void RowEdits::setCellValue(int tableRow, int column, const SqlValue &value)
{
    if (count() == 0)
        m_source = *m_shown;
    const SqlValue received = m_model.cells().table()->cell(tableRow, column).toValue();
    const int number = numberOf(tableRow);
    EditedRow &row = m_rows.at(number);
    row.failure.clear();
    const QString name = m_shown->columns.at(column);
    row.cells.removeIf([&name](const CellEdit &edit) { return edit.column == name; });
    if (value != received)
        row.cells.append({name, received, value});
    if (row.cells.isEmpty()) {
        m_rows.erase(number);
        m_places.removeIf([number](const auto &place) { return place.value() == number; });
    }
    publish();
    // A join may show the row in other places too.
    if (count() > 0)
        startFlow("Finding the edited rows failed", pair());
}

bool RowEdits::canRevert(int tableRow, int column) const
{
    const EditedRow *row = rowAt(tableRow);
    return row && row->state == State::Pending && m_model.cells().isEdited(tableRow, column);
}

void RowEdits::revertCell(int tableRow, int column)
{
    if (canRevert(tableRow, column)) {
        setCellValue(tableRow, column, m_model.cells().table()->cell(tableRow, column).toValue());
    }
}

void RowEdits::revertAll()
{
    std::erase_if(m_rows, [](const auto &row) { return row.second.state == State::Pending; });
    m_places.removeIf([this](const auto &place) { return !m_rows.contains(place.value()); });
    publish();
}

bool RowEdits::staysOpen() const
{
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
    constexpr int most = 100;
    const RowTarget target = m_source.rowTarget();
    QStringList lines;
    for (const auto &[number, row] : m_rows) {
        if (row.state != State::Pending || lines.size() == most)
            continue;
        RowChange change = changeOf(RowChange::Update, row.key);
        for (const CellEdit &edit : row.cells)
            change.values.append({edit.column, edit.after});
        lines.append(rowChangeStatement(m_editor.dialect(), target, change).sql.left(10'000)
                     + QLatin1Char(';'));
    }
    if (count() > most)
        lines.append(QStringLiteral("-- and %1 more").arg(count() - most));
    return lines.join(QLatin1Char('\n'));
}

QCoro::Task<RowsOutcome> RowEdits::write(QList<RowChange> changes, bool inDialog)
{
    m_writing = true;
    Q_EMIT changed();
    RowWrite request;
    request.source = inDialog ? m_source : *m_shown;
    request.changes = std::move(changes);
    request.autoCommit = m_tab.autoCommit();
    request.inDialog = inDialog;
    RowsOutcome outcome
        = co_await whileAlive(this, m_editor.results()->changeRows(std::move(request)));
    m_writing = false;
    if (!outcome.error && m_editor.isTransactionOpen())
        m_tab.setHasOpenChanges(true);
    co_return outcome;
}

QString RowEdits::nameOf(int tableRow, const QList<SqlValue> &key) const
{
    return rowName(m_source, m_model.numberOfRow(tableRow), key);
}

void RowEdits::apply()
{
    if (count() > 0 && !m_writing)
        startFlow("Applying edits failed", applyAll());
}

void RowEdits::cancelWriting()
{
    m_editor.results()->cancel();
}

QCoro::Task<void> RowEdits::applyAll()
{
    m_errorText.clear();
    QList<int> numbers;
    QList<RowChange> changes;
    for (auto &[number, row] : m_rows) {
        if (row.state != State::Pending)
            continue;
        row.failure.clear();
        numbers.append(number);
        changes.append(changeOf(RowChange::Update, row.key));
        for (const CellEdit &edit : row.cells)
            changes.last().values.append({edit.column, edit.after});
    }
    const RowsOutcome outcome = co_await whileAlive(this, write(std::move(changes), true));
    const bool isUncommitted = m_editor.isTransactionOpen();
    for (int i = 0; i < outcome.written; ++i) {
        m_rows.at(numbers.at(i)).state = State::Saved;
        m_rows.at(numbers.at(i)).isUncommitted = isUncommitted;
    }
    int failedRow = -1;
    if (outcome.failedRow >= 0) {
        EditedRow &row = m_rows.at(numbers.at(outcome.failedRow));
        failedRow = tableRowOf(numbers.at(outcome.failedRow));
        row.failure = rowsFailure(m_source, outcome, nameOf(failedRow, row.key));
        m_errorText = QStringLiteral("Apply changes failed: ") + row.failure;
    } else if (outcome.error) {
        m_errorText = QStringLiteral("Apply changes failed: ") + rowsFailure(m_source, outcome, {});
    }
    publish();
    if (failedRow >= 0)
        Q_EMIT rowWanted(failedRow);
    if (!outcome.error)
        Q_EMIT applied();
    if (outcome.written > 0)
        co_await whileAlive(this, readAgain(QString()));
}

QCoro::Task<void> RowEdits::readAgain(QString otherwise)
{
    const bool isRead = co_await whileAlive(this, m_editor.readAgain(&m_tab));
    if (!isRead && !otherwise.isEmpty())
        Q_EMIT noted(otherwise);
}

void RowEdits::deleteSelected()
{
    if (!m_writing)
        startFlow("Deleting rows failed", changeSelected(RowChange::Delete));
}

void RowEdits::duplicateSelected()
{
    if (!m_writing)
        startFlow("Duplicating rows failed", changeSelected(RowChange::Copy));
}

QCoro::Task<void> RowEdits::changeSelected(RowChange::Kind kind)
{
    const bool deletes = kind == RowChange::Delete;
    const QString prefix
        = deletes ? QStringLiteral("Delete failed: ") : QStringLiteral("Duplicate failed: ");
    const std::shared_ptr<const ResultTable> table = m_model.cells().table();
    const QList<quint32> selected = m_model.selectedRows();
    co_await whileAlive(this, ask());
    if (table != m_model.cells().table() || selected.isEmpty())
        co_return;
    if (!m_shown || m_shown->isReadOnly()) {
        Q_EMIT failed(prefix + readOnlyReason());
        co_return;
    }
    const EditSource source = *m_shown;
    QList<RowChange> changes;
    QList<int> tableRows;
    QSet<QByteArray> keys; // a join may show a row several times
    for (const quint32 tableRow : selected) {
        const EditedRow *edits = rowAt(int(tableRow));
        if (edits && edits->state == State::Deleted)
            continue;
        RowChange change = changeOf(kind, keyAt(int(tableRow)));
        QList<CellView> key;
        for (const SqlValue &value : std::as_const(change.key))
            key.append(viewOf(value));
        if (const QByteArray form = keyForm(key); !keys.contains(form))
            keys.insert(form);
        else
            continue;
        if (!deletes && edits && edits->state == State::Pending) {
            for (const CellEdit &edit : edits->cells)
                change.values.append({edit.column, edit.after});
        }
        changes.append(change);
        tableRows.append(int(tableRow));
    }
    const QList<RowChange> sent = changes;
    const RowsOutcome outcome = co_await whileAlive(this, write(std::move(changes), false));
    const bool isUncommitted = m_editor.isTransactionOpen();
    if (deletes && table == m_model.cells().table()) {
        if (count() == 0)
            m_source = source;
        for (int i = 0; i < outcome.written && m_source.isSameTable(source); ++i) {
            EditedRow &row = m_rows.at(numberOf(tableRows.at(i)));
            row.cells.clear();
            row.state = State::Deleted;
            row.isUncommitted = isUncommitted;
        }
    }
    publish();
    if (outcome.error) {
        const int i = outcome.failedRow;
        const QString name = i < 0
            ? QString()
            : rowName(source, m_model.numberOfRow(tableRows.at(i)), sent.at(i).key);
        Q_EMIT failed(prefix + rowsFailure(source, outcome, name));
    } else {
        m_model.clearSelection();
    }
    const QString hint = deletes
        ? QString()
        : QStringLiteral("Duplicated. Run the query again to see the copies.");
    if (outcome.written > 0)
        co_await whileAlive(this, readAgain(hint));
}
