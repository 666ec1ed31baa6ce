/*
 * Checks and converts values of JSON maps. Text is read through requiredText, which throws for
 * anything but a string; optionalText first lets a missing or null value pass.
 */
#include "store/file/record_maps.h"

#include "store/file/local_store.h"

#include <QJsonDocument>

using namespace Qt::StringLiterals;

void throwWrongType(QLatin1StringView key)
{
    throw StoreError(u"The value of \"%1\" has the wrong type"_s.arg(key));
}

QString requiredText(const QJsonObject &map, QLatin1StringView key)
{
    const QJsonValue value = map.value(key);
    if (!value.isString())
        throwWrongType(key);
    return value.toString();
}

QString optionalText(const QJsonObject &map, QLatin1StringView key, const QString &absent)
{
    const QJsonValue value = map.value(key);
    // A number under the key still throws; only absence and null give the fallback.
    return value.isNull() || value.isUndefined() ? absent : requiredText(map, key);
}

QJsonValue textOrNull(const QString &text)
{
    return text.isNull() ? QJsonValue(QJsonValue::Null) : QJsonValue(text);
}

QString idOrNew(const QJsonObject &map)
{
    const QString id = optionalText(map, "id"_L1);
    return id.isNull() ? generateUuidV4() : id;
}

QJsonObject without(QJsonObject map, std::initializer_list<QLatin1StringView> keys)
{
    for (const QLatin1StringView key : keys)
        map.remove(key);
    return map;
}

QJsonObject overlaid(QJsonObject stored, const QJsonObject &change)
{
    // Works on a copy and replaces whole values, nested objects too: {a: 1, b: 2} with {b: 3, c:
    // 4} becomes {a: 1, b: 3, c: 4}.
    for (auto entry = change.begin(); entry != change.end(); ++entry)
        stored[entry.key()] = entry.value();
    return stored;
}

QByteArray toJson(const QJsonObject &map)
{
    return QJsonDocument(map).toJson(QJsonDocument::Compact);
}
