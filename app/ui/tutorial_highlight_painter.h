#pragma once

#include <QQuickPaintedItem>
#include <QtQml/qqmlregistration.h>

// Darkens what it covers, but for a hole with round corners.
class TutorialHighlightPainter : public QQuickPaintedItem
{
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QRectF hole READ hole WRITE setHole NOTIFY holeChanged)
    Q_PROPERTY(qreal radius MEMBER m_radius CONSTANT)

public:
    explicit TutorialHighlightPainter(QQuickItem *parent = nullptr);

    QRectF hole() const { return m_hole; } // empty: none
    void setHole(const QRectF &hole);
    void paint(QPainter *painter) override;

Q_SIGNALS:
    void holeChanged();

private:
    QRectF m_hole;
    qreal m_radius = 14;
};
