#include "engines/way_back.h"

WayBack::WayBack(EngineSession &session, QStringList statements)
    : m_session(session)
    , m_statements(std::move(statements))
{ }

// A second interruption, such as the time-out behind a Cancel, may end the way back too.
static bool succeeds(EngineSession &session, const QString &statement)
{
    for (int attempt = 0; attempt < 2 && session.isOpen(); ++attempt) {
        session.goOnToCleanUp();
        try {
            session.execute(statement);
            return true;
        } catch (const EngineError &) { }
    }
    return false;
}

WayBack::~WayBack()
{
    for (const QString &statement : m_statements) {
        if (!succeeds(m_session, statement)) {
            m_session.close();
            return;
        }
    }
}
