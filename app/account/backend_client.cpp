#include "account/backend_client.h"

#include "account/account_log.h"
#include "flow/flow.h"
#include "flow/on_worker.h"
#include "ui/translator.h"

#include <QJsonDocument>
#include <QNetworkAccessManager>
#include <QNetworkReply>
#include <QTimer>

using namespace Qt::StringLiterals;

static constexpr int pageSize = 1000;

struct BackendClient::Call
{
    QByteArray method;
    QUrl address;
    ActFor who = ActFor::User;
    QByteArray body = {};
    QByteArray prefer = {};
    bool mayRepeat = true;
    std::chrono::seconds patience{};
};

struct BackendClient::Received
{
    int status = 0;
    // As they came. To put megabytes together, and to let go of them, would hold the window up.
    std::shared_ptr<QByteArrayList> parts = std::make_shared<QByteArrayList>();
    qsizetype bytes = 0;
    QByteArray range;
    QJsonDocument document = {};
};

// QNetworkAccessManager sends a request again, without a word, when the server hangs up before it
// answers. It cannot do that with a body that it can read only once.
class OneTimeBody : public QIODevice
{
public:
    OneTimeBody(const QByteArray &bytes, QObject *parent)
        : QIODevice(parent)
        , m_rest(bytes)
    {
        open(ReadOnly);
    }
    bool isSequential() const override { return true; }
    bool seek(qint64) override { return false; } // the base class would log a warning
    qint64 bytesAvailable() const override { return m_rest.size() + QIODevice::bytesAvailable(); }

protected:
    qint64 readData(char *data, qint64 most) override
    {
        const qint64 size = std::min<qint64>(most, m_rest.size());
        std::copy_n(m_rest.constData(), size, data);
        m_rest.remove(0, size);
        return size > 0 ? size : -1;
    }
    qint64 writeData(const char *, qint64) override { return -1; }

private:
    QByteArray m_rest;
};

BackendClient::BackendClient(const BackendSettings &settings, const Translator &translator,
                             BackendTokens *tokens)
    : m_settings(settings)
    , m_translator(translator)
    , m_tokens(tokens)
{ }

BackendClient::~BackendClient() = default;

BackendError BackendClient::unreachable() const
{
    return {BackendError::Unreachable, m_translator.translate(u"account_unreachable"_s)};
}

QUrl BackendClient::address(const QString &path, const Parameters &query) const
{
    // QUrlQuery would leave "+" as it is, which servers read as a blank.
    QByteArrayList parts;
    for (const auto &[name, value] : query)
        parts.append(QUrl::toPercentEncoding(name) + '=' + QUrl::toPercentEncoding(value));
    QString text
        = m_settings.address.toString(QUrl::FullyEncoded | QUrl::StripTrailingSlash) + path;
    if (!parts.isEmpty())
        text += u'?' + QString::fromLatin1(parts.join('&'));
    return QUrl(text, QUrl::StrictMode);
}

QNetworkReply *BackendClient::start(const Call &call, const QString &token)
{
    QNetworkRequest request(call.address);
    // The token must not follow a redirection to another host.
    request.setAttribute(QNetworkRequest::RedirectPolicyAttribute,
                         QNetworkRequest::ManualRedirectPolicy);
    request.setAttribute(QNetworkRequest::CookieLoadControlAttribute, QNetworkRequest::Manual);
    request.setAttribute(QNetworkRequest::CookieSaveControlAttribute, QNetworkRequest::Manual);
    request.setRawHeader("apikey", m_settings.key.toUtf8());
    if (!token.isEmpty())
        request.setRawHeader("Authorization", "Bearer " + token.toUtf8());
    if (!call.prefer.isEmpty())
        request.setRawHeader("Prefer", call.prefer);
    if (!call.body.isEmpty())
        request.setHeader(QNetworkRequest::ContentTypeHeader, u"application/json"_s);
    if (!m_network)
        m_network = std::make_unique<QNetworkAccessManager>();
    if (call.mayRepeat)
        return m_network->sendCustomRequest(request, call.method, call.body);

    request.setAttribute(QNetworkRequest::DoNotBufferUploadDataAttribute, true);
    request.setHeader(QNetworkRequest::ContentLengthHeader, call.body.size());
    // On a connection of its own: a shared one may have been closed by the server meanwhile.
    auto *network = new QNetworkAccessManager(m_network.get());
    auto *body = new OneTimeBody(call.body, network);
    QNetworkReply *reply = network->sendCustomRequest(request, call.method, body);
    connect(reply, &QNetworkReply::finished, network, &QObject::deleteLater);
    return reply;
}

// Whether what came is whole: a status of HTTP alone says nothing about that.
static bool isWhole(QNetworkReply::NetworkError error)
{
    const bool isOfContent
        = error > QNetworkReply::UnknownProxyError && error <= QNetworkReply::UnknownContentError;
    return error == QNetworkReply::NoError || isOfContent
        || error == QNetworkReply::ProtocolInvalidOperationError // status 400
        || error >= QNetworkReply::InternalServerError;
}

QCoro::Task<BackendClient::Received> BackendClient::sendWith(Call call, QString token)
{
    const Answer<Received> finished;
    QNetworkReply *reply = start(call, token);
    const auto received = std::make_shared<Received>();
    const auto take = [reply, received] {
        received->parts->append(reply->readAll());
        received->bytes += received->parts->last().size();
    };
    connect(reply, &QNetworkReply::readyRead, this, [reply, received, take, most = m_limits.bytes] {
        take();
        if (received->bytes <= most)
            return;
        qCWarning(accountLog, "An answer of the account service has no end");
        reply->abort();
    });
    connect(reply, &QNetworkReply::finished, this, [reply, received, take, finished] {
        if (reply->isOpen()) // else it was given up
            take();
        if (isWhole(reply->error())) {
            received->status = reply->attribute(QNetworkRequest::HttpStatusCodeAttribute).toInt();
            received->range = reply->rawHeader("Content-Range");
            finished.give(*received);
        } else {
            finished.give({});
        }
        reply->deleteLater();
    });
    connect(reply, &QObject::destroyed, [finished] { finished.give({}); });
    // Qt's own time-out only watches for silence.
    const auto patience = call.patience.count() > 0 ? call.patience : m_patience;
    auto *timeOut = new QTimer(reply);
    connect(timeOut, &QTimer::timeout, reply, &QNetworkReply::abort);
    timeOut->start(patience);
    // Thousands of rows, or a long text, take longer on a slow line, and may as long as they keep
    // moving.
    const auto progress
        = call.method == "GET" ? &QNetworkReply::downloadProgress : &QNetworkReply::uploadProgress;
    connect(reply, progress, timeOut, [timeOut] { timeOut->start(); });
    QTimer::singleShot(m_limits.time, reply, &QNetworkReply::abort);
    co_return co_await finished.wait();
}

QCoro::Task<BackendClient::Received> BackendClient::send(Call call)
{
    const bool isForUser = call.who == ActFor::User;
    if (isForUser && !m_tokens)
        throw BackendError(BackendError::SignedOut, u"Auth session missing!"_s);
    QString token;
    if (isForUser)
        token = co_await whileAlive(this, m_tokens->accessToken());
    Received answer = co_await whileAlive(this, sendWith(call, token));
    if (answer.status == 401 && isForUser) {
        token = co_await whileAlive(this, m_tokens->tokenAfter(token));
        answer = co_await whileAlive(this, sendWith(call, token));
    }
    const bool isDone = answer.status >= 200 && answer.status < 300;
    if (isDone && answer.bytes == 0)
        co_return answer;
    // Only the service itself answers in JSON: neither a server before it nor a hotel's page does.
    const auto parse = [parts = answer.parts] {
        const QByteArray body = std::exchange(*parts, {}).join();
        return QJsonDocument::fromJson(body);
    };
    if (answer.bytes > 64 * 1024)
        answer.document = co_await whileAlive(this, onWorker(parse));
    else
        answer.document = parse();
    if (isDone && !answer.document.isNull())
        co_return answer;
    const QJsonObject error = answer.document.object();
    const QString text = error.value("message"_L1).toString();
    // A server before the service says that, also in a page of its own, and will each time.
    if (answer.status == 413 && text.isEmpty())
        throw BackendError(BackendError::Refused, m_translator.translate(u"account_too_large"_s),
                           answer.status);
    if (answer.status < 400 || text.isEmpty()) {
        qCInfo(accountLog, "The account service does not answer (status %d)", answer.status);
        throw unreachable();
    }
    throw BackendError(BackendError::Refused, text, answer.status,
                       error.value("code"_L1).toString());
}

QCoro::Task<QJsonObject> BackendClient::auth(AuthRequest request)
{
    Call call{request.method, address(m_settings.authPath + request.path, {}), request.who};
    call.patience = request.patience;
    // Also where there is nothing to say: without a body it could be sent twice.
    call.body = QJsonDocument(request.body).toJson(QJsonDocument::Compact);
    call.mayRepeat = false;
    const Received answer = co_await send(call);
    co_return answer.document.object();
}

QCoro::Task<BackendClient::Page> BackendClient::selectPage(ActFor who, TableRows rows, int offset)
{
    Parameters query{{u"select"_s, rows.columns}};
    query += rows.filters;
    const QString key = rows.key + ".asc"_L1;
    query.append({u"order"_s, rows.order.isEmpty() ? key : rows.order + u',' + key});
    query.append({u"limit"_s, QString::number(rows.limit > 0 ? rows.limit : pageSize)});
    if (offset > 0)
        query.append({u"offset"_s, QString::number(offset)});
    Call call{"GET", address(m_settings.tablesPath + u'/' + rows.table, query), who};
    call.prefer = "count=exact";
    call.patience = rows.patience;
    const Received answer = co_await send(call);
    bool isNumber = false;
    const int total = answer.range.mid(answer.range.indexOf('/') + 1).toInt(&isNumber);
    if (!answer.document.isArray() || !isNumber)
        throw unreachable();
    co_return Page{answer.document.array(), total, answer.bytes};
}

// Nothing when rows came or went meanwhile, or fewer come than there are.
QCoro::Task<std::optional<QJsonArray>> BackendClient::selectAll(ActFor who, TableRows rows)
{
    Page first = co_await selectPage(who, rows, 0);
    QJsonArray all = first.rows;
    qsizetype bytes = first.bytes;
    while (all.size() < first.total) {
        // Each page begins with the last row of the one before: had rows moved, another would stand
        // there.
        const Page next = co_await selectPage(who, rows, std::max(0, int(all.size()) - 1));
        if (next.total != first.total || next.rows.size() < 2 || next.rows.first() != all.last())
            co_return std::nullopt;
        bytes += next.bytes;
        if (bytes > m_limits.bytes)
            throw unreachable();
        for (qsizetype place = 1; place < next.rows.size(); ++place)
            all.append(next.rows[place]);
    }
    co_return all;
}

QCoro::Task<QJsonArray> BackendClient::select(ActFor who, TableRows rows)
{
    if (rows.limit > 0) {
        const Page page = co_await selectPage(who, rows, 0);
        co_return page.rows;
    }
    for (int attempt = 0; attempt < 3; ++attempt) {
        try {
            const auto all = co_await selectAll(who, rows);
            if (all)
                co_return *all;
        } catch (const BackendError &error) {
            if (error.status != 416) // the rows of this page have gone
                throw;
        }
    }
    throw unreachable();
}

QCoro::Task<QJsonArray> BackendClient::write(QByteArray method, ActFor who, TableRows rows,
                                             QJsonObject values, Sending sending)
{
    Parameters query{{u"select"_s, rows.columns}};
    query += rows.filters;
    Call call{method, address(m_settings.tablesPath + u'/' + rows.table, query), who};
    if (!values.isEmpty())
        call.body = QJsonDocument(values).toJson(QJsonDocument::Compact);
    call.prefer = "return=representation";
    call.patience = rows.patience;
    if (sending == Merging)
        call.prefer += ",resolution=merge-duplicates";
    call.mayRepeat = sending != Once;
    const Received answer = co_await send(call);
    if (!answer.document.isArray())
        throw unreachable();
    co_return answer.document.array();
}

QCoro::Task<QJsonObject> BackendClient::writeOne(ActFor who, TableRows rows, QJsonObject row,
                                                 Sending sending)
{
    const QJsonArray written = co_await write("POST", who, rows, row, sending);
    co_return written.first().toObject();
}

QCoro::Task<QJsonObject> BackendClient::insert(ActFor who, TableRows into, QJsonObject row)
{
    return writeOne(who, into, row, Once);
}

QCoro::Task<QJsonObject> BackendClient::insertRepeatably(ActFor who, TableRows into,
                                                         QJsonObject row)
{
    return writeOne(who, into, row, Repeatably);
}

QCoro::Task<QJsonObject> BackendClient::upsert(ActFor who, TableRows into, QJsonObject row)
{
    return writeOne(who, into, row, Merging);
}

QCoro::Task<QJsonArray> BackendClient::update(ActFor who, TableRows rows, QJsonObject values)
{
    return write("PATCH", who, rows, values, Repeatably);
}

QCoro::Task<QJsonArray> BackendClient::remove(ActFor who, TableRows rows)
{
    return write("DELETE", who, rows, {}, Repeatably);
}
