/*
 * Puts a view on a list, waits in a coroutine for its answer and takes it off again. Only the last
 * view in the list is visible, and both the adding and the removal end in the same refresh, which
 * also announces the depth.
 */
#include "ui/page_stack.h"

#include "flow/flow.h"
#include "ui/qml_view.h"

#include <QQmlProperty>
#include <QQuickWindow>

using namespace Qt::StringLiterals;

PageStack::PageStack(QObject *parent)
    : QObject(parent)
{ }

QCoro::Task<QVariant> PageStack::push(QUrl file, QVariantMap properties)
{
    if (!m_host || !m_host->window())
        co_return QVariant();
    const QPointer<QmlView> page(
        QmlView::create(m_host, file, std::move(properties), SIGNAL(finished(QVariant))));
    if (!page)
        co_return QVariant();
    auto *item = qobject_cast<QQuickItem *>(page->object());
    QQmlProperty::write(item, u"anchors.fill"_s, QVariant::fromValue(m_host.data()));
    m_pages.append(page);
    showTopOnly();
    item->forceActiveFocus(Qt::OtherFocusReason);

    // The stack may be destroyed while the coroutine is suspended, so its members are touched
    // after the wait only if this pointer still holds.
    const QPointer<PageStack> self(this);
    const QVariant result = co_await page->answer().wait();
    if (self) {
        // Goes by pointer and not by position, as a page beneath another may answer first.
        m_pages.removeAll(page);
        if (page && page->object())
            page->object()->setProperty("visible", false);
        showTopOnly();
    }
    delete page; // hands the focus back, which what lies beneath can only take while it is visible
    co_return result;
}

void PageStack::show(const QUrl &file, const QVariantMap &properties, const QJSValue &finished)
{
    startFlow("Showing a page failed", handOn(push(file, properties), m_host, finished));
}

void PageStack::showTopOnly()
{
    for (const auto &page : std::as_const(m_pages)) {
        if (page && page->object())
            page->object()->setProperty("visible", page == m_pages.last());
    }
    Q_EMIT depthChanged();
}
