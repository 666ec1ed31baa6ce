#include "flow/flow.h"
#include "testing/fixtures/standins.h"
#include "ui/module_file.h"
#include "ui/ui_holders.h"

#include <QGuiApplication>
#include <QQuickView>
#include <QSignalSpy>
#include <QTemporaryDir>
#include <QTest>

// What a flow gets back from the dialogs and pages that it opens, and the snack bar above them.
class TestLayers : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void init()
    {
        // Makes any warning fail the test. It is set here because Qt Test forgets it after each
        // test function.
        QTest::failOnWarning(QRegularExpression(".*"));
        m_answer.reset();
        m_view = std::make_unique<QQuickView>();
        m_view->engine()->addImportPath("qrc:/qt/qml");
        m_holders.giveTo(m_view->engine());
        m_view->setResizeMode(QQuickView::SizeRootObjectToView);
        m_view->resize(800, 600);
        m_view->setSource(moduleFile(u"Ui", u"WindowLayers"));
        m_view->show();
        // The focus item is read once the window is active, as m_base must be what has the focus
        // before anything opens.
        QVERIFY(QTest::qWaitForWindowActive(m_view.get()));
        m_base = m_view->activeFocusItem();
    }

    void answersQuestions_data()
    {
        QTest::addColumn<int>("role");
        QTest::addColumn<int>("key");
        QTest::addColumn<bool>("yes");
        QTest::newRow("Return confirms") << int(DialogAction::Main) << int(Qt::Key_Return) << true;
        QTest::newRow("Escape dismisses")
            << int(DialogAction::Main) << int(Qt::Key_Escape) << false;
        QTest::newRow("Return never destroys")
            << int(DialogAction::Destructive) << int(Qt::Key_Return) << false;
    }
    void answersQuestions()
    {
        QFETCH(int, role);
        QFETCH(int, key);
        startFlow("Asking failed",
                  keep(m_holders.dialogs.confirm("Sure?", "It is gone then.", "Yes",
                                                 DialogAction::Role(role))));
        pressWhenOpen(key);
        QTRY_VERIFY(m_answer);
        QTEST(m_answer->toBool(), "yes");
    }

    void opensBehindAnotherWindowWithItsField()
    {
        // The dialog opens while its window is inactive, and its field must have the focus once
        // the window is activated.
        QWindow other;
        other.show();
        other.requestActivate();
        QVERIFY(QTest::qWaitForWindowActive(&other));
        startFlow("Asking failed",
                  keep(m_holders.dialogs.open(moduleFile(u"Ui", u"FolderNameDialog"))));
        QTest::qWait(50);
        m_view->requestActivate();
        QTRY_VERIFY(m_view->activeFocusItem() && m_view->activeFocusItem() != m_base);
        QTest::keyClick(m_view.get(), Qt::Key_A);
        QCOMPARE(m_view->activeFocusItem()->property("text"), "a");
    }

    void answersNothingWithoutAWindow()
    {
        m_view.reset();
        startFlow("Asking failed", keep(m_holders.dialogs.confirm("Sure?", "", "Yes")));
        QTRY_VERIFY(m_answer);
        QCOMPARE(*m_answer, false);
        // Without this the next wait would end at once on the first answer.
        m_answer.reset();
        startFlow("Opening failed", keep(m_holders.pages.push(moduleFile(u"Ui", u"AppPage"))));
        QTRY_VERIFY(m_answer);
        QVERIFY(!m_answer->isValid());
    }

    void closesTheDialogItOpened()
    {
        // The token belongs to the lower dialog alone: cancelling it must end that one with an
        // invalid answer and leave the upper one waiting.
        const CancelToken token;
        std::optional<QVariant> other;
        startFlow("Asking failed",
                  keep(m_holders.dialogs.open(moduleFile(u"Ui", u"ConfirmDialog"),
                                              {{"title", "lower"}}, token)));
        startFlow("Asking failed",
                  keepIn(&other,
                         m_holders.dialogs.open(moduleFile(u"Ui", u"ConfirmDialog"),
                                                {{"title", "upper"}})));
        QTest::qWait(50);
        token.cancel();
        QTRY_VERIFY(m_answer);
        QVERIFY(!m_answer->isValid());
        QVERIFY(!other);
        m_view.reset(); // a window that goes takes its dialogs along, and nobody waits for ever
        QTRY_VERIFY(other);
        QVERIFY(!other->isValid());
    }

    void bringsBackWhatAPageFinishedWith()
    {
        startFlow("Showing failed",
                  keep(m_holders.pages.push(moduleFile(u"Ui", u"AppPage"), {{"title", "First"}})));
        std::optional<QVariant> upper;
        startFlow(
            "Showing failed",
            keepIn(&upper,
                   m_holders.pages.push(moduleFile(u"Ui", u"AppPage"), {{"title", "Second"}})));
        QCOMPARE(m_holders.pages.depth(), 2);
        QTest::keyClick(m_view.get(), Qt::Key_Escape);
        QTRY_VERIFY(upper);
        QVERIFY(!m_answer);
        QCOMPARE(m_holders.pages.depth(), 1);
        // The focus may lie on something inside the page, so this climbs to the item titled First,
        // and ends at null if there is none.
        QObject *first = m_view->activeFocusItem();
        while (first && first->property("title") != "First")
            first = qobject_cast<QQuickItem *>(first)->parentItem();
        QVERIFY(first);
        QMetaObject::invokeMethod(first, "finished", Q_ARG(QVariant, QVariant("saved")));
        QTRY_VERIFY(m_answer);
        QCOMPARE(*m_answer, "saved");
        QTRY_COMPARE(m_holders.pages.depth(), 0);
        QCOMPARE(m_view->activeFocusItem(), m_base);
    }

    void givesTheKeyboardBackAfterAPageThatTakesItAtOnce()
    {
        const QTemporaryDir folder;
        QFile page(folder.filePath("Page.qml"));
        QVERIFY(page.open(QFile::WriteOnly));
        // The item asks for the focus in onCompleted, while the page is still being made. Whoever
        // gives the keyboard back must have noted the button before that.
        page.write("import QtQuick\nimport Korvel.Ui\n"
                   "AppPage { Item { Component.onCompleted: forceActiveFocus() } }");
        page.close();
        const std::unique_ptr<QQuickItem> button = makeButton();
        // A focus by Tab makes visualFocus true, and the last check wants it true again after the
        // page has gone.
        button->forceActiveFocus(Qt::TabFocusReason);
        startFlow("Showing failed",
                  keep(m_holders.pages.push(QUrl::fromLocalFile(page.fileName()))));
        QVERIFY(!button->hasActiveFocus());
        QTest::keyClick(m_view.get(), Qt::Key_Escape);
        QTRY_VERIFY(m_answer);
        QTRY_VERIFY(button->hasActiveFocus());
        QVERIFY(button->property("visualFocus").toBool()); // it shows so
    }

    void leavesTheKeyboardToAQuestionAboveANewPage()
    {
        // The question is open first and the page arrives beneath it. Return must answer the
        // question with yes, and after that the page gets the focus, so that Escape closes it.
        std::optional<QVariant> isSure;
        startFlow("Asking failed",
                  keepIn(&isSure, m_holders.dialogs.confirm("Sure?", "It is gone then.", "Yes")));
        QTRY_VERIFY(isInQuestion());
        startFlow("Showing failed",
                  keep(m_holders.pages.push(moduleFile(u"Ui", u"AppPage"), {{"title", "Page"}})));
        QTest::keyClick(m_view.get(), Qt::Key_Return);
        QTRY_COMPARE(isSure, QVariant(true));
        QVERIFY(!m_answer);
        QTRY_VERIFY(m_view->activeFocusItem() && m_view->activeFocusItem() != m_base);
        QTest::keyClick(m_view.get(), Qt::Key_Escape);
        QTRY_VERIFY(m_answer);
    }

    void leavesTheKeyboardToAQuestionAboveARunThatEnds()
    {
        const std::unique_ptr<QQuickItem> button = makeButton();
        startFlow("Asking failed",
                  keep(m_holders.dialogs.confirm("Sure?", "It is gone then.", "Yes")));
        QTRY_VERIFY(isInQuestion());
        // Stands for a run that ends below and asks for the focus. The question must keep it, and
        // the button gets it once the answer is given.
        button->forceActiveFocus();
        QVERIFY(m_view->activeFocusItem()->property("visualFocus").toBool());
        QTest::keyClick(m_view.get(), Qt::Key_Return);
        QTRY_COMPARE(m_answer, QVariant(true));
        QTRY_VERIFY(button->hasActiveFocus());
    }

    // As the sign-in does, which ends below the page that it has opened.
    void findsTheFocusWhenAllThatHadItIsGone()
    {
        std::optional<QVariant> upper;
        startFlow("Showing failed", keep(m_holders.pages.push(moduleFile(u"Ui", u"AppPage"))));
        QQuickItem *lower = m_view->activeFocusItem();
        startFlow("Showing failed",
                  keepIn(&upper, m_holders.pages.push(moduleFile(u"Ui", u"AppPage"))));
        // The lower page ends first, so when the upper one closes there is no page left to return
        // to, and m_base has to take the focus.
        QMetaObject::invokeMethod(lower, "finished", Q_ARG(QVariant, QVariant()));
        QTRY_VERIFY(m_answer);
        QTest::keyClick(m_view.get(), Qt::Key_Escape);
        QTRY_VERIFY(upper);
        QTRY_COMPARE(m_view->activeFocusItem(), m_base);
    }

    // As a button does that a spinner stands for while its dialog closes.
    void findsTheFocusWhenWhatHadItIsHidden()
    {
        startFlow("Asking failed", keep(m_holders.dialogs.confirm("Sure?", "", "Yes")));
        QTRY_VERIFY(m_view->activeFocusItem() != m_base);
        // Hidden while the question is open, m_base must still be the one that gets the focus
        // back.
        m_base->setVisible(false);
        QTest::keyClick(m_view.get(), Qt::Key_Escape);
        QTRY_VERIFY(m_answer);
        QTRY_COMPARE(m_view->activeFocusItem(), m_base);
    }

    void takesAQuestionBackOnceAllIsSaved()
    {
        startFlow("Showing failed",
                  keep(m_holders.pages.push(moduleFile(u"Ui", u"AppPage"),
                                            {{"title", "Form"}, {"hasUnsavedEntries", true}})));
        QQuickItem *page = m_view->activeFocusItem();
        std::optional<QVariant> mayClose;
        startFlow("Asking failed", keepIn(&mayClose, m_holders.unsavedForms.mayLoseAll()));
        QTRY_VERIFY(m_view->activeFocusItem() != page);
        QTest::keyClick(m_view.get(), Qt::Key_Escape);
        QTRY_COMPARE(mayClose, QVariant(false));

        mayClose.reset();
        startFlow("Asking failed", keepIn(&mayClose, m_holders.unsavedForms.mayLoseAll()));
        QTRY_VERIFY(m_view->activeFocusItem() != page);
        // Nobody presses a key this time: once nothing is unsaved, the open question answers
        // itself with yes and the page has the focus again.
        page->setProperty("hasUnsavedEntries", false);
        QTRY_COMPARE(mayClose, QVariant(true));
        QTRY_COMPARE(m_view->activeFocusItem(), page);
    }

    void keepsTheMessageUnderTheMouse()
    {
        SnackBar &bar = m_holders.snackBar;
        bar.show("one");
        bar.show("two", SnackBar::Danger);
        QCOMPARE(bar.text(), "two");
        bar.setHeld(true);
        QTest::qWait(4500); // longer than a message stays
        QVERIFY(bar.isVisible());
        bar.setHeld(false);
        // Letting go starts the whole four seconds anew, which is close to the five that
        // QTRY_VERIFY waits by default.
        QTRY_VERIFY_WITH_TIMEOUT(!bar.isVisible(), 10000);
    }

    void returnsToTheOnlyWayBack()
    {
        SnackBar &bar = m_holders.snackBar;
        QStringList undone;
        for (const QString tab : {"a", "b"})
            bar.showWithAction(
                "Closed " + tab, SnackBar::Success, "Undo", [tab, &undone] { undone.append(tab); },
                std::chrono::seconds(15));
        // Covers b, which covers a already, as both have 15 s and so more than the usual 4.
        bar.show("Copied");
        QVERIFY(bar.actionText().isEmpty());
        bar.hide();
        QCOMPARE(bar.text(), "Closed b");
        bar.act();
        // act() calls hide() before the action, so a is back by the time b is undone.
        QCOMPARE(bar.text(), "Closed a");
        bar.act();
        QCOMPARE(undone, QStringList({"b", "a"}));
        QVERIFY(!bar.isVisible());
    }

    void showsTheMessageInOneLine()
    {
        m_holders.snackBar.show("Saved.", SnackBar::Success);
        const auto heightOfBar = [this] {
            for (const QQuickItem *item : m_view->contentItem()->findChildren<QQuickItem *>()) {
                if (item->property("text") == "Saved." && item->isVisible())
                    return item->parentItem()->height();
            }
            return 0.0;
        };
        QTRY_VERIFY(heightOfBar() > 0);
        QVERIFY2(heightOfBar() < 60, qPrintable(QString::number(heightOfBar())));
        // The bar outlives the view, so the message could still be up in the next test.
        m_holders.snackBar.hide();
    }

    void leavesTheKeyboardWhereItWas()
    {
        // The empty {} is an undefined QJSValue, whose call() does nothing, so the button has no
        // effect but to hide the bar.
        m_holders.snackBar.showWithAction("Saved.", "", "Open", {});
        const auto shownButton = [this]() -> QQuickItem * {
            for (QQuickItem *item : m_view->contentItem()->findChildren<QQuickItem *>()) {
                if (item->property("text") == "Open" && item->isVisible())
                    return item;
            }
            return nullptr;
        };
        QTRY_VERIFY(shownButton());
        const QPointF place = shownButton()->mapToScene({2, 2});
        QTest::mouseClick(m_view.get(), Qt::LeftButton, {}, place.toPoint());
        QTRY_VERIFY(!m_holders.snackBar.isVisible());
        QCOMPARE(m_view->activeFocusItem(), m_base);

        m_holders.snackBar.showWithAction("Saved.", "", "Open", {});
        QTRY_VERIFY(shownButton());
        // Now by keyboard: Tab may move the focus into the bar, but it must come back once the
        // button is pressed and the bar is gone.
        QTest::keyClick(m_view.get(), Qt::Key_Tab);
        QVERIFY(m_view->activeFocusItem() != m_base);
        QTest::keyClick(m_view.get(), Qt::Key_Return);
        QVERIFY(!m_holders.snackBar.isVisible());
        QTRY_COMPARE(m_view->activeFocusItem(), m_base);
    }

    void opensOnlyWebAddresses_data()
    {
        QTest::addColumn<QString>("link");
        QTest::addColumn<bool>("opens");
        QTest::newRow("https") << "https://example.com/a?b=c" << true;
        QTest::newRow("http") << "HTTP://example.com" << true;
        QTest::newRow("file") << "file:///etc/passwd" << false;
        QTest::newRow("program") << "javascript:alert(1)" << false;
        QTest::newRow("no scheme") << "example.com" << false;
        QTest::newRow("no host") << "https://" << false;
    }
    void opensOnlyWebAddresses()
    {
        QFETCH(QString, link);
        // The launcher and the bar outlive a row, so a launch or a message of the row before would
        // be counted here.
        m_urlLauncher.opened.clear();
        m_holders.snackBar.hide();
        m_holders.links.openExternalUrl(link);
        // One column serves two checks: a link either reaches the launcher and shows no message,
        // or is refused with a message that contains it.
        QTEST(m_urlLauncher.opened.size() == 1, "opens");
        QTEST(!m_holders.snackBar.isVisible(), "opens");
        QVERIFY(!m_holders.snackBar.isVisible() || m_holders.snackBar.text().contains(link));
    }

private:
    // A coroutine: it fills *place when the task is done, so place must live until then. The task
    // comes by value and is moved into the coroutine, which keeps it alive while it waits.
    template <typename Value>
    static QCoro::Task<void> keepIn(std::optional<QVariant> *place, QCoro::Task<Value> task)
    {
        *place = QVariant(co_await std::move(task));
    }
    template <typename Value> QCoro::Task<void> keep(QCoro::Task<Value> task)
    {
        return keepIn(&m_answer, std::move(task));
    }

    // The caller owns the button, a visual child of m_base, so it goes at the end of the test
    // while the view still exists.
    std::unique_ptr<QQuickItem> makeButton()
    {
        QQmlComponent component(m_view->engine());
        component.setData("import Korvel.Ui\nAppButton { text: 'Open' }", {});
        return std::unique_ptr<QQuickItem>(qobject_cast<QQuickItem *>(
            component.createWithInitialProperties({{"parent", QVariant::fromValue(m_base)}})));
    }

    // Climbs the visual parents until one belongs to a fully opened popup. A popup is no item
    // itself, so it is found as the QObject parent of the item that shows it.
    bool isInQuestion() const
    {
        const QQuickItem *item = m_view->activeFocusItem();
        while (item && !(item->parent() && item->parent()->property("opened").toBool()))
            item = item->parentItem();
        return item != nullptr;
    }

    // A key sent before the focus has moved would go to m_base.
    void pressWhenOpen(int key)
    {
        QTRY_VERIFY(m_view->activeFocusItem() != m_base);
        QTest::keyClick(m_view.get(), Qt::Key(key));
    }

    StandInPreferences m_preferences;
    StandInFileDialogs m_fileDialogs;
    StandInUrlLauncher m_urlLauncher;
    UiHolders m_holders{m_preferences, &m_fileDialogs, &m_urlLauncher};
    std::unique_ptr<QQuickView> m_view;
    QQuickItem *m_base = nullptr; // has the focus while nothing is open
    // Empty: no answer yet. An invalid QVariant inside is an answer too, that of a dialog or page
    // that ended without a result.
    std::optional<QVariant> m_answer;
};

QTEST_MAIN(TestLayers)
#include "tst_layers.moc"
