#pragma once

#include "engines/engine_session.h"

#include <QStringList>

// Sends the last statements of a step, whatever became of it. Where one fails the session is
// closed: nobody may go on in modes that are not his own.
class WayBack
{
public:
    WayBack(EngineSession &session, QStringList statements);
    ~WayBack();
    Q_DISABLE_COPY_MOVE(WayBack)

private:
    EngineSession &m_session;
    const QStringList m_statements;
};
