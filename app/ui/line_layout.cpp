#include "ui/line_layout.h"

#include <QQuickItem>
#include <QQuickWindow>
#include <QTextBlock>
#include <QTextDocument>
#include <QTextLayout>

LineLayout::LineLayout(QTextDocument *document, QQuickItem &view, qreal lineHeight)
    : QAbstractTextDocumentLayout(document)
    , m_view(view)
    , m_lineHeight(lineHeight)
    , m_pageSize(document->pageSize())
{
    followWindow(view.window());
    connect(&view, &QQuickItem::windowChanged, this, &LineLayout::followWindow);
}

void LineLayout::followWindow(QQuickWindow *window)
{
    disconnect(m_drawingBegins);
    disconnect(m_drawingEnds);
    m_sight.reset();
    if (!window)
        return;
    // In the thread that draws, while this one waits for it.
    m_drawingBegins = connect(
        window, &QQuickWindow::beforeSynchronizing, this, [this] { m_sight = m_view.clipRect(); },
        Qt::DirectConnection);
    m_drawingEnds = connect(
        window, &QQuickWindow::afterSynchronizing, this, [this] { m_sight.reset(); },
        Qt::DirectConnection);
}

// A view that draws asks for the place of every line above those in sight.
bool LineLayout::isFarFromSight(const QRectF &line) const
{
    return m_sight
        && (line.bottom() < m_sight->top() - m_sight->height()
            || line.top() > m_sight->bottom() + m_sight->height());
}

void LineLayout::layOut(const QTextBlock &line) const
{
    QTextLayout &layout = *line.layout();
    if (layout.lineCount() > 0) {
        const QTextLine last = layout.lineAt(layout.lineCount() - 1);
        noteWidth(last.x() + last.naturalTextWidth());
        return;
    }
    QTextOption option = document()->defaultTextOption();
    option.setAlignment(Qt::AlignLeft | Qt::AlignAbsolute);
    option.setTextDirection(line.textDirection());
    layout.setTextOption(option);
    layout.beginLayout();
    qreal right = 0;
    // A separator that no server takes for a line break does not break the line here either.
    for (QTextLine part = layout.createLine(); part.isValid(); part = layout.createLine()) {
        part.setLineWidth(0);
        part.setPosition({right, m_lineHeight - part.ascent() - part.descent()});
        right += part.naturalTextWidth();
    }
    layout.endLayout();
    noteWidth(right);
}

void LineLayout::noteWidth(qreal width) const
{
    if (width <= m_widest)
        return;
    m_widest = width;
    QMetaObject::invokeMethod(const_cast<LineLayout *>(this), &LineLayout::widestLineChanged,
                              Qt::QueuedConnection);
}

// What was deleted may have been the widest line. Those out of sight count again when they are
// seen: to measure all of them at each key would take too long.
void LineLayout::measureSight()
{
    m_widest = -1;
    const QRectF sight = m_view.clipRect();
    const int last = int(sight.bottom() / m_lineHeight);
    QTextBlock line = document()->findBlockByNumber(std::max(0, int(sight.top() / m_lineHeight)));
    for (; line.isValid() && line.blockNumber() <= last; line = line.next())
        layOut(line);
}

QRectF LineLayout::blockBoundingRect(const QTextBlock &line) const
{
    if (!line.isValid())
        return {};
    const QRectF place(0, line.blockNumber() * m_lineHeight, documentSize().width(), m_lineHeight);
    if (!isFarFromSight(place))
        layOut(line);
    return place;
}

QRectF LineLayout::frameBoundingRect(QTextFrame *) const
{
    return {{}, documentSize()};
}

QSizeF LineLayout::documentSize() const
{
    return {std::max(document()->textWidth(), m_widest), document()->blockCount() * m_lineHeight};
}

int LineLayout::hitTest(const QPointF &point, Qt::HitTestAccuracy) const
{
    if (point.y() < 0)
        return 0;
    const QTextBlock line = document()->findBlockByNumber(int(point.y() / m_lineHeight));
    if (!line.isValid())
        return document()->characterCount() - 1;
    layOut(line);
    const QTextLayout &layout = *line.layout();
    int part = layout.lineCount() - 1;
    while (part > 0 && point.x() < layout.lineAt(part).x())
        --part;
    return line.position() + layout.lineAt(part).xToCursor(point.x());
}

void LineLayout::documentChanged(int from, int removed, int added)
{
    // Lines that never wrap stay as they are in a view of another width.
    if (document()->pageSize() != m_pageSize) {
        m_pageSize = document()->pageSize();
        return;
    }
    const QTextBlock end = document()->findBlock(from + added).next();
    for (QTextBlock line = document()->findBlock(from); line.isValid() && line != end;
         line = line.next())
        line.clearLayout();
    if (removed > 0)
        measureSight();
    Q_EMIT documentSizeChanged(documentSize());
    Q_EMIT update();
}
