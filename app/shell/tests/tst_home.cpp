/*
 * Walks the program's first view with the keyboard and tries how windows close. One AppContext
 * serves the whole class, so the connections that one test saves are still there for the next, and
 * the vault is refreshed once before the first test. Two tests load the root view into a window of
 * their own; the third needs no more than a bare window with its closing steps.
 */
#include "flow/flow.h"
#include "shell/app_context.h"
#include "shell/closing_window.h"
#include "testing/fixtures/awaited.h"
#include "testing/fixtures/standin_services.h"
#include "testing/fixtures/view_window.h"
#include "ui/module_file.h"

#include <QAccessible>

class TestHome : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase() { awaited(program.store.vault.refresh()); }

    void namesEachStopOfTheTabKey()
    {
        const QString folder = program.store.folders.addFolder("Production", "connection").id;
        ConnectionSettings connection;
        for (const char *name : {"Orders", "Notes"}) {
            connection.name = name;
            program.store.connections.saveConnection({connection});
        }
        // One of the two connections goes into the folder and the other stays outside, so that Tab
        // has to pass both kinds of row.
        program.store.folders.moveProfile("connection", program.store.connections.list().first().id,
                                          folder);
        program.connectionsPage.folders()->toggle(folder);
        ViewWindow window(program.ui);
        program.giveTo(window.view.engine());
        window.show(moduleFile(u"Shell", u"AppRoot"), {1280, 800});
        program.homeSections.selectSection(HomeSections::Databases);
        QTRY_VERIFY(window.shown("Notes"));
        QStringList stops;
        // The walk ends when the focus is back at its first stop, as in A, B, C, A, or after 30
        // stops if it never returns there. With a single entry last() is first(), so without the
        // size check the loop would end after one key.
        while (stops.size() < 30 && (stops.size() < 2 || stops.last() != stops.first())) {
            const QAccessibleInterface *focused
                = QAccessible::queryAccessibleInterface(window.view.activeFocusItem());
            // An item without an accessible interface is noted as an empty name, so that the check
            // below fails for it just as for an item that has no name.
            stops << (focused ? focused->text(QAccessible::Name) : QString());
            window.key(Qt::Key_Tab);
        }
        QVERIFY2(!stops.contains(QString()), qPrintable(stops.join(" / ")));
    }

    void opensOneWizardHoweverOftenItIsWanted()
    {
        ViewWindow window(program.ui);
        program.giveTo(window.view.engine());
        window.show(moduleFile(u"Shell", u"AppRoot"), {1280, 800});
        for (int visit = 0; visit < 2; ++visit) {
            for (int press = 0; press < 2; ++press)
                program.vaultActions.openVaultSetupFromSettings();
            QTRY_COMPARE(program.ui.pages.depth(), 1);
            // The comparison above passes as soon as one page is there. A second wizard could come
            // a moment later, hence the wait and the second look.
            QTest::qWait(50);
            QCOMPARE(program.ui.pages.depth(), 1);
            window.key(Qt::Key_Escape);
            QTRY_COMPARE(program.ui.pages.depth(), 0);
        }
    }

    void closesAtTheSecondTryWhenAQuestionWentAway()
    {
        int asked = 0;
        ClosingSteps steps(nullptr);
        steps.addQuestion(&steps, [&asked]() -> QCoro::Task<bool> {
            // The first question ends without an answer. That must neither close the window nor
            // leave the steps waiting for it, or the second close() would not ask again.
            if (++asked == 1)
                throw FlowAbandoned();
            co_return true;
        });
        QQuickWindow window;
        new ClosingWindow(window, steps);
        window.show();
        window.close();
        QCOMPARE(asked, 1);
        QVERIFY(window.isVisible());
        window.close();
        QTRY_VERIFY(!window.isVisible());
    }

private:
    AppContext program{standInServices()};
};

QTEST_MAIN(TestHome)
#include "tst_home.moc"
