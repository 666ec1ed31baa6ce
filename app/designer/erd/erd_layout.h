#pragma once

#include "designer/erd/erd_grid.h"

#include <QPainterPath>

struct ErdCard
{
    QRectF area; // null until it has a place
    bool isShown = true;
    bool isMoved = false; // by hand

    bool isInSight() const { return isShown && !area.isNull(); }
};

// Where the cards of a model stand and how its lines run. Each step of arranging makes a new one.
struct ErdLayout
{
    QList<ErdCard> cards; // of the model's tables
    QList<QPainterPath> lines; // of its relations; empty where one of the ends is hidden

    QRectF bounds() const; // of all that is in sight
    bool hasMovedCards() const; // in sight
    int cardAt(QPointF place) const; // -1: none
    QList<bool> shown() const;
};

// All shown cards anew. Once it is cancelled the answer is of no use.
ErdLayout erdLaidOut(const ErdModel &model, const QList<bool> &shown, const CancelToken &cancel);

// Whether cards that appear may change the places of the others: only while none was moved by hand.
bool erdMayLayOutAnew(const ErdModel &model, const ErdLayout &before, const QList<bool> &shown);
// Nothing moves. A card that appears takes the place that it had, or one below the others.
ErdLayout erdWithShown(const ErdModel &model, const ErdLayout &before, const QList<bool> &shown);
ErdLayout erdWithMovedCard(const ErdModel &model, const ErdLayout &before, int table,
                           QPointF place);
// The same for a model that was read again: tables of before keep their places.
ErdLayout erdBroughtOver(const ErdModel &old, const ErdLayout &before, const ErdModel &now);
