#pragma once

#include "ssh/terminal/terminal_emulator.h"

#include <QFont>
#include <QHash>
#include <QImage>

// One row as it is drawn.
struct TerminalRowLook
{
    enum Cursor { None, Block, Frame };

    TerminalRow row;
    int selectedFrom = 0;
    int selectedTo = 0; // without this column
    int cursorColumn = 0;
    Cursor cursor = None;
    bool isInverse = false; // the whole screen is

    bool operator==(const TerminalRowLook &) const = default;
};

// Draws rows of a terminal into an image of device pixels. Remembers what each character looks
// like: a text library would need longer than a frame for a screen full of colours.
class TerminalPicture
{
public:
    explicit TerminalPicture(double devicePixelRatio);

    QSize cellSize() const { return m_cellSize; } // in device pixels
    void resize(int columns, int rows);
    void drawRow(int row, const TerminalRowLook &look, const std::vector<std::u32string> &accents);

    const QImage &image() const { return m_image; }

private:
    // How much of each pixel a character covers; pictures of many colours are kept as they are.
    struct Glyph
    {
        QImage image;
        bool isColored = false;
    };
    struct Colors
    {
        QRgb text;
        QRgb ground;
    };

    static Colors colorsOf(const TerminalStyle &style, bool isInverse);
    const Glyph &glyphOf(const TerminalCell &cell, const std::vector<std::u32string> &accents);
    Glyph drawGlyph(const QString &text, const TerminalStyle &style, int width) const;
    void fill(const QRect &area, QRgb color);
    void drawGlyphAt(const Glyph &glyph, QPoint place, QRgb color);
    void drawLines(const TerminalStyle &style, const QRect &cell, QRgb color);

    const double m_ratio;
    QFont m_font;
    QSize m_cellSize;
    int m_baseline = 0;
    QImage m_image;
    QHash<quint64, Glyph> m_glyphs;
};
