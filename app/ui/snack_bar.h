#pragma once

#include "ui/engine_objects.h"

#include <QDeadlineTimer>
#include <QJSValue>
#include <QQuickItem>
#include <QTimer>
#include <QtQml/qqmlregistration.h>

#include <chrono>
#include <functional>

// The short message at the lower edge of the window: one at a time, for four seconds unless it
// holds the only way back to something. Such a one returns when another has taken its place.
class SnackBar : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON
    Q_PROPERTY(QString text READ text NOTIFY changed)
    Q_PROPERTY(QString detail READ detail NOTIFY changed)
    Q_PROPERTY(QString actionText READ actionText NOTIFY changed)
    Q_PROPERTY(Kind kind READ kind NOTIFY changed)
    Q_PROPERTY(bool visible READ isVisible NOTIFY changed)
    // Buttons at the lower edge of a page: messages stay above those that are in sight.
    Q_PROPERTY(QVariantList footers READ footers NOTIFY changed)

public:
    static constexpr std::chrono::seconds usualTime{4};

    enum Kind { Plain, Success, Danger };
    Q_ENUM(Kind)

    explicit SnackBar(QObject *parent);
    static SnackBar *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<SnackBar>(engine);
    }

    QString text() const { return m_message.text; }
    QString detail() const { return m_message.detail; } // a second, smaller line
    QString actionText() const { return m_message.actionText; } // of its button; empty: it has none
    Kind kind() const { return m_message.kind; }
    bool isVisible() const { return m_visible && !m_suspended; }
    QVariantList footers() const { return m_footers; }
    Q_INVOKABLE void stayAbove(QQuickItem *footer);

    // Replaces the message that is shown.
    Q_INVOKABLE void show(const QString &text, SnackBar::Kind kind = Plain);
    // A success with a second line, and with a button that does one thing more.
    Q_INVOKABLE void showWithAction(const QString &text, const QString &detail,
                                    const QString &actionText, const QJSValue &action);
    void showWithAction(const QString &text, Kind kind, const QString &actionText,
                        std::function<void()> action, std::chrono::seconds time = usualTime);
    Q_INVOKABLE void act(); // the button was pressed
    Q_INVOKABLE void hide();
    // Keeps the message while the mouse rests on it.
    Q_INVOKABLE void setHeld(bool held);
    // Nobody could read it now: the message waits, and then has its whole time.
    Q_INVOKABLE void setSuspended(bool suspended);

Q_SIGNALS:
    void changed();

private:
    struct Message
    {
        QString text;
        Kind kind = Plain;
        QString detail;
        QString actionText;
        std::function<void()> action;
        std::chrono::seconds time = usualTime;
        QDeadlineTimer end;
    };
    void place(Message message);
    void showFor(std::chrono::milliseconds time);

    Message m_message;
    QList<Message> m_covered; // by later ones
    QVariantList m_footers;
    bool m_visible = false;
    bool m_held = false;
    bool m_suspended = false;
    QTimer m_timer;
};
