/*
 * Holds the form of a support ticket, checks it and sends it. submit() starts send(), which
 * uploads the attachment first and then inserts the row with its address. The form is cleared only
 * once the insert has succeeded; after a failure it stays for another try.
 */
#include "support/new_ticket.h"

#include "account/auth_session_controller.h"
#include "flow/flow.h"
#include "ui/module_file.h"
#include "ui/ui_holders.h"

using namespace Qt::StringLiterals;

NewTicket::NewTicket(const SupportServices &services, QObject *parent)
    : QObject(parent)
    , m_services(services)
    , m_attachment(services, nullptr)
{ }

// Spaces alone count as an entry here, though titleError() and descriptionError() trim them away.
// Category and priority do not count, since they are never without a value.
bool NewTicket::hasEntries() const
{
    return !m_title.isEmpty() || !m_description.isEmpty() || m_attachment.isPicked();
}

QString NewTicket::titleError() const
{
    return m_wasTried && m_title.trimmed().isEmpty() ? u"Please enter a title"_s : QString();
}

QString NewTicket::descriptionError() const
{
    return m_wasTried && m_description.trimmed().isEmpty() ? u"Please enter a description"_s
                                                           : QString();
}

// The text is for the screen; the value is what the ticket's row stores, as in m_category and
// m_priority.
static QVariantList choices(std::initializer_list<std::pair<QString, QString>> entries)
{
    QVariantList list;
    for (const auto &[text, value] : entries)
        list.append(QVariantMap{{u"text"_s, text}, {u"value"_s, value}});
    return list;
}

QVariantList NewTicket::categories() const
{
    return choices({{u"Bug Report"_s, u"bug"_s},
                    {u"Feature Request"_s, u"feature_request"_s},
                    {u"Billing / Upgrade"_s, u"billing"_s},
                    {u"Other"_s, u"other"_s}});
}

QVariantList NewTicket::priorities() const
{
    return choices({{u"Low"_s, u"low"_s}, {u"Medium"_s, u"medium"_s}, {u"High"_s, u"high"_s}});
}

void NewTicket::setSubmitting(bool isSubmitting)
{
    m_isSubmitting = isSubmitting;
    Q_EMIT changed();
}

void NewTicket::submit()
{
    if (m_isSubmitting)
        return;
    // Must come before the check, because both error texts stay empty until a first try. A title
    // of three blanks is then trimmed to nothing and stops the ticket here.
    m_wasTried = true;
    Q_EMIT changed();
    if (!titleError().isEmpty() || !descriptionError().isEmpty())
        return;
    if (m_services.account.isSignedIn())
        startFlow("Submitting a ticket failed", send());
    else
        m_services.account.ui().pages.show(moduleFile(u"Account", u"SignInPage"));
}

QCoro::Task<void> NewTicket::send()
{
    // A QCoro task runs at once up to its first wait, so this is set before submit() returns and a
    // second call finds it.
    setSubmitting(true);
    const TableRows tickets(u"support_tickets"_s);
    // What is typed from here on belongs to the next try.
    QJsonObject ticket{{u"user_id"_s, m_services.account.userId()},
                       {u"title"_s, m_title.trimmed()},
                       {u"description"_s, m_description.trimmed()},
                       {u"category"_s, m_category},
                       {u"priority"_s, m_priority},
                       {u"status"_s, u"open"_s}};
    bool isSent = false;
    std::optional<BackendError> error;
    try {
        // Without a picked file the address is a JSON null and goes into the row as such.
        // Uploading first means that a failed or removed attachment leaves no ticket behind.
        const QJsonValue address = co_await whileAlive(this, m_attachment.upload());
        ticket.insert(u"attachment_url"_s, address);
        co_await whileAlive(this,
                            m_services.account.client().insert(ActFor::User, tickets, ticket));
        isSent = true;
    } catch (const BackendError &failure) {
        error = failure;
    } catch (const AttachmentRemoved &) {
        // The form waits for the user's next decision.
    }
    // clear() does not emit the form's changed(); setSubmitting() does so right after, which
    // announces the emptied fields too.
    if (isSent)
        clear();
    setSubmitting(false);
    if (error)
        m_services.account.ui().snackBar.show(u"Failed to submit ticket: "_s + error->text(),
                                              SnackBar::Danger);
    // When the attachment was removed meanwhile, there is neither success nor error, and no signal
    // is sent.
    if (isSent)
        Q_EMIT submitted();
    else if (error && error->kind == BackendError::Unreachable)
        Q_EMIT unanswered();
}

// Category and priority go back to the same values that the header gives a new form; keep the two
// in step.
void NewTicket::clear()
{
    m_title.clear();
    m_description.clear();
    m_category = u"bug"_s;
    m_priority = u"medium"_s;
    m_wasTried = false;
    m_attachment.remove();
}
