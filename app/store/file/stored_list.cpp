/*
 * Loads a list through the subclass's readRows() and tells listeners about it. A write that
 * touches this kind, refresh() and noteEdited() all end in the same load().
 */
#include "store/file/stored_list.h"

#include "store/file/store_error.h"
#include "store/file/store_log.h"

StoredList::StoredList(ProfileList kind, const char *failureText, ProfileWriter &writer)
    : m_writer(writer)
    , m_kind(kind)
    , m_failureText(failureText)
{
    connect(&writer, &ProfileWriter::written, this, [this, kind](ProfileLists touched) {
        if (touched.testFlag(kind))
            load();
    });
}

QString StoredList::load()
{
    QString failure;
    setLoading(true);
    try {
        // When this throws, the count keeps its old value and listChanged() is not emitted, in
        // line with the unchanged list.
        const int unreadable = readRows();
        // Whoever hears of the list asks whether a missing entry is gone or only cannot be read.
        const int before = std::exchange(m_unreadableCount, unreadable);
        Q_EMIT listChanged();
        if (before != unreadable)
            Q_EMIT unreadableCountChanged();
    } catch (const StoreError &error) {
        qCWarning(storeLog, "%s: %s", m_failureText, error.what());
        failure = error.text();
    }
    setLoading(false);
    return failure;
}

QCoro::Task<void> StoredList::refresh()
{
    // What is stored here shows at once, before the wait for the sync.
    load();
    co_await m_writer.syncNow();
}

void StoredList::noteEdited(const QString &id, const QObject *form)
{
    // Held before the check, so that a load started below already finds the entry held.
    m_writer.edited.hold(id, form);
    try {
        if (m_writer.isOutdated(m_kind))
            load();
    } catch (const StoreError &error) {
        qCWarning(storeLog, "%s: %s", m_failureText, error.what());
    }
}

void StoredList::setLoading(bool isLoading)
{
    // exchange() returns the old value, so a repeated call with the same value emits nothing.
    if (std::exchange(m_isLoading, isLoading) != isLoading)
        Q_EMIT isLoadingChanged();
}

void StoredList::forget()
{
    forgetRows();
    m_unreadableCount = 0;
    Q_EMIT listChanged();
    Q_EMIT unreadableCountChanged();
}
