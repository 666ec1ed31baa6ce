#pragma once

#include "flow/descriptor.h"
#include "ssh/route/ssh_route.h"

#include <libssh/libssh.h>

// Listens on a free port of 127.0.0.1 and carries what connects there to one server: through the
// SSH session, or through a proxy where there is no session.
class ForwardJob : public HopJob
{
public:
    struct Target
    {
        QString host;
        quint16 port = 0;
        std::optional<ProxySpec> proxy; // only used without a session
        std::chrono::seconds connectLimit{15};
    };
    // Called on the route's threads.
    struct Reports
    {
        std::function<void(quint16 port)> listening;
        std::function<void()> accepted;
        std::function<void(const QString &error)> refused; // the server behind could not be reached
    };

    ForwardJob(Target target, Reports reports)
        : m_target(std::move(target))
        , m_reports(std::move(reports))
    { }

    void run(ssh_session_struct *session, const CancelToken &cancel) override;

private:
    void tryProxy(const CancelToken &cancel) const;

    const Target m_target;
    const Reports m_reports;
};

// Carries bytes between one socket and an open channel until either is done. False: the session has
// ended before.
bool carryOneStream(ssh_session session, ssh_channel channel, Descriptor socket,
                    const CancelToken &cancel);
