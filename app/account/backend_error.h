#pragma once

#include <QString>

#include <exception>

// Why the account service did not do what it was asked. The text is for the user; it never quotes
// an address, a code or a token.
class BackendError : public std::exception
{
public:
    // Unreachable: nobody knows whether the service did it. SignedOut: it was not asked, since
    // nobody is signed in.
    enum Kind { Unreachable, Refused, SignedOut };

    BackendError(Kind kind, const QString &text, int status = 0, const QString &code = {})
        : kind(kind)
        , status(status)
        , code(code)
        , m_text(text.toUtf8())
    { }

    const char *what() const noexcept override { return m_text.constData(); }
    QString text() const { return QString::fromUtf8(m_text); }

    Kind kind;
    int status; // of HTTP, when refused
    QString code; // the service's own, when refused

private:
    QByteArray m_text;
};
