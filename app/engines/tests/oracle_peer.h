#pragma once

#include "oracle_answers.h"

#include <atomic>
#include <mutex>
#include <thread>

// The server's half of a login, as its documentation describes it.
class LoginVerifier
{
public:
    explicit LoginVerifier(const QString &password, int keySize = 48);

    QHash<QString, QString> challenge() const; // the pairs of the first answer
    // The key of the session, from what the client sent. Empty: it does not know the password.
    QByteArray keyFor(const QByteArray &sessionKey, const QByteArray &password) const;
    QByteArray derivedKey() const { return m_derived; }

    static QByteArray proof(const QByteArray &key); // that the server knows the password, too
    static QByteArray crypted(const QByteArray &blocks, const QByteArray &key, bool encrypts);

private:
    const QByteArray m_plain;
    const QByteArray m_serverHalf;
    QByteArray m_derived;
    QByteArray m_hash;
};

// A server with answers that the test writes: for what no sane server
// does, and for the order of what the client sends.
class OraclePeer
{
public:
    struct Behaviour
    {
        int protocol = 319;
        bool marksEnds = true;
        int fieldVersion = 24;
        QByteArray banner = "Release 23.4";
        QString password = QStringLiteral("tiger");
        bool provesItself = true;
        bool liesAboutItself = false;
        QByteArray refusal; // sent in place of the last login answer
        bool isSilent = false; // from then on
    };
    // Gives the messages for a statement, or for a fetch from its cursor with an empty text.
    using Answer = std::function<QByteArray(const QByteArray &sql, quint32 rows)>;

    OraclePeer(Behaviour behaviour, Answer answer);
    ~OraclePeer();
    Q_DISABLE_COPY_MOVE(OraclePeer)

    quint16 port() const { return m_port; }
    // The next client gets only that many bytes before the link closes.
    void cutAfter(qint64 bytes) { m_cutAfter = bytes; }
    QByteArray connectRequest() const; // the payload of the last one
    QList<QByteArray> statements() const; // with "fetch" and "close 7" between them
    // Answered only when the client interrupts it.
    static constexpr char slowStatement[] = "SELECT slow FROM dual";
    // The same, but it was done already: the interruption meets the next statement.
    static constexpr char doneStatement[] = "UPDATE t SET done = 1";

private:
    class Link;

    void accept();
    void note(const QByteArray &line);
    QByteArray answerFor(const QByteArray &sql, quint32 rows);

    const Behaviour m_behaviour;
    const Answer m_answer;
    int m_listener = -1;
    quint16 m_port = 0;
    std::atomic<qint64> m_cutAfter = -1;
    mutable std::mutex m_mutex; // guards the rest
    QByteArray m_connectRequest;
    QList<QByteArray> m_statements;
    QList<int> m_clients;
    bool m_isClosing = false;
    std::vector<std::thread> m_threads;
};
