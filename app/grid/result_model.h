#pragma once

#include "editor/query_tab.h"
#include "grid/cell_order.h"
#include "grid/column_places.h"
#include "grid/grid_cell.h"

#include <QAbstractListModel>
#include <QBitArray>

#include <functional>

// What a cell of the grid draws.
class GridValue
{
    Q_GADGET
    QML_VALUE_TYPE(gridValue)
    Q_PROPERTY(QString text MEMBER text)
    Q_PROPERTY(bool isNull MEMBER isNull)
    Q_PROPERTY(bool isNumber MEMBER isNumber)
    Q_PROPERTY(bool isEdited MEMBER isEdited)

public:
    QString text; // short enough to draw
    bool isNull = false; // or what stands in the place of a value that cannot be read
    bool isNumber = false;
    bool isEdited = false;
};

// One page of a result as the grid shows it, with the search, order, page and selection that belong
// to the result. Rows are looked at in the shared table; none is copied.
class ResultModel : public QAbstractListModel
{
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("Each editor tab has one")
    Q_PROPERTY(ColumnPlaces columns READ columns NOTIFY resultChanged)
    Q_PROPERTY(bool hasRows READ hasRows NOTIFY resultChanged)
    Q_PROPERTY(QString search READ search WRITE setSearch NOTIFY viewChanged)
    Q_PROPERTY(int sortColumn READ sortColumn NOTIFY viewChanged)
    Q_PROPERTY(bool sortAscending READ isSortAscending NOTIFY viewChanged)
    Q_PROPERTY(bool busy READ isBusy NOTIFY viewChanged)
    Q_PROPERTY(int page READ page WRITE setPage NOTIFY viewChanged)
    Q_PROPERTY(int pageCount READ pageCount NOTIFY viewChanged)
    Q_PROPERTY(int rowsPerPage READ rowsPerPage WRITE setRowsPerPage NOTIFY viewChanged)
    Q_PROPERTY(int shownCount READ shownCount NOTIFY viewChanged)
    Q_PROPERTY(int selectedCount READ selectedCount NOTIFY selectionChanged)
    Q_PROPERTY(bool allSelected READ areAllSelected NOTIFY selectionChanged)

public:
    enum Role {
        Number = Qt::UserRole, // of the row, counted across pages
        Selected,
        State, // RowState
        Reason,
        Version // another one whenever value() may tell something else
    };
    Q_ENUM(Role)

    enum RowState { ReceivedRow, EditedRow, FailedRow, SavedRow, DeletedRow };
    Q_ENUM(RowState)

    // What the grid says of a whole row.
    struct RowNote
    {
        RowState state = ReceivedRow;
        QString reason; // why it could not be written
    };
    using RowNotes = QHash<quint32, RowNote>;

    explicit ResultModel(QObject *parent = nullptr);
    ~ResultModel() override;

    // New rows of the same statement keep search, order, page and the place in it.
    void setTable(std::shared_ptr<const ResultTable> table, const QString &statement);
    const ShownCells &cells() const { return m_cells; }
    int editedRowCount() const; // among the selected ones, if there are any
    // Values over those of the table, what there is to say of their rows, and which are deleted:
    // that may be hundreds of thousands.
    void showEdits(const EditedCells &edits, const RowNotes &notes, const QBitArray &deleted);

    ColumnPlaces columns() const; // as wide as their values want them
    bool hasRows() const { return m_cells.rowCount() > 0; }
    QString search() const { return m_search; } // as it was typed
    void setSearch(const QString &search);
    int sortColumn() const { return m_rules.sortColumn; }
    bool isSortAscending() const { return m_rules.ascending; }
    bool isBusy() const { return m_stop != nullptr; }
    int page() const { return m_page; }
    void setPage(int page);
    int pageCount() const;
    int rowsPerPage() const { return m_rowsPerPage; }
    void setRowsPerPage(int rows);
    int shownCount() const { return int(m_shown.size()); }
    int selectedCount() const { return int(m_selected.size()); }
    Q_INVOKABLE int selectedRowsHiddenBySearch() const;
    // All rows that the search shows.
    bool areAllSelected() const;
    // Numbers of rows in the table, in the order in which they were selected.
    const QList<quint32> &selectedRows() const { return m_selected; }

    // The column's order turns when it is sorted by already.
    Q_INVOKABLE void sortByColumn(int column);
    // "501-1000"
    Q_INVOKABLE QString pageText(int page) const;
    Q_INVOKABLE QString columnName(int column) const;
    Q_INVOKABLE GridValue value(int row, int column) const; // of the page
    // Its values stand on the right, and so does its name.
    Q_INVOKABLE bool isNumberColumn(int column) const;
    // The row of the table behind a row of the page, whatever order the page gets later; or -1.
    Q_INVOKABLE int tableRow(int row) const;
    // The number that the row of the table has across pages; 0 when the search hides it.
    int numberOfRow(int tableRow) const;
    // Its place on the page that is shown, or -1.
    Q_INVOKABLE int rowOnPage(int tableRow) const;
    // Turns to its page and tells its place there; -1 when the search hides it.
    Q_INVOKABLE int showRow(int tableRow);
    // The whole value to the clipboard, beside the UI thread.
    Q_INVOKABLE void copyValue(const GridCell &cell) const;
    // The selected rows in the order of the view, those behind it at the end.
    Q_INVOKABLE void copySelectedRows() const;
    Q_INVOKABLE void setRowSelected(int row, bool selected);
    Q_INVOKABLE void toggleRow(int row);
    Q_INVOKABLE void setAllSelected(bool selected);
    Q_INVOKABLE void clearSelection();

    int rowCount(const QModelIndex &parent = {}) const override;
    QVariant data(const QModelIndex &index, int role) const override;
    QHash<int, QByteArray> roleNames() const override;

Q_SIGNALS:
    void rowsLeaving(); // newer ones of the same statement take their place right after it
    void resultChanged();
    void columnsReplaced(); // with it: by those of another result
    void viewChanged();
    void selectionChanged();
    // Another page, order or search: the view goes to its top.
    void pageTurned();

private:
    void copy(std::function<QString()> makeText) const;
    void reorder(bool goesToTop = true);
    void changeRows(int after, const std::function<void()> &change);
    void takeOrder(RowOrder rows);
    void showPage(int page);
    void noteSelection();
    void noteValues(int rows);
    bool isSelected(quint32 tableRow) const { return isIn(m_selectedSet, tableRow); }
    static bool isIn(const QBitArray &rows, quint32 tableRow)
    {
        return tableRow < rows.size() && rows.testBit(tableRow);
    }

    ShownCells m_cells;
    int m_version = 0;
    std::shared_ptr<const ResultTable> m_next; // takes the place of the table with its order
    QString m_statement;
    RowNotes m_notes;
    QBitArray m_deleted;
    QString m_search;
    RowSelectionRules m_rules;
    RowOrder m_shown;
    int m_page = 0;
    int m_rowsPerPage = 500;
    QList<quint32> m_selected;
    QBitArray m_selectedSet; // a bit for each row of the table, once one was selected
    std::shared_ptr<std::atomic_bool> m_stop; // of the order that is being made
    bool m_goesToTop = false; // with that order
    bool m_goesToFirstPage = false; // likewise
};
