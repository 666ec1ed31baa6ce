#pragma once

#include "designer/erd/er_diagram_state.h"
#include "designer/erd/erd_pictures.h"

#include <QQuickItem>

// The diagram in the window: pans, zooms, drags cards. It shows a picture that is larger than
// itself and moves and scales that until the next one is there.
class ErdView : public QQuickItem
{
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(ErDiagramState *diagram READ diagram WRITE setDiagram NOTIFY diagramChanged REQUIRED)
    // The part of the view that nothing lies over: the whole diagram is fitted into it.
    Q_PROPERTY(QRectF openArea READ openArea WRITE setOpenArea NOTIFY openAreaChanged)
    Q_PROPERTY(double zoom READ zoom NOTIFY viewChanged)
    // Of the card that was last clicked or found; empty when there is none.
    Q_PROPERTY(QRectF currentArea READ currentArea NOTIFY viewChanged)
    // A name under the mouse that the picture has no room for.
    Q_PROPERTY(QString hint READ hint NOTIFY hintChanged)
    Q_PROPERTY(QRectF hintArea READ hintArea NOTIFY hintChanged)

public:
    explicit ErdView(QQuickItem *parent = nullptr);

    ErDiagramState *diagram() const { return m_diagram; }
    void setDiagram(ErDiagramState *diagram);
    QRectF openArea() const { return m_openArea; }
    void setOpenArea(const QRectF &area);
    double zoom() const { return m_zoom; }
    QRectF currentArea() const;
    QString hint() const { return m_hint ? m_hint->name : QString(); }
    QRectF hintArea() const { return m_hint ? inView(m_hint->area) : QRectF(); }

    Q_INVOKABLE void showWhole();
    // Into the middle, at scale 1.
    Q_INVOKABLE void showTable(int table);
    Q_INVOKABLE void zoomBy(double factor, QPointF fixedPoint);
    Q_INVOKABLE void panBy(double x, double y);
    Q_INVOKABLE QPointF middle() const { return m_openArea.center(); }

    // Whether the picture is the one that belongs to what is shown.
    bool isSharp() const;

Q_SIGNALS:
    void diagramChanged();
    void openAreaChanged();
    void viewChanged();
    void hintChanged();
    void pictureShown();

protected:
    QSGNode *updatePaintNode(QSGNode *node, UpdatePaintNodeData *) override;
    void updatePolish() override;
    void geometryChange(const QRectF &newGeometry, const QRectF &oldGeometry) override;
    void itemChange(ItemChange change, const ItemChangeData &value) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    void mouseUngrabEvent() override;
    void wheelEvent(QWheelEvent *event) override;
    void hoverMoveEvent(QHoverEvent *event) override;
    void hoverLeaveEvent(QHoverEvent *event) override;

private:
    const ErdPainter *painter() const;
    QPointF onCanvas(QPointF place) const { return (place - m_shift) / m_zoom; }
    QRectF inView(const QRectF &area) const;
    double ratio() const;
    double smallestZoom() const;
    void place(double zoom, QPointF shift);
    void orderPicture();
    bool isPictureOutdated() const;
    void paintDragged();
    void showHint(QPointF place);
    void endDrag();

    QPointer<ErDiagramState> m_diagram;
    QRectF m_openArea;
    double m_zoom = 1;
    QPointF m_shift; // of the canvas' origin, on whole pixels of the screen
    bool m_showsWhole = true; // until the user pans or zooms

    ErdPictures m_pictures;
    ErdPicture m_picture;
    std::optional<ErdPictureOrder> m_ordered;
    bool m_isPictureNew = false;

    // The dragged card with its lines lies over a picture that lacks them.
    QImage m_draggedImage;
    QRectF m_draggedArea; // in the view
    bool m_isDraggedNew = false;

    enum class Grip { None, Canvas, Card };
    Grip m_grip = Grip::None;
    int m_draggedTable = -1;
    bool m_hasMoved = false;
    QPointF m_lastPoint;
    std::optional<ErdPainter::CutName> m_hint;
};
