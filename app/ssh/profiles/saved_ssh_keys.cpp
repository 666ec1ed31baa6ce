/*
 * Serves the saved keys to views and lets them refresh the list or delete a key. A change of the
 * stored list reaches lines and choices through listChanged, so neither refreshing nor deleting
 * updates them by hand. Both run as flows, which wait for the store or for the user's answer.
 */
#include "ssh/profiles/saved_ssh_keys.h"

#include "flow/busy_mark.h"
#include "flow/flow.h"
#include "store/profiles/ssh_keys_notifier.h"
#include "ui/ui_holders.h"

using namespace Qt::StringLiterals;

static QVariantMap cardOf(const SshKeyRecord &key)
{
    return {{u"id"_s, key.id}, {u"name"_s, key.name}, {u"keyType"_s, key.keyType}};
}

SavedSshKeys::SavedSshKeys(SshKeysNotifier &keys, UiHolders &ui)
    : m_keys(keys)
    , m_ui(ui)
    , m_lines(cardsOf(keys, cardOf))
{
    // Connected first, as Qt calls slots in the order of connection: the lines are told to read
    // again before changed goes out.
    connect(&keys, &StoredList::listChanged, &m_lines, &ProfileLines::readAgain);
    connect(&keys, &StoredList::listChanged, this, &SavedSshKeys::changed);
}

QVariantList SavedSshKeys::choices() const
{
    QVariantList entries;
    for (const SshKeyRecord &key : m_keys.list()) {
        if (key.keyType == "CA Certificate"_L1)
            continue;
        entries << QVariantMap{{u"text"_s, u"%1 (%2)"_s.arg(key.name, key.keyType)},
                               {u"value"_s, key.id},
                               {u"iconName"_s, u"vpn_key"_s}};
    }
    return entries;
}

void SavedSshKeys::refresh()
{
    // A call during a refresh is dropped, not queued.
    if (!m_isRefreshing)
        startFlow("Refreshing the keys failed", refreshOnce());
}

QCoro::Task<void> SavedSshKeys::refreshOnce()
{
    const BusyMark mark(this, &SavedSshKeys::setRefreshing);
    co_await whileAlive(this, m_keys.refresh());
}

void SavedSshKeys::setRefreshing(bool isRefreshing)
{
    m_isRefreshing = isRefreshing;
    Q_EMIT isRefreshingChanged();
}

void SavedSshKeys::confirmDeleteSshKey(const QString &id, const QString &name)
{
    startFlow("Deleting an SSH key failed", deleteIfConfirmed(id, name));
}

// id and name are taken by value, since the caller's strings may be gone by the time the user
// answers.
QCoro::Task<void> SavedSshKeys::deleteIfConfirmed(QString id, QString name)
{
    const QString question
        = u"Are you sure you want to delete the key \"%1\"? Connection profiles referencing this"
          " key will no longer be able to establish SSH tunnels."_s.arg(name);
    const bool agreed
        = co_await whileAlive(this,
                              m_ui.dialogs.confirm(u"Delete SSH Key"_s, question, u"Delete"_s,
                                                   DialogAction::Destructive));
    if (!agreed)
        co_return;
    const WriteResult result = m_keys.deleteKey(id);
    // Only Failed is told as not deleted; a key that was gone already would be reported as
    // deleted.
    if (result.outcome == WriteResult::Failed)
        m_ui.snackBar.show(u"SSH Key \"%1\" was not deleted: %2"_s.arg(name, result.errorText),
                           SnackBar::Danger);
    else
        m_ui.snackBar.show(u"SSH Key \"%1\" deleted."_s.arg(name));
}
