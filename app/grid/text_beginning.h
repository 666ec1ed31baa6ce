#pragma once

#include "engines/result_table.h"

#include <QObject>
#include <QtQml/qqmlregistration.h>

// As much of a text as a view lays out within a frame, since a value or a statement may have
// megabytes.
class TextBeginning
{
    Q_GADGET
    QML_VALUE_TYPE(textBeginning)
    Q_PROPERTY(QString text MEMBER text)
    Q_PROPERTY(QString extent MEMBER extent)

public:
    static constexpr qsizetype longest = 10'000;

    QString text;
    QString extent; // how much that is of the whole; empty where it is all and needs no word
};

// Begins texts for views.
class TextBeginnings : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    Q_INVOKABLE static TextBeginning of(const QString &text);
    // Names the size of bytes in any case.
    static TextBeginning of(const CellView &cell);
};
