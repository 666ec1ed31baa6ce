#pragma once

#include <QQuickItem>

// The root of a list's delegate whose content takes the focus. Tab and screen readers go through
// siblings in their order, and a ListView makes its lines in the order in which they come into
// sight: these put themselves at their place.
class ListLine : public QQuickItem
{
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(int place READ place WRITE setPlace NOTIFY placeChanged)

public:
    explicit ListLine(QQuickItem *parent = nullptr);

    int place() const { return m_place; }
    void setPlace(int place);

Q_SIGNALS:
    void placeChanged();

protected:
    void itemChange(ItemChange change, const ItemChangeData &value) override;

private:
    void takePlace();

    int m_place = -1;
};
