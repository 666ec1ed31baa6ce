#pragma once

#include <QString>

#include <optional>

// The moment in microseconds since 1970, for times of the account service and of the local store.
// Nothing for a text that is no time. A time without a zone is one of UTC.
std::optional<qint64> cloudMoment(const QString &text);

// Whether both texts are times, and the same one.
bool isSameMoment(const QString &one, const QString &other);
bool isBefore(const QString &one, const QString &other);
