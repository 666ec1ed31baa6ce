/*
 * Delays a page's tour, drops it if the user types meanwhile, and notes it as seen once it was
 * shown. showOnce() keeps the tour in m_next, watches the page's window and starts the pause;
 * begin() takes it out and starts lead(). At most one tour waits at a time. placeOf() is separate:
 * it finds a control by name in the window of a given item.
 */
#include "ui/guided_tours.h"

#include "flow/flow.h"
#include "platform/preferences_store.h"
#include "ui/dialog_service.h"
#include "ui/module_file.h"

#include <QQuickWindow>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

GuidedTours::GuidedTours(PreferencesStore &preferences, DialogService &dialogs, QObject *parent)
    : QObject(parent)
    , m_preferences(preferences)
    , m_dialogs(dialogs)
{
    m_pause.setSingleShot(true);
    m_pause.setInterval(300ms);
    connect(&m_pause, &QTimer::timeout, this, &GuidedTours::begin);
}

void GuidedTours::showOnce(const QString &preference, QQuickItem *page, const QVariantList &steps)
{
    if (m_preferences.isOn(preference) || !page || !page->window() || steps.isEmpty())
        return;
    // A tour that still waits gives way to the new one, and its window must lose the filter before
    // m_next is overwritten.
    forget();
    m_next = {preference, page, steps};
    page->window()->installEventFilter(this);
    m_pause.start();
}

void GuidedTours::forget()
{
    m_pause.stop();
    // The page may have been destroyed during the pause; the guarded pointer is null then.
    if (m_next.page && m_next.page->window())
        m_next.page->window()->removeEventFilter(this);
    m_next = {};
}

// The letters belong to what is being written, and a Return would press the tour's first button.
bool GuidedTours::eventFilter(QObject *, QEvent *event)
{
    if (event->type() == QEvent::KeyPress || event->type() == QEvent::InputMethod)
        forget();
    return false;
}

void GuidedTours::begin()
{
    // Copied first, because forget() empties m_next.
    Tour tour = m_next;
    forget();
    // A tour dropped here is not noted as seen, so a later showOnce() can bring it again.
    if (tour.page && tour.page->isVisible() && !m_dialogs.isCovered())
        startFlow("Showing a guided tour failed", lead(std::move(tour)));
}

QCoro::Task<void> GuidedTours::lead(Tour tour)
{
    const QUrl overlay = moduleFile(u"Ui", u"TutorialOverlay");
    const QVariantMap properties{{u"steps"_s, tour.steps}};
    const QVariant isSeen = co_await whileAlive(this, m_dialogs.open(overlay, properties));
    if (!isSeen.toBool())
        co_return; // the program ends
    // Stored only after the overlay has answered true. If storing fails, the user is not disturbed
    // and the log tells why.
    if (const QString error = m_preferences.store(tour.preference, true); !error.isEmpty())
        qCWarning(flowLog, "Noting the end of a guided tour failed: %ls", qUtf16Printable(error));
}

static const QQuickItem *findVisible(const QQuickItem *item, const QString &name)
{
    // Leaves out the whole branch, so a control of the same name on a hidden page is not taken.
    if (!item->isVisible())
        return nullptr;
    if (item->objectName() == name)
        return item;
    for (const QQuickItem *child : item->childItems()) {
        if (const QQuickItem *found = findVisible(child, name))
            return found;
    }
    return nullptr;
}

QRectF GuidedTours::placeOf(const QString &target, const QQuickItem *in) const
{
    const QQuickItem *found
        = in && in->window() ? findVisible(in->window()->contentItem(), target) : nullptr;
    // The rectangle starts at the control's own origin and is then expressed in the coordinates of
    // the asking item.
    return found ? found->mapRectToItem(in, {0, 0, found->width(), found->height()}) : QRectF();
}
