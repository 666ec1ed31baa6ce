#pragma once

#include <QQuickItem>
#include <QtQml/qqmlregistration.h>

// Keeps the shortcuts of a window alive while the keyboard is in a text that cannot be changed: Qt
// takes all their keys for the text then, and does nothing with them.
class ReadOnlyShortcuts : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QQuickItem *text READ text WRITE setText REQUIRED)

public:
    using QObject::QObject;

    QQuickItem *text() const { return m_text; }
    void setText(QQuickItem *text);

protected:
    bool eventFilter(QObject *text, QEvent *event) override;

private:
    QQuickItem *m_text = nullptr;
};
