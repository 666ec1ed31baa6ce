#pragma once

#include <QJsonArray>
#include <QJsonObject>
#include <QProcess>
#include <QUrl>

// The account service of a test program, started at the first call, and its controls. Each control
// waits until the service has obeyed; none of them throws.
class TestBackend
{
public:
    static TestBackend &instance();
    ~TestBackend();

    QUrl url() const { return m_url; }
    QString key() const { return m_key; }
    // The variables that lead a program to this service.
    QStringList environment() const { return m_environment; }

    // The codes mailed to an address, the latest last.
    QStringList codes(const QString &email);
    // An account that signs in with a password, in place of an earlier one. Answers its user id.
    QString addAccount(const QString &email, const QString &password);
    // An authenticator for a user. Answers its key, as oathtool takes it.
    QString addFactor(const QString &userId);
    int countSessions(const QString &email);
    void endSessions(const QString &email);
    void expireTokens();
    void setMostRows(int rows);

    // The first code, token, setup key or address of any user that stands in the text; else empty.
    QString findSecret(const QString &text);

    // All requests so far to a path: objects with method, path, query and body.
    QJsonArray requests(const QString &path = {});

    // Silent: no answer. Held: none until release(). Both cuts close the connection without an
    // answer. Status and Delay take a number. None: these requests come through, so that the next
    // fault begins behind them.
    enum Fault { Silent, Held, CutBeforeTheWork, CutAfterTheWork, Html, Status, Delay, None };
    void fail(const QString &path, Fault fault, int number = 0, int times = 1);
    void release();
    void stopFailing();

    // What the owner of the tables reads or changes: "\t" between columns, a line for each row.
    // Throws std::runtime_error with the server's text.
    QString query(const QString &sql);

    // The rows of a user that sync, and the copy of the vault. Later they are again as they were
    // then, with their times.
    void backUp(const QString &userId);
    void restore(const QString &userId);

private:
    TestBackend();
    QJsonObject control(const QString &what, const QJsonObject &body = {});

    QProcess m_process;
    QUrl m_url;
    QString m_key;
    QStringList m_environment;
    QString m_database;
};
