#include "shell/app_context.h"
#include "testing/awaited.h"
#include "testing/standin_services.h"
#include "testing/view_window.h"
#include "ui/module_file.h"

#include <QTemporaryDir>

// The lock over the whole program: what lies below hears nothing and waits.
class TestLockScreen : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase()
    {
        program.giveTo(window.view.engine());
        awaited(program.store.vault.refresh());
        QCOMPARE(awaited(program.security.enableAppLock("4711")).key, "");
        window.view.setResizeMode(QQuickView::SizeRootObjectToView);
        window.view.resize(800, 600);
        window.view.setSource(moduleFile(u"Shell", u"AppRoot"));
        window.view.show();
        window.view.requestActivate();
        QVERIFY(QTest::qWaitForWindowActive(&window.view));
    }

    void keepsInputFromWhatIsOpen()
    {
        std::optional<QVariant> answer;
        ask("Delete it?", answer);
        QTRY_COMPARE(window.focused(), "Keep");
        program.security.lockIfEnabled();
        QTRY_VERIFY(window.shown("Enter Security PIN"));
        for (const Qt::Key key : {Qt::Key_Return, Qt::Key_Escape, Qt::Key_Space, Qt::Key_Tab})
            window.key(key);
        QTest::mouseClick(&window.view, Qt::LeftButton, {}, centreOf("Delete"));
        QTest::qWait(50);
        QVERIFY(!answer);

        window.type("471");
        window.key(Qt::Key_Backspace);
        window.type("11");
        QTRY_VERIFY(!window.shown("Enter Security PIN"));
        QTRY_COMPARE(window.focused(), "Keep");
        window.key(Qt::Key_Return);
        QTRY_VERIFY(answer);
    }

    void letsWaitWhatComesMeanwhile()
    {
        program.security.lockIfEnabled();
        QTRY_VERIFY(window.shown("Please verify your identity"));
        std::optional<QVariant> answer;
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

private:
    void ask(const QString &title, std::optional<QVariant> &answer)
    {
        const auto flow = [this, title, &answer]() -> QCoro::Task<void> {
            const DialogQuestion question{.title = title,
                                          .actions = {{"Keep", 1, DialogAction::Dismiss},
                                                      {"Delete", 2, DialogAction::Destructive}}};
            answer = co_await program.ui.dialogs.ask(question);
        };
        m_flows.push_back(flow);
        m_flows.back()();
    }

    QPoint centreOf(const QString &text) const
    {
        const QQuickItem *item = window.shown(text);
        return item ? item->mapToScene({item->width() / 2, item->height() / 2}).toPoint()
                    : QPoint();
    }

    QTemporaryDir home;
    bool isSet = qputenv("XDG_DATA_HOME", home.path().toLocal8Bit());
    AppContext program{standInServices()};
    ViewWindow window{program.ui};
    std::list<std::function<QCoro::Task<void>()>> m_flows; // a flow needs its function
};

QTEST_MAIN(TestLockScreen)
#include "tst_lock_screen.moc"
