/*
 * Makes recovery codes from random bytes, brings typed ones into one form, and seals texts with
 * them through the passphrase cipher. Sealing and opening both strip the code first, so the dashes
 * and the case never become part of the key.
 */
#include "store/vault/recovery_code.h"

#include "store/vault/cipher.h"
#include "store/vault/passphrase_cipher.h"

// I, O, 0 and 1 are left out. The length of 32 matters to the even choice below.
static constexpr char alphabet[] = "ABCDEFGHJKLMNPQRSTUVWXYZ23456789";
static constexpr int symbols = 16;
static constexpr int groupSize = 4;

QString generateRecoveryCode()
{
    QString code;
    // 32 symbols divide the values of a byte evenly, so each is as likely as the others.
    for (const char byte : randomBytes(symbols))
        code.append(QLatin1Char(alphabet[uchar(byte) % 32]));
    return formatRecoveryCode(code);
}

QString stripRecoveryCode(const QString &text)
{
    QString code;
    for (const QChar symbol : text.toUpper()) {
        if ((symbol >= u'A' && symbol <= u'Z') || (symbol >= u'0' && symbol <= u'9'))
            code.append(symbol);
    }
    return code;
}

QString formatRecoveryCode(const QString &text)
{
    QString code = stripRecoveryCode(text);
    // Steps by five because each dash moves the rest along: 16 symbols get dashes at 4, 9 and 14
    // and become 19 characters. A last full group gets no dash behind it.
    for (qsizetype place = groupSize; place < code.size(); place += groupSize + 1)
        code.insert(place, u'-');
    return code;
}

QString encryptWithRecoveryCode(const QString &text, const QString &code)
{
    return encryptWithPassphrase(text, stripRecoveryCode(code));
}

std::optional<QString> decryptWithRecoveryCode(const QString &sealed, const QString &code)
{
    const QString text = decryptWithPassphrase(sealed, stripRecoveryCode(code));
    return text.isEmpty() ? std::nullopt : std::optional(text);
}
