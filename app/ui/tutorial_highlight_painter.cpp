/*
 * Fills the whole item with translucent black and leaves out one rounded hole; a new hole triggers
 * a repaint.
 */
#include "ui/tutorial_highlight_painter.h"

#include <QPainter>
#include <QPainterPath>

TutorialHighlightPainter::TutorialHighlightPainter(QQuickItem *parent)
    : QQuickPaintedItem(parent)
{
    setAntialiasing(true);
}

void TutorialHighlightPainter::setHole(const QRectF &hole)
{
    // exchange() returns the old hole, so an equal one causes neither a repaint nor a signal.
    if (std::exchange(m_hole, hole) == hole)
        return;
    update();
    Q_EMIT holeChanged();
}

void TutorialHighlightPainter::paint(QPainter *painter)
{
    QPainterPath shade;
    shade.addRect(boundingRect());
    if (!m_hole.isEmpty())
        shade.addRoundedRect(m_hole, m_radius, m_radius); // the rule of odd and even cuts it out
    painter->fillPath(shade, QColor(0, 0, 0, 199)); // 78 %
}
