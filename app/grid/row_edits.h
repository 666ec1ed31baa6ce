#pragma once

#include "grid/cell_content.h"
#include "grid/former_keys.h"
#include "grid/grid_cell.h"
#include "grid/row_pairing.h"
#include "grid/selected_rows_writer.h"

#include <map>

// What the user changed in the rows of a table and has not applied yet. It belongs to the editor
// tab and outlives its results: rows that come again are paired with their edits by the key.
class RowEdits : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("Each editor tab has one")
    Q_PROPERTY(int count READ count NOTIFY changed)
    Q_PROPERTY(QString summary READ summary NOTIFY changed)
    Q_PROPERTY(QString readOnlyReason READ readOnlyReason NOTIFY changed)
    Q_PROPERTY(QString selectedPlace READ selectedPlace NOTIFY changed)
    Q_PROPERTY(bool writing READ isWriting NOTIFY changed)
    Q_PROPERTY(QString errorText READ errorText NOTIFY changed)

public:
    RowEdits(QueryEditorState &editor, QueryTab &tab, ResultModel &model);

    int count() const; // edited rows that are not applied
    QString summary() const; // "2 rows edited, 1 not in this result"
    // Why the shown rows cannot be written; empty as long as nobody knows.
    QString readOnlyReason() const { return m_shown.readOnlyReason(); }
    // "Row 3 (id = 7) of the table orders in the database shop"; empty as long as nobody knows.
    QString selectedPlace() const;
    bool isWriting() const { return m_sender.isWriting(); }
    QString errorText() const { return m_errorText; } // of the last apply

    // Asks for the table behind the result, once: the pointer or the focus is in its grid.
    Q_INVOKABLE void prepare() { m_shown.prepare(); }
    // Emits cellReady() as soon as it is known whether the cell can be written, or when that takes
    // long: its value can be read all the same.
    Q_INVOKABLE void openCell(int tableRow, int column);
    Q_INVOKABLE GridCell cellAt(int tableRow, int column) const;
    Q_INVOKABLE QString rowName(const GridCell &cell) const; // "Row 3 (id = 7)"
    Q_INVOKABLE QString lockReason(const GridCell &cell) const;
    Q_INVOKABLE bool isWritable(int tableRow, int column) const
    {
        return lockReason(cellAt(tableRow, column)).isEmpty();
    }
    // Also as long as nobody knows.
    Q_INVOKABLE bool mayBeWritable(int tableRow, int column) const;
    Q_INVOKABLE CellContent content(const GridCell &cell) const;
    // What is wrong with the text; empty when the cell took it. Also for a cell that the grid shows
    // no more: its row is found by the key.
    Q_INVOKABLE QString setCell(const GridCell &cell, const QString &text);
    Q_INVOKABLE QString setCellNull(const GridCell &cell);
    Q_INVOKABLE bool canRevert(const GridCell &cell) const;
    Q_INVOKABLE void revertCell(const GridCell &cell);
    Q_INVOKABLE void revertAll();

    // Where the changes go: at once for good, or into the open transaction.
    Q_INVOKABLE bool staysOpen() const;
    Q_INVOKABLE QString editedPlace() const; // "the table orders in the database shop"
    Q_INVOKABLE QString statements() const; // the first of them, for the eye
    Q_INVOKABLE void apply();
    Q_INVOKABLE void cancelWriting() { m_sender.cancel(); }
    Q_INVOKABLE void deleteSelected();
    Q_INVOKABLE void duplicateSelected();

    // The rows on the screen are about to go: the keyboard stands on this one.
    Q_INVOKABLE void keepCursor(int tableRow);

Q_SIGNALS:
    void changed();
    void cellReady(const GridCell &cell);
    void applied();
    void failed(const QString &message); // a deletion or a copy
    void noted(const QString &message);
    void rowsTaken(); // the screen has other ones
    void rowWanted(int tableRow); // the grid goes there
    // Where newer rows have the one that the keyboard stands on; -1: nowhere, or not known yet.
    void cursorMoved(int tableRow);

private:
    struct CellEdit
    {
        QString column; // of the table
        SqlValue before;
        SqlValue after;
    };
    enum class State { Pending, Saved };
    struct EditedRow
    {
        QList<SqlValue> key; // as received
        QList<QList<SqlValue>> formerKeys; // see FormerKeys
        QList<CellEdit> cells;
        State state = State::Pending;
        bool isUncommitted = false; // saved in a transaction that is still open
        QString failure; // of the last apply

        QList<ColumnValue> values() const; // the new ones
    };

    void takeResult();
    void dropSaved(bool uncommittedOnly);
    void dropEditsOf(const QBitArray &deleted);
    // Another row may have got the key by which a selected one was read.
    bool haveSelectedNewKeys() const;
    QCoro::Task<void> askAndOpen(int tableRow, int column);
    QCoro::Task<void> settle();
    QCoro::Task<void> pair();
    QCoro::Task<void> applyAll();
    void publish();

    bool isShown(const GridCell &cell) const; // by the rows on the screen
    std::optional<EditSource> sourceOf(const GridCell &cell) const;
    std::optional<int> numberOf(const GridCell &cell) const; // of the edits of its row
    int tableRowOf(int number) const;
    void setCellValue(const GridCell &cell, const SqlValue &value);
    void compareWithStored();
    QString nameOf(int tableRow, const QList<SqlValue> &key) const;
    QString placeOf(const EditSource &source) const;
    QCoro::Task<void> findCursor();

    QueryEditorState &m_editor;
    QueryTab &m_tab;
    ResultModel &m_model;
    ResultSource m_shown; // of the rows on the screen
    RowSender m_sender;
    SelectedRowsWriter m_selected;
    EditSource m_source; // of the edits
    QString m_editedServer; // likewise
    std::map<int, EditedRow> m_rows; // by their numbers, in the order of the first edit
    int m_lastNumber = 0;
    FormerKeys m_formerKeys; // of the rows that were written in the open transaction
    PairedRows m_places; // in the shown table
    int m_wantedCell = 0; // counts: only the last one opens
    struct Cursor
    {
        EditSource source;
        WantedRow row;
    };
    std::optional<Cursor> m_leavingCursor; // of the rows that are about to go
    std::optional<Cursor> m_cursor; // is looked for in the shown ones
    QString m_errorText;
};
