#pragma once

#include <QJsonObject>
#include <QString>

#include <optional>

// The objects in the account's rows, sealed under the master password. Each names the entry that it
// belongs to: else the account service could give one entry the details of another.

QString sealObject(const QString &entryId, QJsonObject object, const QString &password);

// Nothing for another password, and for what was sealed for another entry. Earlier versions and
// other programs name none.
std::optional<QJsonObject> openObject(const QJsonObject &row, QLatin1StringView column,
                                      const QString &password);
