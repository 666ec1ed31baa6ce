/*
 * Arranges the shown tables of a diagram in columns. Tables joined to another shown one go into a
 * Grid, which fills its columns breadth first and then tries random swaps and moves, weighing
 * short lines against columns that grow too tall. erdPlaces turns the result into points and puts
 * the remaining tables at the feet of the shortest columns. Inside Grid a card is numbered by its
 * index in the list of joined tables, not by that in the model. The draws come from one generator
 * with a fixed seed, so their order and number shape the result.
 */
#include "designer/erd/erd_grid.h"

#include <QPoint>

#include <algorithm>
#include <cmath>
#include <random>

int erdCardHeight(const ErdTable &table)
{
    // The 69 are the 57 above the first row and 12 below the last one; three columns give 72 + 69
    // = 141.
    return erd::rowHeight * int(table.columns.size()) + 69;
}

int erdRowMiddle(int column)
{
    return erd::firstRow + erd::rowHeight * column + erd::rowHeight / 2;
}

// Picks the count k at which k steps of width are about 1.6 times the height total / k, hence the
// square root. Ten cards of height 141 have a total of 2210, which gives 3.32 and so 3 columns.
// Without cards the answer is still 2, so a caller may divide by it.
int erdGridColumns(const QList<int> &heights)
{
    const int count = int(heights.size());
    const int fewest = count <= 4 ? 2 : count <= 10 ? 3 : count <= 20 ? 4 : 5;
    double total = 0;
    for (const int height : heights)
        total += height + erd::cardGap;
    constexpr double widthToHeight = 1.6;
    const double wanted = std::sqrt(widthToHeight * total / erd::columnStep);
    // A single card makes count smaller than fewest, and std::clamp needs an upper bound that is
    // no less than the lower one.
    return std::clamp(int(std::lround(wanted)), fewest, std::max(fewest, count));
}

QPoint erdNextPlace(QList<int> &feet, int height)
{
    // The feet must not be empty. With feet of 300, 20 and 20 a card of 141 goes to (340, 20), and
    // that foot becomes 241.
    const auto shortest = std::min_element(feet.begin(), feet.end());
    const int column = int(shortest - feet.begin());
    const QPoint place(erd::margin + column * erd::columnStep, *shortest);
    *shortest += height + erd::cardGap;
    return place;
}

namespace {

// Brings joined tables near one another: swaps two or moves one, and keeps what shortens the lines
// (simulated annealing). Counts in whole numbers and with a generator of its own choice, since the
// picture must not depend on the library or the processor.
class Grid
{
public:
    Grid(const ErdModel &model, const QList<int> &tables, int columns, int meanHeight);

    void improve(const CancelToken &cancel);
    const std::vector<std::vector<int>> &columns() const { return m_columns; }

private:
    struct Line
    {
        int cards[2];
        int rows[2]; // from the tops of the cards
        qint64 cost = 0;
    };
    struct Card
    {
        int height = 0; // with the gap below
        // Column, row and top repeat what m_columns says; settle brings them in line after a
        // change there.
        int column = 0;
        int row = 0;
        int top = 0;
        std::vector<int> lines;
    };
    struct OldCost
    {
        int line;
        qint64 cost;
    };

    // Scales a draw of 32 bits to 0 up to count - 1: half the range with a count of 5 gives 2. The
    // distributions of the standard library may differ from one library to another.
    int below(int count) { return int((quint64(m_random()) * quint64(count)) >> 32); }
    void fill();
    void settle(int column, int firstRow);
    qint64 costOf(const Line &line) const;
    qint64 heightCost() const;
    void swap(int one, int other);
    void move(int card, int column, int row);
    void tryOne(double temperature);
    qint64 costAgain(int column, int firstRow);
    bool isAccepted(qint64 more, double temperature);

    std::vector<Card> m_cards;
    std::vector<Line> m_lines;
    std::vector<std::vector<int>> m_columns;
    std::vector<int> m_heights;
    std::vector<int> m_seen; // the try in which a line was last looked at
    std::vector<OldCost> m_oldCosts;
    int m_try = 0;
    int m_meanHeight;
    std::mt19937 m_random{20'240'229};
};

Grid::Grid(const ErdModel &model, const QList<int> &tables, int columns, int meanHeight)
    : m_cards(size_t(tables.size()))
    , m_columns(size_t(columns))
    , m_heights(size_t(columns))
    , m_meanHeight(meanHeight)
{
    QHash<int, int> cards;
    for (int i = 0; i < tables.size(); ++i) {
        cards.insert(tables[i], i);
        m_cards[size_t(i)].height = erdCardHeight(model.tables[tables[i]]) + erd::cardGap;
    }
    for (const ErdRelation &relation : model.relations) {
        const int from = cards.value(relation.fromTable, -1);
        const int to = cards.value(relation.toTable, -1);
        // Relations with an end outside this grid are left out, and so are those of a table with
        // itself, which no move could shorten.
        if (from < 0 || to < 0 || from == to)
            continue;
        m_cards[size_t(from)].lines.push_back(int(m_lines.size()));
        m_cards[size_t(to)].lines.push_back(int(m_lines.size()));
        m_lines.push_back(
            {{from, to}, {erdRowMiddle(relation.fromColumn), erdRowMiddle(relation.toColumn)}});
    }
    m_seen.resize(m_lines.size());
    fill();
    for (Line &line : m_lines)
        line.cost = costOf(line);
}

// Breadth first from the table with most relations, down one column after the other.
void Grid::fill()
{
    std::vector<int> busiest(m_cards.size());
    std::iota(busiest.begin(), busiest.end(), 0);
    // Stable, because std::sort may order equal counts differently from library to library.
    std::stable_sort(busiest.begin(), busiest.end(), [this](int one, int other) {
        return m_cards[size_t(one)].lines.size() > m_cards[size_t(other)].lines.size();
    });
    qint64 total = 0;
    for (const Card &card : m_cards)
        total += card.height;
    const qint64 mean = total / qint64(m_columns.size());

    std::vector<int> order;
    std::vector<bool> isMet(m_cards.size());
    const auto meet = [&](int card) {
        if (!isMet[size_t(card)])
            order.push_back(card);
        isMet[size_t(card)] = true;
    };
    for (const int first : busiest) {
        // Starts behind what is already met: for a table that an earlier walk reached nothing is
        // added, and the inner loop does not run.
        size_t next = order.size();
        meet(first);
        for (; next < order.size(); ++next) {
            const int card = order[next];
            for (const int line : m_cards[size_t(card)].lines) {
                const Line &met = m_lines[size_t(line)];
                meet(met.cards[0] == card ? met.cards[1] : met.cards[0]);
            }
        }
    }
    size_t column = 0;
    for (const int card : order) {
        const int height = m_cards[size_t(card)].height;
        // Goes on to the next column when more than half of the card would stand below the mean;
        // the last column takes all that is left. With a mean of 500 and 400 filled, a card of 221
        // gives 510 and moves on.
        if (!m_columns[column].empty() && m_heights[column] + height / 2 > mean
            && column + 1 < m_columns.size())
            ++column;
        m_columns[column].push_back(card);
        m_heights[column] += height;
    }
    for (size_t i = 0; i < m_columns.size(); ++i)
        settle(int(i), 0);
}

// Places the cards from firstRow down, beginning at the foot of the card above, which must be
// right already. firstRow may equal the number of cards, as after the last one was taken out; then
// only the height of the column changes.
void Grid::settle(int column, int firstRow)
{
    const std::vector<int> &cards = m_columns[size_t(column)];
    int top = erd::margin;
    if (firstRow > 0) {
        const Card &above = m_cards[size_t(cards[size_t(firstRow) - 1])];
        top = above.top + above.height;
    }
    for (size_t row = size_t(firstRow); row < cards.size(); ++row) {
        Card &card = m_cards[size_t(cards[row])];
        card.column = column;
        card.row = int(row);
        card.top = top;
        top += card.height;
    }
    m_heights[size_t(column)] = top - erd::margin;
}

// The vertical way between the two rows plus the way across: 150 within one column, 320 to the
// next one, 640 + 150 = 790 to the one after, since a column between has to be crossed.
qint64 Grid::costOf(const Line &line) const
{
    const Card &from = m_cards[size_t(line.cards[0])];
    const Card &to = m_cards[size_t(line.cards[1])];
    const int height = std::abs(from.top + line.rows[0] - to.top - line.rows[1]);
    const int distance = std::abs(from.column - to.column);
    constexpr int crossing = 150;
    return height
        + (distance == 0 ? crossing : erd::columnStep * distance + crossing * (distance - 1));
}

// Tables without relations fill up what stays low.
qint64 Grid::heightCost() const
{
    qint64 cost = 0;
    for (const int height : m_heights) {
        // Only what exceeds the mean costs, and it grows with the square: 200 too much cost 200,
        // but 400 cost 800.
        const qint64 excess = std::max(0, height - m_meanHeight);
        cost += excess * excess / 200;
    }
    return cost;
}

void Grid::swap(int one, int other)
{
    const Card &first = m_cards[size_t(one)];
    const Card &second = m_cards[size_t(other)];
    std::swap(m_columns[size_t(first.column)][size_t(first.row)],
              m_columns[size_t(second.column)][size_t(second.row)]);
    // Copied before settling, which writes new columns and rows into the very cards that first and
    // second refer to.
    const int columns[] = {first.column, second.column};
    const int rows[] = {first.row, second.row};
    if (columns[0] == columns[1]) {
        settle(columns[0], std::min(rows[0], rows[1]));
    } else {
        settle(columns[0], rows[0]);
        settle(columns[1], rows[1]);
    }
}

// The new row counts in the column without the card, since the card is taken out first. So a
// second call with the old column and row undoes the first.
void Grid::move(int card, int column, int row)
{
    const int oldColumn = m_cards[size_t(card)].column;
    const int oldRow = m_cards[size_t(card)].row;
    std::vector<int> &from = m_columns[size_t(oldColumn)];
    from.erase(from.begin() + oldRow);
    std::vector<int> &to = m_columns[size_t(column)];
    to.insert(to.begin() + row, card);
    if (oldColumn == column) {
        settle(column, std::min(oldRow, row));
    } else {
        settle(oldColumn, oldRow);
        settle(column, row);
    }
}

// What the lines of the cards from that row on cost more than before.
qint64 Grid::costAgain(int column, int firstRow)
{
    qint64 more = 0;
    const std::vector<int> &cards = m_columns[size_t(column)];
    for (size_t row = size_t(firstRow); row < cards.size(); ++row) {
        for (const int place : m_cards[size_t(cards[row])].lines) {
            // A line may join two cards that have both shifted; the number of the try marks it, so
            // that it counts once.
            if (std::exchange(m_seen[size_t(place)], m_try) == m_try)
                continue;
            Line &line = m_lines[size_t(place)];
            const qint64 cost = costOf(line);
            if (cost == line.cost)
                continue;
            more += cost - line.cost;
            m_oldCosts.push_back({place, line.cost});
            line.cost = cost;
        }
    }
    return more;
}

// exp(-more / temperature) by multiplications alone, which every processor does alike.
bool Grid::isAccepted(qint64 more, double temperature)
{
    if (more <= 0)
        return true;
    // This becomes (1 - more / temperature / 1024) to the power of 1024 by squaring ten times.
    // With more equal to the temperature the chance is about 0.37.
    double chance = 1 - double(more) / temperature / 1024;
    // Squaring would turn a negative value into a positive chance.
    if (chance <= 0)
        return false;
    for (int i = 0; i < 10; ++i)
        chance *= chance;
    return double(m_random()) < chance * 4294967296.0;
}

// Changes the grid first, then adds up the difference in cost, and takes the change back if
// isAccepted refuses it. Either way the columns, the cards and the costs of the lines agree again
// at the end.
void Grid::tryOne(double temperature)
{
    ++m_try;
    m_oldCosts.clear();
    const qint64 heightBefore = heightCost();
    const int card = below(int(m_cards.size()));
    const int column = m_cards[size_t(card)].column;
    const int row = m_cards[size_t(card)].row;
    const bool swaps = below(2) == 0;
    const int other = below(int(m_cards.size()));
    int newColumn = m_cards[size_t(other)].column;
    int newRow = m_cards[size_t(other)].row;
    if (swaps) {
        if (card == other)
            return;
        swap(card, other);
    } else {
        newColumn = below(int(m_columns.size()));
        // In its own column a card has as many places as there are cards; another column has one
        // more, at its foot.
        const int rows = int(m_columns[size_t(newColumn)].size()) + (newColumn == column ? 0 : 1);
        newRow = below(rows);
        if (newColumn == column && newRow == row)
            return;
        move(card, newColumn, newRow);
    }
    qint64 more = heightCost() - heightBefore;
    // Within one column everything from the upper of the two rows down has shifted. With two
    // columns, a line between them counts in the call that meets it first.
    if (column == newColumn)
        more += costAgain(column, std::min(row, newRow));
    else
        more += costAgain(column, row) + costAgain(newColumn, newRow);
    if (isAccepted(more, temperature))
        return;
    if (swaps)
        swap(card, other);
    else
        move(card, column, row);
    for (const OldCost &old : m_oldCosts)
        m_lines[size_t(old.line)].cost = old.cost;
}

void Grid::improve(const CancelToken &cancel)
{
    if (m_cards.size() < 2)
        return;
    // From 600 to 5 in a thousand steps.
    constexpr int steps = 1000;
    constexpr int triesInStep = 100;
    constexpr double cooling = 0.995224;
    double temperature = 600;
    // Cancelling is looked at once in a hundred tries and between whole tries, so the columns
    // still hold each card once.
    for (int step = 0; step < steps && !cancel.isCancelled(); ++step) {
        for (int i = 0; i < triesInStep; ++i)
            tryOne(temperature);
        temperature *= cooling;
    }
}

} // namespace

QList<std::optional<QPoint>> erdPlaces(const ErdModel &model, const QList<bool> &shown,
                                       const CancelToken &cancel)
{
    // A table that refers only to itself or to hidden ones counts as alone.
    QList<bool> isJoined(model.tables.size());
    for (const ErdRelation &relation : model.relations) {
        if (relation.fromTable != relation.toTable && shown[relation.fromTable]
            && shown[relation.toTable])
            isJoined[relation.fromTable] = isJoined[relation.toTable] = true;
    }
    QList<int> joined, alone, heights;
    qint64 total = 0;
    for (int table = 0; table < model.tables.size(); ++table) {
        if (!shown[table])
            continue;
        (isJoined[table] ? joined : alone).append(table);
        heights.append(erdCardHeight(model.tables[table]));
        // Tables that stand alone are included, so the mean height given to the grid leaves room
        // for them.
        total += heights.last() + erd::cardGap;
    }
    QList<std::optional<QPoint>> places(model.tables.size());
    const int columns = erdGridColumns(heights);
    QList<int> feet(columns, erd::margin);
    if (!joined.isEmpty()) {
        Grid grid(model, joined, columns, int(total / columns));
        grid.improve(cancel);
        for (int column = 0; column < columns; ++column) {
            for (const int card : grid.columns()[size_t(column)]) {
                const int table = joined[card];
                places[table] = QPoint(erd::margin + column * erd::columnStep, feet[column]);
                feet[column] += erdCardHeight(model.tables[table]) + erd::cardGap;
            }
        }
    }
    for (const int table : std::as_const(alone))
        places[table] = erdNextPlace(feet, erdCardHeight(model.tables[table]));
    return places;
}
