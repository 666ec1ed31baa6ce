/*
 * Loads the tickets of the signed-in user and the roadmap for anybody, filters the chosen list
 * into entries and tracks what the panel shows. Changes of rows, filter and search go through
 * takeRows(), which rebuilds the entries; a change of user goes through followUser(), which drops
 * what belonged to the one before. Neither list is loaded until refreshAll() has run once with a
 * backend. Threads are kept by ticket, so a reply begun in one outlasts a change of the panel.
 */
#include "support/support_center_state.h"

#include "account/auth_session_controller.h"
#include "support/support_log.h"
#include "support/support_rules.h"
#include "ui/ui_holders.h"

using namespace Qt::StringLiterals;

SupportCenterState::SupportCenterState(AuthSessionController &account)
    : m_account(account)
    , m_tickets([this] { return read(ActFor::User, u"support_tickets"_s); }, nullptr)
    , m_roadmap([this] { return read(ActFor::Anybody, u"product_roadmap"_s); }, nullptr)
{
    // Made at once, since hasUnsentEntries() uses m_newTicket without a test for null.
    startNewTicket();
    connect(&m_tickets, &SupportRows::changed, this, &SupportCenterState::takeRows);
    connect(&m_roadmap, &SupportRows::changed, this, &SupportCenterState::takeRows);
    connect(&m_tickets, &SupportRows::failed, this, &SupportCenterState::tellFailure);
    // A failure of the roadmap is only logged and left to listState(); one of the tickets may
    // raise a message too.
    connect(&m_roadmap, &SupportRows::failed, this, [](const BackendError &error) {
        qCWarning(supportLog, "Failed to load roadmap: %ls", qUtf16Printable(error.text()));
    });
    connect(&account, &AuthSessionController::changed, this, &SupportCenterState::followUser);
    account.ui().closingSteps.addQuestion(this, [this] { return mayClose(); });
    connect(&account, &AuthSessionController::ticketFiled, this, &SupportCenterState::loadTickets);
}

// The threads use the list of tickets, which would go before them.
SupportCenterState::~SupportCenterState()
{
    qDeleteAll(m_threads);
}

QCoro::Task<QJsonArray> SupportCenterState::read(ActFor who, const QString &table)
{
    TableRows rows(table);
    rows.order = u"created_at.desc.nullslast"_s;
    return m_account.client().select(who, rows);
}

void SupportCenterState::loadTickets()
{
    // m_isOpened holds back the loads that a sign-in or a filed ticket would start before the
    // support centre was first opened.
    if (m_isOpened && m_account.isSignedIn())
        m_tickets.load();
}

void SupportCenterState::refreshAll()
{
    if (!m_account.hasBackend())
        return;
    // Has to be set before loadTickets(), which does nothing without it.
    m_isOpened = true;
    m_roadmap.load();
    loadTickets();
    if (TicketThread *shown = thread())
        shown->loadThread();
}

void SupportCenterState::tellFailure(const BackendError &error)
{
    qCWarning(supportLog, "Failed to load tickets (offline/network): %ls",
              qUtf16Printable(error.text()));
    // Only a refusal is put before the user; other kinds stay in the log and in the errorText() of
    // the rows.
    if (error.kind == BackendError::Refused)
        m_account.ui().snackBar.show(u"Failed to load tickets: "_s + error.text(),
                                     SnackBar::Danger);
}

// Signals that leave the user the same end at the comparison, so nothing written is lost. Nobody
// counts as an empty id: from nobody to "a" the form is kept and the tickets are loaded, while
// from "a" to "b" or to nobody all is cleared.
void SupportCenterState::followUser()
{
    const QString userId = m_account.isSignedIn() ? m_account.userId() : QString();
    if (userId == m_userId)
        return;
    const bool wasSomebody = !m_userId.isEmpty();
    m_userId = userId;
    if (wasSomebody) {
        // A roadmap item is the same for everybody and may stay. Anything else is closed before
        // the threads are deleted, so that views have let go of the thread by then.
        if (m_detail != Detail::RoadmapItem)
            setDetail(Detail::None);
        // The member is emptied first, so whatever runs during the deletion finds no dying thread
        // in it.
        qDeleteAll(std::exchange(m_threads, {}));
        startNewTicket();
        setSearchText({});
        // Without this, an answer still under way for the last user would fill the list of the
        // next.
        m_tickets.forget();
        Q_EMIT userChanged();
    }
    loadTickets();
}

void SupportCenterState::startNewTicket()
{
    // The old one goes when nothing shows it any more.
    const auto old = std::exchange(
        m_newTicket, std::make_unique<NewTicket>(SupportServices{m_account, m_uploader}, nullptr));
    connect(m_newTicket.get(), &NewTicket::submitted, this, &SupportCenterState::showSubmitted);
    connect(m_newTicket.get(), &NewTicket::unanswered, this, &SupportCenterState::loadTickets);
    Q_EMIT newTicketChanged();
}

bool SupportCenterState::hasUnsentEntries() const
{
    return m_newTicket->hasEntries()
        || std::ranges::any_of(m_threads, &TicketThread::hasUnsentReply);
}

// Answers the question that the constructor adds to closingSteps. With nothing unsent it is true
// at once and no dialog comes up.
QCoro::Task<bool> SupportCenterState::mayClose()
{
    if (!hasUnsentEntries())
        co_return true;
    UiHolders &ui = m_account.ui();
    const QString place = ui.translator.translate(u"support_center"_s);
    co_return co_await ui.dialogs.mayDiscard(place, CancelToken());
}

void SupportCenterState::showSubmitted()
{
    if (m_detail == Detail::NewTicketForm) {
        // selectFilter() closes the panel, so the confirmation has to be set after it. The filter
        // also makes sure that the new ticket is among those shown.
        selectFilter(u"tickets_all"_s);
        setDetail(Detail::TicketSubmitted);
    } else {
        m_account.ui().snackBar.show(
            m_account.ui().translator.translate(u"ticket_submitted_title"_s), SnackBar::Success);
    }
    loadTickets();
}

// The status has to match exactly, while the search may stand anywhere in title or description, in
// either case. A null or missing column is searched as empty text.
static bool passes(const QJsonObject &row, const QString &status, const QString &search)
{
    const auto holds = [&](QLatin1StringView column) {
        return row.value(column).toVariant().toString().contains(search, Qt::CaseInsensitive);
    };
    return (status == u"all" || row.value("status"_L1).toString() == status)
        && (search.isEmpty() || holds("title"_L1) || holds("description"_L1));
}

void SupportCenterState::takeRows()
{
    // Takes all behind the first underscore: "roadmap_in_progress" gives "in_progress",
    // "tickets_all" gives "all".
    const QString status = m_panelFilterId.section(u'_', 1);
    const QString search = m_searchText.trimmed();
    QVariantList entries;
    for (const QJsonValue &value : shownRows().rows()) {
        const QJsonObject row = value.toObject();
        if (passes(row, status, search))
            entries.append(isRoadmap() ? describeRoadmapItem(row) : describeTicket(row));
    }
    // Looks among all tickets, not the entries, so an open ticket stays open when the search hides
    // it.
    if (thread() && m_tickets.find(m_selectedId).isEmpty())
        setDetail(Detail::None); // the staff has deleted it
    // A new list puts the view back to its start.
    if (entries != m_entries) {
        m_entries = entries;
        Q_EMIT entriesChanged();
    }
    // Sent even when the entries are the same, since the counts, the loading state and the error
    // hang on it too.
    Q_EMIT changed();
}

QVariantList SupportCenterState::chips() const
{
    static const QList<std::pair<QString, QString>> ofRoadmap{
        {u"roadmap_all"_s, u"All"_s},
        {u"roadmap_in_progress"_s, u"In Progress"_s},
        {u"roadmap_waiting_list"_s, u"Waiting"_s},
        {u"roadmap_completed"_s, u"Done"_s}};
    static const QList<std::pair<QString, QString>> ofTickets{
        {u"tickets_all"_s, u"All"_s},
        {u"tickets_open"_s, u"Open"_s},
        {u"tickets_resolved"_s, u"Resolved"_s}};
    QVariantList chips;
    for (const auto &[id, label] : isRoadmap() ? ofRoadmap : ofTickets) {
        int count = 0;
        // Counted without the search text, so a chip tells how many rows its filter holds in all.
        for (const QJsonValue &row : shownRows().rows())
            count += passes(row.toObject(), id.section(u'_', 1), {});
        chips.append(QVariantMap{{u"id"_s, id}, {u"label"_s, label}, {u"count"_s, count}});
    }
    return chips;
}

// Rows that are there win over loading and failure, so a refresh does not hide them. There without
// rows means an empty answer, or a list not yet asked for.
SupportCenterState::ListState SupportCenterState::listState() const
{
    const SupportRows &rows = shownRows();
    if (!rows.rows().isEmpty())
        return ListState::There;
    if (rows.isLoading())
        return ListState::Loading;
    return rows.errorText().isEmpty() ? ListState::There : ListState::Failed;
}

void SupportCenterState::setSearchText(const QString &text)
{
    if (m_searchText == text)
        return;
    m_searchText = text;
    takeRows();
}

void SupportCenterState::selectFilter(const QString &id)
{
    setDetail(Detail::None);
    m_panelFilterId = id;
    takeRows();
}

// Both signals are needed: detail, selectedId and thread follow detailChanged(), while roadmapItem
// follows changed(). Without an id the old selection is cleared.
void SupportCenterState::setDetail(Detail detail, const QString &id)
{
    m_detail = detail;
    m_selectedId = id;
    Q_EMIT detailChanged();
    Q_EMIT changed();
}

void SupportCenterState::openEntry(const QString &id)
{
    if (isRoadmap()) {
        setDetail(Detail::RoadmapItem, id);
        return;
    }
    // A reference into the hash, which holds null for a new id, so the assignment below also
    // stores the thread. A ticket opened before keeps its thread and is only loaded anew.
    TicketThread *&thread = m_threads[id];
    if (!thread)
        thread = new TicketThread({m_account, m_uploader}, m_tickets, id, nullptr);
    thread->loadThread();
    setDetail(Detail::Ticket, id);
}

TicketThread *SupportCenterState::thread() const
{
    return m_detail == Detail::Ticket ? m_threads.value(m_selectedId) : nullptr;
}

QVariantMap SupportCenterState::roadmapItem() const
{
    // Looked up at each call, so the panel follows a reload of the roadmap.
    return m_detail == Detail::RoadmapItem ? describeRoadmapItem(m_roadmap.find(m_selectedId))
                                           : QVariantMap();
}
