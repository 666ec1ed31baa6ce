#pragma once

#include "ui/engine_objects.h"

#include <QObject>
#include <QTimer>
#include <QtQml/qqmlregistration.h>

// The short message at the lower edge of the window: one at a time, for four seconds.
class SnackBar : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON
    Q_PROPERTY(QString text READ text NOTIFY changed)
    Q_PROPERTY(Kind kind READ kind NOTIFY changed)
    Q_PROPERTY(bool visible READ isVisible NOTIFY changed)

public:
    enum Kind { Plain, Success, Danger };
    Q_ENUM(Kind)

    explicit SnackBar(QObject *parent);
    static SnackBar *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<SnackBar>(engine);
    }

    QString text() const { return m_text; }
    Kind kind() const { return m_kind; }
    bool isVisible() const { return m_visible && !m_suspended; }

    // Replaces the message that is shown.
    Q_INVOKABLE void show(const QString &text, SnackBar::Kind kind = Plain);
    Q_INVOKABLE void hide();
    // Keeps the message while the mouse rests on it.
    Q_INVOKABLE void setHeld(bool held);
    // Nobody could read it now: the message waits, and then has its whole time.
    Q_INVOKABLE void setSuspended(bool suspended);

Q_SIGNALS:
    void changed();

private:
    QString m_text;
    Kind m_kind = Plain;
    bool m_visible = false;
    bool m_held = false;
    bool m_suspended = false;
    QTimer m_timer;
};
