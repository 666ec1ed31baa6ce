#pragma once

#include <QList>
#include <QString>

#include <optional>

// The one table that a SELECT reads and what it shows of it, as its text says: the protocol names
// no tables. Names are as the catalogue has them.
struct SelectSource
{
    struct Item
    {
        bool isEveryColumn = false;
        QString column; // empty: computed
    };

    QString schema; // empty: not named
    QString table;
    QList<Item> items;

    // None when a row of the result may not be a row of one table.
    static std::optional<SelectSource> fromText(QStringView statement);
};
