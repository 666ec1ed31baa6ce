/*
 * Draws the diagram of tables as cards with lines between them, either for the window or for a
 * file, and finds the texts that had to be shortened. Lines are drawn first and cards over them; a
 * card shows its header and rows, or from afar nothing but its name. Cards share their index with
 * the tables of the model, and lines share theirs with its relations. Coordinates are those of the
 * layout: the scale is passed beside the painter to choose sizes, and nothing here applies it to
 * the painter. The search for cut texts repeats the measures of the drawing, so the two have to
 * change together.
 */
#include "designer/erd/erd_painter.h"

#include "ui/one_line.h"
#include "ui/theme_presets.h"

#include <QFontMetricsF>
#include <QPainter>

#include <cmath>

using namespace Qt::StringLiterals;

static constexpr int headerHeight = 32;
static constexpr int schemaLineEnd = 52;
static constexpr int nameStart = 28;
static constexpr int edge = 10; // between letters and the border of a card
static constexpr int smallestLetters = 5; // of columns, in pixels
static constexpr int columnLetters = 11;

// What is drawn on the canvas; dimmed colours are mixed with it, which costs less than opacity.
struct ErdPainter::Colors
{
    // The method colors() fills these by their order and lists them again for dimming, so a new
    // field needs its place in both.
    QColor card;
    QColor header;
    QColor border;
    QColor accent;
    QColor title;
    QColor muted;
    QColor link;
    QColor line;
};

// Fonts belong to the thread that draws with them: each picture makes its own.
struct ErdPainter::Letters
{
    Letters();

    void fitFarNames(const ErdPainter &diagram, double scale);

    QFont title{u"Korvel Inter"_s};
    QFont schema{u"Korvel Inter"_s};
    QFont column{u"Korvel JetBrains Mono"_s};
    QFont type{u"Korvel JetBrains Mono"_s};
    double columnLetter = 0; // its width
    double typeLetter = 0;
    QFont far; // of all names, when nothing else is shown
    double farSqueeze = 1; // their letters move together
};

static void setSize(QFont &font, int pixels)
{
    // Qt does not accept a pixel size of zero or less.
    font.setPixelSize(std::max(1, pixels));
    // Letters must keep their widths at every scale.
    font.setHintingPreference(QFont::PreferNoHinting);
}

ErdPainter::Letters::Letters()
{
    setSize(title, columnLetters);
    title.setWeight(QFont::Bold);
    setSize(schema, 9);
    setSize(column, columnLetters);
    setSize(type, 9);
    // One letter stands for all, which holds only while columns and types use fonts with letters
    // of equal width. Title and schema have no such width, and their texts are measured with a
    // letter width of 0.
    columnLetter = QFontMetricsF(column).horizontalAdvance(u'x');
    typeLetter = QFontMetricsF(type).horizontalAdvance(u'x');
    // Weight and hinting are taken over, and fitFarNames changes only the size. That is why it can
    // measure with the title font and work out the size of this one in proportion.
    far = title;
}

// As the icon font numbers them.
enum class Sign : char16_t { Table = 0xe265, Key = 0xe0da, Link = 0xe157 };

// Drawn as text, an icon would put a letter before each name that is copied from a PDF.
static QPainterPath outlineOf(Sign sign, int size)
{
    QFont font(u"Korvel Icons"_s);
    font.setPixelSize(size);
    QPainterPath path;
    path.addText(0, 0, font, QString(QChar(char16_t(sign))));
    // With its middle at the origin, an icon can be placed by its centre, whatever room the font
    // leaves around the sign.
    return path.translated(-path.boundingRect().center());
}

static void drawIcon(QPainter &painter, Sign sign, QPointF centre, const QColor &color)
{
    // Each outline is built once, at its first use, and kept for later pictures. The sizes are in
    // units of the layout, so the outlines serve every scale.
    static const QPainterPath table = outlineOf(Sign::Table, 13);
    static const QPainterPath key = outlineOf(Sign::Key, columnLetters);
    static const QPainterPath link = outlineOf(Sign::Link, columnLetters);
    painter.translate(centre);
    painter.fillPath(sign == Sign::Table ? table : sign == Sign::Key ? key : link, color);
    painter.translate(-centre);
}

// Names of any length and content, on one line.
static QString oneLine(const QString &name)
{
    // The cut comes first, so that onOneLine gets 300 UTF-16 units at most, however long the name
    // is.
    constexpr qsizetype longest = 300;
    return onOneLine(name.left(longest));
}

static bool hasEvenLetters(const QString &text)
{
    // Below 0x250 lie the Latin letters. Signs beyond, such as Chinese ones or emoji, may come
    // from another font with other widths, so a text that has one of them is measured.
    return std::all_of(text.begin(), text.end(),
                       [](QChar letter) { return letter.unicode() < 0x250; });
}

// In letters that are all as wide, most texts need no measuring.
static double widthOf(const QString &text, const QFont &font, double letterWidth)
{
    // A letter width of 0 stands for a font whose letters differ in width: its texts are always
    // measured.
    if (letterWidth > 0 && hasEvenLetters(text))
        return letterWidth * double(text.size());
    return QFontMetricsF(font).horizontalAdvance(text);
}

static QString cutTo(double width, const QString &text, const QFont &font, double letterWidth)
{
    if (widthOf(text, font, letterWidth) <= width)
        return text;
    // One letter makes room for the ellipsis. For a width of 100 and letters of 6.6, 15 would fit,
    // so 14 are kept and the ellipsis is the fifteenth. Where there is no room for a letter, the
    // ellipsis stands alone.
    if (letterWidth > 0 && hasEvenLetters(text))
        return text.left(std::max(0, int(width / letterWidth) - 1)) + QChar(0x2026);
    return QFontMetricsF(font).elidedText(text, Qt::ElideRight, width);
}

// Without its length, but a time keeps its zone.
static QString shownType(const ColumnSummary &column)
{
    // "numeric(10,2)" becomes "numeric", and "timestamp(3) with time zone" becomes "timestamp",
    // which then gets its zone back. Without a bracket the zone is still there at this point; it
    // is taken off before it is added, or it would appear twice.
    QString type = column.dataType.section(u'(', 0, 0);
    if (const QString zone = u" with time zone"_s; column.dataType.endsWith(zone))
        type = type.section(zone, 0, 0) + zone;
    return oneLine(type);
}

// The type is whole, unless nothing would be left of the name.
static double typeWidth(const ColumnSummary &column, double typeLetter)
{
    // The limit takes off the same margins and gap as paintRows does, so a name keeps at least 38
    // units beside the longest type. Both paintRows and cutNameAt ask here, which keeps the hints
    // in step with what is drawn.
    constexpr double leastName = 38;
    return std::min(typeLetter * double(shownType(column).size()),
                    erd::cardWidth - nameStart - edge - 4 - leastName);
}

ErdPainter::ErdPainter(std::shared_ptr<const ErdModel> model,
                       std::shared_ptr<const ErdLayout> layout, ErdLook look)
    : m_model(std::move(model))
    , m_layout(std::move(layout))
    , m_look(std::move(look))
{
    // Without a search the list stays empty, which means that no table is marked and none is
    // dimmed. With one it has an entry for each table, at the table's place, so a search that
    // matches nothing dims all cards.
    if (m_look.search.isEmpty())
        return;
    for (const ErdTable &table : m_model->tables)
        m_isFound.append(table.name.contains(m_look.search, Qt::CaseInsensitive));
}

bool ErdPainter::isFar(double scale) const
{
    // With letters of 11 and a limit of 5, the change comes at a scale of about 0.45: at 0.46
    // letters have 5.06 pixels and rows are shown, at 0.45 they have 4.95 and only names are. A
    // file shows its rows at every scale.
    return !m_look.isFile && columnLetters * scale < smallestLetters;
}

bool ErdPainter::isFound(int table) const
{
    return !m_isFound.isEmpty() && m_isFound[table];
}

QRectF ErdPainter::headerOf(int table, double scale) const
{
    QRectF area = m_layout->cards[table].area;
    // From afar the name takes the whole card, so the whole card counts as its header.
    if (!isFar(scale))
        area.setHeight(headerHeight);
    return area;
}

QRectF ErdPainter::checkBoxOf(int table, double scale) const
{
    // Empty wherever paintHeader draws no check box. Otherwise the area is the full corner of the
    // header, 28 by 32, and so larger than the box of 12 that is seen.
    if (m_look.isFile || isFar(scale))
        return {};
    return {m_layout->cards[table].area.topLeft(), QSizeF(nameStart, headerHeight)};
}

ErdPainter::Colors ErdPainter::colors(bool isDimmed, double scale) const
{
    const ErdTheme &theme = m_look.theme;
    // Seen from afar, hundreds of lines must not outshine the tables.
    const double strength = m_look.isFile ? 0.8 : std::clamp(0.3 + 1.2 * scale, 0.4, 0.8);
    // The strength grows with the scale: 0.05 gives 0.36, which is raised to 0.4; 0.25 gives 0.6;
    // from about 0.42 on it stays at 0.8.
    QColor line = theme.accentColor;
    // A transparent canvas has no colour to mix with, so there the line itself lets through what
    // lies behind it.
    if (m_look.canvas.alpha() > 0)
        line = mixedColor(m_look.canvas, line, strength);
    else
        line.setAlphaF(float(strength));
    Colors colors{theme.cardColor,  theme.headerColor, theme.borderColor,        theme.accentColor,
                  theme.titleColor, theme.mutedColor,  QColor(0x44, 0x8A, 0xFF), line};
    if (isDimmed) {
        for (QColor *color : {&colors.card, &colors.header, &colors.border, &colors.accent,
                              &colors.title, &colors.muted, &colors.link, &colors.line})
            *color = mixedColor(m_look.canvas, *color, 0.2);
    }
    return colors;
}

void ErdPainter::paint(QPainter &painter, const QRectF &part, double scale, int without,
                       const CancelToken &cancel) const
{
    painter.setRenderHints(QPainter::Antialiasing | QPainter::TextAntialiasing);
    // Lines come first, so that cards cover what runs behind them. The -1 puts no limit on the
    // tables whose lines are drawn. Cancelling is noticed only later, between two cards.
    paintLines(painter, part, scale, -1, without);
    Letters letters;
    if (isFar(scale))
        letters.fitFarNames(*this, scale);
    const Colors plain = colors(false, scale);
    const Colors dimmed = colors(true, scale);
    // A cancelled picture just ends early, without a sign of it here: the caller has to ask the
    // token before using the result. Both sets of colours are mixed before the loop, not again for
    // each card.
    for (int table = 0; table < m_layout->cards.size() && !cancel.isCancelled(); ++table) {
        const ErdCard &card = m_layout->cards[table];
        const bool isDimmed = !m_isFound.isEmpty() && !m_isFound[table];
        if (table != without && card.isInSight() && card.area.intersects(part))
            paintCard(painter, table, part, scale, letters, isDimmed ? dimmed : plain);
    }
}

// Draws what paint leaves out when it gets the same table as its "without": the card and the lines
// that end at it. Laid over each other, the two make up the whole diagram. Whether the card is in
// sight is not asked here.
void ErdPainter::paintOnly(QPainter &painter, int table, double scale) const
{
    painter.setRenderHints(QPainter::Antialiasing | QPainter::TextAntialiasing);
    const QRectF everything = m_layout->bounds();
    paintLines(painter, everything, scale, table, -1);
    Letters letters;
    if (isFar(scale))
        letters.fitFarNames(*this, scale);
    const bool isDimmed = !m_isFound.isEmpty() && !m_isFound[table];
    paintCard(painter, table, everything, scale, letters, colors(isDimmed, scale));
}

void ErdPainter::paintLines(QPainter &painter, const QRectF &part, double scale, int only,
                            int without) const
{
    const QColor plain = colors(false, scale).line;
    const QColor dimmed = colors(true, scale).line;
    // Taken at scale 1, so the lines of found tables keep their full strength from afar, while the
    // others grow weaker.
    const QColor found = colors(false, 1).line;
    const auto draw = [&](bool drawsFound) {
        for (qsizetype i = 0; i < m_layout->lines.size(); ++i) {
            const QPainterPath &line = m_layout->lines[i];
            const ErdRelation &relation = m_model->relations[i];
            const int ends[] = {relation.fromTable, relation.toTable};
            // An empty path belongs to a relation with a hidden card. A line is left out if either
            // end is at "without", and kept for "only" if either end is there.
            if (line.isEmpty() || ends[0] == without || ends[1] == without
                || (only >= 0 && ends[0] != only && ends[1] != only))
                continue;
            const bool isLineFound = isFound(ends[0]) || isFound(ends[1]);
            // A level line has no height of its own.
            constexpr double width = 4;
            // The rectangle around the control points holds the whole curve and is quicker to find
            // than its exact bounds; at worst a line just outside the part is drawn too. The
            // margin also makes room for the dots at the ends, whose radius is 4, and gives a
            // level line the height without which it would intersect nothing.
            const QRectF area = line.controlPointRect().adjusted(-width, -width, width, width);
            if (isLineFound != drawsFound || !area.intersects(part))
                continue;
            const QColor &color = isLineFound ? found : m_isFound.isEmpty() ? plain : dimmed;
            // At scale 1 a line is 2 pixels wide, or 3.2 if found; at 0.5 and below it is 1, or
            // 1.6.
            const double pixels = std::max(1.0, 2 * scale) * (isLineFound ? 1.6 : 1);
            QPen pen(color, pixels);
            // One pixel is drawn several times as fast as anything wider.
            pen.setCosmetic(!m_look.isFile);
            // A pen that is not cosmetic is measured in units of the layout, so in a file lines
            // grow with the cards. There all have a width of 2, and found ones differ by colour
            // alone.
            if (m_look.isFile)
                pen.setWidthF(2);
            painter.setPen(pen);
            painter.setBrush(Qt::NoBrush);
            painter.drawPath(line);
            constexpr double radius = 4;
            // Below a scale of 0.25 the dots would have a radius of less than a pixel, so they are
            // not drawn.
            if (radius * scale < 1)
                continue;
            painter.setPen(Qt::NoPen);
            painter.setBrush(color);
            painter.drawEllipse(line.elementAt(0), radius, radius);
            painter.drawEllipse(line.currentPosition(), radius, radius);
        }
    };
    // Found lines go in a second round, so that no dimmed line crosses over them.
    draw(false);
    if (!m_isFound.isEmpty())
        draw(true);
}

void ErdPainter::paintCard(QPainter &painter, int table, const QRectF &part, double scale,
                           const Letters &letters, const Colors &colors) const
{
    constexpr double radius = 8;
    const QRectF &area = m_layout->cards[table].area;
    // One pixel of the window in units of the layout, but never less than one unit: at scale 0.5
    // the border is 2 units or 1 pixel wide, at scale 2 it is 1 unit or 2 pixels.
    const double pixel = m_look.isFile ? 1 : std::max(1.0, 1 / scale);
    QPen border(colors.border, pixel);
    if (isFound(table)) {
        // Amber, as dark as it must be to be seen.
        const QColor amber(0xFF, 0xC1, 0x07);
        const bool canBeSeen = contrastRatio(amber, m_look.canvas) >= 3;
        border = QPen(canBeSeen ? amber : QColor(0xB4, 0x53, 0x09), 2 * pixel);
    }
    if (isFar(scale)) {
        painter.setPen(border);
        painter.setBrush(colors.card);
        painter.drawRoundedRect(area, radius, radius);
        painter.setPen(colors.title);
        paintFarName(painter, area, m_model->tables[table].name, letters);
        return;
    }
    // The border comes last, because the fills of card and header reach to the edge of the area
    // and would cover its inner half.
    painter.setPen(Qt::NoPen);
    painter.setBrush(colors.card);
    painter.drawRoundedRect(area, radius, radius);
    paintHeader(painter, table, letters, colors);
    paintRows(painter, table, part, letters, colors);
    painter.setPen(border);
    painter.setBrush(Qt::NoBrush);
    painter.drawRoundedRect(area, radius, radius);
}

// Coordinates grow downwards, so the baseline lies below the middle: by 3.96 for letters of 11
// pixels.
static double baselineAt(double middle, const QFont &font)
{
    // Of small letters with a stroke upwards: as high as capitals, whatever the font's lines are.
    return middle + font.pixelSize() * 0.36;
}

void ErdPainter::paintHeader(QPainter &painter, int table, const Letters &letters,
                             const Colors &colors) const
{
    // Built once, as cards share one width. The upper corners have the radius that paintCard gives
    // the card; if only one of the two changed, header and border would no longer meet there.
    static const QPainterPath header = [] {
        constexpr double radius = 8;
        QPainterPath path({0, headerHeight});
        path.lineTo(0, radius);
        path.quadTo(0, 0, radius, 0);
        path.lineTo(erd::cardWidth - radius, 0);
        path.quadTo(erd::cardWidth, 0, erd::cardWidth, radius);
        path.lineTo(erd::cardWidth, headerHeight);
        path.closeSubpath();
        return path;
    }();
    const QPointF corner = m_layout->cards[table].area.topLeft();
    // From here on the corner of the card is the origin. The shift is taken back at the end, so a
    // return in between would displace whatever is drawn next.
    painter.translate(corner);
    painter.fillPath(header, colors.header);
    // The centre of the check box is at 16, that of the icon at 38, and the name starts at 50.
    // Without a check box the icon moves to 16 and the name to 28. The 50 is written out again in
    // cutNameAt.
    double x = 16;
    constexpr double middle = headerHeight / 2.0;
    if (!m_look.isFile) {
        constexpr double side = 12;
        painter.setBrush(Qt::NoBrush);
        painter.setPen(QPen(colors.muted, 1));
        painter.drawRoundedRect(QRectF(x - side / 2, middle - side / 2, side, side), 3, 3);
        painter.setPen(QPen(colors.accent, 1.6));
        const QPointF tick[] = {{x - 3, middle}, {x - 0.8, middle + 2.4}, {x + 3.2, middle - 2.6}};
        painter.drawPolyline(tick, 3);
        x += 22;
    }
    drawIcon(painter, Sign::Table, {x, middle}, colors.accent);
    x += 12;
    painter.setPen(colors.title);
    painter.setFont(letters.title);
    drawName(painter, {x, baselineAt(middle, letters.title)}, m_model->tables[table].name,
             erd::cardWidth - edge - x, letters.title, 0);
    painter.setPen(colors.muted);
    painter.setFont(letters.schema);
    const QString schema = u"Schema: "_s + oneLine(m_model->tables[table].schema);
    painter.drawText(
        QPointF(edge, baselineAt((headerHeight + schemaLineEnd) / 2.0, letters.schema)),
        cutTo(erd::cardWidth - 2 * edge, schema, letters.schema, 0));
    painter.fillRect(QRectF(0, schemaLineEnd, erd::cardWidth, 1), colors.border);
    painter.translate(-corner);
}

void ErdPainter::paintRows(QPainter &painter, int table, const QRectF &part, const Letters &letters,
                           const Colors &colors) const
{
    const QRectF &area = m_layout->cards[table].area;
    const QList<ColumnSummary> &columns = m_model->tables[table].columns;
    // A table may have sixteen hundred of them.
    const double firstTop = area.top() + erd::firstRow;
    // Only the rows that meet the part are visited. A part that begins above the rows gives a
    // negative number, raised to 0; one that ends above them leaves the loops nothing to do. The
    // end has one row to spare.
    const int first = std::max(0, int((part.top() - firstTop) / erd::rowHeight));
    const int end = std::min(int(columns.size()),
                             int(std::ceil((part.bottom() - firstTop) / erd::rowHeight)) + 1);
    for (int i = first; i < end; ++i) {
        const ColumnSummary &column = columns[i];
        const double middle = area.top() + erdRowMiddle(i);
        // A column that belongs to both kinds of key gets the sign of the primary key.
        if (column.isPrimaryKey)
            drawIcon(painter, Sign::Key, {area.left() + 16, middle}, colors.accent);
        else if (column.isForeignKey)
            drawIcon(painter, Sign::Link, {area.left() + 16, middle}, colors.link);
    }
    // Names and types have a loop each, so that pen and font are set once and not changed twice in
    // every row.
    painter.setPen(colors.title);
    painter.setFont(letters.column);
    for (int i = first; i < end; ++i) {
        const double taken = typeWidth(columns[i], letters.typeLetter);
        drawName(
            painter,
            {area.left() + nameStart, baselineAt(area.top() + erdRowMiddle(i), letters.column)},
            columns[i].name, erd::cardWidth - nameStart - edge - taken - 4, letters.column,
            letters.columnLetter);
    }
    painter.setPen(colors.muted);
    painter.setFont(letters.type);
    for (int i = first; i < end; ++i) {
        const double width = typeWidth(columns[i], letters.typeLetter);
        // The room was worked out from the same text, so the 0.1 keeps a rounding difference from
        // cutting a type that just fits. The test in cutNameAt allows the same.
        drawName(
            painter,
            {area.right() - edge - width, baselineAt(area.top() + erdRowMiddle(i), letters.type)},
            shownType(columns[i]), width + 0.1, letters.type, letters.typeLetter);
    }
}

// In the window a text that is too long is cut off and has a hint. A file has no hints: there the
// letters move together.
void ErdPainter::drawName(QPainter &painter, QPointF baseline, const QString &name, double width,
                          const QFont &font, double letterWidth) const
{
    const QString line = oneLine(name);
    // In the window the wanted width stays 0, so a text is not squeezed there and cutTo decides
    // how much of it is shown.
    const double wanted = m_look.isFile ? widthOf(line, font, letterWidth) : 0;
    if (wanted <= width) {
        painter.drawText(baseline, m_look.isFile ? line : cutTo(width, line, font, letterWidth));
        return;
    }
    constexpr double narrowest = 0.5;
    // For a room of 100, a text of 160 is squeezed to 0.625 and stays whole. One of 250 would need
    // 0.4, gets 0.5, and is cut to the 200 that fill the room once squeezed.
    const double squeeze = std::max(narrowest, width / wanted);
    // Only the transformation is put back. Pen and font are left alone, since paintRows sets them
    // once for all of its rows.
    const QTransform before = painter.transform();
    painter.translate(baseline);
    painter.scale(squeeze, 1);
    painter.drawText(QPointF(), cutTo(width / squeeze + 0.1, line, font, letterWidth));
    painter.setTransform(before);
}

// "order_itemNames" in the pieces "order_", "item" and "Names".
static QStringList piecesOf(const QString &name)
{
    // There is at least one piece, even for an empty name, and the pieces joined give the name
    // again.
    QStringList pieces{QString()};
    for (qsizetype i = 0; i < name.size(); ++i) {
        const bool isCapital = i > 0 && name[i].isUpper() && name[i - 1].isLower();
        const bool follows = i > 0 && (name[i - 1] == u'_' || name[i - 1] == u' ');
        // Underscores stay with the piece before them: "a__b" gives "a__" and "b". A capital
        // starts a piece only after a small letter, so "HTTPServer" stays whole.
        if ((isCapital || follows) && name[i] != u'_')
            pieces.append(QString());
        pieces.last().append(name[i]);
    }
    return pieces;
}

// One size for all names: the largest in which nearly all of their pieces fit on a card.
void ErdPainter::Letters::fitFarNames(const ErdPainter &diagram, double scale)
{
    constexpr double smallest = 7, largest = 11; // pixels
    const QFontMetricsF metrics(title);
    QList<double> widths;
    for (int table = 0; table < diagram.model().tables.size(); ++table) {
        if (!diagram.layout().cards[table].isInSight())
            continue;
        double widest = 0;
        for (const QString &piece : piecesOf(oneLine(diagram.model().tables[table].name)))
            widest = std::max(widest, metrics.horizontalAdvance(piece));
        widths.append(widest);
    }
    // With no card in sight, the font keeps the title's size and nothing is squeezed.
    if (widths.isEmpty())
        return;
    // Of 100 widths this picks the 95th from below, so five wider ones at most cannot force small
    // letters on all the others. With a single card it is that card's own width.
    const auto nearlyAll = widths.begin() + (widths.size() - 1) * 19 / 20;
    std::nth_element(widths.begin(), nearlyAll, widths.end());
    const double room = (erd::cardWidth - edge) * scale;
    // The size in pixels of the window at which the chosen piece just fills a card. If it is 88
    // wide in letters of 11 and the room is 64, that is 8; at scale 0.4 the font then gets 20
    // units. The lower bound of 1 avoids dividing by zero where names are empty.
    const double fitting = title.pixelSize() * room / std::max(1.0, *nearlyAll);
    setSize(far, int(std::lround(std::clamp(fitting, smallest, largest) / scale)));
    constexpr double narrowest = 0.75;
    // Squeezing starts where the letters have reached their smallest size: a fitting size of 6
    // gives 6 / 7, about 0.86. Below 5.25 it stays at 0.75, and paintFarName cuts what is still
    // too wide.
    farSqueeze = std::clamp(fitting / smallest, narrowest, 1.0);
}

void ErdPainter::paintFarName(QPainter &painter, const QRectF &area, const QString &name,
                              const Letters &letters) const
{
    const QFontMetricsF metrics(letters.far);
    // Lines are measured before they are squeezed, so the room is widened by the same factor.
    const double width = (area.width() - edge) / letters.farSqueeze;
    const double lineHeight = letters.far.pixelSize() * 1.15;
    const int most = std::max(1, int(area.height() / lineHeight));
    QStringList lines;
    double used = width;
    for (const QString &piece : piecesOf(oneLine(name))) {
        const double wanted = metrics.horizontalAdvance(piece);
        // A piece joins the line while there is room: with a width of 100, pieces of 40 and 30
        // share a line, and one of 50 starts the next.
        if (!lines.isEmpty() && used + wanted <= width) {
            lines.last().append(piece);
            used += wanted;
        } else {
            lines.append(piece);
            used = wanted;
        }
    }
    if (lines.size() > most) {
        lines = lines.first(most);
        // The ellipsis tells that lines are missing. If it makes the last line too wide,
        // elidedText shortens that line below.
        lines.last().append(QChar(0x2026));
    }
    painter.setFont(letters.far);
    const QTransform before = painter.transform();
    painter.translate(area.center());
    painter.scale(letters.farSqueeze, 1);
    // The lines are centred as a block: three of height 20 have their middles at -20, 0 and 20
    // from the centre of the card.
    double y = baselineAt(-lineHeight * double(lines.size() - 1) / 2, letters.far);
    for (const QString &line : std::as_const(lines)) {
        const QString shown = metrics.elidedText(line, Qt::ElideRight, width);
        painter.drawText(QPointF(-metrics.horizontalAdvance(shown) / 2, y), shown);
        y += lineHeight;
    }
    painter.setTransform(before);
}

std::optional<ErdPainter::CutName> ErdPainter::cutNameAt(QPointF place, double scale) const
{
    const int table = m_layout->cardAt(place);
    if (table < 0)
        return {};
    const QRectF &area = m_layout->cards[table].area;
    const QString &name = m_model->tables[table].name;
    Letters letters;
    if (isFar(scale)) {
        letters.fitFarNames(*this, scale);
        const QFontMetricsF metrics(letters.far);
        const QStringList pieces = piecesOf(oneLine(name));
        // Each piece is counted as a line of its own, though paintFarName may put several on one.
        // The test is thus stricter than the drawing: a name that passes it is shown whole.
        const bool fits = pieces.size() * letters.far.pixelSize() * 1.15 <= area.height()
            && std::all_of(pieces.begin(), pieces.end(), [&](const QString &piece) {
                              return metrics.horizontalAdvance(piece) * letters.farSqueeze
                                  <= area.width() - edge;
                          });
        return fits ? std::nullopt : std::optional(CutName{name, area});
    }
    const double y = place.y() - area.top();
    if (y < headerHeight) {
        constexpr double start = 50; // behind check box and icon
        const bool fits = widthOf(oneLine(name), letters.title, 0) <= erd::cardWidth - edge - start;
        return fits ? std::nullopt : std::optional(CutName{name, headerOf(table, scale)});
    }
    // Rounding down matters between the header and the first row: half a row above it gives -1 and
    // so no hint, where a plain cast would give row 0.
    const int row = int(std::floor((y - erd::firstRow) / erd::rowHeight));
    const QList<ColumnSummary> &columns = m_model->tables[table].columns;
    if (row < 0 || row >= columns.size())
        return {};
    const ColumnSummary &column = columns[row];
    const double type = typeWidth(column, letters.typeLetter);
    // The same room as in paintRows: what the type takes is not there for the name.
    const bool hasName = widthOf(oneLine(column.name), letters.column, letters.columnLetter)
        <= erd::cardWidth - nameStart - edge - 4 - type;
    const bool hasType = widthOf(shownType(column), letters.type, letters.typeLetter) <= type + 0.1;
    if (hasName && hasType)
        return {};
    // A type counts as whole even though its length is never shown in the row. Only when it was
    // cut does the hint add it, then in full with its length.
    return CutName{hasType ? column.name : column.name + u": "_s + column.dataType,
                   QRectF(area.left(), area.top() + erd::firstRow + row * erd::rowHeight,
                          area.width(), erd::rowHeight)};
}
