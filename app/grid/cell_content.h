#pragma once

#include "engines/result_table.h"

#include <QObject>
#include <QtQml/qqmlregistration.h>

// One value as the dialog of a cell shows it, and whether it can be typed there.
class CellContent
{
    Q_GADGET
    QML_VALUE_TYPE(cellContent)
    Q_PROPERTY(QString text MEMBER text)
    Q_PROPERTY(QString extent MEMBER extent)
    Q_PROPERTY(bool isNull MEMBER isNull)
    Q_PROPERTY(bool isTypable MEMBER isTypable)
    Q_PROPERTY(bool takesLines MEMBER takesLines)

public:
    QString text; // with line feeds for line ends
    QString extent; // how much of the value that is; empty where it is all
    bool isNull = false;
    // False for what is too long for a text field, and for what would come back changed.
    bool isTypable = true;
    bool takesLines = true; // no number, date or truth value does
    bool endsLinesWithCrLf = false; // all of them
};

CellContent contentOf(const CellView &cell);
