/*
 * Drives the support centre through its window and its state objects against the test service, and
 * checks both what the user sees and which rows are left. The tests hold back, cut or refuse an
 * answer at a chosen moment and then look for replies in the wrong ticket, lost text or rows
 * written twice. They share one backend and one file store: cleanup() lifts the faults after each
 * run but deletes no rows, so a test that counts rows has to know what was there before.
 */
#include "support_window.h"

using namespace Qt::StringLiterals;

static const QString email = u"ann@example.com"_s;

class TestSupport : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    // Qt calls this after every test and every data row, also after a failed one, so a fault or a
    // held answer does not reach the next run.
    void cleanup()
    {
        backend.release();
        backend.stopFailing();
        S3Server::instance().set("fault none");
    }

    void keepsTicketsApart();
    void losesNothingWhenARequestFails_data();
    void losesNothingWhenARequestFails();
    void sendsRepliesInTheirOrder();
    void forgetsTheUserWhoLeft();
    void signsInBeforeItSends();
    void letsUsersWriteTheirOwnRowsOnly();
    void filtersAndSearches();

private:
    // Runs something that sends a request, and comes back when the service holds its answer back.
    void holdBack(const QString &path, const std::function<void()> &send)
    {
        // Counted before sending, because earlier requests to the same path are in the list too.
        // One more than before means that the request has reached the service and is not just
        // waiting in the client.
        const qsizetype before = backend.requests(path).size();
        backend.fail(path, TestBackend::Held);
        send();
        QTRY_COMPARE(backend.requests(path).size(), before + 1);
    }

    // One line for each reply, oldest first: the text, a tab, then t or f for whether it has an
    // attachment address. A plain reply "one" reads "one\tf\n".
    QString messages(const QString &ticket)
    {
        return backend.query(
            u"SELECT message, attachment_url IS NOT NULL FROM"
            " support_ticket_messages WHERE ticket_id = '%1' ORDER BY created_at"_s.arg(ticket));
    }

    TestBackend &backend = TestBackend::instance();
};

// Three things begin in the VPN ticket and end while Print is shown: reading the replies, an
// upload with its reply, and a change of status. Each must take effect in VPN and leave the view
// and the draft of Print alone.
void TestSupport::keepsTicketsApart()
{
    SupportWindow window(email);
    const QString vpn = window.addTicket(u"VPN"_s);
    const QString print = window.addTicket(u"Print"_s);
    backend.query(u"INSERT INTO support_ticket_messages (ticket_id, message, is_admin)"
                  " VALUES ('%1', 'About the VPN', true), ('%2', 'About the printer', true)"_s.arg(
                      vpn, print));
    window.open();
    QVERIFY(window.press(u"Support Tickets"_s));
    // A TicketThread copies the id that it sends from the ticket's row when it is made, so the
    // list has to be there before a ticket is opened.
    QTRY_COMPARE(window.support.entries().size(), 2);

    // An answer that comes when another ticket is shown.
    holdBack(u"/rest/support_ticket_messages"_s, [&] { window.support.openEntry(vpn); });
    window.support.openEntry(print);
    QVERIFY(window.shows(u"About the printer"_s));
    backend.release();
    // Gives the late answer time to show up in the wrong place. Without the wait the next check
    // could pass before the answer was even handled.
    QTest::qWait(200);
    QVERIFY(!window.shown(u"About the VPN"_s));

    // An upload, and the reply behind it.
    window.support.openEntry(vpn);
    QVERIFY(window.shows(u"About the VPN"_s));
    window.pick(u"vpn log.txt"_s, "no route");
    QVERIFY(window.press(u"Attach file"_s));
    QVERIFY(window.shows(u"vpn log.txt"_s));
    // The file goes up on Send and not when it is picked, so this stops the reply at its first
    // step, before any row is written.
    S3Server::instance().set("fault hold");
    window.support.thread()->setDraft(u"For the VPN"_s);
    QVERIFY(window.press(u"Send"_s));
    QVERIFY(window.shows(u"Uploading attachment..."_s));
    window.support.openEntry(print);
    QVERIFY(window.shows(u"About the printer"_s));
    window.support.thread()->setDraft(u"For the printer"_s);
    S3Server::instance().set("fault none");
    // The reply is inserted only after its upload has ended, so its line ends in t. It stands in
    // VPN although Print was on screen when the store let go.
    QTRY_COMPARE(messages(vpn), "About the VPN\tf\nFor the VPN\tt\n");
    QCOMPARE(messages(print), "About the printer\tf\n");
    QTest::qWait(200);
    QVERIFY(!window.shown(u"For the VPN"_s));
    QVERIFY(window.shown(u"For the printer"_s));

    // A change of status.
    window.support.openEntry(vpn);
    QVERIFY(window.shows(u"For the VPN"_s));
    QVERIFY(window.press(u"Resolve"_s));
    QVERIFY(window.shows(u"Resolve Ticket"_s));
    holdBack(u"/rest/support_tickets"_s, [&] { window.choose(u"Resolve"_s, u"Resolve"_s); });
    QVERIFY(window.support.thread()->isResolving());
    window.support.openEntry(print);
    backend.release();
    // The message belongs to the whole window and appears over whichever ticket is shown, while
    // the status beside it must still be that of Print.
    QVERIFY(window.shows(u"Ticket status updated to RESOLVED"_s));
    QVERIFY(window.shown(u"STATUS: OPEN"_s));
    QVERIFY(window.shown(u"For the printer"_s)); // still in its field
    window.support.openEntry(vpn);
    QVERIFY(window.shows(u"STATUS: RESOLVED"_s));
    QVERIFY(window.shows(u"This discussion has been resolved/closed."_s));
    QCOMPARE(backend.query(u"SELECT title, status FROM support_tickets ORDER BY title"_s),
             "Print\topen\nVPN\tresolved\n");
}

void TestSupport::losesNothingWhenARequestFails_data()
{
    // Qt runs this function once, before the first row, so it clears what earlier tests left but
    // not what the rows add after one another.
    backend.query(u"DELETE FROM support_tickets"_s);
    QTest::addColumn<int>("fault");
    QTest::addColumn<int>("arrived");
    QTest::newRow("refused by somebody on the way") << int(TestBackend::Html) << 0;
    QTest::newRow("cut before the work") << int(TestBackend::CutBeforeTheWork) << 0;
    // The service writes the row and the client never hears of it. That is why something arrives
    // here although the user is told of a failure.
    QTest::newRow("cut after the work") << int(TestBackend::CutAfterTheWork) << 1;
    QTest::newRow("silent") << int(TestBackend::Silent) << 0;
}

void TestSupport::losesNothingWhenARequestFails()
{
    QFETCH(int, fault);
    QFETCH(int, arrived);
    const auto kind = TestBackend::Fault(fault);
    const QString noAnswer = u"The account service does not answer."_s;
    const QString tickets = u"/rest/support_tickets"_s;
    SupportWindow window(email);
    const QString id = window.addTicket(u"VPN"_s);
    // A silence is given up early, but nothing else: the machine may be busy.
    const auto fail = [&](const QString &path, int times) {
        backend.fail(path, kind, 0, times);
        if (kind == TestBackend::Silent)
            window.account.client().setPatience(std::chrono::seconds(1));
    };
    // The result is kept until the patience is back at 15 seconds, so the requests that follow get
    // their full time even when the text never came.
    const auto showsFailure = [&](const QString &text) {
        const bool isShown = window.shows(text);
        window.account.client().setPatience(std::chrono::seconds(15));
        return isShown;
    };
    fail(tickets, 100); // reading is tried again by itself
    window.open();
    QVERIFY(window.press(u"Support Tickets"_s));
    QVERIFY(showsFailure(noAnswer));
    // Up to 100 failures were ordered, so some may be left, and Retry would run into them.
    backend.stopFailing();
    // A list that could not be read must not look like a list without tickets.
    QVERIFY(!window.shown(u"No tickets found"_s));
    QVERIFY(window.press(u"Retry"_s));
    QTRY_COMPARE(window.support.entries().size(), 1);

    window.support.openEntry(id);
    QVERIFY(window.shows(u"No replies yet. Type a message below to start."_s));
    window.pick(u"server.txt"_s, "log");
    // This reference is used again after the form for a new ticket was opened, which works because
    // the thread lives on while something else is shown.
    TicketThread &thread = *window.support.thread();
    QVERIFY(window.press(u"Attach file"_s));
    QVERIFY(window.shows(u"server.txt"_s));
    thread.setDraft(u"Hello"_s);
    // One failure is enough here, unlike the 100 for reading: if sending were repeated by itself,
    // the second try would succeed, no failure would show, and a reply whose answer was cut would
    // be there twice.
    fail(u"/rest/support_ticket_messages"_s, 1);
    thread.sendMessage();
    // Typed while "Hello" is under way. sendMessage() had emptied the draft, so when the failure
    // comes the old text is put in front of the new one, with a space between them.
    thread.setDraft(u"and more"_s);
    QVERIFY(showsFailure(u"Failed to send message: "_s + noAnswer));
    QCOMPARE(thread.draft(), "Hello and more");
    QCOMPARE(thread.attachment()->name(), "server.txt");
    QTRY_COMPARE(thread.messages().size(), arrived); // read again

    // Now the upload fails, so the insert is not reached. The draft was empty meanwhile and gets
    // back exactly what was sent.
    S3Server::instance().set("fault forbid");
    thread.sendMessage();
    QVERIFY(window.shows(u"Failed to send message: Failed to upload attachment."_s));
    QCOMPARE(thread.draft(), "Hello and more");
    S3Server::instance().set("fault none");

    window.support.openNewTicketForm();
    NewTicket &ticket = *window.support.newTicket();
    // The blanks and the tag must both survive in the form as typed. The row stored in the end has
    // lost the leading blanks but keeps the tag as plain text.
    ticket.setProperty("title", u"  Crash <b>"_s);
    ticket.setProperty("description", u"It is gone"_s);
    ticket.attachment()->pick();
    QTRY_COMPARE(ticket.attachment()->name(), "server.txt");
    fail(tickets, 1);
    ticket.submit();
    QVERIFY(showsFailure(u"Failed to submit ticket: "_s + noAnswer));
    QVERIFY(window.shown(u"  Crash <b>"_s));
    QVERIFY(window.shown(u"It is gone"_s));
    QVERIFY(window.shown(u"server.txt"_s));
    // A ticket whose answer was cut is in the list although its sending was reported as failed.
    // For that row the count is 1 + 1 = 2 here and 3 after the second submit; for the others it is
    // 1 and then 2.
    QTRY_COMPARE(window.support.entries().size(), 1 + arrived);
    ticket.submit();
    QVERIFY(window.shows(u"Waiting for Response"_s));
    QTRY_COMPARE(window.support.entries().size(), 2 + arrived);
    QCOMPARE(backend.query(
                 u"SELECT title, category, priority, attachment_url IS NOT NULL FROM"
                 " support_tickets WHERE user_id = '%1' ORDER BY created_at DESC LIMIT 1"_s.arg(
                     window.userId)),
             "Crash <b>\tbug\tmedium\tt\n");

    // Gone meanwhile: that is no success.
    window.support.openEntry(id);
    thread.confirmResolve();
    QTRY_COMPARE(window.focused(), u"Resolve"_s);
    // Deleted after the question was asked and before it is answered, so the update matches no
    // row. The service reports no error for that, just an empty result.
    backend.query(u"DELETE FROM support_tickets WHERE id = '%1'"_s.arg(id));
    window.key(Qt::Key_Return);
    QVERIFY(window.shows(u"Failed to update status: The ticket is no longer there."_s));
    // The list is read again after the failure. The ticket is missing from it, so its detail
    // closes.
    QTRY_COMPARE(window.support.detail(), SupportCenterState::Detail::None);
}

// Sends two replies while the answer to the first is held back. The second must neither overtake
// the first nor be refused, and a file picked later must stay with the next reply.
void TestSupport::sendsRepliesInTheirOrder()
{
    const QString path = u"/rest/support_ticket_messages"_s;
    SupportWindow window(email);
    const QString id = window.addTicket(u"VPN"_s);
    window.open();
    QVERIFY(window.press(u"Support Tickets"_s));
    QTRY_VERIFY(!window.support.entries().isEmpty());
    window.view.resize(600, 600); // no room for the list beside the ticket
    QTRY_COMPARE(window.view.contentItem()->width(), 600.0);
    window.support.openEntry(id);
    QVERIFY(window.shows(u"No replies yet. Type a message below to start."_s));
    TicketThread &thread = *window.support.thread();
    // Nothing is clicked first: opening the ticket must be enough to put the focus into the reply
    // field.
    window.type(u"x"_s);
    QCOMPARE(thread.draft(), u"x"_s);
    backend.fail(path, TestBackend::Held);
    const qsizetype before = backend.requests(path).size();
    // The second call is accepted because isSending() is true only for a reply with an attachment.
    // The first setDraft() also replaces the "x" typed above.
    for (const QString &text : {u"one"_s, u"two"_s}) {
        thread.setDraft(text);
        thread.sendMessage();
    }
    QTRY_COMPARE(backend.requests(path).size(), before + 1);
    // Time for a second request to slip out if the replies did not wait for each other.
    QTest::qWait(50);
    QCOMPARE(backend.requests(path).size(), before + 1);
    // Picked behind both, so it goes with neither.
    window.pick(u"secret.txt"_s, "log");
    thread.attachment()->pick();
    QTRY_COMPARE(thread.attachment()->name(), "secret.txt");
    // The first reply can now end, and its end is what lets the second one go.
    backend.release();
    QTRY_COMPARE(thread.messages().size(), 2);
    QCOMPARE(thread.messages().last().toMap()[u"text"_s], "two");
    QCOMPARE(messages(id), "one\tf\ntwo\tf\n");
    QCOMPARE(thread.attachment()->name(), "secret.txt");
}

// Ann leaves five traces: a ticket, a reply from support, a draft, half a title and a search text.
// Her session then ends, Eve signs in within the same window, and none of the five may still be
// shown.
void TestSupport::forgetsTheUserWhoLeft()
{
    SupportWindow window(email);
    const QString id = window.addTicket(u"My secret"_s);
    backend.query(u"INSERT INTO support_ticket_messages (ticket_id, message, is_admin)"
                  " VALUES ('%1', 'Dear Ann', true)"_s.arg(id));
    window.open();
    window.support.selectFilter(u"tickets_all"_s);
    QVERIFY(window.shows(u"My secret"_s));
    window.support.newTicket()->setProperty("title", u"Half a word"_s);
    window.support.setSearchText(u"secret"_s);
    window.support.openEntry(id);
    QVERIFY(window.shows(u"Dear Ann"_s));
    window.support.thread()->setDraft(u"Dear support"_s);

    // The session is ended at the service, not by signOut(), so the user has to be forgotten when
    // the device finds out by its own check.
    backend.endSessions(email);
    backend.expireTokens();
    awaited(window.account.checkDeviceSessionValid());
    QVERIFY(window.shows(u"Authentication Required"_s));
    // Eve's list cannot be read. If old rows went away only when new ones replaced them, Ann's
    // would still be here.
    backend.fail(u"/rest/support_tickets"_s, TestBackend::Html);
    signInAnew(window.account, u"eve@example.com"_s);
    QVERIFY(window.shows(u"The account service does not answer."_s));
    // Opens the form again, because the half-written title would show up there.
    window.support.openNewTicketForm();
    QVERIFY(window.shows(u"Create Support Ticket"_s));
    for (const char *word : {"My secret", "Dear Ann", "Dear support", "Half a word", "secret"})
        QVERIFY2(!window.shown(QString::fromLatin1(word)), word);
}

// A signed-out user may fill in the form. Submitting checks the fields first, then asks for the
// sign-in, and sends nothing until then.
void TestSupport::signsInBeforeItSends()
{
    SupportWindow window(email);
    awaited(window.account.signOut());
    window.open();
    QVERIFY(window.press(u"Create Ticket"_s));
    const qsizetype before = backend.requests(u"/rest/support_tickets"_s).size();
    QVERIFY(window.press(u"Submit Ticket"_s));
    QVERIFY(window.shows(u"Please enter a title"_s));
    window.support.newTicket()->setProperty("title", u"Crash"_s);
    window.support.newTicket()->setProperty("description", u"It is gone"_s);
    QVERIFY(window.press(u"Submit Ticket"_s));
    QVERIFY(window.shows(u"Sign In or Register"_s));
    QCOMPARE(backend.requests(u"/rest/support_tickets"_s).size(), before);
    signInAnew(window.account, u"new@example.com"_s);
    window.key(Qt::Key_Escape);
    // No page is left over the form, which must still hold what was typed before the sign-in.
    QTRY_COMPARE(window.ui.pages.depth(), 0);
    QVERIFY(window.shows(u"It is gone"_s));

    // The window closes only over what may be lost.
    bool mayClose = true;
    // The task is not awaited, so it stops at the question while the test goes on to press Escape.
    // The lambda has a name because the coroutine reaches its captures through it, and a temporary
    // one would be gone by then.
    const auto ask
        = [&]() -> QCoro::Task<void> { mayClose = co_await window.ui.closingSteps.askAll(); };
    ask();
    QVERIFY(window.shows(u"Discard Changes?"_s));
    window.key(Qt::Key_Escape);
    // Starts as true above, so false proves that the question was answered with no, not that it is
    // still open.
    QTRY_VERIFY(!mayClose);
}

// Turns a refusal into a number to compare: the status of the BackendError, or 0 when the task
// ended without one.
template <typename T> static int refusal(QCoro::Task<T> task)
{
    try {
        awaited(std::move(task));
    } catch (const BackendError &error) {
        return error.status;
    }
    return 0;
}

// Goes past the screens straight to the service with a user's own session, because the service
// itself has to keep these rules whatever a client sends.
void TestSupport::letsUsersWriteTheirOwnRowsOnly()
{
    SupportWindow ann(email);
    const QString own = ann.addTicket(u"VPN"_s);
    AccountDevice eve;
    const QString eveId = signInAnew(eve.account, u"eve@example.com"_s);
    BackendClient &client = eve.account.client();
    const TableRows messages(u"support_ticket_messages"_s);
    const auto message = [&](const QString &ticket, const QString &sender, bool isStaff) {
        return QJsonObject{{u"ticket_id"_s, ticket},
                           {u"sender_id"_s, sender},
                           {u"message"_s, u"Hello"_s},
                           {u"is_admin"_s, isStaff}};
    };
    const QString eveTicket = backend
                                  .query(u"INSERT INTO support_tickets (user_id, title) VALUES"
                                         " ('%1', 'Print') RETURNING id"_s.arg(eveId))
                                  .trimmed();
    // The accepted message comes first, as proof that its form is right. Each of the next three
    // changes one value, the staff flag, the sender or the ticket, so the 403 is due to that value
    // alone.
    QCOMPARE(refusal(client.insert(ActFor::User, messages, message(eveTicket, eveId, false))), 0);
    QCOMPARE(refusal(client.insert(ActFor::User, messages, message(eveTicket, eveId, true))), 403);
    QCOMPARE(refusal(client.insert(ActFor::User, messages, message(eveTicket, ann.userId, false))),
             403);
    QCOMPARE(refusal(client.insert(ActFor::User, messages, message(own, eveId, false))), 403);
    TableRows theirs(u"support_ticket_messages"_s);
    theirs.equal(u"ticket_id"_s, eveTicket);
    const QJsonObject change{{u"message"_s, u"Changed"_s}};
    // Even a reply in her own ticket cannot be changed once it is sent, and the service says so
    // instead of matching no rows.
    QCOMPARE(refusal(client.update(ActFor::User, theirs, change)), 403);
    const TableRows roadmap(u"product_roadmap"_s);
    const QJsonObject item{{u"title"_s, u"Mine first"_s}};
    QCOMPARE(refusal(client.insert(ActFor::User, roadmap, item)), 403);
    QCOMPARE(awaited(client.select(ActFor::Anybody, roadmap)).size(), 0);
    // Asks without a filter. Eve's reply exists by now, so an empty answer means that Ann gets no
    // rows of other users.
    QCOMPARE(awaited(ann.account.client().select(ActFor::User, messages)).size(), 0);
}

void TestSupport::filtersAndSearches()
{
    // The first row has nothing but a title, to show what becomes of missing values. The second is
    // a day older, which puts it second in the list for the keyboard steps below.
    backend.query(
        u"INSERT INTO product_roadmap (title, description, type, status, created_at) VALUES"
        " ('Faster <b>', NULL, NULL, NULL, now()),"
        " ('Manual', 'for the VPN', 'documentation', 'on_hold', now() - interval '1 day')"_s);
    SupportWindow window(email);
    window.open();
    // Neither row has this status. It stands in for the missing one of the first row, which the
    // filter for the waiting list still does not count, as seen below.
    QVERIFY(window.shows(u"WAITING LIST"_s));
    QVERIFY(window.shows(u"ON HOLD"_s));
    // Blanks at the ends and the case of letters do not matter, and the match is in the
    // description, not in the title.
    window.support.setSearchText(u"  vpn "_s);
    QTRY_COMPARE(window.support.entries().size(), 1);
    // The chip goes on counting both rows while the search shows one.
    QCOMPARE(window.support.chips().first().toMap()[u"count"_s], 2);
    window.support.setSearchText({});
    window.support.selectFilter(u"roadmap_waiting_list"_s);
    QCOMPARE(window.support.entries().size(), 0); // the column is empty
    window.support.selectFilter(u"roadmap_all"_s);
    // By keyboard: to the second one, and back.
    window.shownType("AppListView")->forceActiveFocus(Qt::TabFocusReason);
    window.key(Qt::Key_Down);
    window.key(Qt::Key_Return);
    QVERIFY(window.shows(u"Feature Details"_s));
    QVERIFY(window.shown(u"for the VPN"_s));
    window.key(Qt::Key_Escape);
    QTRY_VERIFY(!window.shown(u"Feature Details"_s));
    const qsizetype before = backend.requests(u"/rest/product_roadmap"_s).size();
    window.key(Qt::Key_F5);
    QTRY_COMPARE(backend.requests(u"/rest/product_roadmap"_s).size(), before + 1);
    // These rows belong to no user, and letsUsersWriteTheirOwnRowsOnly() expects to find the
    // roadmap empty.
    backend.query(u"DELETE FROM product_roadmap"_s);
}

QTEST_MAIN(TestSupport)
#include "tst_support.moc"
