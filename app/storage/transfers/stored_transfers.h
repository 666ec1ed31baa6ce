#pragma once

#include "storage/transfers/transfer_item.h"

#include <QCoroTask>
#include <QObject>
#include <QTimer>

#include <functional>

class PreferencesStore;

// The file that keeps the list of transfers. It is read and written beside the UI thread: the lists
// of busy users are large.
class StoredTransfers : public QObject
{
    Q_OBJECT

public:
    // `current` gives the list as it is when a write begins.
    StoredTransfers(const QString &file, PreferencesStore &preferences,
                    std::function<QList<TransferItem>()> current);

    // A list that cannot be read is kept aside, and the answer is empty. One that an earlier
    // version kept in the preferences is taken over.
    QCoro::Task<QList<TransferItem>> load();
    // Within a second, however often it is called.
    void saveSoon();
    // Comes back when the newest list is written.
    QCoro::Task<void> saveNow();
    // Of the disk and the preferences.
    QCoro::Task<void> remove();

private:
    struct File;

    QCoro::Task<void> write();

    const std::shared_ptr<File> m_file;
    PreferencesStore &m_preferences;
    const std::function<QList<TransferItem>()> m_current;
    QTimer m_timer;
    int m_writes = 0; // a number for each: an older one must not replace a newer
    int m_running = 0; // of them, and of reads
};
