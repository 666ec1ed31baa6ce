/*
 * Locks the program's window over a dialog, a menu, a list and a scrolled view, and checks that
 * input reaches nothing below until the PIN or the password is given. The tests share one program
 * and one window and run in the order they stand in: initTestCase sets the PIN 4711 that the
 * others type, and the last test sets up a vault, which changes what the lock asks for. Each test
 * has to leave the window unlocked for the next.
 */
#include "shell/app_context.h"
#include "shell/closing_window.h"
#include "testing/fixtures/awaited.h"
#include "testing/fixtures/quick_vault.h"
#include "testing/fixtures/standin_services.h"
#include "testing/fixtures/view_window.h"
#include "ui/module_file.h"

#include <QTemporaryDir>

// What can be open or moved below the lock. `state` tells all that input could change there.
static const QByteArray deskQml = R"(
import QtQuick
import Korvel.Ui

AppScrollView {
    id: desk

    property string chosen
    readonly property string state: [chosen, menu.opened, menu.currentIndex, combo.opened,
                                     contentItem.contentY].join()
    readonly property bool rests: !contentItem.moving

    anchors.fill: parent

    Column {
        width: parent.width

        AppButton { text: "More"; onClicked: menu.openBelow(this) }
        AppComboBox {
            id: combo
            label: "Colour"
            model: Array.from({length: 40}, (_, i) => ({text: "Colour " + i, value: i}))
            onChosen: value => desk.chosen = value
        }
        Item { width: 1; height: 2000 }
    }
    AppMenu {
        id: menu
        AppMenuItem { text: "Rename"; onTriggered: desk.chosen = text }
        AppMenuItem { text: "Delete"; onTriggered: desk.chosen = text }
    }
}
)";

// The lock over the whole program: what lies below hears nothing and waits.
class TestLockScreen : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase()
    {
        // The engine gets the program's objects before the root view is loaded, since the view is
        // built against them.
        program.giveTo(window.view.engine());
        awaited(program.store.vault.refresh());
        QCOMPARE(awaited(program.security.enableAppLock("4711")).key, "");
        window.show(moduleFile(u"Shell", u"AppRoot"), {800, 600});
    }

    void keepsInputFromWhatIsOpen()
    {
        // This stays empty until the flow started by ask() goes on, so it tells whether any input
        // has answered the dialog.
        std::optional<QVariant> answer;
        ask("Delete it?", answer);
        QTRY_COMPARE(window.focused(), "Keep");
        program.security.lockIfEnabled();
        QTRY_VERIFY(window.shown("Enter Security PIN"));
        auto *files = static_cast<StandInFileDialogs *>(program.services.find<FileDialogs>());
        QCOMPARE(files->cancels, 1); // they would lie above it
        // With the focus on "Keep", these keys would press it, dismiss the dialog or move on to
        // "Delete" if they came through.
        for (const Qt::Key key : {Qt::Key_Return, Qt::Key_Escape, Qt::Key_Space, Qt::Key_Tab})
            window.key(key);
        QTest::mouseClick(&window.view, Qt::LeftButton, {}, centreOf("Delete"));
        QTest::qWait(50);
        QVERIFY(!answer);

        // "471" less its last digit is "47", and "11" makes it "4711". No Return follows: the lock
        // opens by itself at the right PIN.
        window.type("471");
        window.key(Qt::Key_Backspace);
        window.type("11");
        QTRY_VERIFY(!window.shown("Enter Security PIN"));
        // The dialog must have its focus back where it was, so that the next Return answers it.
        QTRY_COMPARE(window.focused(), "Keep");
        window.key(Qt::Key_Return);
        QTRY_VERIFY(answer);
    }

    void letsWaitWhatComesMeanwhile()
    {
        program.security.lockIfEnabled();
        QTRY_VERIFY(window.shown("Please verify your identity"));
        std::optional<QVariant> answer;
        // This question comes while the lock is up. The lock just says that one waits, and the
        // message stays hidden too, so that neither its text nor its time is lost on a user who
        // can't see it.
        ask("Trust this host?", answer);
        program.ui.snackBar.show("Transfer finished.");
        QTRY_VERIFY(window.shown("Unlock to answer a question"));
        QVERIFY(!window.shown("Transfer finished."));
        window.key(Qt::Key_Return);
        QVERIFY(!answer);

        window.type("4711");
        QTRY_VERIFY(window.shown("Transfer finished."));
        QTRY_COMPARE(window.focused(), "Keep");
        window.key(Qt::Key_Return);
        QTRY_VERIFY(answer);
    }

    void leavesWhatLiesBelowAsItWas_data()
    {
        QTest::addColumn<QString>("opened");
        QTest::newRow("menu") << "More";
        QTest::newRow("combo box") << "Colour";
        QTest::newRow("scrolled away from the focus") << "";
    }
    void leavesWhatLiesBelowAsItWas()
    {
        QFETCH(QString, opened);
        QQmlComponent component(window.view.engine());
        // The URL gives the source text a place, from which its relative names are resolved.
        component.setData(deskQml, QUrl("qrc:/qt/qml/Korvel/Shell/Desk.qml"));
        // Setting `parent` puts the item into the window but does not make the window its owner.
        // The pointer deletes it at the end of each row, so the next row starts with a new desk.
        const std::unique_ptr<QObject> made(component.createWithInitialProperties(
            {{"parent", QVariant::fromValue<QQuickItem *>(window.view.rootObject())}}));
        auto *desk = qobject_cast<QQuickItem *>(made.get());
        QVERIFY2(desk, qPrintable(component.errorString()));
        // The focus starts at "More", from where one Tab leads to "Colour".
        window.shown("More")->forceActiveFocus(Qt::TabFocusReason);
        QTest::qWait(50);
        if (opened == "Colour")
            window.key(Qt::Key_Tab);
        if (opened.isEmpty())
            scroll();
        else
            window.key(Qt::Key_Return);
        QTest::qWait(50);
        // A view that still glides would change contentY after the snapshot, and the lock would
        // get the blame.
        QTRY_VERIFY(desk->property("rests").toBool());
        // It is taken before the lock comes, as the focus then moves away. The snapshots read from
        // this item, and after the PIN it must have the focus again.
        const QQuickItem *focus = window.view.activeFocusItem();
        // The focused item may be a list inside the menu or the combo box, so its own index and
        // position are read as well. A property that it lacks gives an invalid value both times
        // and does not disturb the comparison.
        const auto state = [&] {
            return QVariantList{desk->property("state"), focus->property("currentIndex"),
                                focus->property("contentY")};
        };
        const QVariantList before = state();

        program.security.lockIfEnabled();
        QTRY_VERIFY(window.shown("Enter Security PIN"));
        // Below the lock, Down would move the choice, Return take it, C look for a "Colour" entry
        // and Escape close what is open.
        for (const Qt::Key key : {Qt::Key_Down, Qt::Key_Return, Qt::Key_C, Qt::Key_Escape})
            window.key(key);
        scroll();
        // The first click falls on the place that scroll() turns the wheel over, the second near
        // the lower right corner of the 800 by 600 window.
        QTest::mouseClick(&window.view, Qt::LeftButton, {}, {20, 80});
        QTest::mouseClick(&window.view, Qt::RightButton, {}, {780, 580});
        QTest::qWait(50);
        QCOMPARE(state(), before);

        window.type("4711");
        QTRY_VERIFY(!window.shown("Enter Security PIN"));
        QTRY_COMPARE(window.view.activeFocusItem(), focus);
        QTest::qWait(50);
        QCOMPARE(state(), before);
        // The same input counts again.
        window.key(Qt::Key_Down);
        window.key(Qt::Key_Return);
        QTRY_VERIFY(state() != before);
    }

    void takesANewPinFieldByField()
    {
        program.ui.dialogs.show(moduleFile(u"Shell", u"SetupPinDialog"));
        // Each round waits for the focus instead of setting it: Return in the first field has to
        // lead to the second, and there it has to finish the dialog.
        for (const char *field : {"New PIN", "Confirm PIN"}) {
            QTRY_VERIFY(window.shown(field) && window.shown(field)->hasActiveFocus());
            window.type("4711");
            window.key(Qt::Key_Return);
        }
        QTRY_VERIFY(!window.shown("New PIN"));
    }

    void tellsBehindTheVaultsPasswordWhyTheWindowStays()
    {
        program.store.vault.completeSetup(
            quickVault(program.store, "master password", "ABCD-EFGH-JKLM-NPQR"));
        auto *closing = new ClosingWindow(window.view, program.ui.closingSteps);
        // A further try to close while the question is still unanswered is passed on as if a
        // dialog had opened. That is what makes the lock add its line about a waiting question.
        connect(closing, &ClosingWindow::answerMissed, &program.ui.dialogs, &DialogService::opened);
        bool mayClose = true;
        // The step returns false whatever is answered, so the window stays for the rest of the
        // test. The answer itself goes to mayClose, which starts as true so that a false can only
        // come from the dialog.
        program.ui.closingSteps.addQuestion(this, [&]() -> QCoro::Task<bool> {
            mayClose = co_await program.ui.dialogs.mayDiscard(QString(), CancelToken());
            co_return false;
        });
        window.view.close();
        QTRY_VERIFY(window.shown("Discard Changes?"));
        awaited(program.store.vault.lock());
        QTRY_VERIFY(window.shown("Unlock Security Vault"));
        // The question was already open when the lock came, so at first the lock gives just its
        // own reason. The second close() below adds the other line.
        QVERIFY(window.shown("This session has been signed out from another device."));
        window.view.close();
        QTRY_VERIFY(window.shown("This session has been signed out from another device.\n"
                                 "Unlock to answer a question"));

        window.type("master password");
        window.key(Qt::Key_Return);
        QTRY_VERIFY(!window.shown("Unlock Security Vault"));
        // With the vault open again the key reaches the dialog, where Escape means that nothing
        // may be discarded.
        window.key(Qt::Key_Escape);
        QTRY_VERIFY(!mayClose);
    }

private:
    // Turns the wheel by two notches of 120 downwards, sent straight to the window at a fixed
    // place.
    void scroll()
    {
        const QPointF place(20, 80);
        QWheelEvent wheel(place, window.view.mapToGlobal(place), {}, {0, -240}, Qt::NoButton, {},
                          Qt::NoScrollPhase, false);
        QCoreApplication::sendEvent(&window.view, &wheel);
    }

    void ask(const QString &title, std::optional<QVariant> &answer)
    {
        const auto flow = [this, title, &answer]() -> QCoro::Task<void> {
            const DialogQuestion question{.title = title,
                                          .actions = {{"Keep", 1, DialogAction::Dismiss},
                                                      {"Delete", 2, DialogAction::Destructive}}};
            answer = co_await program.ui.dialogs.ask(question);
        };
        // The function is stored first and called from its place in the list, because the waiting
        // coroutine still reads its captures. A list keeps its elements where they are when more
        // are added; a vector could move them. `answer` is held by reference and has to live until
        // the dialog is answered.
        m_flows.push_back(flow);
        m_flows.back()();
    }

    // If the text is not shown this gives the point 0, 0, so a click then lands in the window's
    // corner.
    QPoint centreOf(const QString &text) const
    {
        const QQuickItem *item = window.shown(text);
        return item ? item->mapToScene({item->width() / 2, item->height() / 2}).toPoint()
                    : QPoint();
    }

    // The directory and the variable come before the program, so that its data goes there from the
    // start. isSet exists for the sake of its initialiser, which has to run between the two.
    QTemporaryDir home;
    bool isSet = qputenv("XDG_DATA_HOME", home.path().toLocal8Bit());
    AppContext program{standInServices()};
    ViewWindow window{program.ui};
    std::list<std::function<QCoro::Task<void>()>> m_flows; // a flow needs its function
};

QTEST_MAIN(TestLockScreen)
#include "tst_lock_screen.moc"
