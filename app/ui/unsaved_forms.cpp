/*
 * Keeps a list of forms and asks before entries in them are lost. Forms report through the shared
 * signal changed, which the coroutines listen to while they wait: first for a running save to end,
 * then for the user's answer or for the entries to be saved meanwhile. Which form is meant comes
 * from a Find function that is called anew at each look, so closing the window and leaving one
 * form share the same path.
 */
#include "ui/unsaved_forms.h"

#include "flow/answer.h"
#include "flow/flow.h"
#include "ui/dialog_service.h"

#include <QTimer>

using namespace Qt::StringLiterals;

UnsavedForms::UnsavedForms(DialogService &dialogs)
    : m_dialogs(dialogs)
{ }

void UnsavedForms::watch(QObject *form)
{
    // Destroyed forms leave null pointers behind, which are dropped when the next form comes.
    m_forms.removeAll(nullptr);
    m_forms.append(form);
    // Connected by name, because a signal that QML declares has no C++ member to point to.
    connect(form, SIGNAL(hasUnsavedEntriesChanged()), this, SIGNAL(changed()));
    connect(form, SIGNAL(isSavingChanged()), this, SIGNAL(changed()));
    connect(form, &QObject::destroyed, this, &UnsavedForms::changed);
}

static bool isUnsaved(const QObject *form)
{
    return form && form->property("hasUnsavedEntries").toBool();
}

// A question would only flash up. What takes longer, such as an answer from far away, is asked
// about.
QCoro::Task<void> UnsavedForms::waitWhileSaving(Find find)
{
    const Answer<bool> settled;
    const auto look = [find, settled] {
        const QObject *form = find();
        if (!form || !form->property("isSaving").toBool())
            settled.give(true);
    };
    const QMetaObject::Connection watch
        = connect(this, &UnsavedForms::changed, this, look, Qt::QueuedConnection);
    // Ends the wait even if the save still runs; the value given is not read, and mayLose goes on
    // to ask.
    QTimer::singleShot(std::chrono::seconds(3), this, [settled] { settled.give(false); });
    // When nothing is being saved, no signal may come, and without this look the wait would last
    // the full three seconds.
    look();
    co_await whileAlive(this, settled.wait());
    disconnect(watch);
}

QCoro::Task<bool> UnsavedForms::mayLose(Find find)
{
    co_await waitWhileSaving(find);
    const QObject *form = find();
    if (!form)
        co_return true;
    const CancelToken saved;
    const auto look = [find, saved] {
        if (!find())
            saved.cancel();
    };
    // Later: of the bindings that make up a form, one changes after the other.
    const QMetaObject::Connection watch
        = connect(this, &UnsavedForms::changed, this, look, Qt::QueuedConnection);
    // Read before the wait: the form may be destroyed while the question stands, so the bare
    // pointer is not used after it.
    const QString title = form->property("title").toString();
    const bool isAgreed = co_await whileAlive(this, m_dialogs.mayDiscard(title, saved));
    disconnect(watch);
    // A cancelled token means that nothing unsaved was left, which is as good as a yes.
    co_return isAgreed || saved.isCancelled();
}

QCoro::Task<bool> UnsavedForms::mayLoseAll()
{
    const Find find = [this]() -> const QObject * {
        // Searched from the end, so the uppermost unsaved form gives the question its title.
        const auto last = std::find_if(m_forms.crbegin(), m_forms.crend(), isUnsaved);
        return last == m_forms.crend() ? nullptr : last->data();
    };
    return mayLose(find);
}

void UnsavedForms::leave(QObject *form, const QJSValue &function)
{
    startFlow("Asking about unsaved entries failed", askAndLeave(form, function));
}

QCoro::Task<void> UnsavedForms::askAndLeave(QPointer<QObject> form, QJSValue function)
{
    const Find find = [form] { return isUnsaved(form) ? form.data() : nullptr; };
    const bool mayLeave = co_await mayLose(find);
    // The form can go while the question stands; the function is then not called.
    if (mayLeave && form)
        function.call();
}
