#pragma once

#include "runner/main_window.h"

#include <QAccessible>
#include <QProcess>
#include <QQmlEngine>
#include <QQuickItem>
#include <QTest>

// Somebody who uses the real program: reads its window and presses keys, which the display server
// sends to whatever has its focus.
struct ProgramUser
{
    // Until the saved profiles are there.
    bool open()
    {
        window.awake();
        return QTest::qWaitForWindowActive(&window, 60000) && QTest::qWaitFor([this] {
                   const auto *status = window.engine()->property("StoreStatus").value<QObject *>();
                   return status->property("isOpen").toBool();
               });
    }

    static void press(const QStringList &keys)
    {
        QProcess::execute("xdotool", QStringList{"key", "--delay", "30"} + keys);
    }
    static void type(const QString &text)
    {
        QProcess::execute("xdotool", {"type", "--delay", "20", text});
    }

    bool shows(const QString &text) const { return find(window.contentItem(), text); }

    // Whether a screen reader would read this name at the focus.
    bool isFocused(const QString &name) const
    {
        QAccessibleInterface *focused
            = QAccessible::queryAccessibleInterface(window.activeFocusItem());
        return focused && focused->text(QAccessible::Name) == name;
    }

    bool tabTo(const QString &name) const
    {
        for (int tries = 0; tries < 30; ++tries) {
            const QQuickItem *before = window.activeFocusItem();
            press({"Tab"});
            if (!QTest::qWaitFor([&] { return window.activeFocusItem() != before; }))
                return false;
            if (isFocused(name))
                return true;
        }
        return false;
    }

    // Replaces what stands in a field further on.
    bool fill(const QString &name, const QString &text) const
    {
        if (!tabTo(name))
            return false;
        press({"ctrl+a"});
        type(text);
        return true;
    }

    MainWindow window;

private:
    static bool find(const QQuickItem *item, const QString &text)
    {
        if (!item->isVisible())
            return false;
        if (item->property("text") == text)
            return true;
        const QList<QQuickItem *> children = item->childItems();
        return std::any_of(children.begin(), children.end(),
                           [&text](const QQuickItem *child) { return find(child, text); });
    }
};
