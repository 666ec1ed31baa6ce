#pragma once

#include "engines/dialled_socket.h"
#include "engines/engine_session.h"
#include "engines/oracle/ttc_buffers.h"

#include <atomic>

struct ssl_ctx_st;
struct ssl_st;

// A link to the server's host, or why there is none in the words of Oracle's own clients.
Descriptor dialOracle(const DialAddress &address, const SocketWait &wait);

// The link to an Oracle server: TLS, packets and markers. One thread uses it, but for interrupt()
// and sever().
class OracleTransport : public TtcSource
{
public:
    // The wait serves the login.
    OracleTransport(Descriptor socket, SocketWait wait);
    ~OracleTransport() override;

    // Checks the server's certificate against its own name where the login asks for that.
    void startTls(const ServerLogin &login, const QString &serverName);
    // Asks for the service that the descriptor names.
    void openService(const QByteArray &descriptor);
    // From now on only interrupt() and sever() end a wait.
    void endLogin() { m_loginWait = nullptr; }

    // Although it said so, the server's version marks the end of no answer.
    void expectNoMarks() { m_marksEnds = false; }

    // What was agreed with the server.
    bool marksEnds() const { return m_marksEnds; }
    bool knowsFastLogin() const { return m_knowsFastLogin; }

    // One message, in as many packets as it needs.
    static constexpr quint16 endOfRequest = 0x0800;
    void send(QByteArrayView message, quint16 flags);

    std::string_view more() override;
    quint64 rest() const override { return m_rest; }
    bool isLastPacket() const override { return m_rest == 0 && m_isLastPacket; }

    // Looks at the idle link without waiting.
    bool isAlive();

    // The next two from any thread. The server is asked once to end what it does for the call at
    // hand.
    void interrupt();
    void sever() { shutdown(); }
    // Before a call that may be interrupted. The others ignore it.
    void beginCall(bool canBeInterrupted);
    bool isInterrupted() const { return m_canBeInterrupted && m_isInterrupted; }
    // The server was asked to stop, but has not shown that it knows: the next call would end.
    bool hasOpenInterruption() const { return m_sentBreak && !m_sawMarker; }

private:
    struct FreeTls
    {
        void operator()(ssl_st *tls) const;
        void operator()(ssl_ctx_st *context) const;
    };
    enum class Reception { Bytes, WouldBlock, Closed };

    void shakeHands();
    quint8 nextPacket();
    void answerMarker();
    EngineError refusal();
    void sendConnect(const QByteArray &descriptor);
    void takeAccept(const QByteArray &payload);
    QByteArray readWhole();
    void fill(size_t size);
    void receive();
    Reception receiveNow();
    void sendPacket(quint8 type, QByteArrayView payload);
    void sendMarker(quint8 kind);
    void write(QByteArrayView bytes);
    void wait(short events);
    int tlsWait(int result) const;
    void shutdown() const;

    const Descriptor m_socket;
    std::unique_ptr<ssl_ctx_st, FreeTls> m_tlsContext;
    QByteArray m_serverName; // that its certificate must name
    std::unique_ptr<ssl_st, FreeTls> m_tls;
    SocketWait m_loginWait;
    QDeadlineTimer m_loginEnd; // of the exchange at hand
    const WakePipe m_wake;
    std::atomic_bool m_isInterrupted = false;
    bool m_canBeInterrupted = false;
    bool m_sentBreak = false;
    bool m_sawMarker = false;
    bool m_isReset = false; // nothing has come since the last markers

    bool m_hasLargeHeader = false;
    bool m_marksEnds = false;
    bool m_knowsFastLogin = false;
    quint32 m_largestPacket = 8192;
    quint8 m_packetFlags = 0; // of the packet at hand

    std::unique_ptr<char[]> m_buffer;
    size_t m_start = 0; // of what has arrived and is not read
    size_t m_end = 0;
    short m_readEvents = 0; // what the last reading that got nothing waits for
    quint64 m_rest = 0; // of the packet at hand
    bool m_isLastPacket = false;
};
