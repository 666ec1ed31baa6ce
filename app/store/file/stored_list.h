#pragma once

#include "store/profiles/profile_repositories.h"
#include "store/profiles/profile_writer.h"

// What the holders of the saved profiles have in common. A list changes only through a load, so it
// always shows what is stored.
class StoredList : public QObject
{
    Q_OBJECT
    Q_PROPERTY(bool isLoading READ isLoading NOTIFY isLoadingChanged)
    Q_PROPERTY(int unreadableCount READ unreadableCount NOTIFY unreadableCountChanged)

public:
    // True until the first load has ended.
    bool isLoading() const { return m_isLoading; }
    void markLoading() { setLoading(true); }
    // Rows that do not open with this device's key.
    int unreadableCount() const { return m_unreadableCount; }

    // Reads the list again. A failure is logged and leaves the list as it was; the answer is its
    // text, else empty.
    QString load();
    // The same, with what the user's other devices have.
    QCoro::Task<void> refresh();
    // The entry is about to be read into a form: from now on it stays as it is.
    void noteEdited(const QString &id, const QObject *form);
    // For rows that were erased while none can be read.
    void forget();

Q_SIGNALS:
    void listChanged();
    void isLoadingChanged();
    void unreadableCountChanged();

protected:
    StoredList(ProfileList kind, const char *failureText, ProfileWriter &writer);

    // Replaces the list and returns how many rows did not open.
    virtual int readRows() = 0;
    virtual void forgetRows() = 0;

private:
    void setLoading(bool isLoading);

    ProfileWriter &m_writer;
    const ProfileList m_kind;
    const char *m_failureText;
    bool m_isLoading = true;
    int m_unreadableCount = 0;
};

// A list holder with its records; the pages make their own small models of them.
template <typename Record> class StoredRecords : public StoredList
{
public:
    const QList<Record> &list() const { return m_list; }
    // Null when the list holds no such entry. Valid until the list changes.
    const Record *find(const QString &id) const
    {
        const auto found = std::ranges::find(m_list, id, &Record::id);
        return found == m_list.cend() ? nullptr : &*found;
    }

protected:
    using Reader = std::function<LoadedRows<Record>()>;

    StoredRecords(ProfileList kind, const char *failureText, ProfileWriter &writer, Reader reader)
        : StoredList(kind, failureText, writer)
        , m_reader(std::move(reader))
    { }

    int readRows() override
    {
        LoadedRows<Record> loaded = m_reader();
        m_list = std::move(loaded.rows);
        return loaded.unreadableCount;
    }

    void forgetRows() override { m_list.clear(); }

private:
    Reader m_reader;
    QList<Record> m_list;
};
