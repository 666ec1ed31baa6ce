#pragma once

#include "flow/answer.h"
#include "flow/cancel_token.h"

#include <QCoroTask>
#include <QJSValue>
#include <QPointer>
#include <QQuickItem>
#include <QUrl>
#include <QVariantMap>

// A QML object that is created to be answered: a dialog or a page. It reports its end by one signal
// with a value; when it is destroyed without one, the answer is nothing.
class QmlView : public QObject
{
    Q_OBJECT

public:
    // Null when the file cannot be loaded, which is logged.
    static QmlView *create(QQuickItem *host, const QUrl &file, QVariantMap properties,
                           const char *answerSignal);
    ~QmlView() override;

    QObject *object() const { return m_object; }
    const Answer<QVariant> &answer() const { return m_answer; }

public Q_SLOTS:
    void take(const QVariant &value);
    void dismiss() { m_answer.give({}); }

private:
    using QObject::QObject;

    QPointer<QObject> m_object;
    QPointer<QQuickItem> m_focusBefore;
    bool m_hadRing = false; // it showed that the keyboard speaks to it
    Answer<QVariant> m_answer;
};

// What has the focus of a scope, also while its window is not the active one and nothing in it has
// the active focus.
QQuickItem *focusedItemIn(QQuickItem *scope);

// The item of a window that holds the item of each popup; null before the first one.
QQuickItem *overlayOf(const QQuickWindow &window);

// Waits for a view that a view has opened and calls the function there with its answer.
QCoro::Task<void> handOn(QCoro::Task<QVariant> answer, QPointer<QQuickItem> host,
                         QJSValue function);
