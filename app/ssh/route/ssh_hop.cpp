/*
 * Takes one server of a route from a connected socket to a usable SSH session through libssh. The
 * order is connect, hostKey for the caller to judge, logIn, then openForwardChannel towards the
 * next address; loadPrivateKey runs apart from the session and supplies the key for logIn. Steps
 * that talk to the server share the deadline m_stepEnd, which beginStep renews. Their errors pass
 * through fail, which puts a cancellation before whatever error it caused and throws RouteFailure.
 */
#include "ssh/route/ssh_hop.h"

#include "platform/typed_path.h"
#include "ssh/route/hop_loop.h"

#include <QFileInfo>
#include <QRegularExpression>

#include <sys/socket.h>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

// The last hop is the server itself: of three hops, 0 and 1 are jump hosts and 2 is not.
static bool isJumpHost(const RouteSpec &route, int hop)
{
    return hop + 1 < route.hops.size();
}

QString hopName(const RouteSpec &route, int hop)
{
    const RouteHop &server = route.hops[hop];
    return QLatin1String(isJumpHost(route, hop) ? "Jump host " : "SSH server ")
        + hostAndPort(server.host, server.port);
}

static QByteArray textOfKeyFile(const RouteSpec &route, int hop)
{
    const QString path = typedPath(route.hops[hop].login.keyFile);
    // False for a folder as well as for a missing path.
    if (!QFileInfo(path).isFile()) {
        throw RouteFailure(RouteError::Failed,
                           QLatin1String(isJumpHost(route, hop)
                                             ? "SSH Jump Host Private Key file not found at: "
                                             : "SSH Private Key file not found at: ")
                               + path);
    }
    const KeyFileText file = readKeyFile(path);
    if (!file.error.isEmpty())
        throw RouteFailure(RouteError::Failed, u"Failed to read key file: "_s + file.error);
    return file.text.toUtf8();
}

SshKey loadPrivateKey(const RouteSpec &route, int hop)
{
    const HopLogin &login = route.hops[hop].login;
    // An empty key makes logIn take the password way.
    if (login.method != HopLogin::Key)
        return {};
    const QByteArray text = login.keyText.isEmpty() ? textOfKeyFile(route, hop) : login.keyText;
    if (text.trimmed().isEmpty())
        throw RouteFailure(RouteError::Failed, u"Private key is empty"_s);
    // Has to come before the loop below, which would go through those rounds again for each
    // passphrase.
    if (wantsEndlessWork(text)) {
        throw RouteFailure(RouteError::Failed,
                           hopName(route, hop)
                               + ": The private key is protected by so many rounds that opening it "
                                 "would take very long"_L1);
    }
    // The null string at the end tries the key without a passphrase: two stored ones make up to
    // three attempts, and the first that opens the key wins.
    for (const QString &passphrase : login.passphrases + QStringList{QString()}) {
        if (SshKey key = parsePrivateKey(text, passphrase))
            return key;
    }
    throw RouteFailure(
        RouteError::Failed,
        hopName(route, hop) + ": "_L1
            + QLatin1String(text.contains("PRIVATE KEY")
                                ? "The private key cannot be opened: its passphrase is wrong or "
                                  "missing, or its format is not supported"
                                : "The private key has a format that is not supported"));
}

SshHop::SshHop(const RouteSpec &route, int hop, const CancelToken &cancel)
    : m_hop(route.hops[hop])
    , m_name(hopName(route, hop))
    , m_limit(route.stepLimit)
    , m_cancel(cancel)
    , m_session(ssh_new())
{
    if (!m_session)
        throw std::bad_alloc();
}

SshHop::~SshHop()
{
    // Frees the channels still open on the session too, so nobody may use one from
    // openForwardChannel after this.
    ssh_free(m_session);
}

// Each step has the whole time limit, however many messages it takes.
void SshHop::beginStep()
{
    // The library's timeout bounds its blocking calls, m_stepEnd the loops here that make several
    // calls.
    m_stepEnd = std::chrono::steady_clock::now() + m_limit;
    const long seconds = std::chrono::duration_cast<std::chrono::seconds>(m_limit).count();
    ssh_options_set(m_session, SSH_OPTIONS_TIMEOUT, &seconds);
}

void SshHop::fail(const QString &text, RouteError::Kind kind) const
{
    // Cancelling shuts the socket down, which the library reports as an ordinary connection error,
    // so this is asked first.
    if (m_cancel.isCancelled())
        throw RouteFailure(RouteError::Cancelled, u"Cancelled"_s);
    throw RouteFailure(kind, m_name + ": "_L1 + plainText(text));
}

void SshHop::failWithSessionError(RouteError::Kind kind) const
{
    // An error in the last 100 ms counts as a timeout: with a limit of 10 seconds, one after 9.95
    // does and one after 9.8 does not. The caller's kind is dropped here, since silence is no
    // refusal.
    if (std::chrono::steady_clock::now() >= m_stepEnd - 100ms) {
        const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(m_limit).count();
        fail(u"No answer within %1 seconds"_s.arg(seconds));
    }
    QString text = QString::fromUtf8(ssh_get_error(m_session));
    if (!ssh_get_serverbanner(m_session))
        fail(u"No SSH server answered there. "_s + text);
    // Turns "Received SSH_MSG_DISCONNECT: 2: Too many failures" into "Too many failures".
    static const QRegularExpression farewell(u"^Received SSH_MSG_DISCONNECT: \\d+: ?"_s);
    text.remove(farewell);
    // A server may hang up because it refused the log-in; then the refusal is the news, not the
    // closed connection.
    if (!ssh_is_connected(m_session) && !text.contains("denied"_L1))
        fail(u"The server closed the connection. "_s + text, kind);
    fail(text, kind);
}

// All key types that the library knows, the stored one first: the option replaces the whole list.
static QByteArray keyTypesFrom(const QString &storedType)
{
    // The first type that the server also has decides which key it shows, so the stored type must
    // lead or a known server could show a different key. "ecdsa-sha2-nistp256" moves to the front
    // and the others keep their order. A stored "ssh-rsa" equals no entry, hence the prefix test,
    // which moves both RSA signature types. An unknown type changes nothing.
    QStringList types{u"ssh-ed25519"_s,         u"ecdsa-sha2-nistp521"_s, u"ecdsa-sha2-nistp384"_s,
                      u"ecdsa-sha2-nistp256"_s, u"rsa-sha2-512"_s,        u"rsa-sha2-256"_s};
    const bool isRsa = storedType.contains("rsa"_L1);
    std::stable_partition(types.begin(), types.end(), [&](const QString &type) {
        return isRsa ? type.startsWith("rsa"_L1) : type == storedType;
    });
    return types.join(QLatin1Char(',')).toLatin1();
}

void SshHop::connect(Descriptor socket, const QString &storedKeyType)
{
    // A second number for the same connection: shutdown on it ends the session's traffic too, and
    // it stays ours when the library closes its own. With the library's number, a late cancel
    // could hit an unrelated file that got the number since.
    m_socket = Descriptor(fcntl(socket.number(), F_DUPFD_CLOEXEC, 0));
    // Not failWithSessionError, which measures against a deadline that beginStep has yet to set.
    if (!m_socket.isOpen())
        fail(QString::fromStdString(std::generic_category().message(errno)));
    // Captures the bare number, so m_socket must stay open as long as the watch can fire.
    m_watch = m_cancel.onCancel([copy = m_socket.number()] { shutdown(copy, SHUT_RDWR); });

    beginStep();
    // The host's name stays unset: its option refuses some names, and would read files in ~/.ssh.
    const bool off = false;
    const int number = socket.release();
    if (ssh_options_set(m_session, SSH_OPTIONS_PROCESS_CONFIG, &off) != SSH_OK
        || ssh_options_set(m_session, SSH_OPTIONS_FD, &number) != SSH_OK
        || ssh_options_set(m_session, SSH_OPTIONS_USER, m_hop.user.toUtf8().constData()) != SSH_OK
        || ssh_options_set(m_session, SSH_OPTIONS_HOSTKEYS, keyTypesFrom(storedKeyType).constData())
            != SSH_OK) {
        // The Descriptor has already let go of it, so nothing else would close it here.
        close(number);
        failWithSessionError();
    }
    // From here on the session owns the number.
    if (ssh_connect(m_session) != SSH_OK)
        failWithSessionError();
}

// Copies the bytes, because the library's buffer has to be freed by the library. Empty on failure.
static QByteArray hashOf(ssh_key key, ssh_publickey_hash_type type)
{
    unsigned char *hash = nullptr;
    size_t length = 0;
    if (ssh_get_publickey_hash(key, type, &hash, &length) != 0)
        return {};
    const QByteArray bytes(reinterpret_cast<char *>(hash), qsizetype(length));
    ssh_clean_pubkey_hash(&hash);
    return bytes;
}

HostKey SshHop::hostKey() const
{
    ssh_key received = nullptr;
    if (ssh_get_server_publickey(m_session, &received) != SSH_OK)
        failWithSessionError();
    const SshKey key(received);
    // Without padding, as OpenSSH prints it: 32 bytes make 43 characters instead of 44.
    const QByteArray sha256
        = hashOf(key.get(), SSH_PUBLICKEY_HASH_SHA256).toBase64(QByteArray::OmitTrailingEquals);
    return {m_hop.host, m_hop.port, nameOfType(key.get()),
            QString::fromLatin1(hashOf(key.get(), SSH_PUBLICKEY_HASH_MD5).toHex(':')),
            "SHA256:"_L1 + QString::fromLatin1(sha256)};
}

// What the server says to a log-in. The library would go on waiting behind its farewell.
template <typename Ask> int SshHop::answerTo(const Ask &ask) const
{
    // Repeating the same call after SSH_AUTH_AGAIN continues the request under way and sends no
    // second one. If the session ends or time runs out first, SSH_AUTH_AGAIN is returned, which
    // callers treat as failure.
    int result = SSH_AUTH_AGAIN;
    {
        EventLoop loop(m_session); // which lets nothing block
        result = ask();
        while (result == SSH_AUTH_AGAIN && !loop.sessionEnded()
               && std::chrono::steady_clock::now() < m_stepEnd) {
            loop.wait(100ms);
            result = ask();
        }
    }
    // The loop must be gone by now; openForwardChannel relies on calls that block.
    ssh_set_blocking(m_session, 1);
    return result;
}

// Returns only on success.
void SshHop::checkLogin(int result, const char *method) const
{
    if (result == SSH_AUTH_PARTIAL) {
        fail("The server wants a second log-in method besides the "_L1 + QLatin1String(method),
             RouteError::LoginRefused);
    }
    // Strict servers hang up on a wrong password, and count those who come again.
    const bool isRefused = result == SSH_AUTH_DENIED || !ssh_is_connected(m_session);
    if (result != SSH_AUTH_SUCCESS)
        failWithSessionError(isRefused ? RouteError::LoginRefused : RouteError::Failed);
}

void SshHop::logIn(ssh_key key)
{
    // One limit for the whole log-in: the password way and all its rounds of questions share it.
    beginStep();
    if (!key)
        return logInWithPassword();
    checkLogin(answerTo([&] { return ssh_userauth_publickey(m_session, nullptr, key); }), "key");
}

// Exactly one try: a server may lock out who sends a wrong password again and again.
void SshHop::logInWithPassword()
{
    // Servers usually deny this request, but their answer names the methods they accept, which
    // ssh_userauth_list needs. Some let the user in at once.
    const int offered = answerTo([&] { return ssh_userauth_none(m_session, nullptr); });
    if (offered == SSH_AUTH_SUCCESS)
        return;
    if (offered == SSH_AUTH_ERROR || offered == SSH_AUTH_AGAIN)
        failWithSessionError();

    const int methods = ssh_userauth_list(m_session, nullptr);
    const QByteArray password = m_hop.login.password.toUtf8();
    // Stays a refusal if the server offers neither method below.
    int result = offered;
    if (methods & SSH_AUTH_METHOD_PASSWORD) {
        result = answerTo(
            [&] { return ssh_userauth_password(m_session, nullptr, password.constData()); });
    } else if (methods & SSH_AUTH_METHOD_INTERACTIVE) {
        result = answerQuestions();
    }
    checkLogin(result, "password");
}

// Usual course: one hidden prompt arrives, the password is stored as its answer, the next call
// sends it and brings success, or a round without prompts and then success.
int SshHop::answerQuestions()
{
    bool answered = false;
    for (;;) {
        const int result
            = answerTo([&] { return ssh_userauth_kbdint(m_session, nullptr, nullptr); });
        // Rounds without prompts come back as SSH_AUTH_INFO, so answerTo's own deadline would not
        // stop a server that sends them endlessly.
        if (result != SSH_AUTH_INFO || std::chrono::steady_clock::now() >= m_stepEnd)
            return result;
        const int prompts = ssh_userauth_kbdint_getnprompts(m_session);
        // A last round without prompts is how some servers say yes.
        if (prompts <= 0)
            continue;
        char echo = 1;
        ssh_userauth_kbdint_getprompt(m_session, 0, &echo);
        // A password prompt stands alone and hides its input. A visible one asks for something
        // else, and a second one would get the same password again.
        if (prompts > 1 || echo || answered)
            fail(u"The server asks for more than a password"_s);
        answered = true;
        if (ssh_userauth_kbdint_setanswer(m_session, 0, m_hop.login.password.toUtf8().constData())
            != 0)
            return SSH_AUTH_ERROR;
    }
}

// The host name is resolved by this hop's server, not here. The channel belongs to the session,
// also when opening it fails.
ssh_channel SshHop::openForwardChannel(const QString &host, quint16 port)
{
    beginStep();
    const ssh_channel channel = ssh_channel_new(m_session);
    if (!channel
        || ssh_channel_open_forward(channel, host.toUtf8().constData(), port, "127.0.0.1", 0)
            != SSH_OK)
        failWithSessionError();
    return channel;
}
