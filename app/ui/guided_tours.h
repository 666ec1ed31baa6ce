#pragma once

#include "ui/engine_objects.h"

#include <QCoroTask>
#include <QPointer>
#include <QQuickItem>
#include <QTimer>
#include <QVariantList>
#include <QtQml/qqmlregistration.h>

class DialogService;
class PreferencesStore;

// Leads a new user through the controls of a page, once. What a tour says is a list of steps, each
// {target, title, description}; the target is the objectName of the control that it is about.
class GuidedTours : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    GuidedTours(PreferencesStore &preferences, DialogService &dialogs, QObject *parent);
    static GuidedTours *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<GuidedTours>(engine);
    }

    // Does nothing when the preference tells that the tour was seen. Else it begins a moment later,
    // if the page is the one on the screen then, nothing lies above it, and nobody has typed since:
    // otherwise the next call has to bring it.
    Q_INVOKABLE void showOnce(const QString &preference, QQuickItem *page,
                              const QVariantList &steps);

    // Where the visible control of that name lies in an item; empty when there is none.
    Q_INVOKABLE QRectF placeOf(const QString &target, const QQuickItem *in) const;

protected:
    bool eventFilter(QObject *window, QEvent *event) override;

private:
    struct Tour
    {
        QString preference;
        QPointer<QQuickItem> page;
        QVariantList steps;
    };

    void begin();
    void forget();
    QCoro::Task<void> lead(Tour tour);

    PreferencesStore &m_preferences;
    DialogService &m_dialogs;
    QTimer m_pause;
    Tour m_next; // what begins after the pause
};
