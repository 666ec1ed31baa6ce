#pragma once

#include "testing/standins.h"

// Those of one of several running copies of the program, which share a file.
struct SharedPreferences : StandInPreferences
{
    explicit SharedPreferences(QHash<QString, QVariant> &file)
        : file(file)
    { }
    void refresh() override { values = file; }
    QString save() override
    {
        file = values;
        return {};
    }
    QHash<QString, QVariant> &file;
};
