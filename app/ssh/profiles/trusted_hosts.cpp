#include "ssh/profiles/trusted_hosts.h"

#include "flow/flow.h"
#include "ssh/route/route_socket.h"
#include "store/profiles/known_hosts_notifier.h"
#include "ui/ui_holders.h"

#include <QDateTime>

using namespace Qt::StringLiterals;

// "Type: ssh-ed25519 • SHA256:Ab12…", the start being enough to tell keys apart.
static QString summary(const KnownHostRecord &host)
{
    const QString start = host.fingerprintSha256.isEmpty()
        ? "MD5: "_L1 + host.fingerprint.section(u':', 0, 3)
        : host.fingerprintSha256.left(19);
    const QDateTime trusted = QDateTime::fromString(host.createdAt, Qt::ISODate).toLocalTime();
    return u"Type: %1 • %2... • %3"_s.arg(host.keyType, start, trusted.toString(u"d/M/yyyy"_s));
}

static QVariantMap cardOf(const KnownHostRecord &host)
{
    return {{u"id"_s, host.id},
            {u"address"_s, hostAndPort(host.host, quint16(host.port))},
            {u"keyType"_s, host.keyType},
            {u"fingerprint"_s, host.fingerprint},
            {u"fingerprintSha256"_s, host.fingerprintSha256},
            {u"createdAt"_s, host.createdAt},
            {u"summary"_s, summary(host)}};
}

TrustedHosts::TrustedHosts(KnownHostsNotifier &hosts, UiHolders &ui)
    : m_hosts(hosts)
    , m_ui(ui)
    , m_lines(cardsOf(hosts, cardOf))
{
    connect(&hosts, &KnownHostsNotifier::listChanged, &m_lines, &ProfileLines::readAgain);
    connect(&hosts, &KnownHostsNotifier::listChanged, this, &TrustedHosts::changed);
}

int TrustedHosts::unreadableCount() const
{
    return m_hosts.unreadableCount();
}

void TrustedHosts::refresh()
{
    m_hosts.load();
}

void TrustedHosts::confirmRemoval(const QString &id, const QString &address)
{
    startFlow("Removing a trusted host failed", removeIfConfirmed(id, address));
}

QCoro::Task<void> TrustedHosts::removeIfConfirmed(QString id, QString address)
{
    const QString question
        = u"Are you sure you want to remove \"%1\" from your trusted hosts list? The next time you"
          " connect, you will be prompted to verify the host fingerprint again."_s.arg(address);
    const bool agreed
        = co_await whileAlive(this,
                              m_ui.dialogs.confirm(u"Remove Trusted Host"_s, question, u"Remove"_s,
                                                   DialogAction::Destructive));
    if (!agreed)
        co_return;
    const WriteResult result = m_hosts.remove(id);
    const QString text = result.outcome == WriteResult::Failed
        ? u"Host \"%1\" was not removed: %2"_s.arg(address, result.errorText)
        : u"Host \"%1\" removed from trusted list."_s.arg(address);
    m_ui.snackBar.show(text, SnackBar::Danger);
}
