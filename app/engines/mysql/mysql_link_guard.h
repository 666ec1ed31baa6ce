#pragma once

#include "engines/authority_file.h"

struct st_mysql;

// Keeps a log-in from servers that should not have it: those that do not encrypt, or are not who
// the user wants. The library leaves out what it was asked for in ways that change with its
// version.
class MySqlLinkGuard
{
public:
    // Prepares a link that is not connected yet.
    MySqlLinkGuard(st_mysql *link, const ServerLogin &login);
    MySqlLinkGuard(const MySqlLinkGuard &) = delete;
    MySqlLinkGuard &operator=(const MySqlLinkGuard &) = delete;

    // What the server says first tells whether it can encrypt. To be called until it has heard
    // enough, before the library reads it and answers.
    enum class Greeting { Unheard, Welcome, Refused };
    Greeting greeting() const { return m_greeting; }
    void listen(int socket);

    // Behind the log-in. Throws when the link is not as wanted, or failed for a reason that the
    // library has no good words for.
    void check(bool isConnected);

private:
    static int judge(void *tls, unsigned flags);
    QString faultOf(void *tls) const;
    QString otherName() const; // the fault of a certificate for somebody else

    st_mysql *const m_link;
    const LinkSecurity m_security;
    const QByteArray m_serverName;
    std::optional<AuthorityFile> m_authorities;
    Greeting m_greeting = Greeting::Unheard;
    bool m_encrypts = false; // as soon as the log-in begins
    QString m_refusal; // why there was none, in words of ours
};
