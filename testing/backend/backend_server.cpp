/*
 * Answers requests as the account service would, and lets tests disturb it. handle() sends what
 * lies below /control/ to control(), which reads or changes the state of the server. Any other
 * request is recorded, matched with the first waiting fault for its path, and then answered,
 * spoiled or held back. Real answers come from m_signIn below /auth/ and from m_tables below
 * /rest/, the latter only with valid claims.
 */
#include "backend_server.h"

#include <QJsonDocument>
#include <QPointer>
#include <QTcpSocket>
#include <QTimer>

using namespace Qt::StringLiterals;

static constexpr int longestHead = 8 * 1024;

static void send(QTcpSocket *socket, const Reply &reply)
{
    QByteArray text = "HTTP/1.1 " + QByteArray::number(reply.status) + " Answer\r\n";
    for (const auto &[name, value] : reply.headers)
        text += name + ": " + value + "\r\n";
    // A 204 has no body by the rules of HTTP, so it goes without type and length. For the others
    // the length tells the client where the answer ends, as the connection stays open.
    if (reply.status != 204)
        text += "Content-Type: " + reply.type
            + "\r\nContent-Length: " + QByteArray::number(reply.body.size()) + "\r\n";
    socket->write(text + "\r\n" + reply.body);
}

BackendServer::BackendServer(const QString &key,
                             const QList<std::pair<QByteArray, QByteArray>> &database)
    : m_key(key)
    , m_signIn([this](const QString &address, const QString &code) {
        m_mailed[address].append(code);
        std::printf("The code for %s is %s\n", qPrintable(address), qPrintable(code));
        std::fflush(stdout);
    })
    , m_tables(database)
{ }

void BackendServer::handle(const Request &request, QTcpSocket *socket)
{
    if (request.path.startsWith(u"/control/")) {
        // Requests of the tests themselves are neither recorded nor hit by a fault, so even a
        // fault for "/" cannot lock a test out.
        send(socket, control(request));
        return;
    }
    record(request);
    answerWithFault(request, takeFault(request.path), socket);
}

void BackendServer::record(const Request &request)
{
    QJsonObject query;
    for (const auto &[name, value] : request.query)
        query.insert(name, value);
    m_requests.append(QJsonObject{{u"method"_s, QString::fromLatin1(request.method)},
                                  {u"path"_s, request.path},
                                  {u"query"_s, query},
                                  {u"body"_s, QString::fromUtf8(request.body)}});
}

BackendServer::Fault BackendServer::takeFault(const QString &path)
{
    for (auto fault = m_faults.begin(); fault != m_faults.end(); ++fault) {
        if (!path.startsWith(fault->path))
            continue;
        // Copied first, because erase() ends the life of the entry. A fault with times 2 goes to 1
        // and stays, then to 0 and is removed. One that starts with 0 goes to -1 and lasts until
        // "no-faults".
        const Fault taken = *fault;
        if (--fault->times == 0)
            m_faults.erase(fault);
        return taken;
    }
    return {};
}

void BackendServer::answerWithFault(const Request &request, const Fault &fault, QTcpSocket *socket)
{
    if (fault.kind == u"silent")
        return;
    if (fault.kind == u"status") {
        send(socket, refusal(fault.number, u"made_up"_s, u"The service refuses this"_s));
        return;
    }
    if (fault.kind == u"html") {
        send(socket, {200, "<html><body>Welcome to our hotel</body></html>", {}, "text/html"});
        return;
    }
    if (fault.kind == u"cut-before") {
        socket->disconnectFromHost();
        return;
    }
    // From here on the request has taken effect. With "cut-after" the data may have changed though
    // the client hears nothing, while "cut-before" hangs up before any work is done.
    const Reply reply = answer(request);
    if (fault.kind == u"cut-after") {
        socket->disconnectFromHost();
        return;
    }
    // The socket is deleted after it disconnects, which may happen before the answer is due. The
    // QPointer is null then and the answer is dropped.
    const auto sendLater = [place = QPointer(socket), reply] {
        if (place)
            send(place, reply);
    };
    if (fault.kind == u"held")
        m_held.append(sendLater);
    else if (fault.kind == u"delay")
        QTimer::singleShot(fault.number, this, sendLater);
    else
        send(socket, reply);
}

Reply BackendServer::answer(const Request &request)
{
    qsizetype head = request.path.size();
    for (const auto &[name, value] : request.query)
        head += name.size() + value.size();
    // The 4 stands for the colon, the space and the line end around each header. Above 8 * 1024 =
    // 8192 the answer is a page in HTML, not JSON.
    for (auto header = request.headers.cbegin(); header != request.headers.cend(); ++header)
        head += header.key().size() + header->size() + 4;
    if (head > longestHead)
        return {431, "<html>Request Header Fields Too Large</html>", {}, "text/html"};
    if (request.headers.value("apikey") != m_key.toUtf8())
        return refusal(401, u"no_api_key"_s, u"No API key found in request"_s);
    // The slash stays in what is passed on: "/auth/token" becomes "/token". Below /rest/ it is cut
    // off as well, so "/rest/item" becomes "item".
    if (request.path.startsWith(u"/auth/"))
        return m_signIn.answer(request, request.path.mid(5));
    if (!request.path.startsWith(u"/rest/"))
        return refusal(404, u"not_found"_s, u"There is no such address"_s);
    const auto claims = m_signIn.claims(request);
    return claims ? m_tables.answer(request, request.path.mid(6), *claims)
                  : refusal(401, u"PGRST301"_s, u"JWT expired"_s);
}

Reply BackendServer::control(const Request &request)
{
    const QJsonObject body = QJsonDocument::fromJson(request.body).object();
    const QString what = request.path.mid(9);
    const QString email = body.value(u"email"_s).toString();
    if (what == u"codes")
        return jsonReply(200, {{u"codes"_s, m_mailed.value(email)}});
    if (what == u"secrets")
        return jsonReply(200, {{u"secrets"_s, QJsonArray::fromStringList(m_signIn.secrets())}});
    if (what == u"requests")
        return jsonReply(200, {{u"requests"_s, m_requests}});
    if (what == u"account") {
        const QString id = m_signIn.addAccount(email, body.value(u"password"_s).toString());
        return jsonReply(200, {{u"id"_s, id}});
    }
    if (what == u"sessions")
        return jsonReply(200, {{u"count"_s, m_signIn.countSessions(email)}});
    if (what == u"factor") {
        const QString secret = m_signIn.addFactor(body.value(u"user"_s).toString());
        return jsonReply(200, {{u"secret"_s, secret}});
    }
    if (what == u"fault") {
        m_faults.append({body.value(u"path"_s).toString(), body.value(u"kind"_s).toString(),
                         body.value(u"times"_s).toInt(1), body.value(u"number"_s).toInt()});
    } else if (what == u"no-faults") {
        m_faults.clear();
    } else if (what == u"release") {
        // The list is emptied before the answers go out, so none can be sent twice.
        for (const auto &answerHeld : std::exchange(m_held, {}))
            answerHeld();
    } else if (what == u"end-sessions") {
        m_signIn.endSessions(email);
    } else if (what == u"expire-tokens") {
        m_signIn.expireTokens();
    } else if (what == u"most-rows") {
        m_tables.setMostRows(body.value(u"rows"_s).toInt());
    } else {
        return refusal(404, u"not_found"_s, u"There is no such control"_s);
    }
    return jsonReply(200, {});
}
