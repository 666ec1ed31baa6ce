/*
 * Makes the successive layouts of a diagram: from scratch, with other tables shown, with a card
 * moved, or for a model that was read again. Each of these functions returns a new ErdLayout and
 * leaves the one before untouched. Card i belongs to table i of the model and line i to relation
 * i, so a layout fits only the model it was made for. A null area stands for a card without a
 * place.
 */
#include "designer/erd/erd_layout.h"

#include "designer/erd/erd_lines.h"

#include <cmath>

QRectF ErdLayout::bounds() const
{
    QRectF bounds;
    for (const ErdCard &card : cards) {
        if (card.isInSight())
            bounds |= card.area;
    }
    // The rectangle of the control points encloses the whole curve and is cheaper to get than its
    // exact bounds.
    for (const QPainterPath &line : lines) {
        if (!line.isEmpty())
            bounds |= line.controlPointRect();
    }
    return bounds;
}

bool ErdLayout::hasMovedCards() const
{
    return std::any_of(cards.begin(), cards.end(),
                       [](const ErdCard &card) { return card.isInSight() && card.isMoved; });
}

int ErdLayout::cardAt(QPointF place) const
{
    // Backwards, so where cards overlap the one of the later table is found.
    for (int table = int(cards.size()) - 1; table >= 0; --table) {
        if (cards[table].isInSight() && cards[table].area.contains(place))
            return table;
    }
    return -1;
}

QList<bool> ErdLayout::shown() const
{
    QList<bool> shown;
    for (const ErdCard &card : cards)
        shown.append(card.isShown);
    return shown;
}

static QRectF areaOf(const ErdTable &table, QPointF place)
{
    return {place, QSizeF(erd::cardWidth, erdCardHeight(table))};
}

ErdLayout erdLaidOut(const ErdModel &model, const QList<bool> &shown, const CancelToken &cancel)
{
    const QList<std::optional<QPoint>> places = erdPlaces(model, shown, cancel);
    ErdLayout layout;
    for (int table = 0; table < model.tables.size(); ++table) {
        ErdCard card{.isShown = shown[table]};
        if (places[table])
            card.area = areaOf(model.tables[table], *places[table]);
        layout.cards.append(card);
    }
    // Without this step the list of lines has no entries at all, so erdWithMovedCard could not
    // index it.
    if (!cancel.isCancelled())
        layout.lines = erdLines(model, layout.cards);
    return layout;
}

bool erdMayLayOutAnew(const ErdModel &model, const ErdLayout &before, const QList<bool> &shown)
{
    bool appears = false;
    for (int table = 0; table < shown.size(); ++table) {
        const ErdCard &card = before.cards[table];
        if (!shown[table])
            continue;
        // Answers no even if an earlier card has appeared, so the loop may not stop at the first
        // one that does.
        if (card.isMoved)
            return false;
        // After a reload a card may be as new to its place, since it has other columns.
        appears
            |= !card.isInSight() || int(card.area.height()) != erdCardHeight(model.tables[table]);
    }
    return appears;
}

ErdLayout erdWithShown(const ErdModel &model, const ErdLayout &before, const QList<bool> &shown)
{
    ErdLayout layout = before;
    QRectF taken;
    for (int table = 0; table < shown.size(); ++table) {
        ErdCard &card = layout.cards[table];
        card.isShown = shown[table];
        // A height set on a null area would make it count as a place.
        if (!card.area.isNull())
            card.area.setHeight(erdCardHeight(model.tables[table]));
        if (shown[table] && before.cards[table].isInSight())
            taken |= card.area;
    }
    // Other cards that appear in this same call count as well, since isShown is already set for
    // all of them.
    const auto isFree = [&](int table) {
        constexpr int distance = erd::margin;
        const QRectF room
            = layout.cards[table].area.adjusted(-distance, -distance, distance, distance);
        for (int other = 0; other < shown.size(); ++other) {
            if (other != table && layout.cards[other].isInSight()
                && layout.cards[other].area.intersects(room))
                return false;
        }
        return true;
    };
    QList<int> homeless;
    for (int table = 0; table < shown.size(); ++table) {
        if (!shown[table] || before.cards[table].isInSight())
            continue;
        if (!layout.cards[table].area.isNull() && isFree(table)) {
            taken |= layout.cards[table].area;
        } else {
            // Given up at once, so that a later table whose old place overlaps this one can have
            // its own back.
            layout.cards[table].area = {};
            homeless.append(table);
        }
    }
    const int top = taken.isNull() ? erd::margin : int(std::ceil(taken.bottom())) + erd::cardGap;
    QList<int> heights;
    for (const int table : std::as_const(homeless))
        heights.append(erdCardHeight(model.tables[table]));
    // How many columns the taken area spans: a right edge of 880 gives 960 / 320 = 3. If nothing
    // is taken this is 0, and erdGridColumns decides.
    const int across
        = int(taken.right() - erd::margin + erd::columnStep - erd::cardWidth) / erd::columnStep;
    QList<int> feet(std::max(across, erdGridColumns(heights)), top);
    for (const int table : std::as_const(homeless)) {
        const ErdTable &shownTable = model.tables[table];
        // It no longer stands where a hand put it, so its lines may go through the gaps again.
        layout.cards[table].isMoved = false;
        layout.cards[table].area
            = areaOf(shownTable, erdNextPlace(feet, erdCardHeight(shownTable)));
    }
    layout.lines = erdLines(model, layout.cards);
    return layout;
}

ErdLayout erdWithMovedCard(const ErdModel &model, const ErdLayout &before, int table, QPointF place)
{
    ErdLayout layout = before;
    ErdCard &card = layout.cards[table];
    card.area.moveTo(std::max<double>(erd::margin, place.x()),
                     std::max<double>(erd::margin, place.y()));
    card.isMoved = true;
    for (qsizetype i = 0; i < model.relations.size(); ++i) {
        const ErdRelation &relation = model.relations[i];
        // An empty line has a hidden end and stays empty; lines between other cards keep their
        // paths.
        if ((relation.fromTable == table || relation.toTable == table)
            && !layout.lines[i].isEmpty())
            layout.lines[i] = erdDirectLine(relation, layout.cards);
    }
    return layout;
}

ErdLayout erdBroughtOver(const ErdModel &old, const ErdLayout &before, const ErdModel &now)
{
    QHash<std::pair<QString, QString>, int> places;
    for (int table = 0; table < old.tables.size(); ++table)
        places.insert({old.tables[table].schema, old.tables[table].name}, table);
    ErdLayout layout;
    for (const ErdTable &table : now.tables) {
        // A table that is not found, a renamed one included, gets a shown card without a place.
        const int place = places.value({table.schema, table.name}, -1);
        layout.cards.append(place < 0 ? ErdCard() : before.cards[place]);
    }
    // Empty paths until erdWithShown or erdLaidOut draws them; the heights of the cards, too, are
    // still those of before.
    layout.lines.resize(now.relations.size());
    return layout;
}
