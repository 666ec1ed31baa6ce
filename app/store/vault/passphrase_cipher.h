#pragma once

#include <QJsonObject>
#include <QString>

#include <optional>

// Seals texts under a password that a person knows. The form is stored on other devices and in the
// cloud, so it stays as it is. The password is taken exactly as typed.

// The empty text stays empty; an empty passphrase throws StoreError.
QString encryptWithPassphrase(const QString &text, const QString &passphrase);
// With a start vector of the caller's, 16 bytes that nobody can foresee.
QString encryptWithPassphrase(const QString &text, const QString &passphrase,
                              QByteArrayView startVector);

// The empty text for everything that does not open. A wrong passphrase passes once in 255 times
// with a garbled text: where the text is an object, use the next function.
QString decryptWithPassphrase(const QString &sealed, const QString &passphrase);
std::optional<QJsonObject> decryptObjectWithPassphrase(const QString &sealed,
                                                       const QString &passphrase);
