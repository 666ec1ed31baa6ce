#pragma once

#include "account/backend_error.h"
#include "account/backend_settings.h"

#include <QCoroTask>
#include <QJsonArray>
#include <QJsonObject>
#include <QObject>

#include <chrono>

class QNetworkAccessManager;
class QNetworkReply;
class Translator;

// Whose name a client uses. Both throw BackendError.
class BackendTokens
{
public:
    virtual ~BackendTokens() = default;
    virtual QCoro::Task<QString> accessToken() = 0;
    // Another one, since the service did not take this one any more.
    virtual QCoro::Task<QString> tokenAfter(QString refused) = 0;
};

// Rows are sent and read for the signed-in user, or for anybody.
enum class ActFor { User, Anybody };

// Which rows of a table, and what of them:
//   TableRows rows(u"active_devices"_s);
//   rows.equal(u"is_login"_s, u"true"_s).columns = u"id"_s;
// Make it in the line before the co_await.
struct TableRows
{
    explicit TableRows(const QString &table)
        : table(table)
    { }
    TableRows &equal(const QString &column, const QString &value)
    {
        return filter(column, QStringLiteral("eq"), value);
    }
    TableRows &notEqual(const QString &column, const QString &value)
    {
        return filter(column, QStringLiteral("neq"), value);
    }
    TableRows &atLeast(const QString &column, const QString &value)
    {
        return filter(column, QStringLiteral("gte"), value);
    }

    QString table;
    QString columns = QStringLiteral("*");
    QString order = {}; // such as "created_at.desc.nullslast"
    int limit = 0; // 0: all of them
    std::chrono::seconds patience{}; // for each request; 0: the client's own
    // Tells apart rows that are equal in `order`.
    QString key = QStringLiteral("id");
    QList<std::pair<QString, QString>> filters = {};

private:
    TableRows &filter(const QString &column, const QString &operation, const QString &value)
    {
        filters.append({column, operation + QLatin1Char('.') + value});
        return *this;
    }
};

// Speaks to the account service. Everything throws BackendError, and ends within the client's
// patience a request; what is read or sent may take longer while it keeps moving, up to its limits.
class BackendClient : public QObject
{
    Q_OBJECT

public:
    // Without tokens nobody is signed in. The tokens outlive the client.
    BackendClient(const BackendSettings &settings, const Translator &translator,
                  BackendTokens *tokens);
    ~BackendClient() override;

    void setPatience(std::chrono::seconds patience) { m_patience = patience; }
    // What may be taken at most, however steadily it moves: the time of one request, and the size
    // of all rows that are read together.
    struct Limits
    {
        std::chrono::seconds time = std::chrono::minutes(10);
        qsizetype bytes = 256 * 1024 * 1024;
    };
    void setLimits(const Limits &limits) { m_limits = limits; }

    // All rows or an error, never a short list.
    QCoro::Task<QJsonArray> select(ActFor who, TableRows rows);

    // The new row, with the wanted columns. It is sent once and no more. Where a second copy would
    // do no harm, because the row has an id already, insertRepeatably() is quicker.
    QCoro::Task<QJsonObject> insert(ActFor who, TableRows into, QJsonObject row);
    QCoro::Task<QJsonObject> insertRepeatably(ActFor who, TableRows into, QJsonObject row);
    // Merged by the primary key; columns that are not sent keep their value.
    QCoro::Task<QJsonObject> upsert(ActFor who, TableRows into, QJsonObject row);

    // The rows that were changed or deleted: none is no error here.
    QCoro::Task<QJsonArray> update(ActFor who, TableRows rows, QJsonObject values);
    QCoro::Task<QJsonArray> remove(ActFor who, TableRows rows);

    // A request of the service's other half, which signs users in. It is never sent twice.
    struct AuthRequest
    {
        QByteArray method;
        QString path; // with its query
        QJsonObject body = {};
        ActFor who = ActFor::Anybody;
        std::chrono::seconds patience{}; // 0: the client's own
    };
    QCoro::Task<QJsonObject> auth(AuthRequest request);

private:
    struct Call;
    struct Received;
    struct Page
    {
        QJsonArray rows;
        int total = 0;
        qsizetype bytes = 0;
    };
    using Parameters = QList<std::pair<QString, QString>>;
    enum Sending { Once, Repeatably, Merging };

    QUrl address(const QString &path, const Parameters &query) const;
    QCoro::Task<Received> send(Call call);
    QCoro::Task<Received> sendWith(Call call, QString token);
    QNetworkReply *start(const Call &call, const QString &token);
    BackendError unreachable() const;
    QCoro::Task<Page> selectPage(ActFor who, TableRows rows, int offset);
    QCoro::Task<std::optional<QJsonArray>> selectAll(ActFor who, TableRows rows);
    QCoro::Task<QJsonArray> write(QByteArray method, ActFor who, TableRows rows, QJsonObject values,
                                  Sending sending);
    QCoro::Task<QJsonObject> writeOne(ActFor who, TableRows rows, QJsonObject row, Sending sending);

    const BackendSettings m_settings;
    const Translator &m_translator;
    BackendTokens *const m_tokens;
    std::chrono::seconds m_patience{15};
    Limits m_limits;
    // Made with the first request: making it takes longer than a start may.
    std::unique_ptr<QNetworkAccessManager> m_network;
};
