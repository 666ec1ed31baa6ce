/*
 * Shows the terminal page in a real window and works it with synthetic keys, clicks and wheel
 * turns, while a shell on a test SSH server answers. One session and one window serve all the
 * tests, so each test starts only after the screen has been brought back to a lone prompt. Input
 * takes two ways: through the window, which exercises the view, or straight into the session,
 * which leaves the view's scrolling and selection out of it. Results are read from the session's
 * text, the clipboard and the view's own state.
 */
#include "terminal_waits.h"

#include "ssh/terminal/terminal_view.h"
#include "testing/fixtures/view_window.h"
#include "ui/module_file.h"

#include <QClipboard>
#include <QGuiApplication>

// A terminal page with a real shell, used by mouse and keyboard.
class TestTerminalView : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase()
    {
        m_fixture = std::make_unique<TerminalFixture>();
        m_session = std::make_unique<TerminalSession>(m_fixture->save(m_fixture->profile()),
                                                      m_fixture->services);
        m_window = std::make_unique<ViewWindow>(m_fixture->ui);
        m_fixture->giveTo(m_window->view.engine());
        m_window->view.setInitialProperties({{"session", QVariant::fromValue(m_session.get())}});
        m_window->view.resize(800, 600);
        m_window->view.setResizeMode(QQuickView::SizeRootObjectToView);
        m_window->view.setSource(moduleFile(u"Ssh", u"TerminalScreen"));
        m_window->view.show();
        m_window->view.requestActivate();
        QVERIFY(QTest::qWaitForWindowActive(&m_window->view));
        m_view = m_window->view.rootObject()->findChild<TerminalView *>();
        QVERIFY(showsLine(*m_session, "tester:~$"));
        m_view->forceActiveFocus();
    }
    // Qt Test calls this before each test function, and a failure here skips that test. A try
    // interrupts whatever runs, waits for one more prompt than before, and only then types clear.
    // Without an answer the last wait is 0, so the next interrupt follows at once.
    void init()
    {
        // What follows an interrupt too soon is forgotten with what stood before it, and so is the
        // interrupt itself when the shell is not reading yet. A prompt may also be that of a
        // program that has just ended.
        const auto isCleared = [this] { return wholeText(*m_session).trimmed() == "tester:~$"; };
        bool isReady = isCleared();
        for (int tries = 0; tries < 20 && !isReady; ++tries) {
            const auto prompts = wholeText(*m_session).count("tester:~$");
            m_session->type("\003");
            const bool isAnswered = QTest::qWaitFor(
                [&] { return wholeText(*m_session).count("tester:~$") > prompts; }, patience / 20);
            if (isAnswered)
                m_session->type("clear\r");
            isReady = QTest::qWaitFor(isCleared, isAnswered ? patience / 20 : 0);
        }
        QVERIFY2(isReady, qPrintable(wholeText(*m_session).trimmed().right(300)));
    }
    void cleanupTestCase()
    {
        // The window goes first, since its page was given a bare pointer to the session.
        m_window.reset();
        m_session.reset();
    }

    void copiesAndPastesAWrappedCommand()
    {
        // The command is 5 + 149 = 154 characters, 164 with the prompt and its space. It wraps
        // onto a second row, and the copy must join the two rows without a line break.
        const QString command = "echo " + QString("word ").repeated(30).trimmed();
        type(command);
        QTRY_VERIFY_WITH_TIMEOUT(wholeText(*m_session).contains(command), patience);
        drag(placeOf(0, 0), placeOf(90, 1));
        press(Qt::Key_C, Qt::ControlModifier | Qt::ShiftModifier);
        QCOMPARE(QGuiApplication::clipboard()->text(), "tester:~$ " + command);

        // The line break at the end is the point of the paste: a shell that took it as Enter would
        // run the command.
        QGuiApplication::clipboard()->setText(command + '\n');
        m_session->type("\003");
        QTRY_VERIFY_WITH_TIMEOUT(wholeText(*m_session).trimmed().endsWith('$'), patience);
        press(Qt::Key_Insert, Qt::ShiftModifier);
        // One of the two is the command that was typed and interrupted, the other is the pasted
        // one.
        QTRY_VERIFY_WITH_TIMEOUT(wholeText(*m_session).count(command) == 2, patience);
        // Gives a command that did run the time to print, or the check below would pass too early.
        QTest::qWait(200);
        QVERIFY(!wholeText(*m_session).contains("\nword word")); // nothing has run
    }

    void keepsASelectionWithItsText()
    {
        m_session->type("seq 3\r");
        QVERIFY(showsLine(*m_session, "3"));
        QTRY_VERIFY(m_view->rowHeight() > 0);
        drag(placeOf(0, 1), placeOf(5, 2));
        m_view->copy();
        QCOMPARE(QGuiApplication::clipboard()->text(), "1\n2");
        // A hundred and one new lines move the selected text, and the selection has to go with it
        // instead of staying at its place on the screen.
        m_session->type("seq 100 200\r");
        QVERIFY(showsLine(*m_session, "200"));
        QTest::qWait(50);
        QVERIFY(m_view->hasSelection());
        m_view->copy();
        QCOMPARE(QGuiApplication::clipboard()->text(), "1\n2");
        // A hand that asks for the menu is not steady.
        QTest::mousePress(&m_window->view, Qt::RightButton, {}, placeOf(3, 5).toPoint());
        QTest::mouseMove(&m_window->view, placeOf(4, 6).toPoint());
        QTest::mouseRelease(&m_window->view, Qt::RightButton, {}, placeOf(4, 6).toPoint());
        m_view->copy();
        QCOMPARE(QGuiApplication::clipboard()->text(), "1\n2");
        press(Qt::Key_Escape); // closes the menu
        m_session->type("clear\r");
        // Once the selected text itself is gone, the selection must go as well.
        QTRY_VERIFY_WITH_TIMEOUT(!m_view->hasSelection(), patience);
    }

    void leavesAReaderWhereHeIs()
    {
        m_session->type("seq 500\r");
        QVERIFY(showsLine(*m_session, "500"));
        QTest::qWait(50);
        press(Qt::Key_PageUp, Qt::ShiftModifier);
        press(Qt::Key_PageUp, Qt::ShiftModifier);
        QTest::qWait(50);
        const double position = m_view->scrollPosition() / m_view->scrollSize();
        m_session->type("seq 501 600\r");
        QVERIFY(showsLine(*m_session, "600"));
        QTest::qWait(50);
        QVERIFY(qFuzzyCompare(m_view->scrollPosition() / m_view->scrollSize(), position));
        const auto isAtTheEnd
            = [this] { return m_view->scrollPosition() + m_view->scrollSize() > 0.999; };
        // Unlike the output above, a key typed in the window brings the reader back to the end.
        type("x");
        QTRY_VERIFY(isAtTheEnd());
        press(Qt::Key_PageUp, Qt::ShiftModifier);
        QVERIFY(!isAtTheEnd());
        m_session->reconnect();
        QTRY_VERIFY(isAtTheEnd());
        // The next test begins with an interrupt, so the new shell has to be at its prompt by now.
        QTRY_VERIFY_WITH_TIMEOUT(hasNewShell(), patience);
    }

    void scrollsOnlyWhileTheMouseSelects()
    {
        m_session->type("seq 2000\r");
        QVERIFY(showsLine(*m_session, "2000"));
        QTest::qWait(50);
        const double end = m_view->scrollPosition();
        QTest::mousePress(&m_window->view, Qt::LeftButton, {}, placeOf(0, 5).toPoint());
        // A point above the window, with the button held, keeps the view scrolling up without
        // further moves.
        QTest::mouseMove(&m_window->view, QPoint(20, -20));
        QTRY_VERIFY(m_view->scrollPosition() < end);
        // Takes the mouse away with no release, after which the scrolling has to stop by itself.
        m_view->ungrabMouse(); // as a dialog does
        const double position = m_view->scrollPosition();
        QTest::qWait(200);
        QCOMPARE(m_view->scrollPosition(), position);
        QTest::mouseRelease(&m_window->view, Qt::LeftButton, {}, QPoint(20, 20));
    }

    void givesTheMouseToPrograms()
    {
        // Column and row on the screen: the emulator counts lines through its whole text, so the
        // first line of the screen is subtracted.
        const auto cursor = [this] {
            return m_session->terminal().use([](const TerminalEmulator &emulator) {
                return QPoint(emulator.cursor().column,
                              int(emulator.cursor().line - emulator.screenLine()));
            });
        };
        // vim shows one number in each row, starting with 100, so the text of a row tells how far
        // it has scrolled.
        m_session->type("seq 100 199 | vim -N -u NONE -c 'set mouse=a' -\r");
        QTRY_COMPARE_WITH_TIMEOUT(screenLines(*m_session).value(4), "104", patience);
        const auto hasDrags = [this] {
            return m_session->terminal().use([](const TerminalEmulator &emulator) {
                return emulator.mouseReports().events >= MouseReports::Drags
                    && emulator.mouseReports().areDecimal;
            });
        };
        QTRY_VERIFY_WITH_TIMEOUT(hasDrags(), patience);
        // vim has the mouse before it is done with its start, and heeds no click until then.
        const auto takesAClick = [&] {
            // The click is part of the condition, so it is repeated until vim has moved its cursor
            // there.
            QTest::mouseClick(&m_window->view, Qt::LeftButton, {}, placeOf(1, 4).toPoint());
            return QTest::qWaitFor([&] { return cursor() == QPoint(1, 4); }, 1000);
        };
        QTRY_VERIFY_WITH_TIMEOUT(takesAClick(), patience);
        turnWheel(-1);
        QTRY_COMPARE_WITH_TIMEOUT(screenLines(*m_session).first(), "103", patience);
        // The rows now read 103, 104, 105, 106. vim selects from the start of 104 to the end of
        // 105, and d leaves one empty line in their place, so 106 moves from row 3 to row 2.
        drag(placeOf(0, 1), placeOf(2, 2));
        m_session->type("d");
        QTRY_COMPARE_WITH_TIMEOUT(screenLines(*m_session).value(2), "106", patience);
        QVERIFY(!m_view->hasSelection());

        // With Shift held, the drag belongs to the view even though vim has asked for the mouse.
        drag(placeOf(0, 2), placeOf(3, 2), Qt::ShiftModifier);
        m_view->copy();
        QCOMPARE(QGuiApplication::clipboard()->text(), "106");

        m_session->type(":echo 'ground:' &background\r");
        // The whole row must match, so the typed command, which has the word ground in it too,
        // cannot be taken for vim's answer.
        QTRY_VERIFY_WITH_TIMEOUT(screenLines(*m_session).contains("ground: dark"), patience);
        // The exclamation mark is needed because the buffer was changed, and vim would refuse a
        // plain :q.
        m_session->type(":q!\r");
        QTRY_VERIFY_WITH_TIMEOUT(!m_session->runsFullScreenProgram(), patience);
    }

    void scrollsInProgramsWithoutAMouse()
    {
        m_session->type("seq 100 199 | less\r");
        QTRY_COMPARE_WITH_TIMEOUT(screenLines(*m_session).first(), "100", patience);
        // A notch moves less by three lines: two down lead from 100 to 106, one up back to 103.
        turnWheel(-2);
        QTRY_COMPARE_WITH_TIMEOUT(screenLines(*m_session).first(), "106", patience);
        turnWheel(1);
        QTRY_COMPARE_WITH_TIMEOUT(screenLines(*m_session).first(), "103", patience);
        m_session->type("q");
        QTRY_VERIFY_WITH_TIMEOUT(!m_session->runsFullScreenProgram(), patience);
    }

    void givesKeysToTheShell()
    {
        // The shell itself takes keys in another way until the command has begun.
        m_session->type("echo begun; cat -v\r");
        QVERIFY(showsLine(*m_session, "begun"));
        press(Qt::Key_Escape);
        press(Qt::Key_Tab);
        press(Qt::Key_F5);
        type("a");
        press(Qt::Key_Return);
        // The terminal shows ESC as ^[, two columns wide, and the tab then fills up to column 8,
        // hence the six spaces. F5 follows as ^[[15~.
        QVERIFY(showsLine(*m_session, "^[      ^[[15~a"));
        QVERIFY(m_view->hasActiveFocus());
        // A dead key brings its letter through the input method.
        QInputMethodEvent event;
        event.setCommitString("é");
        QCoreApplication::sendEvent(m_view, &event);
        QTRY_VERIFY_WITH_TIMEOUT(wholeText(*m_session).contains("é"), patience);
    }

    void reconnectsByKeyboard()
    {
        SshServers::instance().endSessions(SshServers::Password);
        QTRY_COMPARE_WITH_TIMEOUT(m_session->state(), TerminalSession::Lost, patience);
        QVERIFY(m_view->hasActiveFocus());
        // In a running shell Tab is a key for the program, but once the connection is lost it
        // moves the focus to the button.
        press(Qt::Key_Tab);
        QCOMPARE(m_window->focused(), "Reconnect");
        press(Qt::Key_Return);
        QTRY_VERIFY_WITH_TIMEOUT(hasNewShell(), patience);
        QVERIFY(m_view->hasActiveFocus());
    }

private:
    void press(Qt::Key key, Qt::KeyboardModifiers modifiers = {})
    {
        QTest::keyClick(&m_window->view, key, modifiers);
    }
    void type(const QString &text) { m_window->type(text); }
    // An interrupt that comes before the first prompt would end the shell.
    bool hasNewShell() const
    {
        // Only what follows the last of these lines counts, so the prompt of the shell before
        // cannot be taken for the new one.
        return m_session->state() == TerminalSession::Connected
            && wholeText(*m_session).section("--- Reconnecting ---", -1).contains("tester:~$");
    }
    // Positive turns up, negative down. Qt counts 120 for one notch of a common wheel.
    void turnWheel(int notches)
    {
        const QPointF place = placeOf(1, 4);
        QWheelEvent wheel(place, m_window->view.mapToGlobal(place), {}, {0, notches * 120},
                          Qt::NoButton, {}, Qt::NoScrollPhase, false);
        QCoreApplication::sendEvent(&m_window->view, &wheel);
    }
    void drag(QPointF from, QPointF to, Qt::KeyboardModifiers modifiers = {})
    {
        QTest::mousePress(&m_window->view, Qt::LeftButton, modifiers, from.toPoint());
        QTest::mouseMove(&m_window->view, to.toPoint());
        QTest::mouseRelease(&m_window->view, Qt::LeftButton, {}, to.toPoint());
    }

    // In the window, of a character's left half.
    QPointF placeOf(int column, int row) const
    {
        // The view's text begins 8 in from its left and top edges. With cells of 10 by 20, column
        // 4 in row 1 gives 8 + 43 = 51 and 8 + 30 = 38, in the coordinates of the view, which are
        // then mapped to the window.
        const QSizeF cell = TerminalPicture(1).cellSize();
        return m_view->mapToScene(
            {8 + (column + 0.3) * cell.width(), 8 + (row + 0.5) * cell.height()});
    }

    // Declared first and so destroyed last, since the session is made with its services and the
    // window with its ui.
    std::unique_ptr<TerminalFixture> m_fixture;
    std::unique_ptr<TerminalSession> m_session;
    std::unique_ptr<ViewWindow> m_window;
    // Belongs to the page in m_window and is valid only as long as that window.
    TerminalView *m_view = nullptr;
};

QTEST_MAIN(TestTerminalView)
#include "tst_terminal_view.moc"
