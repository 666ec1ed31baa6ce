#pragma once

#include <QJsonObject>
#include <QLatin1StringView>

// Reading the maps that forms and cloud sync hand to the repositories. A value of the wrong type
// throws StoreError, which names the key and never the value.

[[noreturn]] void throwWrongType(QLatin1StringView key);

QString requiredText(const QJsonObject &map, QLatin1StringView key);
QString optionalText(const QJsonObject &map, QLatin1StringView key, const QString &absent = {});

// Null in the map for a null text.
QJsonValue textOrNull(const QString &text);

// The map's "id", or a new one.
QString idOrNew(const QJsonObject &map);

// What is left of a map for its encrypted column when the keys with columns of their own are out.
QJsonObject without(QJsonObject map, std::initializer_list<QLatin1StringView> keys);

// The stored map with every value that the change names.
QJsonObject overlaid(QJsonObject stored, const QJsonObject &change);

QByteArray toJson(const QJsonObject &map);
