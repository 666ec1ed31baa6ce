/*
 * Draws the recovery sheet into a PDF in memory. A small writer keeps the current height on the
 * page and moves it down after each line, bullet or box, so the order of the calls is the order on
 * the paper. A second writer on the same painter starts from the top again to place the foot.
 * Nothing wraps a text or begins a new page, so longer texts must be checked against the width and
 * height of the sheet.
 */
#include "store/vault/recovery_sheet.h"

#include <QBuffer>
#include <QDateTime>
#include <QPainter>
#include <QPdfWriter>

using namespace Qt::StringLiterals;

static constexpr double margin = 48;

// Writes lines from the top of a page downwards; all measures are points.
class SheetWriter
{
public:
    explicit SheetWriter(QPainter &painter, double width)
        : m_painter(painter)
        , m_width(width)
    { }

    void skip(double height) { m_top += height; }

    void line(const QString &text, double size, QFont::Weight weight = QFont::Normal,
              const QColor &colour = Qt::black, double indent = 0)
    {
        // The font must be set before its height is read. This also sets the pen, which bullet()
        // leaves switched off.
        setFont(size, weight, colour);
        const double height = m_painter.fontMetrics().height();
        m_painter.drawText(QRectF(indent, m_top, m_width - indent, height), Qt::AlignVCenter, text);
        m_top += height;
    }

    void bullet(const QString &text)
    {
        constexpr double size = 12;
        setFont(size, QFont::Normal, Qt::black);
        // Measured with the same font and size that line() uses below, so that the dot stands at
        // the middle of its text. m_top must not move before line() has drawn.
        const double middle = m_top + m_painter.fontMetrics().height() / 2;
        m_painter.setPen(Qt::NoPen);
        m_painter.setBrush(Qt::black);
        m_painter.drawEllipse(QPointF(4, middle), 2, 2);
        line(text, size, QFont::Normal, Qt::black, 16);
        m_top += 4;
    }

    void box(const QString &text)
    {
        constexpr double space = 16;
        setFont(20, QFont::Bold, Qt::black);
        // Measured for the painter's device, so that the frame fits the text as the PDF shows it.
        // The space of 16 is added on both sides, 32 in each direction.
        const QFontMetricsF metrics(m_painter.font(), m_painter.device());
        const QRectF frame(0, m_top, metrics.horizontalAdvance(text) + 2 * space,
                           metrics.height() + 2 * space);
        // bullet() leaves a black brush behind, which would fill the frame and hide the code.
        m_painter.setBrush(Qt::NoBrush);
        m_painter.setPen(QPen(Qt::black, 1));
        m_painter.drawRoundedRect(frame, 8, 8);
        m_painter.drawText(frame, Qt::AlignCenter, text);
        m_top += frame.height();
    }

private:
    void setFont(double size, QFont::Weight weight, const QColor &colour)
    {
        // The program's own: other fonts may join letters, which readers of the sheet then copy as
        // something else.
        QFont font(u"Korvel Inter"_s);
        font.setPointSizeF(size);
        font.setWeight(weight);
        m_painter.setFont(font);
        m_painter.setPen(colour);
    }

    QPainter &m_painter;
    const double m_width;
    // The distance from the upper edge of the printable area to where the next item begins.
    double m_top = 0;
};

QByteArray buildRecoveryPdf(const QDateTime &createdAt, const QString &code)
{
    QByteArray bytes;
    QBuffer buffer(&bytes);
    buffer.open(QIODevice::WriteOnly);
    QPdfWriter writer(&buffer);
    // At 72 dots per inch one unit of the painter is one point, so the sizes in SheetWriter and
    // the margins share one measure.
    writer.setResolution(72);
    writer.setTitle(u"KORVEL Security Vault Recovery"_s);
    writer.setPageLayout(QPageLayout(QPageSize(QPageSize::A4), QPageLayout::Portrait,
                                     {margin, margin, margin, margin}, QPageLayout::Point));
    QPainter painter(&writer);
    // The page without its margins: A4 has 595 by 842 points, which leaves 499 by 746. The
    // painter's origin is the corner of this area.
    const QSizeF room = writer.pageLayout().paintRect(QPageLayout::Point).size();

    SheetWriter sheet(painter, room.width());
    sheet.line(u"KORVEL Security Vault Recovery"_s, 22, QFont::Bold);
    sheet.skip(8);
    sheet.line(u"Created: "_s + createdAt.toString(Qt::ISODateWithMs), 10, QFont::Normal, 0x616161);
    sheet.skip(24);
    sheet.line(u"Recovery Code"_s, 14, QFont::Bold);
    sheet.skip(12);
    sheet.box(code);
    sheet.skip(24);
    sheet.line(u"Important"_s, 12, QFont::Bold);
    sheet.skip(8);
    for (const QString &advice : {u"Store this code offline in a safe place."_s,
                                  u"Use it to recover access if you forget your Master Password."_s,
                                  u"KORVEL cannot recover this code or your Master Password."_s,
                                  u"Never share this code with anyone."_s})
        sheet.bullet(advice);

    SheetWriter foot(painter, room.width());
    // Begins 12 points above the lower margin, at 734 of 746, however far the text above has come.
    foot.skip(room.height() - 12);
    foot.line(u"Zero-knowledge end-to-end encryption - KORVEL"_s, 9, QFont::Normal, 0x757575);
    // Finishes the document. The bytes are no complete PDF before this, so it must come before the
    // return.
    painter.end();
    return bytes;
}
