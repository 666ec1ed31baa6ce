/*
 * Gives tests a source of tokens that signs in by password, and a way to compare a thrown
 * BackendError as a short text. Building a PasswordTokens adds its account to the test service;
 * the first accessToken() signs in and later calls return the kept token. tokenAfter() signs in
 * anew whatever token it is given, and signIns tells a test how often that happened.
 */
#pragma once

#include "testing/backend/test_account.h"
#include "testing/fixtures/standins.h"
#include "ui/ui_holders.h"

#include <QTest>

// Signs an account in by its password, as often as it is asked to.
class PasswordTokens : public BackendTokens
{
public:
    PasswordTokens(const QString &email, const Translator &translator)
        : email(email)
        , userId(TestBackend::instance().addAccount(email, testAccountPassword()))
        , m_client(testBackendSettings(), translator, nullptr)
    { }

    QCoro::Task<QString> accessToken() override
    {
        if (token.isEmpty())
            co_return co_await tokenAfter({});
        const QString current = token; // co_return would move a member away
        co_return current;
    }
    QCoro::Task<QString> tokenAfter(QString) override
    {
        // Counted before the request goes out, so a sign-in that fails counts as well.
        ++signIns;
        BackendClient::AuthRequest request{"POST", QStringLiteral("/token?grant_type=password")};
        request.body = {{QStringLiteral("email"), email},
                        {QStringLiteral("password"), testAccountPassword()}};
        const QJsonObject session = co_await m_client.auth(request);
        const QString next = session.value(QStringLiteral("access_token")).toString();
        // Reached only after an answer; when auth() throws, the earlier token stays.
        token = next;
        co_return next;
    }

    const QString email;
    const QString userId;
    // Once this is emptied, the next accessToken() signs in again.
    QString token;
    int signIns = 0;

private:
    BackendClient m_client;
};

// What a task throws, as "refused 403", "unreachable" or "signed out"; else an empty text.
template <typename T> QString failureOf(QCoro::Task<T> task)
{
    try {
        // The value of the task is dropped. An exception other than BackendError passes through to
        // the test.
        awaited(std::move(task));
    } catch (const BackendError &error) {
        if (error.kind == BackendError::Refused)
            return QStringLiteral("refused %1").arg(error.status);
        return error.kind == BackendError::Unreachable ? QStringLiteral("unreachable")
                                                       : QStringLiteral("signed out");
    }
    return {};
}
