#pragma once

#include "testing/standins.h"

// Those of one of several running copies of the program, which share a file. A save writes what was
// set since the last one, and nothing else.
struct SharedPreferences : StandInPreferences
{
    explicit SharedPreferences(QHash<QString, QVariant> &file)
        : file(file)
    { }
    void setValue(const QString &name, const QVariant &value) override
    {
        StandInPreferences::setValue(name, value);
        changed.insert(name);
    }
    void refresh() override
    {
        const QHash<QString, QVariant> known = std::exchange(values, file);
        for (const QString &name : std::as_const(changed))
            StandInPreferences::setValue(name, known.value(name));
    }
    QString save() override
    {
        refresh();
        file = values;
        changed.clear();
        return {};
    }
    QHash<QString, QVariant> &file;
    QSet<QString> changed;
};
