/*
 * Turns the stored key records into lists for views, built afresh on each read and announced as
 * changed whenever the store's list changes. Only id, name and type are copied, so no secret
 * reaches a view.
 */
#include "ssh/saved_ssh_keys.h"

#include "store/ssh_keys_notifier.h"

using namespace Qt::StringLiterals;

SavedSshKeys::SavedSshKeys(SshKeysNotifier &keys)
    : m_keys(keys)
{
    connect(&keys, &StoredList::listChanged, this, &SavedSshKeys::changed);
}

QVariantList SavedSshKeys::all() const
{
    QVariantList entries;
    for (const SshKeyRecord &key : m_keys.list())
        entries << QVariantMap{
            {u"id"_s, key.id}, {u"name"_s, key.name}, {u"keyType"_s, key.keyType}};
    return entries;
}

QVariantList SavedSshKeys::choices() const
{
    QVariantList entries;
    for (const SshKeyRecord &key : m_keys.list()) {
        // A certificate is no private key, so nobody could log in with it.
        if (key.keyType == "CA Certificate"_L1)
            continue;
        entries << QVariantMap{{u"text"_s, u"%1 (%2)"_s.arg(key.name, key.keyType)},
                               {u"value"_s, key.id},
                               {u"iconName"_s, u"vpn_key"_s}};
    }
    return entries;
}
