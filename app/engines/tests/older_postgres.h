#pragma once

#include "engines/engine_session.h"

#include <QRegularExpression>

// A session whose server seems to be an older PostgreSQL: it refuses what came later, and knows the
// words of its time.
class OlderPostgres : public EngineSession
{
public:
    OlderPostgres(EngineSession &server, const QString &version)
        : m_server(server)
        , m_version(version)
    {
        connectTo({}, {});
    }

    void useDatabase(const QString &name) override { m_server.useDatabase(name); }
    bool isOpen() const override { return m_server.isOpen(); }
    bool isLinkAlive() override { return m_server.isLinkAlive(); }

protected:
    void open(const ServerLogin &, const QString &) override { }
    void closeLink() override { }
    void stop() override { }
    void sever() override { }
    SessionState readState() const override
    {
        SessionState state = m_server.state();
        state.serverVersion = m_version;
        return state;
    }

    void runStatement(const Statement &statement, ResultSink &sink) override
    {
        const QRegularExpression newer(
            m_version.startsWith(QLatin1String("10."))
                ? QStringLiteral("\\b\\w+\\.(attgenerated|conparentid|indnkeyatts|prokind)\\b")
                : QStringLiteral("\\b\\w+\\.attgenerated\\b"));
        QString text = statement.text.toString();
        if (const auto match = newer.match(text); match.hasMatch()) {
            EngineError error(EngineError::Server,
                              match.captured() + QStringLiteral(" is unknown"));
            error.sqlState = QStringLiteral("42703");
            throw EngineError(error);
        }
        text.replace(QRegularExpression(QStringLiteral("\\b\\w+\\.oid, (\\w+\\.\\*)")),
                     QStringLiteral("\\1"));
        text.replace(QLatin1String("p.proisagg"), QLatin1String("p.prokind = 'a'"));
        text.replace(QLatin1String("p.proiswindow"), QLatin1String("p.prokind = 'w'"));
        m_server.run({.text = text}, sink);
    }

private:
    EngineSession &m_server;
    const QString m_version;
};
