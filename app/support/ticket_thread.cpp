/*
 * Reads one ticket's conversation and sends what the user adds to it. The replies come in through
 * m_rows, and takeRows() turns them into what the view shows; the ticket itself stays in the
 * shared list. sendMessage() hands the draft to send(), which gives it back if sending fails, and
 * confirmResolve() leads to resolveTicket(), which writes the changed row into that list. The
 * waits go through whileAlive(), because the thread can be destroyed while a request is under way.
 */
#include "support/ticket_thread.h"

#include "account/auth_session_controller.h"
#include "flow/flow.h"
#include "support/support_rules.h"
#include "ui/ui_holders.h"

using namespace Qt::StringLiterals;

TicketThread::TicketThread(const SupportServices &services, SupportRows &tickets, const QString &id,
                           QObject *parent)
    : QObject(parent)
    , m_services(services)
    , m_tickets(tickets)
    , m_id(id)
    , m_sentId(tickets.find(id).value("id"_L1))
    , m_rows([this] { return read(); }, nullptr)
    , m_attachment(services, nullptr)
{
    connect(&m_tickets, &SupportRows::changed, this, &TicketThread::ticketChanged);
    connect(&m_rows, &SupportRows::changed, this, &TicketThread::takeRows);
    connect(&m_rows, &SupportRows::failed, this, [this](const BackendError &error) {
        m_services.account.ui().snackBar.show(u"Failed to load message thread: "_s + error.text(),
                                              SnackBar::Danger);
    });
}

QVariantMap TicketThread::ticket() const
{
    // Looked up on each call and not kept here, so a row replaced or read again in the list shows
    // at once.
    return describeTicket(m_tickets.find(m_id));
}

QCoro::Task<QJsonArray> TicketThread::read()
{
    TableRows rows(u"support_ticket_messages"_s);
    rows.equal(u"ticket_id"_s, m_id).order = u"created_at.asc.nullslast"_s;
    return m_services.account.client().select(ActFor::User, rows);
}

void TicketThread::takeRows()
{
    QVariantList messages;
    for (const QJsonValue &row : m_rows.rows())
        messages.append(describeMessage(row.toObject()));
    // The view makes all bubbles anew.
    if (messages != m_messages) {
        m_messages = messages;
        Q_EMIT messagesChanged();
    }
    // Sent even when the messages are the same, because isLoading and errorText are announced by
    // it too.
    Q_EMIT changed();
}

void TicketThread::setDraft(const QString &draft)
{
    if (m_draft == draft)
        return;
    m_draft = draft;
    Q_EMIT draftChanged();
}

void TicketThread::setSending(bool isSending)
{
    m_isSending = isSending;
    Q_EMIT changed();
}

void TicketThread::setResolving(bool isResolving)
{
    m_isResolving = isResolving;
    Q_EMIT changed();
}

void TicketThread::sendMessage()
{
    const QString text = m_draft.trimmed();
    // m_isSending is set only for a reply with an attachment, so plain replies can be sent while
    // others are still waiting.
    if (m_isSending || (text.isEmpty() && !m_attachment.isPicked()))
        return;
    // Emptied before the request, so the user can write the next reply meanwhile.
    setDraft({});
    startFlow("Sending a reply failed", send(text));
}

QCoro::Task<void> TicketThread::send(QString text)
{
    const bool hasAttachment = m_attachment.isPicked();
    if (hasAttachment)
        setSending(true);
    // Of the file that is there now: the next one belongs to the next reply.
    QCoro::Task<QJsonValue> upload = m_attachment.upload();
    // One behind the other: each has a connection of its own, and the later one could be quicker.
    const Answer<bool> ended;
    // Takes its place in the queue before it waits. Of three quick replies, the second waits for
    // the first and the third for the second.
    const std::optional<Answer<bool>> before = std::exchange(m_lastSent, ended);
    if (before)
        co_await whileAlive(this, before->wait());
    const TableRows messages(u"support_ticket_messages"_s);
    bool isSent = false;
    std::optional<BackendError> error;
    try {
        const QJsonValue address = co_await whileAlive(this, std::move(upload));
        const QJsonObject message{{u"ticket_id"_s, m_sentId},
                                  {u"sender_id"_s, m_services.account.userId()},
                                  {u"message"_s, text},
                                  {u"is_admin"_s, false},
                                  {u"attachment_url"_s, address}};
        co_await whileAlive(this,
                            m_services.account.client().insert(ActFor::User, messages, message));
        isSent = true;
    } catch (const BackendError &failure) {
        error = failure;
    } catch (const AttachmentRemoved &) {
        // The text waits for the user's next decision.
    }
    // Reached after a failure too. Without it, the replies behind this one would wait forever.
    ended.give(true);
    // A reply that took no file leaves alone one that was picked while it was under way.
    if (hasAttachment && isSent)
        m_attachment.remove();
    if (hasAttachment)
        setSending(false);
    // The failed text goes in front of what was typed since, as it was written first.
    if (!isSent && !text.isEmpty())
        setDraft(m_draft.isEmpty() ? text : text + u' ' + m_draft);
    if (error)
        m_services.account.ui().snackBar.show(u"Failed to send message: "_s + error->text(),
                                              SnackBar::Danger);
    // Without an answer it may have arrived all the same.
    if (isSent || (error && error->kind == BackendError::Unreachable))
        loadThread();
}

void TicketThread::confirmResolve()
{
    if (!m_isResolving)
        startFlow("Resolving a ticket failed", resolveTicket());
}

QCoro::Task<void> TicketThread::resolveTicket()
{
    UiHolders &ui = m_services.account.ui();
    const QString question = u"Are you sure you want to mark this support ticket as resolved? This "
                             "will close the discussion thread."_s;
    const bool isWanted = co_await whileAlive(
        this, ui.dialogs.confirm(u"Resolve Ticket"_s, question, u"Resolve"_s));
    // Looked at again because the flag is set only after a yes: two questions may have been open
    // at once.
    if (!isWanted || m_isResolving)
        co_return;
    setResolving(true);
    TableRows ticket(u"support_tickets"_s);
    ticket.equal(u"id"_s, m_id);
    const QJsonObject values{{u"status"_s, u"resolved"_s}};
    QString failure;
    try {
        const QJsonArray resolved = co_await whileAlive(
            this, m_services.account.client().update(ActFor::User, ticket, values));
        // An update that matches no row is no error for the service, so the empty result has to be
        // noticed here.
        if (resolved.isEmpty())
            failure = u"The ticket is no longer there."_s;
        else
            m_tickets.replace(resolved.first().toObject());
    } catch (const BackendError &error) {
        failure = error.text();
    }
    // Both outcomes come through here, so the thread does not stay busy after a failure.
    setResolving(false);
    if (failure.isEmpty())
        ui.snackBar.show(u"Ticket status updated to RESOLVED"_s);
    else
        ui.snackBar.show(u"Failed to update status: "_s + failure, SnackBar::Danger);
    // Also after a failure, when the row in the list may be out of date or gone.
    m_tickets.load();
}
