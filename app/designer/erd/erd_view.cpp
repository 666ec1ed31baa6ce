/*
 * Shows a diagram as a prepared image and lets mouse and wheel move it. place() sets zoom and
 * shift and asks for a polish. There updatePolish() orders a new picture if the last order no
 * longer suits the view, and repaints the dragged card. updatePaintNode() then lays the newest
 * finished picture into the scene graph, moved or stretched to the current view. Canvas units
 * become view units by m_zoom and m_shift, and view units become pixels by ratio().
 */
#include "designer/erd/erd_view.h"

#include <QGuiApplication>
#include <QPainter>
#include <QQuickWindow>
#include <QSGImageNode>
#include <QStyleHints>

#include <cmath>

static constexpr double largestZoom = 2;

ErdView::ErdView(QQuickItem *parent)
    : QQuickItem(parent)
{
    // Without this flag Qt never calls updatePaintNode().
    setFlag(ItemHasContents);
    setAcceptedMouseButtons(Qt::LeftButton | Qt::MiddleButton);
    setAcceptHoverEvents(true);
    setActiveFocusOnTab(true);
    connect(&m_pictures, &ErdPictures::made, this, [this](const ErdPicture &picture) {
        m_picture = picture;
        m_isPictureNew = true;
        // The image of the dragged card depends on which table the picture lacks, so it is made
        // again with each picture.
        polish();
        update();
        Q_EMIT pictureShown();
    });
}

void ErdView::setDiagram(ErDiagramState *diagram)
{
    if (m_diagram == diagram)
        return;
    // Otherwise the former diagram could still move this view.
    if (m_diagram)
        m_diagram->disconnect(this);
    m_diagram = diagram;
    if (m_diagram) {
        connect(m_diagram, &ErDiagramState::pictureChanged, this, [this] {
            polish();
            Q_EMIT viewChanged();
        });
        connect(m_diagram, &ErDiagramState::laidOutAnew, this, &ErdView::showWhole);
        connect(m_diagram, &ErDiagramState::tableWanted, this, &ErdView::showTable);
    }
    Q_EMIT diagramChanged();
}

void ErdView::setOpenArea(const QRectF &area)
{
    if (m_openArea == area)
        return;
    m_openArea = area;
    if (m_showsWhole)
        showWhole();
    Q_EMIT openAreaChanged();
}

const ErdPainter *ErdView::painter() const
{
    return m_diagram ? m_diagram->painter().get() : nullptr;
}

double ErdView::ratio() const
{
    return window() ? window()->effectiveDevicePixelRatio() : 1;
}

QRectF ErdView::inView(const QRectF &area) const
{
    // With a zoom of 0.5 and a shift of 10, a card at x 100 that is 40 wide comes to x 60 and is
    // 20 wide.
    return {area.topLeft() * m_zoom + m_shift, area.size() * m_zoom};
}

QRectF ErdView::currentArea() const
{
    const int table = painter() ? m_diagram->currentTable() : -1;
    return table < 0 ? QRectF() : inView(painter()->layout().cards[table].area);
}

// On whole pixels letters stay sharp while the picture is only moved.
void ErdView::place(double zoom, QPointF shift)
{
    const double pixels = ratio();
    m_zoom = zoom;
    // At a ratio of 1.5 a shift of 10.2 is 15.3 pixels; it is rounded to 15 and stored as 10.
    m_shift = QPointF(std::round(shift.x() * pixels), std::round(shift.y() * pixels)) / pixels;
    m_hint.reset();
    polish();
    update();
    Q_EMIT hintChanged();
    Q_EMIT viewChanged();
}

// A diagram of 2000 by 500 in a room of 1000 by 800 gets the least of 1, 0.5 and 1.6, so 0.5. A
// small one is not enlarged. The bounds are divisors, so callers turn away empty ones first.
static double fittingZoom(const QRectF &bounds, const QRectF &room)
{
    return std::min({1.0, room.width() / bounds.width(), room.height() / bounds.height()});
}

double ErdView::smallestZoom() const
{
    const QRectF bounds = painter() ? painter()->layout().bounds() : QRectF();
    constexpr double smallest = 0.1;
    // A very large diagram may fit only below 0.1. Were the limit fixed, zooming out after
    // showWhole() would jump back up to it.
    return bounds.isEmpty() || m_openArea.isEmpty()
        ? smallest
        : std::min(smallest, fittingZoom(bounds, m_openArea));
}

void ErdView::showWhole()
{
    // Set before the return below, so that setOpenArea() can fit the diagram once there is room.
    m_showsWhole = true;
    const QRectF bounds = painter() ? painter()->layout().bounds() : QRectF();
    if (bounds.isEmpty() || m_openArea.isEmpty())
        return;
    const double zoom = fittingZoom(bounds, m_openArea);
    place(zoom, m_openArea.center() - bounds.center() * zoom);
}

void ErdView::showTable(int table)
{
    if (!painter() || !painter()->layout().cards[table].isInSight())
        return;
    m_showsWhole = false;
    // In an open area 600 high, a card 1000 high is centred on a point 300 below its top, so its
    // top meets that of the area.
    const QRectF &area = painter()->layout().cards[table].area;
    // Of a card that is too long the beginning is in sight.
    const QPointF centre(area.center().x(),
                         std::min(area.center().y(), area.top() + m_openArea.height() / 2));
    place(1, m_openArea.center() - centre);
}

void ErdView::zoomBy(double factor, QPointF fixedPoint)
{
    if (!painter())
        return;
    const double zoom = std::clamp(m_zoom * factor, smallestZoom(), largestZoom);
    if (zoom == m_zoom)
        return;
    m_showsWhole = false;
    // Taken before place() changes zoom and shift. The new shift brings this canvas point back
    // under fixedPoint.
    const QPointF fixed = onCanvas(fixedPoint);
    place(zoom, fixedPoint - fixed * zoom);
}

void ErdView::panBy(double x, double y)
{
    const QRectF bounds = painter() ? painter()->layout().bounds() : QRectF();
    if (bounds.isEmpty())
        return;
    m_showsWhole = false;
    // Something always stays in sight.
    constexpr double rest = 40;
    const QRectF shown = inView(bounds);
    // In a view 800 wide, a diagram 300 wide may have its left edge from -260 to 760.
    const double left = std::clamp(shown.left() + x, rest - shown.width(), width() - rest);
    const double top = std::clamp(shown.top() + y, rest - shown.height(), height() - rest);
    place(m_zoom, m_shift + QPointF(left, top) - shown.topLeft());
}

// Half as wide and as high again as the view, so that panning has something to show.
void ErdView::orderPicture()
{
    const double scale = m_zoom * ratio();
    const QRectF view(onCanvas({}), QSizeF(width(), height()) / m_zoom);
    const QSizeF more = view.size() / 4;
    QRectF part = view.adjusted(-more.width(), -more.height(), more.width(), more.height());
    // Whole pixels of the image lie on whole pixels of the screen.
    const QPointF origin = m_shift * ratio();
    // Rounds a canvas coordinate to the nearest screen pixel and goes back. With a scale of 0.5
    // and an origin of 3, 101 falls on 53.5, goes to 54 and returns as 102.
    const auto onPixel = [scale](double place, double first) {
        return (std::round(place * scale + first) - first) / scale;
    };
    part.setLeft(onPixel(part.left(), origin.x()));
    part.setTop(onPixel(part.top(), origin.y()));
    // Reckoned from the item's size and not from the rounded edges, so panning leaves it alone and
    // ErdPictures can use its images again.
    const QSizeF pixels = size() * 1.5 * ratio();
    part.setSize(QSizeF(std::ceil(pixels.width()), std::ceil(pixels.height())) / scale);
    m_ordered = {m_diagram->painter(), part, scale, m_draggedTable};
    m_pictures.order(*m_ordered);
}

// Compares with the last order and not with the finished picture, else each polish would order the
// same again while it is being painted.
bool ErdView::isPictureOutdated() const
{
    if (!m_ordered || m_ordered->scale != m_zoom * ratio() || m_ordered->without != m_draggedTable)
        return true;
    // The dragged card is not in the picture, and all else stays as it is.
    if (m_ordered->painter != m_diagram->painter() && m_draggedTable < 0)
        return true;
    const QRectF view(onCanvas({}), QSizeF(width(), height()) / m_zoom);
    // An order reaches a quarter of the view beyond each side. A new one is due when less than 8%
    // is left, so painting has a lead over the edge. What lies outside the diagram's bounds asks
    // for none.
    const double near = 0.08;
    const QRectF wanted = view.adjusted(-view.width() * near, -view.height() * near,
                                        view.width() * near, view.height() * near)
        & painter()->layout().bounds();
    return !wanted.isEmpty() && !m_ordered->part.contains(wanted);
}

bool ErdView::isSharp() const
{
    // Once isPictureOutdated() has said no, m_ordered holds a value and can be read.
    return painter() && !isPictureOutdated() && m_picture.order.painter == m_ordered->painter
        && m_picture.order.scale == m_ordered->scale && m_picture.order.part == m_ordered->part;
}

void ErdView::updatePolish()
{
    if (!painter() || width() < 1 || height() < 1)
        return;
    if (isPictureOutdated())
        orderPicture();
    paintDragged();
    update();
}

void ErdView::paintDragged()
{
    // After a drop the shown picture still lacks the card, so it is drawn separately until the
    // next picture brings it back.
    const int table = m_draggedTable >= 0 ? m_draggedTable : m_picture.order.without;
    m_isDraggedNew = true;
    m_draggedImage = {};
    // The number may come from a picture of an earlier model that had more tables.
    if (table < 0 || table >= painter()->layout().cards.size()
        || !painter()->layout().cards[table].isInSight())
        return;
    QRectF area = painter()->layout().cards[table].area;
    const ErdModel &model = painter()->model();
    for (qsizetype i = 0; i < model.relations.size(); ++i) {
        // The rectangle of the control points encloses the whole curve.
        if (model.relations[i].fromTable == table || model.relations[i].toTable == table)
            area |= painter()->layout().lines[i].controlPointRect();
    }
    constexpr double penWidth = 6;
    // Room for pens that reach over the edge. The cut to the view keeps the image small at a high
    // zoom.
    m_draggedArea = (inView(area).adjusted(-penWidth, -penWidth, penWidth, penWidth)
                     & QRectF(0, 0, width(), height()))
                        .toAlignedRect();
    if (m_draggedArea.isEmpty())
        return;
    m_draggedImage
        = QImage((m_draggedArea.size() * ratio()).toSize(), QImage::Format_ARGB32_Premultiplied);
    m_draggedImage.fill(Qt::transparent);
    QPainter drawing(&m_draggedImage);
    // QPainter applies the last call first: a canvas point is zoomed, then moved, then turned into
    // pixels.
    drawing.scale(ratio(), ratio());
    drawing.translate(m_shift - m_draggedArea.topLeft());
    drawing.scale(m_zoom, m_zoom);
    painter()->paintOnly(drawing, table, m_zoom * ratio());
}

static void setImage(QQuickWindow *window, QSGImageNode *node, const QImage &image)
{
    node->setTexture(window->createTextureFromImage(image));
}

// What a window knows of an item between two frames.
struct ErdViewNode : QSGNode
{
    explicit ErdViewNode(QQuickWindow *window)
        : picture(window->createImageNode())
        , dragged(window->createImageNode())
    {
        for (QSGImageNode *node : {picture, dragged})
            node->setOwnsTexture(true);
    }
    ~ErdViewNode() override
    {
        // A node that is not in the tree has no parent to delete it.
        for (QSGImageNode *node : {picture, dragged}) {
            if (!node->parent())
                delete node;
        }
    }

    void show(QSGImageNode *node, bool isShown)
    {
        if (isShown && !node->parent())
            appendChildNode(node);
        else if (!isShown && node->parent())
            removeChildNode(node);
    }

    QSGImageNode *picture;
    QSGImageNode *dragged;
};

// The GUI thread waits during this call, so the members can be read from the render thread.
QSGNode *ErdView::updatePaintNode(QSGNode *old, UpdatePaintNodeData *)
{
    if (m_picture.image.isNull() || !painter()) {
        delete old;
        return nullptr;
    }
    auto *node = static_cast<ErdViewNode *>(old);
    if (!node) {
        node = new ErdViewNode(window());
        // A new node has no textures yet, even if the images are old.
        m_isPictureNew = m_isDraggedNew = true;
    }
    // Clearing the flag keeps panning from uploading the same image again; it only changes
    // rectangles.
    if (std::exchange(m_isPictureNew, false))
        setImage(window(), node->picture, m_picture.image);
    if (std::exchange(m_isDraggedNew, false) && !m_draggedImage.isNull())
        setImage(window(), node->dragged, m_draggedImage);

    // Only what is in sight: the item clips nothing.
    const ErdPictureOrder &order = m_picture.order;
    const bool isAtScale = order.scale == m_zoom * ratio();
    QRectF place = inView(order.part);
    // At the same scale each image pixel gets exactly one screen pixel. Otherwise the old picture
    // is stretched, by 1.2 after one notch of the wheel, until the new one is there.
    if (isAtScale) {
        const double pixels = ratio();
        place = {QPointF(std::round(place.x() * pixels), std::round(place.y() * pixels)) / pixels,
                 QSizeF(m_picture.image.size()) / pixels};
    }
    const QRectF shown = place & QRectF(0, 0, width(), height());
    node->show(node->picture, !shown.isEmpty());
    if (!shown.isEmpty()) {
        // An image of 1200 pixels over a place 600 wide gives 2, so what is shown from 50 units on
        // starts at pixel 100.
        const double pixels = m_picture.image.width() / place.width();
        node->picture->setRect(shown);
        node->picture->setSourceRect(
            {(shown.topLeft() - place.topLeft()) * pixels, shown.size() * pixels});
        node->picture->setFiltering(isAtScale ? QSGTexture::Nearest : QSGTexture::Linear);
    }
    node->show(node->dragged, !m_draggedImage.isNull());
    if (!m_draggedImage.isNull()) {
        node->dragged->setRect(m_draggedArea);
        node->dragged->setSourceRect(m_draggedImage.rect());
    }
    return node;
}

void ErdView::geometryChange(const QRectF &newGeometry, const QRectF &oldGeometry)
{
    QQuickItem::geometryChange(newGeometry, oldGeometry);
    polish();
}

void ErdView::itemChange(ItemChange change, const ItemChangeData &value)
{
    QQuickItem::itemChange(change, value);
    if (change == ItemDevicePixelRatioHasChanged || change == ItemSceneChange)
        polish();
}

void ErdView::mousePressEvent(QMouseEvent *event)
{
    forceActiveFocus(Qt::MouseFocusReason);
    if (!painter())
        return;
    // Stays so for the middle button, beside the cards and on a card's rows: all of these pan.
    m_grip = Grip::Canvas;
    m_hasMoved = false;
    m_lastPoint = event->position();
    const QPointF place = onCanvas(event->position());
    const int table = painter()->layout().cardAt(place);
    if (event->button() != Qt::LeftButton || table < 0)
        return;
    m_diagram->setCurrentTable(table);
    const double scale = m_zoom * ratio();
    // Asked before the header, so that a click on the box starts no drag.
    if (painter()->checkBoxOf(table, scale).contains(place)) {
        m_grip = Grip::None;
        m_diagram->hideCard(table);
    } else if (painter()->headerOf(table, scale).contains(place)) {
        m_grip = Grip::Card;
    }
}

void ErdView::mouseMoveEvent(QMouseEvent *event)
{
    if (m_grip == Grip::None || !painter())
        return;
    const QPointF way = event->position() - m_lastPoint;
    const int distance = QGuiApplication::styleHints()->startDragDistance();
    // m_lastPoint stays at the press until the threshold is passed, so the first step makes up for
    // the whole way.
    if (!m_hasMoved && way.manhattanLength() < distance / 2.0)
        return;
    m_hasMoved = true;
    m_lastPoint = event->position();
    if (m_grip == Grip::Canvas) {
        panBy(way.x(), way.y());
    } else {
        // Set only on a real move, so a mere click orders no picture without the card.
        m_draggedTable = m_diagram->currentTable();
        m_diagram->moveTable(m_draggedTable, way / m_zoom);
    }
}

void ErdView::mouseReleaseEvent(QMouseEvent *)
{
    endDrag();
}

void ErdView::mouseUngrabEvent()
{
    endDrag();
}

void ErdView::endDrag()
{
    m_grip = Grip::None;
    // Differs from the table the last order left out, so the next polish orders a picture with the
    // card in it.
    m_draggedTable = -1;
    polish();
}

void ErdView::wheelEvent(QWheelEvent *event)
{
    // A notch of a wheel is 120 units; touchpads send many small steps.
    constexpr double factorOfNotch = 1.2;
    // Powers make small steps add up: two of 60 units give 1.2 together, as one notch does.
    zoomBy(std::pow(factorOfNotch, event->angleDelta().y() / 120.0), event->position());
}

void ErdView::showHint(QPointF place)
{
    const auto hint = painter() && m_grip == Grip::None
        ? painter()->cutNameAt(onCanvas(place), m_zoom * ratio())
        : std::nullopt;
    // Spares a signal for each move of the mouse within the same name or away from cut ones.
    if (hint.has_value() == m_hint.has_value() && (!hint || hint->area == m_hint->area))
        return;
    m_hint = hint;
    Q_EMIT hintChanged();
}

void ErdView::hoverMoveEvent(QHoverEvent *event)
{
    showHint(event->position());
}

void ErdView::hoverLeaveEvent(QHoverEvent *)
{
    m_hint.reset();
    Q_EMIT hintChanged();
}
