#pragma once

#include <QPointF>
#include <QWindow>

#include <optional>

// Drops the second click of a double one when the first has opened or closed something: it was
// meant for what lay beneath the mouse before.
class SecondClick : public QObject
{
    Q_OBJECT

public:
    static void dropFrom(QWindow &window);

    bool eventFilter(QObject *window, QEvent *event) override;

private:
    explicit SecondClick(QWindow &window);

    bool isSecond(const QMouseEvent &press) const;

    std::optional<QPointF> m_lastPress; // where it was; none since this is there
    bool m_hasTyped = false; // since then: who has done that clicks anew
    bool m_isExpected = false;
    bool m_isDropping = false;
};
