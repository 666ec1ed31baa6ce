#pragma once

#include "designer/erd/erd_model.h"
#include "flow/cancel_token.h"

#include <QPointF>

// The measures of the picture, in units of the canvas: a pixel at scale 1.
namespace erd {
inline constexpr int cardWidth = 220;
inline constexpr int columnStep = 320;
inline constexpr int cardGap = 80; // between two cards in one column
inline constexpr int margin = 20;
inline constexpr int rowHeight = 24;
inline constexpr int firstRow = 57; // from the top of a card
} // namespace erd

int erdCardHeight(const ErdTable &table);
// Where lines begin and end, from the top of the card.
int erdRowMiddle(int column);

// The columns of the grid that cards of these heights take.
int erdGridColumns(const QList<int> &heights);

// Fills the foot of the shortest column, the first one of several; the feet are the places of the
// next cards.
QPoint erdNextPlace(QList<int> &feet, int height);

// Places for the shown tables, the others have none: those that are joined lie near one another.
// The same tables have the same places on every machine. Once it is cancelled the rest is nowhere.
QList<std::optional<QPoint>> erdPlaces(const ErdModel &model, const QList<bool> &shown,
                                       const CancelToken &cancel);
