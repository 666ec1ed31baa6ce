#pragma once

#include <QList>
#include <QObject>
#include <QtQml/qqmlregistration.h>

// Where the columns of a result stand, side by side. A join may have thousands of them, so a view
// has no more than its slots: one that scrolls out of sight takes the column that comes into it.
class ColumnPlaces
{
    Q_GADGET
    QML_VALUE_TYPE(columnPlaces)
    Q_PROPERTY(int count READ count CONSTANT)
    Q_PROPERTY(int width READ width CONSTANT)
    Q_PROPERTY(int slots READ slots CONSTANT)

public:
    ColumnPlaces() = default;
    explicit ColumnPlaces(const QList<int> &widths);

    int count() const { return int(m_ends.size()); }
    int width() const { return m_ends.isEmpty() ? 0 : m_ends.last(); } // of all
    Q_INVOKABLE int startOf(int column) const { return column > 0 ? m_ends.value(column - 1) : 0; }
    Q_INVOKABLE int widthOf(int column) const { return m_ends.value(column) - startOf(column); }
    Q_INVOKABLE int columnAt(qreal x) const; // the first or last one beside them
    // In a room of that width: they share what they leave of it, and the last one ends where it
    // does.
    Q_INVOKABLE ColumnPlaces inRoom(qreal room) const;

    int slots() const { return m_slots; } // as many as the room can show of them at once
    // `first` is the first column in sight. There is none when it is not below count().
    Q_INVOKABLE int columnIn(int slot, int first) const;

private:
    int mostWithin(qreal room) const;

    QList<int> m_ends;
    int m_slots = 0;
};
