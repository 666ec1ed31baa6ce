/*
 * Compares the connections page of a user with 5,000 connections with that of one who has ten. Two
 * windows with their own stores live side by side; the same steps are measured in both by turns,
 * and the difference shows what the number of connections costs. Reading the connections anew is
 * measured once, in the large window alone.
 */
#include "figure.h"

#include "bench/stand_still.h"
#include "bench/workspace_window.h"
#include "connections/connections_page_state.h"

using namespace Qt::StringLiterals;

static constexpr int profileCount = 5000;
static constexpr int peerCount = 10;
static constexpr int rounds = 5;

// The connections page of a user with that many connections.
class ProfilesWindow
{
public:
    explicit ProfilesWindow(int count)
    {
        // One transaction for all rows, since SQLite would otherwise commit each of the 5,000
        // inserts by itself.
        m_window.workspace.store.store.transaction([this, count] {
            for (int number = 0; number < count; ++number)
                m_connections.insertConnection({{"name", u"Profile %1"_s.arg(number)},
                                                {"type", "SQLite"},
                                                {"host", "/nowhere"},
                                                {"sqlitePath", "/nowhere"}});
        });
        // The rows went in through the DAO, so the list that the page works with is loaded after
        // them.
        m_window.workspace.store.connections.load();
        setEngineObject(m_window.view->engine(), &m_page);
    }

    // Both end when the window rests.
    double showPage() { return show(u"Connections", u"ConnectionsPage"); }
    double openTab()
    {
        auto &sessions = m_window.workspace.sessions.sessions;
        const StandStill still;
        sessions.openSession(m_window.workspace.store.connections.list().first().map(), false);
        m_window.letRun(500);
        // Read before the sessions are closed, so that the closing does not count; the pause after
        // it keeps that work out of the next round too.
        const double longest = still.milliseconds();
        sessions.closeAll();
        m_window.letRun(100);
        return longest;
    }
    double readAgain()
    {
        const StandStill still;
        m_page.refresh();
        m_window.letRun(500);
        return still.milliseconds();
    }

private:
    double show(QStringView module, QStringView type)
    {
        // Drops the page of the round before, so that each round builds it from the start. This
        // happens ahead of the watch.
        m_window.view->setSource({});
        m_window.letRun(100);
        const StandStill still;
        m_window.view->setSource(moduleFile(module, type));
        if (!m_window.view->rootObject())
            throw std::runtime_error("the page cannot be shown");
        m_window.view->show();
        m_window.letRun(500);
        return still.milliseconds();
    }

    // Stays the first member: the two below hold references into it, so it must be made before
    // them and destroyed after them.
    WorkspaceWindow m_window;
    ConnectionDao &m_connections = m_window.workspace.store.repositories.connections;
    ConnectionsPageState m_page{m_window.workspace.store.connections,
                                m_window.workspace.store.folders,
                                m_window.workspace.sessions.sessions};
};

// The best of some rounds, taken by turns so that a busy machine slows both.
static std::pair<double, double> bestOf(ProfilesWindow &many, ProfilesWindow &few,
                                        double (ProfilesWindow::*measure)())
{
    // Larger than any real time, so the first round replaces it. The smallest value counts because
    // a disturbance can only add time.
    std::pair<double, double> best{1e9, 1e9};
    for (int round = 0; round < rounds; ++round) {
        best.first = std::min(best.first, (many.*measure)());
        best.second = std::min(best.second, (few.*measure)());
    }
    return best;
}

// The frame itself costs what it costs with few connections.
static const FigureSource figures("profiles", [] {
    ProfilesWindow many(profileCount);
    ProfilesWindow few(peerCount);
    const QString ms = u"ms"_s;
    const auto page = bestOf(many, few, &ProfilesWindow::showPage);
    const auto tab = bestOf(many, few, &ProfilesWindow::openTab);
    // With 40 ms for many connections and 28 for few, the figure beyond is 12 and keeps within its
    // 16.
    return QList<Figure>{
        {u"page of 5,000 connections, longest stand-still"_s, page.first, ms},
        {u"beyond the same page with ten"_s, page.first - page.second, ms, 16},
        {u"a tab opened from it, longest stand-still"_s, tab.first, ms},
        {u"beyond the same with ten"_s, tab.first - tab.second, ms, 16},
        {u"reading 5,000 connections anew"_s, many.readAgain(), ms},
    };
});
