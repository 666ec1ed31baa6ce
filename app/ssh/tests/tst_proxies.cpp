/*
 * Checks the SOCKS5 and HTTP CONNECT handshakes of connectThroughProxy() byte for byte against a
 * local server that follows a script. A data row names the proxy, the target, the server's steps
 * and the expected error. followsTheProxy() points the proxy at the server's port and connects to
 * the target's port 5432. It then either reads the rest of the stream, which must be exactly
 * "hello", or compares the message of the RouteFailure thrown. Since "hello" follows directly on
 * the proxy's reply, a handshake that read too far or not far enough would show.
 */
#include "ssh/route/route_socket.h"
#include "testing/servers/scripted_server.h"

#include <QTest>

#include <poll.h>
#include <sys/socket.h>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;
using Step = ScriptedServer::Step;

// Steps are seen from the proxy's side: Expect is what the client must send, Send is what the
// proxy replies.
static Step expect(const QByteArray &bytes)
{
    return {Step::Expect, bytes};
}

static Step answer(const QByteArray &bytes)
{
    return {Step::Send, bytes};
}

static QByteArray hex(const char *bytes)
{
    return QByteArray::fromHex(bytes);
}

// The rest of the connection, once the proxy has hung up.
static QByteArray readAll(const Descriptor &socket)
{
    QByteArray all;
    char buffer[100];
    pollfd polled{socket.number(), POLLIN, 0};
    // Waits up to five seconds for each piece. A timeout, a closed connection and an error all end
    // the loop, and the caller then compares whatever has arrived.
    while (poll(&polled, 1, 5000) > 0) {
        const ssize_t got = recv(socket.number(), buffer, sizeof buffer, 0);
        if (got <= 0)
            break;
        all.append(buffer, got);
    }
    return all;
}

class TestProxies : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void followsTheProxy_data()
    {
        QTest::addColumn<ProxySpec>("proxy");
        QTest::addColumn<QString>("target");
        QTest::addColumn<QList<Step>>("script");
        QTest::addColumn<QString>("error"); // empty: "hello" arrives

        // Host and port stay empty here; followsTheProxy() fills them in once the server is
        // listening.
        const ProxySpec socks{ProxySpec::Socks5, {}, 0, {}, {}};
        ProxySpec socksUser = socks;
        socksUser.user = "me";
        socksUser.password = "pä ";
        const Step greeting = expect(hex("050100"));
        const Step noLogIn = answer(hex("0500"));
        // 0b is the length of "db.internal", 11 bytes, and 1538 is port 5432 in hexadecimal, high
        // byte first.
        const Step connectName = expect(hex("050100030b") + "db.internal" + hex("1538"));
        const Step connected = answer(hex("05000001000000000000"));
        const Step hello = answer("hello");
        // Lengths count UTF-8 bytes, not characters: "pä " is 70 c3 a4 20, hence 04. Its trailing
        // space belongs to the password.
        const Step logIn = expect(hex("0102") + "me" + hex("0470c3a420"));
        const Step end{Step::Close};
        const auto add = [](const char *name, const ProxySpec &proxy, const char *target,
                            const QList<Step> &script, const QString &error = {}) {
            QTest::newRow(name) << proxy << QString::fromLatin1(target) << script << error;
        };

        add("a name", socks, "db.internal", {greeting, noLogIn, connectName, connected, hello});
        // An IPv4 target is sent as four raw bytes, not as a name. The reply carries a name of 0a,
        // or 10, bytes plus a two-byte port, all of which must be skipped before "hello".
        add("IPv4", socks, "10.1.2.3",
            {greeting, noLogIn, expect(hex("050100010a0102031538")),
             answer(hex("050000030a") + "0123456789" + hex("0000") + "hello")});
        // The reply's IPv6 address and port take 16 + 2 = 18 bytes.
        add("IPv6", socks, "::1",
            {greeting, noLogIn, expect(hex("05010004000000000000000000000000000000011538")),
             answer(hex("05000004") + QByteArray(18, 'x') + "hello")});
        add("log-in", socksUser, "db.internal",
            {expect(hex("05020002")), answer(hex("0502")), logIn, answer(hex("0100")), connectName,
             connected, hello});
        // With a user set, the client offers both methods; when the proxy picks 00 it must go
        // straight on to the connect request.
        add("log-in not wanted", socksUser, "db.internal",
            {expect(hex("05020002")), noLogIn, connectName, connected, hello});
        // The zero byte is built as QByteArray(1, 0), since a string literal would end at it.
        // Replies arriving in pieces must be put together, not taken for broken ones.
        QList<Step> slowly{
            greeting, answer("\x05"), {Step::Wait, {}, 5}, answer(QByteArray(1, 0)), connectName};
        for (const char byte : hex("05000001000000000000") + "hello")
            slowly << answer(QByteArray(1, byte)) << Step{Step::Wait, {}, 1};
        add("byte by byte", socks, "db.internal", slowly);

        // The "H" of a server that does not speak SOCKS is byte 72, the number in the message.
        add("version", socks, "x", {greeting, answer("HT")},
            "Invalid SOCKS5 version in greeting: 72");
        add("log-in missing", socks, "x", {greeting, answer(hex("0502"))},
            "SOCKS5 server requires authentication but none provided");
        add("log-in refused", socksUser, "x",
            {expect(hex("05020002")), answer(hex("0502")), logIn, answer(hex("0101"))},
            "SOCKS5 authentication failed (status: 1)");
        add("no method", socks, "x", {greeting, answer(hex("05ff"))},
            "SOCKS5 server rejected all authentication methods");
        // The proxy picks method 1, which the client did not offer.
        add("other method", socks, "x", {greeting, answer(hex("0501"))},
            "Unsupported SOCKS5 authentication method: 1");
        add("reply's version", socks, "x", {greeting, noLogIn, answer(hex("04000001"))},
            "Invalid SOCKS5 version in connect response: 4");
        // The status is reported from the first four bytes; the script sends no address after
        // them.
        add("target refused", socks, "x", {greeting, noLogIn, answer(hex("05050001"))},
            "SOCKS5 connection failed (status: 5)");
        add("reply's address", socks, "x", {greeting, noLogIn, answer(hex("05000002"))},
            "Unsupported address type in SOCKS5 response: 2");
        add("hung up", socks, "x", {greeting, noLogIn, expect(hex("0501000301781538")), end},
            "Socket closed during proxy handshake");
        // The greeting has three bytes, so a server waiting for 100 stays silent until the
        // one-second limit of RouteWait ends the attempt.
        add("silence", socks, "x", {greeting, expect(QByteArray(100, 'x'))},
            "Proxy p: No answer within 1 seconds");
        // SOCKS5 gives a length one byte, so 255 is the most it can state. 256 must fail by
        // itself, which is why the script is empty.
        const QByteArray longName(256, 'h');
        add("name too long", socks, longName.constData(), {},
            "Host name is too long: "_L1 + QString::fromLatin1(longName));
        ProxySpec longUser = socksUser;
        longUser.user = QString(256, 'u');
        add("user too long", longUser, "x", {},
            "SOCKS5 user name or password is longer than 255 bytes");

        const ProxySpec http{ProxySpec::Http, {}, 0, {}, {}};
        ProxySpec httpUser = http;
        httpUser.user = "me";
        // Leaves out the closing blank line, so that a row can add the log-in header before it.
        const QByteArray request
            = "CONNECT db.internal:5432 HTTP/1.1\r\nHost: db.internal:5432\r\n";
        add("HTTP", http, "db.internal",
            {expect(request + "\r\n"), answer("HTTP/1.0 200 OK\r\nA: b\r\n\r\nhello")});
        // The header's end is split after its third byte, across a pause, and must still be
        // recognised. The status line also lacks a reason, and the empty password still leaves the
        // colon after "me" in the encoded log-in.
        add("HTTP log-in, no reason", httpUser, "db.internal",
            {expect(request + "Proxy-Authorization: Basic bWU6\r\n\r\n"),
             answer("HTTP/1.1 200\r\n\r"),
             {Step::Wait, {}, 5},
             answer("\nhello")});
        // An IPv6 address needs brackets to set it apart from the port, and 204 shows that success
        // is not limited to 200.
        add("HTTP IPv6", http, "2001:db8::5",
            {expect("CONNECT [2001:db8::5]:5432 HTTP/1.1\r\nHost: [2001:db8::5]:5432\r\n\r\n"),
             answer("HTTP/1.1 204 Fine\r\n\r\nhello")});
        // The "200" in a later header must not pass for the status. In the message the escape
        // character and carriage returns are gone, and byte e9 is read as Latin-1.
        add("HTTP refused", http, "x",
            {answer("HTTP/1.1 407 Log in\r\nX-Limit: max 200 per \x1b[1mhour\xe9\r\n\r\n")},
            QString::fromLatin1("HTTP Proxy connection failed:\n"
                                "HTTP/1.1 407 Log in\nX-Limit: max 200 per [1mhour\xe9"));
        // A reply that goes on without a blank line must be given up, not collected forever.
        add("HTTP without end", http, "x", {answer(QByteArray(40'000, 'x'))},
            "HTTP Proxy connection failed:\nthe reply's header has no end");
        // A line break in the host would add a header of its own to the request, so such a name is
        // refused.
        add("a header in the host", http, "x\r\nCookie:1", {}, "Invalid host name: x\nCookie:1");
    }

    void followsTheProxy()
    {
        QFETCH(ProxySpec, proxy);
        QFETCH(QString, target);
        QFETCH(QList<Step>, script);
        QFETCH(QString, error);
        ScriptedServer server(script);
        // Found as "localhost", which is often ::1 first, where nobody listens.
        proxy.host = u"localhost"_s;
        proxy.port = server.port();
        RouteWait wait(u"Proxy p"_s, 1s, CancelToken());
        try {
            const Descriptor socket = connectThroughProxy(proxy, target, 5432, wait);
            // Reached when the connection succeeds, so a row that expects an error fails here. In
            // the same way, an unwanted failure is compared with an empty text below.
            QCOMPARE(error, QString());
            QCOMPARE(readAll(socket), "hello");
        } catch (const RouteFailure &failure) {
            QCOMPARE(QString::fromUtf8(failure.what()), error);
        }
        // After an error the client may leave in the middle of the script, so the bytes received
        // are judged for successful rows alone.
        if (error.isEmpty())
            QCOMPARE(server.unexpected(), QByteArray());
    }
};

QTEST_GUILESS_MAIN(TestProxies)
#include "tst_proxies.moc"
