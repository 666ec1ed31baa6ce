#pragma once

#include <QObject>
#include <QStringList>

#include <memory>
#include <mutex>

// The entries that stand in an open form. What other devices change of them has to wait: a form
// that is saved would silently go over it. Copies share the list, and any thread may look.
class EditedEntries
{
public:
    // Until the form is gone.
    void hold(const QString &id, const QObject *form)
    {
        const std::lock_guard lock(m_state->mutex);
        m_state->ids.append(id);
        QObject::connect(form, &QObject::destroyed, [state = m_state, id] {
            const std::lock_guard lock(state->mutex);
            state->ids.removeOne(id);
        });
    }

    bool contains(const QString &id) const
    {
        const std::lock_guard lock(m_state->mutex);
        return m_state->ids.contains(id);
    }

    bool isEmpty() const
    {
        const std::lock_guard lock(m_state->mutex);
        return m_state->ids.isEmpty();
    }

private:
    struct State
    {
        std::mutex mutex;
        QStringList ids;
    };
    std::shared_ptr<State> m_state = std::make_shared<State>();
};
