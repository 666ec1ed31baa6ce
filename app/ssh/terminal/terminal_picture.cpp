/*
 * Paints rows of terminal cells into one RGB32 image by writing its pixels directly; a painter is
 * needed only when a glyph is first drawn. For each cell, drawRow picks the two colours, fills the
 * ground, lays the cached glyph over it and then adds lines and cursor. Plain glyphs are cached as
 * coverage without colour, so one entry serves any text colour. Cell size and baseline are fixed
 * in the constructor; resize gives the image its size, and a row passed to drawRow must lie within
 * it, as the pixel loops check no bounds at the bottom.
 */
#include "ssh/terminal/terminal_picture.h"

#include <QFontMetricsF>
#include <QPainter>

#include <cmath>

using namespace Qt::StringLiterals;

static constexpr QRgb markColor = 0xffaeafad; // of cursor and selection
// Out of 255, so the mark covers two thirds and a coloured ground still shows through.
static constexpr int markAlpha = 170;
static constexpr QRgb markedText = 0xff000000; // on the mark's grey, the ground would be too faint
static constexpr qsizetype mostGlyphs = 20'000;

// Takes a place from 0 to 255. From 16 to 231 it is a cube of six steps per colour: 208 leaves
// 192, which splits into steps 5, 2 and 0 and so gives 255, 135, 0. From 232 on it is a grey
// between 8 and 238.
static QRgb paletteColor(int place)
{
    static constexpr QRgb named[16]
        = {0xff000000, 0xffcd3131, 0xff0dbc79, 0xffe5e510, 0xff2472c8, 0xffbc3fbc,
           0xff11a8cd, 0xffe5e5e5, 0xff666666, 0xfff14c4c, 0xff23d18b, 0xfff5f543,
           0xff3b8eea, 0xffd670d6, 0xff29b8db, 0xffffffff};
    if (place < 16)
        return named[place];
    if (place >= 232) {
        const int grey = 8 + (place - 232) * 10;
        return qRgb(grey, grey, grey);
    }
    const auto level = [](int step) { return step == 0 ? 0 : 55 + step * 40; };
    place -= 16;
    return qRgb(level(place / 36), level(place / 6 % 6), level(place % 6));
}

// An alpha of 0 gives the colour below and 255 the one above, and the result is opaque whatever
// the alphas of the two. Going from 30 to 174 with 170 gives 30 + 144 * 170 / 255 = 126.
static QRgb mixed(QRgb below, QRgb above, int alpha)
{
    const auto mix = [alpha](int from, int to) { return from + (to - from) * alpha / 255; };
    return qRgb(mix(qRed(below), qRed(above)), mix(qGreen(below), qGreen(above)),
                mix(qBlue(below), qBlue(above)));
}

TerminalPicture::TerminalPicture(double devicePixelRatio)
    : m_ratio(devicePixelRatio)
{
    m_font.setFamilies({"Korvel JetBrains Mono", "Menlo", "Monaco", "Consolas", "Liberation Mono",
                        "Courier New", "Noto Sans Mono CJK SC", "Noto Sans Mono CJK TC",
                        "Noto Sans Mono CJK KR", "Noto Sans Mono CJK JP", "Noto Sans Mono CJK HK",
                        "Noto Color Emoji", "Noto Sans Symbols", "monospace", "sans-serif"});
    // The font is measured in device pixels, as the image is: a ratio of 1.5 gives 21 pixels, in
    // cells 25 high.
    m_font.setPixelSize(int(std::lround(14 * m_ratio)));
    m_font.setStyleHint(QFont::Monospace);
    m_font.setKerning(false);
    const QFontMetricsF metrics(m_font);
    // Whole pixels, since frames would have gaps between their cells otherwise.
    m_cellSize = QSize(int(std::lround(metrics.horizontalAdvance(u'M'))),
                       int(std::lround(14 * 1.2 * m_ratio)));
    // Splits the room that ascent and descent leave evenly above and below the text. A height of
    // 25 with ascent 19 and descent 5 gives 0.5 + 19, rounded to 20.
    m_baseline = int(std::lround((m_cellSize.height() - metrics.ascent() - metrics.descent()) / 2
                                 + metrics.ascent()));
}

void TerminalPicture::resize(int columns, int rows)
{
    const QSize size(columns * m_cellSize.width(), rows * m_cellSize.height());
    // A new image has undefined pixels, so after a change of size every row has to be drawn again.
    if (m_image.size() != size)
        m_image = QImage(size, QImage::Format_RGB32);
}

TerminalPicture::Colors TerminalPicture::colorsOf(const TerminalStyle &style, bool isInverse)
{
    // The address tells the text from the ground, so that bold brightens only the text: place 1
    // becomes 9 there and stays 1 as a ground.
    const auto colorOf = [&style](const TerminalColor &color, QRgb ordinary) {
        switch (color.kind) {
        case TerminalColor::Palette:
            // Programs mean the bright colour when they ask for a bold one.
            return paletteColor(&color == &style.text && style.traits & TerminalStyle::Bold
                                        && color.red < 8
                                    ? color.red + 8
                                    : color.red);
        case TerminalColor::Rgb:
            return qRgb(color.red, color.green, color.blue);
        case TerminalColor::Ordinary:
            break;
        }
        return ordinary;
    };
    Colors colors{colorOf(style.text, ordinaryText), colorOf(style.ground, ordinaryGround)};
    // An inverse cell on an inverse screen is swapped back to its ordinary look.
    if (bool(style.traits & TerminalStyle::Inverse) != isInverse)
        std::swap(colors.text, colors.ground);
    // Comes after the swap, so that the text fades towards the ground it really stands on: 204 on
    // 30 becomes 132.
    if (style.traits & TerminalStyle::Dim)
        colors.text = mixed(colors.ground, colors.text, 150);
    if (style.traits & TerminalStyle::Hidden)
        colors.text = colors.ground;
    return colors;
}

void TerminalPicture::drawRow(int row, const TerminalRowLook &look,
                              const std::vector<std::u32string> &accents)
{
    // Counted from the image and not from the row: columns beyond a short row are painted as empty
    // cells, which wipes what stood there before.
    const int columns = m_image.width() / m_cellSize.width();
    const int y = row * m_cellSize.height();
    const auto &cells = look.row.cells;
    for (int column = 0; column < columns;) {
        const TerminalCell cell
            = column < int(cells.size()) ? cells[size_t(column)] : TerminalCell();
        // The lower bound keeps the loop moving when a cell of width 0 is met; the upper one cuts
        // a wide character in the last column to the one column that is left.
        const int width = std::clamp<int>(cell.width, 1, columns - column);
        const QRect place(column * m_cellSize.width(), y, width * m_cellSize.width(),
                          m_cellSize.height());
        Colors colors = colorsOf(cell.style, look.isInverse);
        // A cursor on either half of a wide character covers both halves. For the selection, the
        // first column decides.
        const bool isUnderCursor
            = look.cursorColumn >= column && look.cursorColumn < column + width;
        const bool isMarked = (column >= look.selectedFrom && column < look.selectedTo)
            || (isUnderCursor && look.cursor == TerminalRowLook::Block);
        if (isMarked)
            colors = {markedText, mixed(colors.ground, markColor, markAlpha)};
        // The ground must come first, since drawGlyphAt blends with the pixels it finds.
        fill(place, colors.ground);
        if (cell.character > U' ')
            drawGlyphAt(glyphOf(cell, accents), place.topLeft(), colors.text);
        drawLines(cell.style, place, colors.text);
        if (isUnderCursor && look.cursor == TerminalRowLook::Frame) {
            // The frame is drawn over the glyph, inside the cell, and is one logical pixel thick.
            // The + 1 is there because right() and bottom() of a QRect name the last pixel within
            // it.
            const int line = std::max(1, int(std::lround(m_ratio)));
            const QRgb color = mixed(colors.ground, markColor, markAlpha);
            fill({place.topLeft(), QSize(place.width(), line)}, color);
            fill({place.topLeft(), QSize(line, place.height())}, color);
            fill({place.right() + 1 - line, y, line, place.height()}, color);
            fill({place.left(), place.bottom() + 1 - line, place.width(), line}, color);
        }
        column += width;
    }
}

void TerminalPicture::fill(const QRect &area, QRgb color)
{
    // The area must lie within the image. If someone still holds a copy of the image, scanLine
    // detaches from it first, so that copy does not change.
    for (int y = area.top(); y <= area.bottom(); ++y) {
        QRgb *const line = reinterpret_cast<QRgb *>(m_image.scanLine(y)) + area.left();
        std::fill(line, line + area.width(), color);
    }
}

void TerminalPicture::drawLines(const TerminalStyle &style, const QRect &cell, QRgb color)
{
    const int line = std::max(1, int(std::lround(m_ratio)));
    // The underline lies just below the baseline, or at the cell's lower edge where there is no
    // room for that.
    if (style.traits & TerminalStyle::Underlined)
        fill({cell.left(), cell.top() + std::min(m_baseline + line, cell.height() - line),
              cell.width(), line},
             color);
    if (style.traits & TerminalStyle::StruckOut)
        fill({cell.left(), cell.top() + m_baseline * 2 / 3, cell.width(), line}, color);
}

void TerminalPicture::drawGlyphAt(const Glyph &glyph, QPoint place, QRgb color)
{
    // Cuts off the right half of a wide glyph that drawRow had to squeeze into the last column.
    const int width = std::min(glyph.image.width(), m_image.width() - place.x());
    // Two of the three colours are mixed at once, with room between them.
    const quint32 redBlue = color & 0xff00ff;
    const quint32 green = color & 0x00ff00;
    for (int y = 0; y < glyph.image.height(); ++y) {
        QRgb *const to = reinterpret_cast<QRgb *>(m_image.scanLine(place.y() + y)) + place.x();
        if (glyph.isColored) {
            const QRgb *const from = reinterpret_cast<const QRgb *>(glyph.image.constScanLine(y));
            for (int x = 0; x < width; ++x)
                to[x] = mixed(to[x], qUnpremultiply(from[x]), qAlpha(from[x]));
            continue;
        }
        const uchar *const covered = glyph.image.constScanLine(y);
        for (int x = 0; x < width; ++x) {
            // Stretches 255 to 256, so that the shift by 8 gives the exact text colour at full
            // coverage; 127 stays 127 and 128 becomes 129.
            const quint32 part = covered[x] + (covered[x] >> 7); // 0 to 256
            const quint32 rest = 256 - part;
            // The two parts add up to 256, so each sum fits into 32 bits, and the masks drop what
            // the shift moved into the neighbouring colour.
            to[x] = 0xff000000 | (((to[x] & 0xff00ff) * rest + redBlue * part) >> 8 & 0xff00ff)
                | (((to[x] & 0x00ff00) * rest + green * part) >> 8 & 0x00ff00);
        }
    }
}

const TerminalPicture::Glyph &TerminalPicture::glyphOf(const TerminalCell &cell,
                                                       const std::vector<std::u32string> &accents)
{
    const int shape = cell.style.traits & (TerminalStyle::Bold | TerminalStyle::Italic);
    // The character takes the lowest 24 bits, then come accents, shape and width. Colours are left
    // out because they do not change a plain glyph. The accents count by their index, so an index
    // must keep its meaning while the cache lives.
    const quint64 key = quint64(cell.character) | quint64(cell.accents) << 24 | quint64(shape) << 40
        | quint64(cell.width) << 48;
    const auto known = m_glyphs.constFind(key);
    if (known != m_glyphs.cend())
        return *known;
    // Nobody reads so many; a program draws noise.
    if (m_glyphs.size() >= mostGlyphs)
        m_glyphs.clear();
    std::u32string text(1, cell.character);
    if (cell.accents < accents.size())
        text += accents[cell.accents];
    // The reference holds only until the cache changes again; drawRow uses it up before it asks
    // for the next glyph.
    return *m_glyphs.insert(key,
                            drawGlyph(QString::fromStdU32String(text), cell.style, cell.width));
}

// How far the old terminals' scan lines "⎺⎻⎼⎽" lie below the middle of the cell, in fifths of it.
static int scanLineStep(const QString &text)
{
    // The four characters follow one another in Unicode, so their distance from the first is the
    // index. None of the steps is 0, which therefore can mean any other text.
    static constexpr int steps[] = {-2, -1, 1, 2};
    const char16_t character = text.size() == 1 ? text.front().unicode() : u'\0';
    return character >= u'⎺' && character <= u'⎽' ? steps[character - u'⎺'] : 0;
}

TerminalPicture::Glyph TerminalPicture::drawGlyph(const QString &text, const TerminalStyle &style,
                                                  int width) const
{
    QFont font = m_font;
    font.setBold(style.traits & TerminalStyle::Bold);
    font.setItalic(style.traits & TerminalStyle::Italic);
    // With white ink in a premultiplied image, each colour of a pixel equals its alpha unless the
    // font brought colours of its own. The loop below relies on this.
    QImage drawn(m_cellSize.width() * width, m_cellSize.height(),
                 QImage::Format_ARGB32_Premultiplied);
    drawn.fill(Qt::transparent);
    QPainter painter(&drawn);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.setFont(font);
    painter.setPen(Qt::white);
    // Other fonts have other widths than the grid: wider characters shrink, narrower ones stand in
    // the middle.
    const double needed = QFontMetricsF(font).horizontalAdvance(text);
    const double room = drawn.width();
    if (const int step = scanLineStep(text)) {
        // Hardly any font has these lines: they are the one in the middle, higher or lower.
        painter.drawText(QPointF(0, m_baseline + step * m_cellSize.height() / 5.0), u"─"_s);
    } else if (needed > room + m_ratio) {
        // An overrun of up to one logical pixel is let through. Beyond that the text shrinks in
        // both directions around its baseline: a room of 18 for 24 needed gives 0.75.
        painter.translate(0, m_baseline);
        painter.scale(room / needed, room / needed);
        painter.drawText(QPointF(0, 0), text);
    } else {
        // Only wide cells are centred; in single ones the text keeps its own left bearing.
        painter.drawText(QPointF(width == 2 ? std::max(0.0, (room - needed) / 2) : 0, m_baseline),
                         text);
    }
    painter.end();

    Glyph glyph{QImage(drawn.size(), QImage::Format_Alpha8), false};
    for (int y = 0; y < drawn.height(); ++y) {
        const QRgb *const from = reinterpret_cast<const QRgb *>(drawn.constScanLine(y));
        uchar *const to = glyph.image.scanLine(y);
        for (int x = 0; x < drawn.width(); ++x) {
            to[x] = uchar(qAlpha(from[x]));
            // White ink leaves nothing but shades of white.
            glyph.isColored
                |= qRed(from[x]) != qAlpha(from[x]) || qBlue(from[x]) != qAlpha(from[x]);
        }
    }
    // The coloured picture stays premultiplied, which is why drawGlyphAt divides the alpha out
    // before it mixes.
    if (glyph.isColored)
        glyph.image = drawn;
    return glyph;
}
