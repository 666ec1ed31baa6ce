#pragma once

#include "store/profiles/edited_entries.h"
#include "store/profiles/profile_records.h"

#include <QCoroTask>
#include <QObject>

#include <functional>

class EncryptionService;
class LocalStore;
struct CloudServices;

// How a write ended. Gone: the row was deleted meanwhile, and nothing was stored.
struct WriteResult
{
    enum Outcome { Ok, Gone, Failed };
    Outcome outcome = Ok;
    QString errorText; // only with Failed

    bool isOk() const { return outcome == Ok; }
};

// The one way in which the list holders change the store.
class ProfileWriter : public QObject
{
    Q_OBJECT

public:
    ProfileWriter(LocalStore &store, EncryptionService &encryption, const CloudServices &cloud);

    // Runs the function in one transaction, has the touched lists read again and tells cloud sync
    // once. The function calls repositories and returns the answer of the one that matters: 0 means
    // that the row is gone, and nothing of the transaction stays. Never throws.
    WriteResult write(ProfileLists touched, const std::function<qint64()> &work);

    // Cloud sync writes beside the UI thread, and the lists do not show it yet.
    void noteOutdated(ProfileLists touched) { m_outdated |= touched; }
    // It has written: the lists are read again, and it need not be told.
    void announce(ProfileLists touched);

    EditedEntries edited;
    // Whether the list may lack something. If so, all of it has been written when this comes back.
    bool isOutdated(ProfileList list);

    // For pages that are told to look again.
    QCoro::Task<bool> syncNow();

Q_SIGNALS:
    void written(ProfileLists touched);

private:
    LocalStore &m_store;
    EncryptionService &m_encryption;
    const CloudServices &m_cloud;
    ProfileLists m_outdated;
};
