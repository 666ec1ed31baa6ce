/*
 * Presents a table as a list of rows, page by page, with search, sorting and selection. m_shown
 * holds the table rows that pass the search, in order; a page is a window of m_rowsPerPage of
 * them, and tableRow() leads from a row on the page to the table. A new search, sorting or
 * continued table goes through reorder(), on a worker if there is anything to search or sort, and
 * arrives in takeOrder(), which swaps rows and page together. Selection, notes and deletions go by
 * table rows, so they survive sorting and paging.
 */
#include "grid/result_model.h"

#include "engines/cell_text.h"
#include "grid/row_text.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QtConcurrent>

using namespace Qt::StringLiterals;

// Text lays out all it is given, and one value may have megabytes.
static constexpr qsizetype longestCell = 300;

static QString shortText(const CellView &cell)
{
    QString text = beginningOfCellText(cell, longestCell);
    // The pairs go first, else a line end of two characters would become two ¶.
    text.replace("\r\n"_L1, "\n"_L1);
    for (QChar &letter : text) {
        if (letter == u'\n' || letter == u'\r' || letter == QChar::ParagraphSeparator
            || letter == QChar::LineSeparator)
            letter = u'¶'; // else "Oslo" with a line break looks like "Oslo"
        else if (letter == u'\t')
            letter = u' ';
    }
    return text;
}

ResultModel::ResultModel(QObject *parent)
    : QAbstractListModel(parent)
{ }

ResultModel::~ResultModel()
{
    if (m_stop)
        *m_stop = true;
}

static QStringList namesOf(const ResultTable *table)
{
    QStringList names;
    if (table) {
        for (const ResultColumn &column : table->columns())
            names.append(column.name);
    }
    return names;
}

void ResultModel::setTable(std::shared_ptr<const ResultTable> table, const QString &statement)
{
    if (m_cells.table() == table)
        return;
    const bool hasSameColumns = namesOf(table.get()) == namesOf(m_cells.table().get());
    // The same statement with the same columns continues the old result: its rows stay in sight,
    // with search, sorting and page, until the new ones are in order.
    const bool goesOn = table && m_cells.table() && statement == m_statement && hasSameColumns;
    m_statement = statement;
    if (goesOn) {
        m_next = std::move(table);
        reorder(false);
        return;
    }
    // An order under way is for the old table; once m_stop is empty, its answer is not taken.
    if (m_stop)
        *m_stop = true;
    m_stop.reset();
    m_next.reset();
    beginResetModel();
    m_cells = ShownCells(std::move(table));
    m_notes.clear();
    m_deleted.clear();
    m_search.clear();
    m_rules = {};
    m_page = 0;
    m_goesToFirstPage = false;
    m_selected.clear();
    m_selectedSet.clear();
    m_shown.resize(size_t(m_cells.rowCount()));
    std::iota(m_shown.begin(), m_shown.end(), 0);
    endResetModel();
    Q_EMIT resultChanged();
    if (!hasSameColumns)
        Q_EMIT columnsReplaced();
    Q_EMIT viewChanged();
    Q_EMIT selectionChanged();
    Q_EMIT pageTurned();
}

void ResultModel::showEdits(const EditedCells &edits, const RowNotes &notes,
                            const QBitArray &deleted)
{
    if (edits.isEmpty() && notes.isEmpty() && m_cells.edits().isEmpty() && m_notes.isEmpty()
        && deleted == m_deleted)
        return;
    m_cells = ShownCells(m_cells.table(), edits);
    m_notes = notes;
    m_deleted = deleted;
    noteValues(rowCount());
}

void ResultModel::noteValues(int rows)
{
    // The text of cells comes from value() and not from a role, so a view can tell by this number
    // that it has to ask again.
    ++m_version;
    if (rows > 0)
        Q_EMIT dataChanged(index(0), index(rows - 1));
}

int ResultModel::editedRowCount() const
{
    int count = 0;
    for (const auto &[row, note] : m_notes.asKeyValueRange()) {
        const bool isEdited = note.state == EditedRow || note.state == FailedRow;
        count += isEdited && (m_selected.isEmpty() || isSelected(row));
    }
    return count;
}

void ResultModel::setSearch(const QString &search)
{
    if (m_search == search)
        return;
    // The field shows this text again with every answer, so it keeps the blanks of a search that
    // is still being typed.
    m_search = search;
    // A blank added to "oslo" changes the field but not the rows found, so nothing is ordered
    // anew.
    if (m_rules.search == search.trimmed()) {
        Q_EMIT viewChanged();
        return;
    }
    m_rules.search = search.trimmed();
    reorder();
}

void ResultModel::sortByColumn(int column)
{
    // A new column starts ascending, the same one again turns round.
    m_rules.ascending = column != m_rules.sortColumn || !m_rules.ascending;
    m_rules.sortColumn = column;
    // The rows on the screen are those of their page until the order is there.
    m_goesToFirstPage = true;
    reorder();
}

void ResultModel::reorder(bool goesToTop)
{
    if (m_stop)
        *m_stop = true;
    if (!m_cells.table())
        return;
    // If this replaces an order that was to go to the top and has not arrived, that wish carries
    // over.
    m_goesToTop = goesToTop || (m_stop && m_goesToTop);
    m_stop = std::make_shared<std::atomic_bool>(false);
    // A waiting table goes first, so sorting while it is on its way orders the new rows and not
    // the old ones.
    const ShownCells cells = m_next ? ShownCells(m_next) : m_cells;
    if (m_rules.search.isEmpty() && m_rules.sortColumn < 0) {
        takeOrder(orderRows(cells, m_rules, *m_stop)); // as fast as a thread begins
        return;
    }
    Q_EMIT viewChanged();
    // A run is known by its flag. `own` keeps that alive, so a later flag cannot get the same
    // address and the comparison in the answer holds.
    const auto own = m_stop;
    QFuture<RowOrder> order = QtConcurrent::run(
        [cells, rules = m_rules, own] { return orderRows(cells, rules, *own); });
    order.then(this, [this, own](const RowOrder &rows) {
        // A newer order may be on its way.
        if (m_stop == own)
            takeOrder(rows);
    });
}

// A reset would make every cell in sight anew, which costs six times as much as new values: rows
// come and go at the end, and the others change in their place.
void ResultModel::changeRows(int after, const std::function<void()> &change)
{
    // `change` must leave rowCount() at `after`, as the begin and end calls promise the view. From
    // 50 rows to 20, rows 20 to 49 are removed and 0 to 19 are noted as changed.
    const int before = rowCount();
    if (after < before)
        beginRemoveRows({}, after, before - 1);
    else if (after > before)
        beginInsertRows({}, before, after - 1);
    change();
    if (after < before)
        endRemoveRows();
    else if (after > before)
        endInsertRows();
    noteValues(qMin(before, after));
}

void ResultModel::takeOrder(RowOrder rows)
{
    m_stop.reset();
    const std::shared_ptr<const ResultTable> next = std::exchange(m_next, {});
    // Rounded up: 101 rows at 50 a page make 3 pages. If a search leaves 30 of them, page 2 is
    // drawn back to 0.
    const int pages = (int(rows.size()) + m_rowsPerPage - 1) / m_rowsPerPage;
    const int wantedPage = std::exchange(m_goesToFirstPage, false) ? 0 : m_page;
    const int page = qBound(0, wantedPage, qMax(0, pages - 1));
    const bool turns = std::exchange(m_goesToTop, false) || page != m_page;
    // Sent while the old rows are still there to be asked about.
    if (next)
        Q_EMIT rowsLeaving();
    // The count is worked out before `rows` is moved away. Rows, page and table change together
    // between the begin and end calls, so the view does not meet a mix of old and new.
    changeRows(qBound(0, int(rows.size()) - page * m_rowsPerPage, m_rowsPerPage), [&] {
        m_shown = std::move(rows);
        m_page = page;
        if (!next)
            return;
        m_cells = ShownCells(next);
        // Row numbers of the old table mean nothing in the new one.
        m_notes.clear();
        m_deleted.clear();
        m_selected.clear();
        m_selectedSet.clear();
    });
    if (next)
        Q_EMIT resultChanged();
    Q_EMIT viewChanged();
    Q_EMIT selectionChanged();
    if (turns)
        Q_EMIT pageTurned();
}

int ResultModel::pageCount() const
{
    return (shownCount() + m_rowsPerPage - 1) / m_rowsPerPage;
}

void ResultModel::setPage(int page)
{
    if (page != m_page && page >= 0 && page < pageCount())
        showPage(page);
}

void ResultModel::setRowsPerPage(int rows)
{
    // pageCount() divides by this number, so it must not become zero.
    if (rows == m_rowsPerPage || rows < 1)
        return;
    beginResetModel();
    m_rowsPerPage = rows;
    m_page = 0;
    endResetModel();
    Q_EMIT viewChanged();
    Q_EMIT pageTurned();
}

void ResultModel::showPage(int page)
{
    changeRows(qMin(m_rowsPerPage, shownCount() - page * m_rowsPerPage), [&] { m_page = page; });
    Q_EMIT viewChanged();
    Q_EMIT pageTurned();
}

QString ResultModel::pageText(int page) const
{
    if (shownCount() == 0)
        return u"0-0"_s;
    return u"%1-%2"_s.arg(page * m_rowsPerPage + 1)
        .arg(qMin((page + 1) * m_rowsPerPage, shownCount()));
}

QString ResultModel::columnName(int column) const
{
    // On some servers that is a whole expression.
    return column >= 0 && column < m_cells.columnCount()
        ? m_cells.table()->columns().at(column).name.left(longestCell)
        : QString();
}

ColumnPlaces ResultModel::columns() const
{
    // Fewer rows tell the width where there are thousands of columns.
    const qint64 rows = std::min<qint64>(m_cells.rowCount(),
                                         std::clamp(50'000 / (m_cells.columnCount() + 1), 1, 20));
    // By the limit above, 10 columns are measured by up to 20 rows, 5000 columns by 9.
    QList<int> widths;
    for (int column = 0; column < m_cells.columnCount(); ++column) {
        qsizetype longest = m_cells.table()->columns().at(column).name.size();
        for (qint64 row = 0; row < rows; ++row)
            longest = qMax(longest, shortText(m_cells.cell(row, column)).size());
        // 10 characters give 125; up to 6 characters the least width of 100 holds, from 32 on the
        // greatest of 300.
        widths.append(int(std::clamp<qsizetype>(8 * longest + 45, 100, 300)));
    }
    return ColumnPlaces(widths);
}

// The cells tell: a SQLite column may hold what it likes.
bool ResultModel::isNumberColumn(int column) const
{
    if (column < 0 || column >= m_cells.columnCount())
        return false;
    // The first value that is not NULL within 20 rows decides; if there is none, the declared kind
    // of the column does.
    for (qint64 row = 0; row < qMin<qint64>(20, m_cells.rowCount()); ++row) {
        if (const CellView cell = m_cells.cell(row, column); !cell.isNull())
            return isNumber(cell.kind);
    }
    return isNumber(m_cells.table()->columns().at(column).kind);
}

int ResultModel::tableRow(int row) const
{
    // Row 3 of page 2, both counted from 0, is m_shown[103] at 50 rows a page.
    return row >= 0 && row < rowCount()
        ? int(m_shown[size_t(m_page) * size_t(m_rowsPerPage) + size_t(row)])
        : -1;
}

int ResultModel::numberOfRow(int tableRow) const
{
    const auto place = std::find(m_shown.begin(), m_shown.end(), quint32(tableRow));
    // Counted from 1, so 0 is free for a row that the search hides.
    return place == m_shown.end() ? 0 : int(place - m_shown.begin()) + 1;
}

int ResultModel::rowOnPage(int tableRow) const
{
    const int row = numberOfRow(tableRow) - 1 - m_page * m_rowsPerPage;
    return row >= 0 && row < rowCount() ? row : -1;
}

int ResultModel::showRow(int tableRow)
{
    if (const int number = numberOfRow(tableRow); number > 0)
        setPage((number - 1) / m_rowsPerPage);
    return rowOnPage(tableRow);
}

void ResultModel::copy(std::function<QString()> makeText) const
{
    static int newest = 0; // in all tabs: a large text may be ready only behind a later one
    // The number is drawn at the call and compared when the text is ready. With qApp as context
    // the answer arrives in the main thread even if this model is gone by then.
    QtConcurrent::run(std::move(makeText)).then(qApp, [own = ++newest](const QString &text) {
        if (own == newest)
            QGuiApplication::clipboard()->setText(text);
    });
}

void ResultModel::copyValue(const GridCell &cell) const
{
    if (cell.isValid())
        copy([cell] { return cellText(cell.shown()); });
}

void ResultModel::copySelectedRows() const
{
    copy([cells = m_cells, shown = m_shown, selected = m_selected, set = m_selectedSet]() mutable {
        RowOrder rows;
        // Rows that pass the search come first in their order, hidden ones after them as they were
        // selected. A row that is taken loses its bit: shown 7, 2, 5 and selected 5, 9, 7 give 7,
        // 5, 9.
        for (const quint32 row : shown) {
            if (!isIn(set, row))
                continue;
            rows.push_back(row);
            set.clearBit(row);
        }
        for (const quint32 row : selected) {
            if (isIn(set, row))
                rows.push_back(row);
        }
        return rowsAsText(cells, rows);
    });
}

void ResultModel::setRowSelected(int row, bool selected)
{
    const int number = tableRow(row);
    if (number < 0 || selected == isSelected(quint32(number)))
        return;
    // The list keeps the order of selection and the bits answer quickly whether a row is in it;
    // both must hold the same rows.
    if (selected)
        m_selected.append(quint32(number));
    else
        m_selected.removeOne(quint32(number));
    m_selectedSet.resize(m_cells.rowCount());
    m_selectedSet.setBit(number, selected);
    noteSelection();
}

void ResultModel::toggleRow(int row)
{
    if (row >= 0 && row < rowCount())
        setRowSelected(row, !isSelected(quint32(tableRow(row))));
}

// Hidden rows keep their state: a later deletion must not take along what nobody sees.
void ResultModel::setAllSelected(bool selected)
{
    m_selectedSet.resize(m_cells.rowCount());
    // Goes through all pages of what the search found. The test keeps a row that is already
    // selected from getting into the list twice.
    for (const quint32 row : m_shown) {
        if (selected && !m_selectedSet.testBit(row))
            m_selected.append(row);
        m_selectedSet.setBit(row, selected);
    }
    // The bits are already right here; hidden rows still have theirs and so stay in the list.
    if (!selected)
        m_selected.removeIf([this](quint32 row) { return !m_selectedSet.testBit(row); });
    noteSelection();
}

int ResultModel::selectedRowsHiddenBySearch() const
{
    const auto inSight = std::count_if(m_shown.begin(), m_shown.end(),
                                       [this](quint32 row) { return isSelected(row); });
    return selectedCount() - int(inSight);
}

void ResultModel::clearSelection()
{
    m_selected.clear();
    m_selectedSet.clear();
    noteSelection();
}

void ResultModel::noteSelection()
{
    // Names the one role that changed, so a view need not read the others again.
    if (rowCount() > 0)
        Q_EMIT dataChanged(index(0), index(rowCount() - 1), {Selected});
    Q_EMIT selectionChanged();
}

bool ResultModel::areAllSelected() const
{
    // With nothing shown the answer is no. The comparison of sizes spares the walk when fewer rows
    // are selected than shown.
    return !m_shown.empty() && m_selected.size() >= qsizetype(m_shown.size())
        && std::all_of(m_shown.begin(), m_shown.end(),
                       [this](quint32 row) { return isSelected(row); });
}

int ResultModel::rowCount(const QModelIndex &parent) const
{
    return parent.isValid() ? 0 : qBound(0, shownCount() - m_page * m_rowsPerPage, m_rowsPerPage);
}

GridValue ResultModel::value(int row, int column) const
{
    const int place = tableRow(row);
    if (place < 0 || column < 0 || column >= m_cells.columnCount())
        return {};
    const CellView cell = m_cells.cell(place, column);
    // An edited value is judged by storedKind() below, not by the kind of what was typed.
    const bool isTyped = !cell.isNull() && m_cells.isEdited(place, column);
    return {.text = cell.isNull() ? u"NULL"_s : shortText(cell),
            .isNull = cell.isNull() || cell.kind == ValueKind::Unread,
            .isNumber = isNumber(isTyped ? m_cells.storedKind(place, column) : cell.kind),
            .isEdited = m_cells.isEdited(place, column)};
}

QVariant ResultModel::data(const QModelIndex &index, int role) const
{
    if (!index.isValid() || !m_cells.table())
        return {};
    if (role == Number)
        return m_page * m_rowsPerPage + index.row() + 1;
    if (role == Version)
        return m_version;
    const auto row = quint32(tableRow(index.row()));
    if (role == Selected)
        return isSelected(row);
    // A deletion outweighs any other state noted for the same row.
    if (role == State)
        return isIn(m_deleted, row) ? DeletedRow : m_notes.value(row).state;
    return role == Reason ? m_notes.value(row).reason : QVariant();
}

QHash<int, QByteArray> ResultModel::roleNames() const
{
    return {{Number, "number"},
            {Selected, "selected"},
            {State, "rowState"},
            {Reason, "reason"},
            {Version, "version"}};
}
