#pragma once

#include <QString>

#include <optional>

// The user's second key to the vault: 16 symbols that are hard to mistake for one another, shown in
// groups of four. Typing it in lower case, with blanks or without dashes makes no difference.

QString generateRecoveryCode();
QString formatRecoveryCode(const QString &text);
QString stripRecoveryCode(const QString &text);

QString encryptWithRecoveryCode(const QString &text, const QString &code);
// Nothing when the code does not open the text.
std::optional<QString> decryptWithRecoveryCode(const QString &sealed, const QString &code);
