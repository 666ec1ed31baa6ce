#include "sync/sealed_object.h"

#include "store/file/record_maps.h"
#include "store/vault/passphrase_cipher.h"

using namespace Qt::StringLiterals;

// Whoever knows nothing of it takes it for the column of that name, and so does no harm with it.
static constexpr auto idKey = "id"_L1;

QString sealObject(const QString &entryId, QJsonObject object, const QString &password)
{
    object[idKey] = entryId;
    return encryptWithPassphrase(QString::fromUtf8(toJson(object)), password);
}

std::optional<QJsonObject> openObject(const QJsonObject &row, QLatin1StringView column,
                                      const QString &password)
{
    auto object = decryptObjectWithPassphrase(row.value(column).toString(), password);
    if (!object)
        return std::nullopt;
    const QJsonValue entryId = object->take(idKey);
    if (!entryId.isUndefined() && entryId != row.value(idKey))
        return std::nullopt;
    return object;
}
