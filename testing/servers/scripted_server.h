#pragma once

#include <QByteArray>
#include <QList>

#include <memory>

// A TCP server that follows a script with everybody who connects: for servers and proxies that
// misbehave, and for what stands behind a tunnel.
class ScriptedServer
{
public:
    struct Step
    {
        // Hear reads on until these bytes have come. Close hangs up at once; without it the
        // connection ends with the script, after the other side has hung up.
        enum Kind { Expect, Hear, Send, Wait, Echo, Close } kind;
        QByteArray bytes = {}; // Expect, Hear, Send
        int milliseconds = 0; // Wait
    };

    explicit ScriptedServer(const QList<Step> &script);
    ~ScriptedServer();
    ScriptedServer(const ScriptedServer &) = delete;
    ScriptedServer &operator=(const ScriptedServer &) = delete;

    quint16 port() const;
    // What came in place of the expected bytes; empty when all went by the script.
    QByteArray unexpected() const;

private:
    struct State;
    const std::unique_ptr<State> m_state;
};
