#include "grid/result_model.h"

#include "engines/cell_text.h"
#include "grid/row_text.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QtConcurrent>

// Text lays out all it is given, and one value may have megabytes.
static constexpr qsizetype longestCell = 300;

static QString shortText(const CellView &cell)
{
    QString text = beginningOfCellText(cell, longestCell);
    for (QChar &letter : text) {
        if (letter == u'\n' || letter == u'\r' || letter == u'\t'
            || letter == QChar::ParagraphSeparator || letter == QChar::LineSeparator)
            letter = u' ';
    }
    return text;
}

static bool isNumber(ValueKind kind)
{
    return kind == ValueKind::Int || kind == ValueKind::Double || kind == ValueKind::Decimal;
}

ResultModel::ResultModel(QObject *parent)
    : QAbstractTableModel(parent)
{ }

ResultModel::~ResultModel()
{
    if (m_stop)
        *m_stop = true;
}

void ResultModel::setTable(std::shared_ptr<const ResultTable> table)
{
    if (m_table == table)
        return;
    if (m_stop)
        *m_stop = true;
    m_stop.reset();
    beginResetModel();
    m_table = std::move(table);
    m_search.clear();
    m_rules = {};
    m_page = 0;
    m_selected.clear();
    m_selectedSet.clear();
    m_shown.resize(m_table ? size_t(m_table->rowCount()) : 0);
    std::iota(m_shown.begin(), m_shown.end(), 0);
    endResetModel();
    Q_EMIT resultChanged();
    Q_EMIT viewChanged();
    Q_EMIT selectionChanged();
    Q_EMIT pageTurned();
}

QStringList ResultModel::columnNames() const
{
    QStringList names;
    if (m_table) {
        for (const ResultColumn &column : m_table->columns())
            names.append(column.name.left(longestCell)); // a whole expression, on some servers
    }
    return names;
}

void ResultModel::setSearch(const QString &search)
{
    if (m_search == search)
        return;
    // The field shows this text again with every answer, so it keeps the blanks of a search that
    // is still being typed.
    m_search = search;
    if (m_rules.search == search.trimmed()) {
        Q_EMIT viewChanged();
        return;
    }
    m_rules.search = search.trimmed();
    reorder();
}

void ResultModel::sortByColumn(int column)
{
    m_rules.ascending = column != m_rules.sortColumn || !m_rules.ascending;
    m_rules.sortColumn = column;
    m_page = 0;
    reorder();
}

void ResultModel::reorder()
{
    if (m_stop)
        *m_stop = true;
    if (!m_table)
        return;
    m_stop = std::make_shared<std::atomic_bool>(false);
    Q_EMIT viewChanged();
    const auto own = m_stop;
    QFuture<RowOrder> order = QtConcurrent::run(
        [table = m_table, rules = m_rules, own] { return orderRows(*table, rules, *own); });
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
    if (const int kept = qMin(before, after); kept > 0)
        Q_EMIT dataChanged(index(0, 0), index(kept - 1, columnCount() - 1));
}

void ResultModel::takeOrder(RowOrder rows)
{
    m_stop.reset();
    const int pages = (int(rows.size()) + m_rowsPerPage - 1) / m_rowsPerPage;
    const int page = qBound(0, m_page, qMax(0, pages - 1));
    changeRows(qBound(0, int(rows.size()) - page * m_rowsPerPage, m_rowsPerPage), [&] {
        m_shown = std::move(rows);
        m_page = page;
    });
    Q_EMIT viewChanged();
    Q_EMIT selectionChanged();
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
        return QStringLiteral("0-0");
    return QStringLiteral("%1-%2")
        .arg(page * m_rowsPerPage + 1)
        .arg(qMin((page + 1) * m_rowsPerPage, shownCount()));
}

int ResultModel::columnWidth(int column) const
{
    if (!m_table || column < 0 || column >= m_table->columns().size())
        return 100;
    qsizetype longest = m_table->columns().at(column).name.size();
    for (qint64 row = 0; row < qMin<qint64>(20, m_table->rowCount()); ++row)
        longest = qMax(longest, shortText(m_table->cell(row, column)).size());
    return int(std::clamp<qsizetype>(8 * longest + 45, 100, 300));
}

// The cells tell: a SQLite column may hold what it likes.
bool ResultModel::isNumberColumn(int column) const
{
    if (!m_table || column < 0 || column >= m_table->columns().size())
        return false;
    for (qint64 row = 0; row < qMin<qint64>(20, m_table->rowCount()); ++row) {
        if (const CellView cell = m_table->cell(row, column); !cell.isNull())
            return isNumber(cell.kind);
    }
    return isNumber(m_table->columns().at(column).kind);
}

int ResultModel::tableRow(int row) const
{
    return row >= 0 && row < rowCount()
        ? int(m_shown[size_t(m_page) * size_t(m_rowsPerPage) + size_t(row)])
        : -1;
}

TextBeginning ResultModel::value(int tableRow, int column) const
{
    return tableRow >= 0 ? TextBeginnings::of(m_table->cell(tableRow, column)) : TextBeginning();
}

void ResultModel::copy(std::function<QString()> makeText) const
{
    QtConcurrent::run(std::move(makeText)).then(qApp, [](const QString &text) {
        QGuiApplication::clipboard()->setText(text);
    });
}

void ResultModel::copyValue(int tableRow, int column) const
{
    if (tableRow >= 0)
        copy([=, table = m_table] { return cellText(table->cell(tableRow, column)); });
}

void ResultModel::copySelectedRows() const
{
    copy([table = m_table, shown = m_shown, selected = m_selected, set = m_selectedSet]() mutable {
        RowOrder rows;
        for (const quint32 row : shown) {
            if (set.remove(row))
                rows.push_back(row);
        }
        for (const quint32 row : selected) {
            if (set.contains(row))
                rows.push_back(row);
        }
        return rowsAsText(*table, rows);
    });
}

void ResultModel::setRowSelected(int row, bool selected)
{
    const auto number = quint32(tableRow(row));
    if (selected == m_selectedSet.contains(number))
        return;
    if (selected) {
        m_selected.append(number);
        m_selectedSet.insert(number);
    } else {
        m_selected.removeOne(number);
        m_selectedSet.remove(number);
    }
    noteSelection();
}

// Hidden rows keep their state: a later deletion must not take along what nobody sees.
void ResultModel::toggleRow(int row)
{
    if (row >= 0 && row < rowCount())
        setRowSelected(row, !m_selectedSet.contains(quint32(tableRow(row))));
}

void ResultModel::setAllSelected(bool selected)
{
    if (selected) {
        for (const quint32 row : m_shown) {
            if (!m_selectedSet.contains(row)) {
                m_selected.append(row);
                m_selectedSet.insert(row);
            }
        }
    } else {
        for (const quint32 row : m_shown)
            m_selectedSet.remove(row);
        m_selected.removeIf([this](quint32 row) { return !m_selectedSet.contains(row); });
    }
    noteSelection();
}

void ResultModel::clearSelection()
{
    m_selected.clear();
    m_selectedSet.clear();
    noteSelection();
}

void ResultModel::noteSelection()
{
    if (rowCount() > 0)
        Q_EMIT dataChanged(index(0, 0), index(rowCount() - 1, columnCount() - 1), {Selected});
    Q_EMIT selectionChanged();
}

bool ResultModel::areAllSelected() const
{
    return !m_shown.empty() && m_selectedSet.size() >= qsizetype(m_shown.size())
        && std::all_of(m_shown.begin(), m_shown.end(),
                       [this](quint32 row) { return m_selectedSet.contains(row); });
}

int ResultModel::rowCount(const QModelIndex &parent) const
{
    return parent.isValid() ? 0 : qBound(0, shownCount() - m_page * m_rowsPerPage, m_rowsPerPage);
}

int ResultModel::columnCount(const QModelIndex &parent) const
{
    return parent.isValid() || !m_table ? 0 : int(m_table->columns().size());
}

QVariant ResultModel::data(const QModelIndex &index, int role) const
{
    if (!index.isValid() || !m_table)
        return {};
    if (role == Number)
        return m_page * m_rowsPerPage + index.row() + 1;
    const qint64 row = tableRow(index.row());
    if (role == Selected)
        return m_selectedSet.contains(quint32(row));
    const CellView cell = m_table->cell(row, index.column());
    switch (role) {
    case Text:
        return cell.isNull() ? QStringLiteral("NULL") : shortText(cell);
    case IsNull:
        return cell.isNull();
    case IsNumber:
        return isNumber(cell.kind);
    default:
        return {};
    }
}

QHash<int, QByteArray> ResultModel::roleNames() const
{
    return {{Text, "cellText"},
            {IsNull, "isNull"},
            {IsNumber, "isNumber"},
            {Number, "number"},
            {Selected, "selected"}};
}
