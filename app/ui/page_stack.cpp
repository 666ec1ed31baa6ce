#include "ui/page_stack.h"

#include "flow/flow.h"
#include "ui/qml_view.h"

#include <QQmlProperty>
#include <QQuickWindow>

#include <algorithm>

using namespace Qt::StringLiterals;

PageStack::PageStack(QObject *parent)
    : QObject(parent)
{ }

// What hears the keys in a question that is open.
static QQuickItem *focusInQuestion(const QQuickWindow &window)
{
    QQuickItem *const focused = window.activeFocusItem();
    const QQuickItem *const overlay = overlayOf(window);
    if (!focused || !overlay)
        return nullptr;
    const auto isOpenQuestion = [focused](const QQuickItem *item) {
        const QObject *popup = item->parent();
        return (item == focused || item->isAncestorOf(focused)) && popup
            && popup->property("opened").toBool() && popup->property("modal").toBool();
    };
    return std::ranges::any_of(overlay->childItems(), isOpenQuestion) ? focused : nullptr;
}

QCoro::Task<QVariant> PageStack::push(QUrl file, QVariantMap properties)
{
    if (!m_host || !m_host->window())
        co_return QVariant();
    const QPointer<QQuickItem> question = focusInQuestion(*m_host->window());
    const QPointer<QmlView> page(
        QmlView::create(m_host, file, std::move(properties), SIGNAL(finished(QVariant))));
    if (!page)
        co_return QVariant();
    auto *item = qobject_cast<QQuickItem *>(page->object());
    QQmlProperty::write(item, u"anchors.fill"_s, QVariant::fromValue(m_host.data()));
    m_pages.append(page);
    showTopOnly();
    // What takes long may end with a page while something is being asked above it.
    (question ? question.data() : item)->forceActiveFocus(Qt::OtherFocusReason);

    const QPointer<PageStack> self(this);
    const QVariant result = co_await page->answer().wait();
    if (self) {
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
