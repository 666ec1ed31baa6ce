/*
 * Shows how a trial connection along a route goes, with a row for the proxy and for each server.
 * The constructor lays out the rows and opens the route with a job that does nothing, so reaching
 * the end is the success. The route's callbacks are posted to the application's thread, where
 * begin moves the rows on and end settles them; both emit changed, the signal on which the
 * properties are read again.
 */
#include "ssh/route/route_test.h"

#include "ssh/route/host_key_verifier.h"
#include "ssh/route/route_socket.h"
#include "ssh/route/ssh_hop.h"

#include <QCoreApplication>

using namespace Qt::StringLiterals;

// The road is all that a test wants.
class NoJob : public HopJob
{
public:
    void run(ssh_session_struct *, const CancelToken &) override { }
};

RouteTest::RouteTest(const RouteSpec &route, HostKeyVerifier &verifier, QObject *parent)
    : QObject(parent)
    , m_hasProxy(route.proxy.has_value())
{
    if (m_hasProxy)
        m_rows.append({proxyName(*route.proxy), {}});
    for (int hop = 0; hop < route.hops.size(); ++hop)
        m_rows.append({hopName(route, hop), {}});
    for (Row &row : m_rows)
        row.text = u"Waiting..."_s;

    const auto post = [self = QPointer(this)](auto function) {
        // Posted to qApp and not to this object, which may be gone by then; the QPointer is
        // checked where the call arrives. A call that was still queued when cancel or end reset
        // m_route finds it empty and does nothing.
        QMetaObject::invokeMethod(
            qApp,
            [self, function] {
                if (self && self->m_route)
                    function(self.data());
            },
            Qt::QueuedConnection);
    };
    m_route = openSshRoute(
        route, &verifier, std::make_unique<NoJob>(),
        {[post](RouteStep step) { post([step](RouteTest *test) { test->begin(step); }); },
         [post](const std::optional<RouteError> &error) {
             post([error](RouteTest *test) { test->end(error); });
         }});
}

qsizetype RouteTest::rowOf(RouteStep step) const
{
    // With a proxy, which has row 0, hop 0 is in row 1; without one it is in row 0.
    return step.kind == RouteStep::Proxy ? 0 : step.hop + (m_hasProxy ? 1 : 0);
}

static QString wordsFor(RouteStep::Kind kind)
{
    switch (kind) {
    case RouteStep::Handshake:
        return u"Agreeing on the encryption..."_s;
    case RouteStep::HostKey:
        return u"Checking the host key..."_s;
    case RouteStep::Login:
        return u"Authenticating..."_s;
    default:
        return u"Connecting..."_s;
    }
}

// No callback reports that a single step succeeded, so the start of one marks all rows before it
// as done.
void RouteTest::begin(RouteStep step)
{
    // Behind a proxy the first server is reached by it.
    if (step.kind == RouteStep::Connect && step.hop == 0 && m_hasProxy)
        return;
    const qsizetype present = rowOf(step);
    for (qsizetype i = 0; i < present; ++i) {
        m_rows[i].status = TestStep::Success;
        m_rows[i].text = i == 0 && m_hasProxy ? u"Connected"_s : u"Authenticated"_s;
    }
    m_rows[present].status = TestStep::Running;
    m_rows[present].text = wordsFor(step.kind);
    Q_EMIT changed();
}

void RouteTest::end(const std::optional<RouteError> &error)
{
    m_isRunning = false;
    // Also silences calls that are still queued, as those look at m_route first.
    m_route.reset();
    if (error) {
        m_error = error->message;
        Row &row = m_rows[rowOf(error->step)];
        row.status = TestStep::Failed;
        // Messages begin with whom they are about, which is the title of the row.
        const QString name = row.title + u": "_s;
        row.text = m_error.startsWith(name) ? m_error.mid(name.size()) : m_error;
    } else {
        for (Row &row : m_rows)
            row.status = TestStep::Success;
        // The earlier rows get their last text from begin.
        m_rows.last().text = u"Authenticated"_s;
    }
    Q_EMIT changed();
}

QVariantList RouteTest::rows() const
{
    QVariantList rows;
    for (const Row &row : m_rows) {
        rows << QVariantMap{
            {u"title"_s, row.title}, {u"text"_s, row.text}, {u"status"_s, row.status}};
    }
    return rows;
}

QString RouteTest::title() const
{
    if (m_isRunning)
        return u"Testing Network Route"_s;
    return hasFailed() ? u"SSH Connection Failed"_s : u"SSH Success"_s;
}

QString RouteTest::text() const
{
    if (m_isRunning)
        return {};
    return hasFailed() ? u"Could not authenticate SSH:\n\n"_s + m_error
                       : u"Connection successful! Authentication verified."_s;
}
