/*
 * Keeps the right edge of each column as a running sum, from which positions, widths and hits are
 * derived. inRoom() makes a copy that fills a given width and knows its slots. columnIn() then
 * tells which column a slot holds.
 */
#include "grid/column_places.h"

ColumnPlaces::ColumnPlaces(const QList<int> &widths)
{
    m_ends.reserve(widths.size());
    for (const int width : widths)
        m_ends.append(this->width() + width);
}

int ColumnPlaces::columnAt(qreal x) const
{
    const auto next = std::upper_bound(m_ends.begin(), m_ends.end(), x);
    return std::clamp(int(next - m_ends.begin()), 0, std::max(0, count() - 1));
}

int ColumnPlaces::mostWithin(qreal room) const
{
    int most = 0;
    int behind = 0; // the first column that is out of sight
    for (int first = 0; first < count(); ++first) {
        // Counts what is in sight when hardly more than the right edge of `first` still is, the
        // worst case for the slots.
        while (behind < count() && startOf(behind) < m_ends.at(first) + room)
            ++behind;
        most = std::max(most, behind - first);
    }
    return most;
}

ColumnPlaces ColumnPlaces::inRoom(qreal room) const
{
    ColumnPlaces places = *this;
    if (const int left = int(room) - width(); left > 0 && count() > 0) {
        for (int column = 0; column < count(); ++column)
            places.m_ends[column] += left / count() * (column + 1);
        // Takes in what the division left over: 55 for two columns gives 27 each and 1 more here.
        places.m_ends.last() = int(room);
    }
    places.m_slots = places.mostWithin(room);
    return places;
}

int ColumnPlaces::columnIn(int slot, int first) const
{
    if (m_slots == 0)
        return count();
    // With 4 slots and first column 5, slots 1, 2, 3, 0 hold 5, 6, 7, 8; at first column 6, slot 1
    // moves on to 9 and the others keep theirs.
    const int turn = first % m_slots;
    return first + slot - turn + (slot < turn ? m_slots : 0);
}
