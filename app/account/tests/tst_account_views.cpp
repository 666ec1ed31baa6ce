/*
 * Presses, types and reads on the account page in a window, with the shared test backend behind
 * it, and checks what the page says against what the account, the store and the backend then hold.
 * A test that needs the page builds an AccountWindow, which signs a user in, hands its objects to
 * the engine and shows the screen. Faults are laid on the backend just before the press that is to
 * meet them, and cleanup() lifts what is left. The log is watched from before the first test and
 * judged after the last.
 */
#include "authenticator.h"
#include "testing/backend/account_device.h"
#include "testing/backend/log_watch.h"
#include "testing/fixtures/view_window.h"

#include "account/avatars.h"
#include "store/history/query_history_notifier.h"

#include <QBuffer>
#include <QClipboard>
#include <QImage>

using namespace Qt::StringLiterals;

// keepsAProfileThatIsNotSaved() expects "ann", the part before the @, in the name field, so a
// change here has to be made there too.
static const QString email = u"ann@example.com"_s;

// The account page in a window, with a user who is signed in.
struct AccountWindow : AccountDevice, ViewWindow
{
    // AccountDevice is the first base, so its ui exists by the time ViewWindow takes it.
    AccountWindow()
        : ViewWindow(ui)
        , userId(signInAnew(account, email))
    {
        // The engine needs these objects before show() loads the screen, whose bindings would
        // otherwise find nothing to read.
        store.giveTo(view.engine());
        setEngineObject(view.engine(), &account);
        setEngineObject(view.engine(), &history);
        show("Korvel.Account", "AccountScreen");
    }

    // Goes to the page's state behind a card.
    bool shows(const QString &text)
    {
        // Runs the event loop while it looks for the text, for up to 20 seconds. A text that stays
        // away gives false and fails nothing by itself, so callers wrap this in QVERIFY.
        return QTest::qWaitFor([&] { return shown(text) != nullptr; }, 20'000);
    }
    // Takes the newest code. last() needs a list that is not empty, so wait for a sign that the
    // mail has gone out before calling this.
    QString mailed(const QString &address) const
    {
        return TestBackend::instance().codes(address).last();
    }

    QueryHistoryNotifier history{store.store, preferences, ui.settings, store.cloud};
    // Members are built in the order they are declared, so the sign-in runs after history is
    // there. Tests use the id to reach the user's rows in the backend directly.
    const QString userId;
};

class TestAccountViews : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase() { logs.start(); }
    // Qt Test runs this after a failed test too, so a fault that was not used up does not reach
    // the next one.
    void cleanup() { backend.stopFailing(); }
    void cleanupTestCase() { QCOMPARE(logs.leakedSecret(), QString()); }

    void switchesTheSecondFactorOnAndOff();
    void changesTheAddressOfTheOneWhoSitsThere();
    void keepsAProfileThatIsNotSaved();
    void shrinksAPhoto();
    void tellsAnewHowLongTheLastSyncIsAgo();
    void endsOtherLoginsAndSaysWhenItCannot();
    void filesARequestForDeletion();
    void erasesOnlyAfterAYes();
    void saysWhatAnEraseWouldLose();
    void warnsBeforeDataGoToAnotherAccount();

private:
    TestBackend &backend = TestBackend::instance();
    LogWatch logs;
};

void TestAccountViews::switchesTheSecondFactorOnAndOff()
{
    AccountWindow window;
    // This fault is spent on the first press: the second one gets through without a call of
    // stopFailing().
    backend.fail(u"/auth/factors"_s, TestBackend::Html);
    QVERIFY(window.press(u"Enable"_s));
    QVERIFY(window.shows(u"Failed to initialize MFA: The account service does not answer."_s));
    QVERIFY(window.press(u"Enable"_s));
    QVERIFY(window.shows(u"Enable Two-Factor Authentication"_s));
    QTRY_VERIFY(window.view.activeFocusItem()->inherits("QQuickTextField"));
    QVERIFY(window.press(u"Copy key"_s));
    // The key is taken from the clipboard, as a user would do it. The code worked out from it is
    // accepted below, which proves that the copied key is the enrolled one.
    const QString key = QGuiApplication::clipboard()->text();
    QCOMPARE(key.size(), 32);
    // type() names no field, and the press on the copy button may have moved the focus, so it is
    // put back on the digits.
    window.shownType("CodeDigitsField")->forceActiveFocus(Qt::TabFocusReason);
    window.type(u"000000"_s);
    QVERIFY(window.shows(u"Invalid TOTP code entered"_s));
    // Nothing clears the field after the refused code, so the page itself has to make room for the
    // next one.
    window.type(authenticatorCode(key));
    QVERIFY(window.shows(u"Two-factor authentication has been enabled!"_s));

    // The session knows the factor already, and another one of the user goes too.
    backend.addFactor(window.userId);
    QVERIFY(window.press(u"Disable"_s));
    window.choose(u"Cancel"_s, u"Disable"_s);
    QVERIFY(window.shows(u"Two-factor authentication has been disabled."_s));
    // The user is fetched anew, so that the end of both factors is judged by the account and not
    // by the message on the page.
    QVERIFY(awaited(window.account.refreshUser()).authenticators.isEmpty());
}

void TestAccountViews::changesTheAddressOfTheOneWhoSitsThere()
{
    AccountWindow window;
    const QString newEmail = u"new@example.com"_s;
    QVERIFY(window.press(u"Change"_s));
    QVERIFY(window.shows(u"Resend in 120s"_s));
    window.type(u"000000"_s);
    QVERIFY(window.shows(u"Token has expired or is invalid"_s));
    // Nothing has been mailed there so far, so the single code counted further down must come from
    // the request made in this test.
    QVERIFY(backend.codes(newEmail).isEmpty());
    window.type(window.mailed(email));
    QVERIFY(window.shows(u"New Email Address"_s));
    QTRY_COMPARE(backend.countSessions(email), 1); // that of the proof has ended
    // The same address in capitals has to count as the current one, so the comparison must not
    // depend on case.
    window.type(email.toUpper());
    window.key(Qt::Key_Return);
    QVERIFY(window.shows(u"New email must be different from current email"_s));
    // Selects the refused address, so that the next text replaces it instead of being added to it.
    QTest::keyClick(&window.view, Qt::Key_A, Qt::ControlModifier);
    window.type(newEmail);
    window.key(Qt::Key_Return);
    QTRY_COMPARE(backend.codes(newEmail).size(), 1);
    QVERIFY(window.shows(u"Back"_s));
    // Asking for the new address changes nothing yet; the account keeps the old one until the code
    // sent to the new one is entered.
    QCOMPARE(window.account.email(), email);
    // Six digits are sent without a press, as the wrong code above shows. Two digits stay in the
    // field, and the button has to explain why.
    window.type(u"12"_s);
    QVERIFY(window.press(u"Verify New Email"_s));
    QVERIFY(window.shows(u"Please enter the 6-digit code"_s));
    window.shownType("CodeDigitsField")->forceActiveFocus(Qt::TabFocusReason);
    QTest::keyClick(&window.view, Qt::Key_A, Qt::ControlModifier);
    window.type(window.mailed(newEmail));
    QTRY_COMPARE(window.account.email(), newEmail);
}

void TestAccountViews::keepsAProfileThatIsNotSaved()
{
    AccountWindow window;
    window.ui.dialogs.show(QUrl("qrc:/qt/qml/Korvel/Account/EditProfileDialog.qml"));
    QVERIFY(window.shows(u"Save Profile"_s));
    QTRY_COMPARE(window.focused(), "ann");
    QTest::keyClick(&window.view, Qt::Key_A, Qt::ControlModifier);
    // A lone blank has to count as an empty name.
    window.type(u" "_s);
    window.key(Qt::Key_Return);
    QVERIFY(window.shows(u"Name cannot be empty."_s));
    // Nothing is selected this time, so the blank may still stand in front; the saved name must
    // come out without it. The & and <b> show whether the page takes a name for markup.
    window.type(u"Ann & <b>"_s);
    backend.fail(u"/auth/user"_s, TestBackend::CutBeforeTheWork);
    window.key(Qt::Key_Return);
    QVERIFY(window.shows(u"The account service does not answer."_s));
    // The same key again, with nothing typed in between: the dialog must have kept the name
    // through the failure.
    window.key(Qt::Key_Return);
    QTRY_COMPARE(window.account.userName(), "Ann & <b>");
    const QJsonArray sent = backend.requests(u"/auth/user"_s);
    // With no picture chosen the request has to say null outright, not leave the key out.
    QVERIFY(sent.last()[u"body"].toString().contains(u"\"avatar_url\":null"_s));
    QVERIFY(window.shows(u"Ann & <b>"_s));
}

void TestAccountViews::shrinksAPhoto()
{
    // Not square, and with colours that change from pixel to pixel, which JPEG packs badly. The
    // result must still be a square of 96 and stay within the size checked below.
    QImage photo(1200, 800, QImage::Format_RGB32);
    for (int y = 0; y < photo.height(); ++y) {
        for (int x = 0; x < photo.width(); ++x)
            photo.setPixel(x, y, qRgb(x * y, x ^ y, x + 7 * y)); // much to tell
    }
    QByteArray png;
    QBuffer buffer(&png);
    photo.save(&buffer, "PNG");
    const QString address = avatarFromPhoto(png);
    QVERIFY(address.startsWith(u"data:image/jpeg;base64,"_s));
    const QByteArray jpeg = QByteArray::fromBase64(address.section(u',', 1).toLatin1());
    // In base64 three bytes become four characters, so 3000 bytes make 4000 characters of address
    // behind the prefix.
    QVERIFY(jpeg.size() <= 3000);
    QCOMPARE(QImage::fromData(jpeg).size(), QSize(96, 96));
    QCOMPARE(avatarFromPhoto("no picture"), "");

    QImage transparent(8, 8, QImage::Format_ARGB32);
    transparent.fill(Qt::transparent);
    QByteArray logo;
    QBuffer file(&logo);
    QVERIFY(transparent.save(&file, "PNG"));
    const QByteArray onWhite
        = QByteArray::fromBase64(avatarFromPhoto(logo).section(u',', 1).toLatin1());
    // JPEG knows no transparency, so the picture has to be laid on white first. The pixel at 48,
    // 48 is the middle of the result and exists because the 8 by 8 image was enlarged to 96.
    QCOMPARE(QImage::fromData(onWhite).pixelColor(48, 48), QColor(Qt::white));
}

void TestAccountViews::tellsAnewHowLongTheLastSyncIsAgo()
{
    AccountWindow window;
    const auto noteSync = [&window](int minutes) {
        // The five extra seconds keep the value clear of the border: 7 minutes become 425 seconds,
        // still 7 full minutes and 55 seconds short of 8.
        window.preferences.values[u"last_sync_time"_s]
            = QDateTime::currentDateTime().addSecs(-60 * minutes - 5).toString(Qt::ISODateWithMs);
    };
    noteSync(0);
    // The time was written straight into the preferences, so the page has to be told of it by
    // hand.
    Q_EMIT window.account.lastSyncChanged();
    QVERIFY(window.shows(u"Just now"_s));
    noteSync(7);
    // No signal this time: hiding and showing the page must be enough to make it work out the text
    // again.
    window.view.rootObject()->setVisible(false);
    window.view.rootObject()->setVisible(true);
    QVERIFY(window.shows(u"7 mins ago"_s));
}

void TestAccountViews::endsOtherLoginsAndSaysWhenItCannot()
{
    AccountWindow window;
    backend.query(u"INSERT INTO active_devices (user_id, id, device_name, last_active) VALUES"
                  " ('%1', 'other', 'Laptop', '2026-01-02 03:04Z')"_s.arg(window.userId));
    backend.fail(u"/rest/active_devices"_s, TestBackend::Html);
    QVERIFY(window.press(u"Manage Active Devices"_s));
    QVERIFY(window.shows(u"The account service does not answer."_s));
    // A list that could not be read must not be shown as an empty one.
    QVERIFY(!window.shown(u"No session records found."_s));
    QVERIFY(window.press(u"Retry"_s));
    QVERIFY(window.shows(u"Last Active: Jan 02, 2026 · 03:04"_s));
    // Gone from the list meanwhile: that is no success.
    backend.query(u"DELETE FROM active_devices WHERE id = 'other'"_s);
    QVERIFY(window.press(u"Sign Out Device"_s));
    window.choose(u"Cancel"_s, u"Sign Out"_s);
    QVERIFY(window.shows(u"The device is no longer in your list."_s));
    // With the other row deleted just the user's own device is left, so the button for the others
    // has to go.
    QVERIFY(window.press(u"Retry"_s));
    QTRY_VERIFY(!window.shown(u"Sign Out Others"_s));
    // One that a new vault has signed out is still open, and may be in a thief's hands.
    backend.query(u"INSERT INTO active_devices (user_id, id, is_login) VALUES"
                  " ('%1', 'other', false)"_s.arg(window.userId));
    QVERIFY(window.press(u"Refresh list"_s));
    QVERIFY(window.press(u"Sign Out Others"_s));
    window.choose(u"Cancel"_s, u"Sign Out Others"_s);
    QVERIFY(window.shows(u"Successfully signed out of all other devices."_s));
    QVERIFY(window.press(u"Sign Out of App"_s));
    window.choose(u"Cancel"_s, u"Sign Out"_s);
    QTRY_VERIFY(!window.account.isSignedIn());
    QTRY_COMPARE(window.ui.pages.depth(), 0);
}

void TestAccountViews::filesARequestForDeletion()
{
    AccountWindow window;
    int filed = 0;
    connect(&window.account, &AuthSessionController::ticketFiled, this, [&filed] { ++filed; });
    QVERIFY(window.press(u"Request Account Deletion"_s));
    window.choose(u"Cancel"_s, u"Request Deletion"_s);
    QVERIFY(window.shows(u"Your request has been filed as a support ticket."_s));
    // The message alone would not show a request that was filed twice; the signal has to come
    // exactly once.
    QCOMPARE(filed, 1);
    QCOMPARE(backend.query(u"SELECT title, status FROM support_tickets WHERE user_id = '%1'"_s.arg(
                 window.userId)),
             "Account Deletion Request\topen\n");
}

void TestAccountViews::erasesOnlyAfterAYes()
{
    AccountWindow window;
    window.saveConnection(u"Shop"_s);
    // Lets the test decide whether open work can be ended. False has to stop the erase even though
    // the user has said yes.
    window.account.endWork = []() -> QCoro::Task<bool> { co_return false; };
    QVERIFY(window.press(u"Sign Out"_s));
    window.choose(u"Cancel"_s, u"Log Out & Erase"_s);
    // There is no change to wait for when nothing is to happen, so the erase gets a moment in
    // which it would show.
    QTest::qWait(100);
    QCOMPARE(window.connections(), QStringList{"Shop"}); // something has to be finished first
    window.account.endWork = []() -> QCoro::Task<bool> { co_return true; };
    // Room for 100 failures, so that further requests and repeats of the sign-out fail as well and
    // not just the first.
    backend.fail(u"/"_s, TestBackend::CutBeforeTheWork, 0, 100);
    QVERIFY(window.press(u"Sign Out"_s));
    window.choose(u"Cancel"_s, u"Log Out & Erase"_s);
    QVERIFY(
        window.shows(u"Signed out. The account service did not answer: this device stays in your "
                     "list of devices until you end it there."_s));
    // The erase on this device must be complete although the service gave no answer: connections,
    // session and stored secret are gone.
    QCOMPARE(window.connections(), QStringList());
    QVERIFY(!window.account.isSignedIn());
    QVERIFY(!window.secrets.entries.contains("auth_session"));
}

void TestAccountViews::saysWhatAnEraseWouldLose()
{
    struct HeldUpSync : SyncService
    {
        void notifyLocalChange() override { }
        QCoro::Task<OnlyHere> onlyHere() override
        {
            // The count and the names return in the text expected below: "2 saved entries", then
            // both switches in this order.
            co_return OnlyHere{2, true, {u"First Switch"_s, u"Second"_s}};
        }
        QCoro::Task<QString> upload() override { co_return u"The cloud is full."_s; }
    } sync;
    AccountWindow window;
    // The store keeps a bare pointer, so sync is declared before the window and outlives it.
    window.store.cloud.sync = &sync;
    QVERIFY(window.press(u"Sign Out"_s));
    window.choose(u"Cancel"_s, u"Upload First"_s);
    // The failed upload must leave the question open, with its reason added as the last paragraph.
    QVERIFY(window.shows(window.ui.translator.translate(u"confirm_logout_desc"_s)
                         + u"\n\n2 saved entries are in no cloud and will be lost. What these "
                           "switches keep from syncing does not upload: First Switch, Second."
                           "\n\nThe cloud is full."_s));
    window.choose(u"Cancel"_s, u"Cancel"_s);
    window.store.cloud.sync = &window.store.noSync;
}

void TestAccountViews::warnsBeforeDataGoToAnotherAccount()
{
    AccountWindow window;
    window.saveConnection(u"Shop"_s);
    // Signing out leaves the saved connection here, and that is what the next user has to be
    // warned about.
    awaited(window.account.signOut());
    const QString other = u"other@example.com"_s;
    // Cancel comes first because it leaves the user signed out, so the second round can start from
    // the same button.
    for (const QString &answer : {u"Cancel"_s, u"Sign In"_s}) {
        QVERIFY(window.press(u"Sign In / Register"_s));
        QTRY_VERIFY(window.view.activeFocusItem()->inherits("QQuickTextField"));
        window.type(other);
        window.key(Qt::Key_Return);
        QVERIFY(window.shows(u"Enter Verification Code"_s));
        window.type(window.mailed(other));
        QVERIFY(window.shows(u"Another account was used here"_s));
        // Return pressed out of habit must land on the cautious answer, so it has to work as
        // Cancel here.
        if (answer == u"Cancel")
            window.key(Qt::Key_Return); // behind the code, by habit
        else
            window.choose(u"Cancel"_s, answer);
        QTRY_COMPARE(window.account.isSignedIn(), answer == u"Sign In");
        if (answer == u"Cancel") {
            QVERIFY(window.shows(u"Sign In or Register"_s));
            window.key(Qt::Key_Escape);
        }
        QTRY_COMPARE(window.ui.pages.depth(), 0);
        // After either answer the focus is back where the sign-in began. The Return key below
        // depends on that.
        QTRY_COMPARE(window.focused(), "Sign In / Register");
    }
    window.key(Qt::Key_Return); // behind the code, while that button is gone
    QCOMPARE(window.ui.pages.depth(), 0);
    QCOMPARE(window.account.email(), other);
}

// The clipboard and the window need a GUI application, which this macro sets up.
QTEST_MAIN(TestAccountViews)
#include "tst_account_views.moc"
