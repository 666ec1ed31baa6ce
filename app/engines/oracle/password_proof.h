#pragma once

#include <QByteArray>
#include <QHash>
#include <QString>

// How the server keeps a password, and its half of the key of this session.
struct PasswordVerifier
{
    static constexpr int plainType = 0x0b92;
    static constexpr int speedyType = 0x4815; // wants the derived key too

    int type = speedyType;
    QByteArray salt;
    int iterations = 4096;
    QByteArray sessionKey; // encrypted with the password
    QByteArray keySalt = QByteArray(16, '\0');
    int keyIterations = 1;

    // From the pairs of the server's first login answer.
    static PasswordVerifier fromPairs(const QHash<QString, QString> &pairs, int type);
};

// Proves to the server that the user knows the password, without sending it in the clear, and lets
// the server prove the same. All texts are hexadecimal digits.
class PasswordProof
{
public:
    // Throws an EngineError when the server's values are of no use.
    PasswordProof(const PasswordVerifier &verifier, const QString &password);
    ~PasswordProof();
    Q_DISABLE_COPY_MOVE(PasswordProof)

    const QByteArray &sessionKey() const { return m_sessionKey; }
    const QByteArray &speedyKey() const { return m_speedyKey; }
    const QByteArray &password() const { return m_password; }
    bool acceptsServer(const QByteArray &answer) const;

private:
    QByteArray m_key; // of both halves
    QByteArray m_sessionKey;
    QByteArray m_speedyKey;
    QByteArray m_password;
};
