#pragma once

#include "editor/query_editor_state.h"
#include "engines/edit_source.h"
#include "engines/row_writer.h"
#include "flow/cancel_token.h"

// Writes rows of a tab's result into their table: one lot at a time, of edits or of selected rows.
class RowSender : public QObject
{
    Q_OBJECT

public:
    RowSender(QueryEditorState &editor, QueryTab &tab);

    bool isWriting() const { return m_writing; }
    void setWriting(bool writing);

    QCoro::Task<RowsOutcome> write(EditSource source, QList<RowChange> changes, bool inDialog);
    void cancel() { m_cancel.cancel(); }
    bool isCancelled() const { return m_cancel.isCancelled(); }
    // Whether a rollback would undo what was just written there.
    bool isUncommitted(const EditSource &source) const
    {
        return m_editor.isTransactionOpen() && source.canRollBack;
    }
    // Reads the result again. False when its statement may not run unasked.
    QCoro::Task<bool> readAgain();

Q_SIGNALS:
    void changed();

private:
    QueryEditorState &m_editor;
    QueryTab &m_tab;
    bool m_writing = false;
    CancelToken m_cancel; // of the write under way
};
