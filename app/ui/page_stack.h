#pragma once

#include "ui/engine_objects.h"

#include <QCoroTask>
#include <QJSValue>
#include <QPointer>
#include <QQuickItem>
#include <QUrl>
#include <QVariantMap>
#include <QtQml/qqmlregistration.h>

class QmlView;

// Shows whole pages above the home screen and lets a flow await their result. A page is a QML file
// whose root is an AppPage; it ends with its signal finished(result). Without a window the result
// is an invalid value, as when the page was just closed.
class PageStack : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON
    // How many pages lie above the home screen, which hides while there is one.
    Q_PROPERTY(int depth READ depth NOTIFY depthChanged)

public:
    explicit PageStack(QObject *parent);
    static PageStack *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<PageStack>(engine);
    }

    int depth() const { return int(m_pages.size()); }

    QCoro::Task<QVariant> push(QUrl file, QVariantMap properties);
    QCoro::Task<QVariant> push(QUrl file) { return push(std::move(file), QVariantMap()); }
    // For views: the function gets the result, once the page is gone.
    Q_INVOKABLE void show(const QUrl &file, const QVariantMap &properties = {},
                          const QJSValue &finished = {});

    // The item that pages fill; the root of the window gives it.
    Q_INVOKABLE void setHost(QQuickItem *host) { m_host = host; }

Q_SIGNALS:
    void depthChanged();

private:
    void showTopOnly();

    QPointer<QQuickItem> m_host;
    QList<QPointer<QmlView>> m_pages;
};
