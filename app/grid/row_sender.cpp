/*
 * Packs row changes into one request for the editor's results, waits for the outcome and marks the
 * tab when the rows were written into a transaction that is still open.
 */
#include "grid/row_sender.h"

#include "flow/flow.h"

RowSender::RowSender(QueryEditorState &editor, QueryTab &tab)
    : m_editor(editor)
    , m_tab(tab)
{ }

// Tells the views, and keeps a second press from writing twice.
void RowSender::setWriting(bool writing)
{
    m_writing = writing;
    Q_EMIT changed();
}

QCoro::Task<RowsOutcome> RowSender::write(EditSource source, QList<RowChange> changes,
                                          bool inDialog)
{
    RowWrite request;
    request.source = std::move(source);
    request.changes = std::move(changes);
    request.autoCommit = m_tab.autoCommit();
    request.inDialog = inDialog;
    // A new token for each write, so that a cancel of the last one does not count for this one.
    m_cancel = CancelToken();
    request.cancel = m_cancel;
    RowsOutcome outcome
        = co_await whileAlive(this, m_editor.results()->changeRows(std::move(request)));
    // The mark is only set here, never taken back.
    if (!outcome.error && m_editor.isTransactionOpen())
        m_tab.setHasOpenChanges(true);
    co_return outcome;
}

QCoro::Task<bool> RowSender::readAgain()
{
    return m_editor.readAgain(&m_tab);
}
