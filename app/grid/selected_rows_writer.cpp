/*
 * Takes the selection through one flow for both deleting and copying: ask for the table behind the
 * rows, collect the changes on a worker, write them, then read the result again. Deleted rows are
 * kept in one lot per write, each with a mark whether a rollback brings it back. A commit clears
 * these marks, and a rollback drops the lots that still have them.
 */
#include "grid/selected_rows_writer.h"

#include "flow/busy_mark.h"
#include "flow/flow.h"
#include "flow/on_worker.h"
#include "grid/row_failure.h"

using namespace Qt::StringLiterals;

SelectedRowsWriter::SelectedRowsWriter(ResultModel &model, ResultSource &source, RowSender &sender)
    : m_model(model)
    , m_source(source)
    , m_sender(sender)
{ }

void SelectedRowsWriter::deleteRows()
{
    if (!m_sender.isWriting())
        startFlow("Deleting rows failed", change(RowChange::Delete, NewValues()));
}

void SelectedRowsWriter::copyRows(const NewValues &edits)
{
    if (!m_sender.isWriting())
        startFlow("Duplicating rows failed", change(RowChange::Copy, edits));
}

QBitArray SelectedRowsWriter::deletedRows() const
{
    QBitArray rows;
    // The result grows to the longest lot, and is empty when nothing was deleted.
    for (const DeletedRows &deleted : m_deleted)
        rows |= deleted.rows;
    return rows;
}

bool SelectedRowsWriter::isDeleted(int tableRow) const
{
    // Each lot is as long as the table it was made for, so the row has to be one of that table.
    return std::ranges::any_of(m_deleted, [tableRow](const DeletedRows &deleted) {
        return deleted.rows.testBit(tableRow);
    });
}

void SelectedRowsWriter::noteCommit()
{
    for (DeletedRows &deleted : m_deleted)
        deleted.isUncommitted = false;
}

void SelectedRowsWriter::noteRollback()
{
    m_deleted.removeIf([](const DeletedRows &deleted) { return deleted.isUncommitted; });
}

// The selection is taken before the first wait and compared with the shown table after it, because
// other rows may have come meanwhile.
QCoro::Task<void> SelectedRowsWriter::change(RowChange::Kind kind, NewValues edits)
{
    const bool deletes = kind == RowChange::Delete;
    const QString prefix = deletes ? u"Delete failed: "_s : u"Duplicate failed: "_s;
    std::optional<BusyMark<RowSender>> writing;
    // Set before the first wait, so that a second press finds isWriting() true.
    writing.emplace(&m_sender, &RowSender::setWriting);
    SelectedRows selected{m_model.cells().table(), m_model.selectedRows(), deletedRows(),
                          std::move(edits)};
    co_await whileAlive(this, m_source.ask());
    const QString reason = m_source.readOnlyReason();
    if (!reason.isEmpty()) {
        Q_EMIT failed(prefix + reason);
        co_return;
    }
    // Nobody had seen the new rows when the question was answered.
    if (!m_source.table() || selected.table != m_model.cells().table() || selected.rows.isEmpty()) {
        Q_EMIT failed(prefix + u"The rows were read again. Select them anew."_s);
        co_return;
    }
    const EditSource source = *m_source.table();
    const auto collect = [kind, source, selected] { return changesOf(kind, source, selected); };
    SelectedChanges changes = co_await whileAlive(this, onWorker(collect));
    // Only the changes are moved away: their rows are needed below to mark and name them.
    const RowsOutcome outcome
        = co_await whileAlive(this, m_sender.write(source, std::move(changes.changes), false));
    // Row numbers mean nothing in another table, so then nothing is marked as deleted.
    const bool isShown = selected.table == m_model.cells().table();
    QBitArray gone;
    if (deletes && outcome.written > 0 && isShown) {
        gone.resize(m_model.cells().rowCount());
        // Rows are written in their order, so the first ones are those that were written.
        for (const quint32 row : changes.rows.first(outcome.written))
            gone.setBit(row);
        m_deleted.append({gone, m_sender.isUncommitted(source)});
    }
    // Whoever hears the signals below finds the writing done.
    writing.reset();
    if (!gone.isEmpty())
        Q_EMIT deleted(gone);
    if (outcome.error) {
        QString name;
        if (outcome.failedRow >= 0) {
            const quint32 row = changes.rows.at(outcome.failedRow);
            name = rowName(source, isShown ? m_model.numberOfRow(int(row)) : 0,
                           keyOfRow(*selected.table, source, row));
        }
        Q_EMIT failed(prefix + rowsFailure(source, outcome, name));
    } else {
        m_model.clearSelection();
    }
    selected = {}; // nobody needs the old rows while new ones come
    // Nothing in the table has changed, so the rows on the screen still hold.
    if (outcome.written == 0)
        co_return;
    const bool isRead = co_await whileAlive(this, m_sender.readAgain());
    // Deleted rows were told of by deleted(), but copies are not on the screen.
    if (!isRead && !deletes)
        Q_EMIT noted(u"Duplicated. Run the query again to see the copies."_s);
}
