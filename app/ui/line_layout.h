#pragma once

#include <QAbstractTextDocumentLayout>

#include <optional>

class QQuickItem;
class QQuickWindow;

// Lines of one height that never wrap, each laid out when it is first seen or stepped into. So a
// script of any length is shown at once: the layout that documents have of their own goes over all
// of it at each change of the view's width.
class LineLayout : public QAbstractTextDocumentLayout
{
    Q_OBJECT

public:
    LineLayout(QTextDocument *document, QQuickItem &view, qreal lineHeight);

    // Of the lines seen since something was deleted.
    qreal widestLine() const { return std::max(0.0, m_widest); }

    QRectF blockBoundingRect(const QTextBlock &line) const override;
    QRectF frameBoundingRect(QTextFrame *frame) const override;
    QSizeF documentSize() const override;
    int pageCount() const override { return 1; }
    int hitTest(const QPointF &point, Qt::HitTestAccuracy accuracy) const override;
    void draw(QPainter *, const PaintContext &) override { } // the view draws for itself

Q_SIGNALS:
    void widestLineChanged() const;

protected:
    void documentChanged(int from, int removed, int added) override;

private:
    void followWindow(QQuickWindow *window);
    void layOut(const QTextBlock &line) const;
    void noteWidth(qreal width) const;
    void measureSight();
    bool isFarFromSight(const QRectF &line) const;

    const QQuickItem &m_view;
    const qreal m_lineHeight;
    QMetaObject::Connection m_drawingBegins;
    QMetaObject::Connection m_drawingEnds;
    std::optional<QRectF> m_sight; // while the view draws
    QSizeF m_pageSize;
    mutable qreal m_widest = -1; // none seen
};
