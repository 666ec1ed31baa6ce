#pragma once

#include <QByteArray>

// What both sides of a login derive their keys with.
QByteArray oracleKey(int iterations, int size, const QByteArray &password, const QByteArray &salt);
// AES in CBC mode from a zero vector, whole blocks only.
QByteArray oracleEncrypted(const QByteArray &blocks, const QByteArray &key);
QByteArray oracleDecrypted(const QByteArray &blocks, const QByteArray &key);
// Filled up to whole blocks, by a whole one where there is nothing to fill.
QByteArray oraclePadded(QByteArray bytes);
