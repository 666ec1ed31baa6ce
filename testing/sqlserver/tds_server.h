#pragma once

#include "tds_batches.h"
#include "testing/servers/client_threads.h"

#include <QMutex>

#include <atomic>
#include <optional>

// What a TdsServer does for a batch when a test has told it.
struct TdsStep
{
    enum Kind {
        Send, // tokens, which may end anywhere
        Pause, // milliseconds, ended by an attention
        Silence, // until an attention comes, which is answered
        Deaf, // the same, but the attention is not answered
        Cut // the link
    };

    Kind kind = Send;
    TdsTokens tokens = {};
    int milliseconds = 0;
    QByteArray packets = {}; // in place of the tokens, ready to be written
};

class TdsLink;

// A stand-in for SQL Server, which cannot be had here: its protocol in front, SQLite behind. In the
// place of a test's own answers, TdsBatches answers.
class TdsServer
{
public:
    enum Encryption { Must, Can, Cannot };

    // The one that a test program shares.
    static TdsServer &instance();

    explicit TdsServer(Encryption encryption = Can);
    ~TdsServer();
    Q_DISABLE_COPY_MOVE(TdsServer)

    quint16 port() const { return m_clients->port(); }
    QString user() const { return QStringLiteral("tester"); }
    QString password() const { return QStringLiteral("Tds 'pass\" ]"); }
    QString createDatabase() { return m_databases.create(); }

    // What a second client reads: "\t" between columns, a line for each row. Throws
    // std::runtime_error with the server's text.
    QString query(const QString &sql, const QString &database = QStringLiteral("master"));
    // Keeps the database locked against writers until it is destroyed.
    std::unique_ptr<TdsBatches> lock(const QString &database);

    // From now on a batch that contains the text is answered so.
    void answer(const QString &text, QList<TdsStep> steps);
    // The same for a large answer: its packets are made once.
    void answerReady(const QString &text, const TdsTokens &tokens);
    // Run behind the filling of the catalogue `sys`, for what SQLite's own lacks.
    void setCatalogueRows(const QString &sql);
    // From now on clients have rights on tables alone: the catalogue keeps to itself how things are
    // defined, and which types are the database's own.
    void hideDefinitions();

    struct Login
    {
        QString user, server, database, language;
        bool wasEncrypted = false;
    };
    QList<Login> logins() const; // refused ones too
    QStringList batches() const; // as they came
    QByteArray received() const; // on the wire, the beginning of each link
    QStringList faults() const; // what a client may not do
    int attentions() const;
    void forget(); // all that was told above

private:
    friend class TdsLink;

    std::optional<QList<TdsStep>> answerTo(const QString &batch) const;
    std::unique_ptr<TdsBatches> batchesIn(const QString &database);

    const Encryption m_encryption;
    SqliteDatabases m_databases;
    std::atomic<bool> m_isClosing = false;
    std::unique_ptr<ClientThreads> m_clients;

    mutable QMutex m_mutex; // guards the rest
    QList<std::pair<QString, QList<TdsStep>>> m_answers;
    QString m_catalogueRows;
    bool m_hidesDefinitions = false;
    QHash<const TdsLink *, QString> m_running; // the first words of batches
    QList<Login> m_logins;
    QStringList m_batches;
    QByteArray m_received;
    QStringList m_faults;
    int m_attentions = 0;
};
