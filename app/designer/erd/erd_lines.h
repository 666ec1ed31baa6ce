#pragma once

#include "designer/erd/erd_layout.h"

// The path of each relation, empty where one of its cards is hidden: from the row of the foreign
// key to the row that it refers to, behind no card that nobody has moved.
QList<QPainterPath> erdLines(const ErdModel &model, const QList<ErdCard> &cards);
// The short way between two cards, whatever lies there.
QPainterPath erdDirectLine(const ErdRelation &relation, const QList<ErdCard> &cards);
