#pragma once

#include <QString>

#include <exception>

// Why the local store did not do what it was asked. The text never quotes a stored value.
class StoreError : public std::exception
{
public:
    explicit StoreError(const QString &text)
        : m_text(text.toUtf8())
    { }
    const char *what() const noexcept override { return m_text.constData(); }
    QString text() const { return QString::fromUtf8(m_text); }

private:
    QByteArray m_text;
};

// The device key is not in memory, so that nothing encrypted can be read or written.
class VaultLockedException : public StoreError
{
public:
    VaultLockedException();
};
