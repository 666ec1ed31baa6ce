#pragma once

#include <QList>
#include <QPointer>

// The entries that stand in an open form. What other devices change of them has to wait: a form
// that is saved would silently go over it.
class EditedEntries
{
public:
    // Until the form is gone.
    void hold(const QString &id, const QObject *form) { m_entries.append({id, form}); }

    bool contains(const QString &id)
    {
        m_entries.removeIf([](const Entry &entry) { return !entry.form; });
        return std::ranges::find(m_entries, id, &Entry::id) != m_entries.end();
    }

private:
    struct Entry
    {
        QString id;
        QPointer<const QObject> form;
    };
    QList<Entry> m_entries;
};
