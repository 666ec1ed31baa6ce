#pragma once

#include "designer/erd/erd_layout.h"
#include "designer/erd/erd_themes.h"

class QPainter;

// How a diagram is drawn, wherever its cards stand.
struct ErdLook
{
    ErdTheme theme;
    QColor canvas; // below the cards; transparent in a PNG
    QString search; // cards without it in their names are dimmed
    bool isFile = false; // shows everything at any scale, and nothing to click

    bool operator==(const ErdLook &) const = default;
};

// Draws any part of a diagram with any QPainter, on any thread.
class ErdPainter
{
public:
    ErdPainter(std::shared_ptr<const ErdModel> model, std::shared_ptr<const ErdLayout> layout,
               ErdLook look);

    const ErdModel &model() const { return *m_model; }
    const ErdLayout &layout() const { return *m_layout; }
    const ErdLook &look() const { return m_look; }

    // The painter counts in units of the canvas, each `scale` pixels long. Of one table card and
    // lines can be left out.
    void paint(QPainter &painter, const QRectF &part, double scale, int without,
               const CancelToken &cancel) const;
    void paintOnly(QPainter &painter, int table, double scale) const;

    bool isFound(int table) const; // by the search
    QRectF headerOf(int table, double scale) const; // by which a card is moved
    QRectF checkBoxOf(int table, double scale) const; // null where it is not drawn

    struct CutName
    {
        QString name;
        QRectF area;
    };
    // The whole name at that place, when the picture has no room for it. With its type, when that
    // is what is cut off.
    std::optional<CutName> cutNameAt(QPointF place, double scale) const;

private:
    struct Colors;
    struct Letters;

    // So far away that cards show their names alone.
    bool isFar(double scale) const;
    Colors colors(bool isDimmed, double scale) const;
    void paintLines(QPainter &painter, const QRectF &part, double scale, int only,
                    int without) const;
    void paintCard(QPainter &painter, int table, const QRectF &part, double scale,
                   const Letters &letters, const Colors &colors) const;
    void paintHeader(QPainter &painter, int table, const Letters &letters,
                     const Colors &colors) const;
    void paintRows(QPainter &painter, int table, const QRectF &part, const Letters &letters,
                   const Colors &colors) const;
    void paintFarName(QPainter &painter, const QRectF &area, const QString &name,
                      const Letters &letters) const;
    void drawName(QPainter &painter, QPointF baseline, const QString &name, double width,
                  const QFont &font, double letterWidth) const;

    std::shared_ptr<const ErdModel> m_model;
    std::shared_ptr<const ErdLayout> m_layout;
    ErdLook m_look;
    QList<bool> m_isFound; // empty while nothing is searched for
};
