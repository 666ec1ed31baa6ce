/*
 * Keeps items that share a parent stacked in the order of their places, however late each one
 * appears. A new place and a new parent both lead to one search among the siblings, followed by at
 * most one restacking.
 */
#include "ui/list_line.h"

ListLine::ListLine(QQuickItem *parent)
    : QQuickItem(parent)
{
    // The view gives the focus to the line: it stays with what has it inside.
    setFlag(ItemIsFocusScope);
}

void ListLine::setPlace(int place)
{
    if (std::exchange(m_place, place) == place)
        return;
    takePlace();
    Q_EMIT placeChanged();
}

void ListLine::itemChange(ItemChange change, const ItemChangeData &value)
{
    QQuickItem::itemChange(change, value);
    if (change == ItemParentHasChanged)
        takePlace();
}

void ListLine::takePlace()
{
    if (!parentItem() || m_place < 0)
        return;
    ListLine *before = nullptr;
    ListLine *after = nullptr;
    for (QQuickItem *sibling : parentItem()->childItems()) {
        auto *line = qobject_cast<ListLine *>(sibling);
        if (!line || line == this || line->m_place < 0)
            continue;
        // Equal places are passed over. With siblings at 2, 5 and 9, a line at 6 goes right after
        // 5, while a line at 1 finds none lower and goes before 2.
        if (line->m_place < m_place && (!before || line->m_place >= before->m_place))
            before = line;
        else if (line->m_place > m_place && (!after || line->m_place < after->m_place))
            after = line;
    }
    if (before)
        stackAfter(before);
    else if (after)
        stackBefore(after);
}
