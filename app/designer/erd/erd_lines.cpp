/*
 * Draws a path for each relation whose two cards are in sight. Moved cards and those in the same
 * or neighbouring columns get a direct curve or an arc; for the others a Router leads the line
 * over the columns between, through one gap in each. It first picks the gaps and adds up the
 * heights that the lines want, then fixes the lanes and draws last, since the height of a lane
 * depends on all lines in its gap. The result has one entry for each relation, in their order.
 */
#include "designer/erd/erd_lines.h"

#include <algorithm>
#include <cmath>

// Leaves and arrives level, so that pieces join without a corner.
static void curveTo(QPainterPath &path, QPointF end)
{
    const QPointF start = path.currentPosition();
    const double middle = (start.x() + end.x()) / 2;
    path.cubicTo({middle, start.y()}, {middle, end.y()}, end);
}

// The y of a row's middle on the canvas, not the height of a row: in a card at top 20, column 0
// gives 89.
static double rowHeightOf(const QList<ErdCard> &cards, int table, int column)
{
    return cards[table].area.top() + erdRowMiddle(column);
}

// Beside both cards, at their right.
static QPainterPath arc(QPointF start, QPointF end)
{
    if (start == end) { // a column that refers to itself
        start.ry() -= 5;
        end.ry() += 5;
    }
    // The control points move out with the vertical distance, at most 36 + 60 = 96, reached at
    // 720. Between cards of one column the curve gets three quarters of that way, so at most 72 of
    // the 100 units to the next column.
    const double reach
        = std::max(start.x(), end.x()) + 36 + std::min(std::abs(end.y() - start.y()) / 12, 60.0);
    QPainterPath path(start);
    path.cubicTo({reach, start.y()}, {reach, end.y()}, end);
    return path;
}

QPainterPath erdDirectLine(const ErdRelation &relation, const QList<ErdCard> &cards)
{
    const QRectF &from = cards[relation.fromTable].area;
    const QRectF &to = cards[relation.toTable].area;
    const double fromHeight = rowHeightOf(cards, relation.fromTable, relation.fromColumn);
    const double toHeight = rowHeightOf(cards, relation.toTable, relation.toColumn);
    // Cards that overlap or touch across have no sides facing each other with room between, so the
    // line leaves both at the right.
    if (from.right() >= to.left() && to.right() >= from.left())
        return arc({from.right(), fromHeight}, {to.right(), toHeight});
    const bool goesRight = from.right() < to.left();
    QPainterPath path({goesRight ? from.right() : from.left(), fromHeight});
    curveTo(path, {goesRight ? to.left() : to.right(), toHeight});
    return path;
}

namespace {

// Leads lines over the columns between their cards, through the gaps there.
class Router
{
public:
    Router(const ErdModel &model, const QList<ErdCard> &cards);
    QList<QPainterPath> lines();

private:
    struct Span
    {
        double top;
        double bottom;
    };
    // Lines of one busy table go side by side: they share a lane in each gap.
    struct Lane
    {
        // The order of these members matters: sorted by column and gap first, the lanes of one gap
        // lie next to one another in m_lanes, on which placeLanes relies.
        int column;
        int gap; // above the card of that number
        int hub;
        auto operator<=>(const Lane &) const = default;
    };
    struct LaneHeight
    {
        double wanted = 0; // the sum over its lines
        int lines = 0;
        double height = 0;
    };

    static int columnOf(const ErdCard &card)
    {
        // Turns a place from the grid back into its column: a left edge of 340 gives 1.
        return int(std::lround((card.area.left() - erd::margin) / erd::columnStep));
    }
    int nearestGap(int column, double height) const;
    void placeLanes();
    void placeLanesOf(int column, int gap, std::vector<LaneHeight *> lanes) const;

    const ErdModel &m_model;
    const QList<ErdCard> &m_cards;
    std::map<int, std::vector<Span>> m_columns;
    std::vector<int> m_relationCounts;
    // A std::map keeps its values in place while it grows, so the crossings in lines() may hold
    // pointers to them.
    std::map<Lane, LaneHeight> m_lanes;
};

Router::Router(const ErdModel &model, const QList<ErdCard> &cards)
    : m_model(model)
    , m_cards(cards)
    , m_relationCounts(size_t(model.tables.size()))
{
    for (const ErdCard &card : cards) {
        // Moved cards may stand between columns, so they take no part in the gaps.
        if (card.isInSight() && !card.isMoved)
            m_columns[columnOf(card)].push_back({card.area.top(), card.area.bottom()});
    }
    for (auto &[column, spans] : m_columns) {
        std::sort(spans.begin(), spans.end(),
                  [](const Span &one, const Span &other) { return one.top < other.top; });
    }
    for (const ErdRelation &relation : model.relations) {
        ++m_relationCounts[size_t(relation.fromTable)];
        ++m_relationCounts[size_t(relation.toTable)];
    }
}

// Above the first card and below the last one there is room without end.
int Router::nearestGap(int column, double height) const
{
    const auto found = m_columns.find(column);
    if (found == m_columns.end())
        return 0;
    const std::vector<Span> &spans = found->second;
    // Gap 0 is above the first card, gap spans.size() below the last. Between cards the distance
    // goes to the middle of the gap. With cards from 20 to 161 and from 241 to 382, a height of
    // 200 is 180, 1 and 182 away from the three gaps, so gap 1 is chosen; a tie goes to the upper
    // one.
    int nearest = 0;
    double smallest = std::max(0.0, height - spans.front().top);
    for (size_t gap = 1; gap <= spans.size(); ++gap) {
        const double top = spans[gap - 1].bottom;
        const double distance = gap == spans.size() ? std::max(0.0, top - height)
                                                    : std::abs((top + spans[gap].top) / 2 - height);
        if (distance < smallest) {
            smallest = distance;
            nearest = int(gap);
        }
    }
    return nearest;
}

void Router::placeLanesOf(int column, int gap, std::vector<LaneHeight *> lanes) const
{
    constexpr double widest = 8; // between two lanes
    constexpr double distance = 12; // to the cards
    std::stable_sort(lanes.begin(), lanes.end(),
                     [](const LaneHeight *one, const LaneHeight *other) {
                         // Compares the means of the wanted heights without dividing, so the lanes
                         // stand in the order in which their lines want to run.
                         return one->wanted * other->lines < other->wanted * one->lines;
                     });
    const auto found = m_columns.find(column);
    const bool isEmpty = found == m_columns.end();
    const bool hasTop = !isEmpty && gap > 0;
    const bool hasBottom = !isEmpty && gap < int(found->second.size());
    const double top = hasTop ? found->second[size_t(gap) - 1].bottom + distance : 0;
    const double bottom = hasBottom ? found->second[size_t(gap)].top - distance : 0;
    if (hasTop && hasBottom) {
        const double count = double(lanes.size());
        // In a gap of 80 there are 56 units to share: three lanes keep a step of 8, nine get 7.
        // The max saves a single lane from a division by zero.
        const double step = std::min(widest, (bottom - top) / std::max(1.0, count - 1));
        double height = (top + bottom - step * (count - 1)) / 2;
        for (LaneHeight *lane : lanes) {
            lane->height = height;
            height += step;
        }
        return;
    }
    // Where there is no end, each may go as straight as it can.
    for (LaneHeight *lane : lanes)
        lane->height = lane->wanted / lane->lines;
    if (hasBottom) {
        // From the lowest lane up, each is kept above the first card and at least 8 above the lane
        // below it. With a first card at 20, lanes that want 100 and 120 end at 0 and 8.
        double lowest = bottom;
        for (auto lane = lanes.rbegin(); lane != lanes.rend(); ++lane) {
            (*lane)->height = std::min((*lane)->height, lowest);
            lowest = (*lane)->height - widest;
        }
        return;
    }
    // Below the last card the same goes downwards. A column without cards sets no bound, so the
    // first lane keeps the height it wants.
    double highest = hasTop ? top : lanes.front()->height;
    for (LaneHeight *lane : lanes) {
        lane->height = std::max(lane->height, highest);
        highest = lane->height + widest;
    }
}

void Router::placeLanes()
{
    std::vector<LaneHeight *> together;
    for (auto lane = m_lanes.begin(); lane != m_lanes.end();) {
        const Lane first = lane->first;
        together.clear();
        for (; lane != m_lanes.end() && lane->first.column == first.column
             && lane->first.gap == first.gap;
             ++lane)
            together.push_back(&lane->second);
        placeLanesOf(first.column, first.gap, together);
    }
}

QList<QPainterPath> Router::lines()
{
    struct Crossing
    {
        qsizetype relation;
        int hub; // the busier of its tables
        int hubColumn;
        int hubRow;
        int farTable;
        int farRow;
        std::vector<std::pair<int, LaneHeight *>> lanes; // and their columns, from the hub on
    };
    std::vector<Crossing> crossings;
    QList<QPainterPath> lines(m_model.relations.size());
    for (qsizetype i = 0; i < lines.size(); ++i) {
        const ErdRelation &relation = m_model.relations[i];
        const ErdCard &from = m_cards[relation.fromTable];
        const ErdCard &to = m_cards[relation.toTable];
        if (!from.isInSight() || !to.isInSight())
            continue;
        const int distance = columnOf(to) - columnOf(from);
        // With a distance below 2 there is no column between to lead the line over.
        if (from.isMoved || to.isMoved || std::abs(distance) < 2) {
            lines[i] = erdDirectLine(relation, m_cards);
            continue;
        }
        const bool fromIsHub = m_relationCounts[size_t(relation.fromTable)]
            > m_relationCounts[size_t(relation.toTable)];
        Crossing crossing = fromIsHub ? Crossing{i,
                                                 relation.fromTable,
                                                 columnOf(from),
                                                 relation.fromColumn,
                                                 relation.toTable,
                                                 relation.toColumn,
                                                 {}}
                                      : Crossing{i,
                                                 relation.toTable,
                                                 columnOf(to),
                                                 relation.toColumn,
                                                 relation.fromTable,
                                                 relation.fromColumn,
                                                 {}};
        const int farColumn = columnOf(m_cards[crossing.farTable]);
        const int step = farColumn > crossing.hubColumn ? 1 : -1;
        const double farHeight = rowHeightOf(m_cards, crossing.farTable, crossing.farRow);
        for (int column = crossing.hubColumn + step; column != farColumn; column += step) {
            // The far end chooses the gap, so a line does most of its climbing close to the hub
            // and then runs as level as the gaps allow.
            const int gap = nearestGap(column, farHeight);
            LaneHeight &lane = m_lanes[{column, gap, crossing.hub}];
            // Two lines of one hub to rows at 100 and 200 share a lane that wants their mean, 150.
            lane.wanted += farHeight;
            ++lane.lines;
            crossing.lanes.emplace_back(column, &lane);
        }
        crossings.push_back(std::move(crossing));
    }
    placeLanes();
    for (const Crossing &crossing : crossings) {
        const QRectF &hub = m_cards[crossing.hub].area;
        const QRectF &far = m_cards[crossing.farTable].area;
        const bool goesRight = hub.left() < far.left();
        // Starts at the hub, which may be either table, so the direction of a path does not tell
        // which one refers to the other.
        QPainterPath path({goesRight ? hub.right() : hub.left(),
                           rowHeightOf(m_cards, crossing.hub, crossing.hubRow)});
        for (const auto &[column, lane] : crossing.lanes) {
            // The line is level across the whole width of the column; its curves keep to the 100
            // units between columns.
            const double left = erd::margin + column * erd::columnStep;
            const double right = left + erd::cardWidth;
            curveTo(path, {goesRight ? left : right, lane->height});
            path.lineTo(goesRight ? right : left, lane->height);
        }
        curveTo(path,
                {goesRight ? far.left() : far.right(),
                 rowHeightOf(m_cards, crossing.farTable, crossing.farRow)});
        lines[crossing.relation] = path;
    }
    return lines;
}

} // namespace

QList<QPainterPath> erdLines(const ErdModel &model, const QList<ErdCard> &cards)
{
    return Router(model, cards).lines();
}
