#pragma once

#include <QStringList>

class PreferencesStore;
class SyncKind;

// Of which kinds the account has a proof with every entry. This device remembers that for good: a
// service that could make it forget would only have to cut the proofs off.
class ProvenKinds
{
public:
    ProvenKinds(PreferencesStore &preferences, const QString &userId);

    bool contains(const SyncKind &kind) const;
    bool containsAll() const;
    void add(const SyncKind &kind);

private:
    QStringList tables() const;

    PreferencesStore &m_preferences;
    const QString m_key;
};
