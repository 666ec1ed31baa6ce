#include "engines/mysql/mysql_link_guard.h"

#include <errmsg.h>
#include <mysql.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

#include <ma_pvio.h> // behind <mysql.h>

#include <sys/socket.h>

#include <cstring>

using namespace Qt::StringLiterals;

// How the library begins its own structure. Its header wants others that no package has.
struct TlsLink
{
    void *data;
    MARIADB_PVIO *pvio;
    SSL *session;
};

#ifdef MARIADB_TLS_VERIFY_OK
static constexpr char userData[] = "korvel";
#endif

// The ways of proving who one is that the server may choose from.
static void allowWays(st_mysql *link, bool encrypts)
{
    QByteArray ways = "mysql_native_password sha256_password caching_sha2_password client_ed25519 "
                      "parsec auth_gssapi_client";
#ifndef MARIADB_TLS_VERIFY_OK
    ways += " mysql_old_password"; // refused by the newer library
#endif
    if (encrypts)
        ways += " mysql_clear_password dialog"; // they send the password as it is
    mysql_options(link, MARIADB_OPT_RESTRICTED_AUTH, ways.constData());
}

MySqlLinkGuard::MySqlLinkGuard(st_mysql *link, const ServerLogin &login)
    : m_link(link)
    , m_security(login.security)
    , m_serverName(login.host.toUtf8())
{
    const my_bool encrypts = m_security != LinkSecurity::Plain;
    mysql_options(link, MYSQL_OPT_SSL_ENFORCE, &encrypts);
    allowWays(link, false);
    if (m_security >= LinkSecurity::KnownAuthority) {
        m_authorities.emplace(login);
        mysql_options(link, MYSQL_OPT_SSL_CA, m_authorities->path().constData());
    }
#ifdef MARIADB_TLS_VERIFY_OK
    // Without a judge of ours "do not check the name" means "check nothing".
    const my_bool judges = m_security >= LinkSecurity::Encrypted;
    if (judges) {
        mysql_optionsv(link, MARIADB_OPT_USERDATA, userData, this);
        mysql_optionsv(link, MARIADB_OPT_TLS_VERIFICATION_CALLBACK, judge);
    }
#else
    // The name that the library knows is the one that was dialled.
    const my_bool judges = m_security == LinkSecurity::KnownName && !login.route;
#endif
    mysql_options(link, MYSQL_OPT_SSL_VERIFY_SERVER_CERT, &judges);
}

// The capabilities of a server, behind its version and a part of the scramble; none when the bytes
// end before them.
static std::optional<unsigned> capabilitiesIn(QByteArrayView greeting)
{
    constexpr qsizetype header = 4;
    constexpr qsizetype sessionAndScramble = 4 + 8 + 1;
    const qsizetype versionEnd = greeting.indexOf('\0', header + 1);
    const qsizetype place = versionEnd + 1 + sessionAndScramble;
    if (versionEnd < 0 || greeting.size() < place + 2)
        return std::nullopt;
    return uchar(greeting[place]) | unsigned(uchar(greeting[place + 1])) << 8;
}

void MySqlLinkGuard::listen(int socket)
{
    constexpr qsizetype header = 4;
    constexpr char protocol = 10; // the first byte of each greeting
    char bytes[1024];
    const ssize_t size = recv(socket, bytes, sizeof bytes, MSG_PEEK | MSG_DONTWAIT);
    if (size < 0 && (errno == EAGAIN || errno == EINTR))
        return;
    if (size <= 0 || (size > header && bytes[header] != protocol)) {
        // An error, or no such server at all: the library tells why there is no log-in.
        m_greeting = Greeting::Welcome;
        return;
    }
    const std::optional<unsigned> capabilities = capabilitiesIn({bytes, size});
    if (!capabilities && size < ssize_t(sizeof bytes))
        return;
    const bool encrypts = capabilities.value_or(0) & CLIENT_SSL;
    if (!encrypts && m_security >= LinkSecurity::Encrypted) {
        m_greeting = Greeting::Refused;
        m_refusal = u"The server does not encrypt, and this connection asks for it."_s;
        return;
    }
    m_encrypts = encrypts && m_security != LinkSecurity::Plain;
    allowWays(m_link, m_encrypts);
    m_greeting = Greeting::Welcome;
}

static bool isFor(const QByteArray &name, SSL *session)
{
    const std::unique_ptr<X509, void (*)(X509 *)> certificate(SSL_get1_peer_certificate(session),
                                                              X509_free);
    return certificate
        && (X509_check_host(certificate.get(), name.constData(), size_t(name.size()), 0, nullptr)
                == 1
            || X509_check_ip_asc(certificate.get(), name.constData(), 0) == 1);
}

QString MySqlLinkGuard::otherName() const
{
    return u"The server's certificate is not for \"%1\"."_s.arg(QString::fromUtf8(m_serverName));
}

QString MySqlLinkGuard::faultOf(void *tls) const
{
    if (m_security < LinkSecurity::Encrypted)
        return {};
    if (!tls)
        return u"The server does not encrypt, and this connection asks for it."_s;
    SSL *const session = static_cast<TlsLink *>(tls)->session;
    const long chain = SSL_get_verify_result(session);
    if (m_security >= LinkSecurity::KnownAuthority && chain != X509_V_OK) {
        return u"The server's certificate is not trusted: %1."_s.arg(
            QLatin1StringView(X509_verify_cert_error_string(chain)));
    }
    if (m_security >= LinkSecurity::KnownName && !isFor(m_serverName, session))
        return otherName();
    return {};
}

#ifdef MARIADB_TLS_VERIFY_OK
// Between the hands that are shaken and the log-in.
int MySqlLinkGuard::judge(void *tls, unsigned)
{
    st_mysql *const link = static_cast<TlsLink *>(tls)->pvio->mysql;
    MySqlLinkGuard *guard = nullptr;
    mysql_get_optionv(link, MARIADB_OPT_USERDATA, const_cast<char *>(userData), &guard);
    guard->m_refusal = guard->faultOf(tls);
    // What is left here the library judges by itself.
    link->net.tls_verify_status
        = guard->m_refusal.isEmpty() ? MARIADB_TLS_VERIFY_OK : MARIADB_TLS_VERIFY_ERROR;
    return link->net.tls_verify_status;
}
#endif

void MySqlLinkGuard::check(bool isConnected)
{
    if (!m_refusal.isEmpty())
        throw EngineError(EngineError::ConnectFailed, m_refusal);
    if (!isConnected && mysql_errno(m_link) == CR_PLUGIN_NOT_ALLOWED) {
        // Which one it was the library does not tell.
        const QString text = u"The server wants a way of logging in that is not supported"_s;
        throw EngineError(EngineError::ConnectFailed,
                          m_encrypts ? text + u'.'
                                     : text
                                  + u" without encryption: the password itself would be sent. Turn "
                                    "SSL on."_s);
    }
#ifndef MARIADB_TLS_VERIFY_OK
    // The older library says so of the name alone.
    if (!isConnected && strstr(mysql_error(m_link), "Validation of SSL server certificate failed"))
        throw EngineError(EngineError::ConnectFailed, otherName());
#endif
    if (!isConnected)
        return;
    if (const QString fault = faultOf(m_link->net.pvio->ctls); !fault.isEmpty())
        throw EngineError(EngineError::ConnectFailed, fault);
}
