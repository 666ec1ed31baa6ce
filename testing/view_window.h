#pragma once

#include "ui/ui_holders.h"

#include <QQmlComponent>
#include <QQmlEngine>
#include <QQuickView>
#include <QTest>

// A window of the program's size for the views of a room, used by keyboard.
class ViewWindow
{
public:
    explicit ViewWindow(UiHolders &ui)
    {
        view.engine()->addImportPath("qrc:/qt/qml");
        ui.giveTo(view.engine());
    }

    // The type fills the window, below pages and dialogs.
    void show(const QByteArray &module, const QByteArray &type)
    {
        auto *component = new QQmlComponent(view.engine(), &view);
        component->setData("import Korvel.Ui\nimport " + module + "\nWindowLayers { " + type
                               + " { anchors.fill: parent; focus: true } }",
                           QUrl());
        view.setContent(QUrl(), component, component->create());
        open({800, 600});
    }

    // The file has these layers itself.
    void show(const QUrl &file, const QSize &size)
    {
        view.setSource(file);
        open(size);
    }

    // A visible item with this text, label, title or tool tip.
    QQuickItem *shown(const QString &text) const
    {
        return find(view.contentItem(), [&text](const QQuickItem &item) {
            const auto says = [&](const char *name) { return item.property(name) == text; };
            return says("text") || says("label") || says("toolTip") || says("title");
        });
    }

    // The first visible item of a QML type.
    QQuickItem *shownType(const QByteArray &type) const
    {
        return find(view.contentItem(), [&type](const QQuickItem &item) {
            return QByteArray(item.metaObject()->className()).startsWith(type + "_QML");
        });
    }

    // Goes to an item, as Tab would, and presses Return.
    bool press(const QString &text)
    {
        if (!QTest::qWaitFor([&] { return shown(text); }))
            return false;
        shown(text)->forceActiveFocus(Qt::TabFocusReason);
        key(Qt::Key_Return);
        return true;
    }

    // The text of the item that has the keyboard.
    QString focused() const
    {
        const QQuickItem *item = view.activeFocusItem();
        return item ? item->property("text").toString() : QString();
    }

    void key(Qt::Key key) { QTest::keyClick(&view, key); }

    // Answers a dialog, which opens with the focus on its harmless answer.
    void choose(const QString &harmless, const QString &answer)
    {
        QTRY_COMPARE(focused(), harmless);
        for (int i = 0; i < 5 && focused() != answer; ++i)
            key(Qt::Key_Tab);
        QCOMPARE(focused(), answer);
        key(Qt::Key_Return);
    }

    void type(const QString &text)
    {
        for (const QChar character : text)
            QTest::keyClick(&view, character.toLatin1());
    }

    void click(const QString &text, Qt::MouseButton button = Qt::LeftButton)
    {
        QTest::mouseClick(&view, button, {}, placeOf(text));
    }

    // What the first click does is seen before the second one comes.
    void doubleClick(const QString &text)
    {
        const QPoint place = placeOf(text);
        QTest::mouseClick(&view, Qt::LeftButton, {}, place);
        QTest::qWait(50);
        QTest::lastMouseTimestamp -= QTest::mouseDoubleClickInterval;
        QTest::mouseClick(&view, Qt::LeftButton, {}, place);
    }

    QQuickView view;

private:
    QPoint placeOf(const QString &text) const
    {
        const QQuickItem *item = shown(text);
        if (!item)
            qFatal("Nothing says %s", qPrintable(text));
        return item->mapToScene({item->width() / 2, item->height() / 2}).toPoint();
    }

    void open(const QSize &size)
    {
        view.setResizeMode(QQuickView::SizeRootObjectToView);
        view.resize(size);
        view.show();
        view.requestActivate();
        if (!QTest::qWaitForWindowActive(&view))
            qFatal("The window gets no focus");
    }

    static QQuickItem *find(QQuickItem *item, const std::function<bool(const QQuickItem &)> &fits)
    {
        if (!item->isVisible() || item->opacity() == 0)
            return nullptr;
        if (fits(*item))
            return item;
        for (QQuickItem *child : item->childItems()) {
            if (QQuickItem *found = find(child, fits))
                return found;
        }
        return nullptr;
    }
};
