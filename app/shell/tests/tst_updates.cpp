/*
 * Checks the search for a newer version from the web answer to the buttons of the dialog. A small
 * local server plays the update site: answer sets what it sends, checkForUpdates fetches and
 * judges it, and the tests read the outcome, the dialog and the opened addresses. Program, window
 * and server are shared by all slots, so dialogs are closed and the changed environment variable
 * is put back before others depend on it.
 */
#include "shell/app_context.h"
#include "testing/fixtures/awaited.h"
#include "testing/fixtures/standin_services.h"
#include "testing/fixtures/view_window.h"
#include "testing/servers/web_answer.h"
#include "ui/module_file.h"

// Version 2.4.0 with build 17 looks for a newer one. Manifests stand here with single quotes.
class TestUpdates : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase()
    {
        // Points the update check at the local server. The variable is set before the program
        // loads its own environment file.
        qputenv("KORVEL_UPDATE_CONFIG_URL", m_web.address().toLatin1());
        QCOMPARE(program.environment.load(":/korvel/.env"), "");
        awaited(program.store.vault.refresh());
        // The PIN is needed by waitsUntilTheWindowIsFree, which locks the window.
        QCOMPARE(awaited(program.security.enableAppLock("4711")).key, "");
        program.giveTo(window.view.engine());
        window.show(moduleFile(u"Shell", u"AppRoot"), {1280, 800});
    }

    void offersWhatTheManifestTells_data()
    {
        QTest::addColumn<QByteArray>("manifest");
        QTest::addColumn<int>("outcome");
        QTest::addColumn<QString>("buttons");
        const QString usual = "Skip This Version, Later, Update";
        const QString withoutAddress = "Skip This Version, Later";
        const QByteArray address = "'urls': {'linux': 'https://example.com/korvel'}";
        const auto row = [](const char *name, const QByteArray &manifest, int outcome,
                            const QString &buttons = {}) {
            QTest::newRow(name) << manifest << outcome << buttons;
        };
        // Adds the outer braces, so the values are written without them.
        const auto available
            = [&](const char *name, const QByteArray &values, const QString &buttons) {
                  row(name, "{" + values + "}", UpdateService::Available, buttons);
              };
        // Parts are compared as numbers: 10 is above 4, though as text "2.10" would sort before
        // "2.4".
        available("newer", "'latest_version': '2.10', " + address, usual);
        // "2.4" equals 2.4.0, so the build decides, and 18 is above 17.
        available("newer build", "'latest_version': '2.4', 'build_number': 18, " + address, usual);
        available("forced", "'latest_version': '3', 'force_update': true, " + address,
                  "Update Now");
        // 2.4.0 lies below the lowest supported 2.4.1, which has the same effect as a forced
        // update.
        available("too old", "'latest_version': '3', 'min_supported_version': '2.4.1', " + address,
                  "Update Now");
        available(
            "build too old",
            "'latest_version': '3', 'min_supported_version': '2.4', 'min_supported_build': 18, "
                + address,
            "Update Now");
        // A lowest build says nothing without a lowest version and is ignored, although 17 is
        // below 99.
        available("no lower limit", "'latest_version': '3', 'min_supported_build': 99, " + address,
                  usual);
        // Nobody can be held to an update that cannot be fetched, so the dialog can still be put
        // away.
        available("forced without an address", "'latest_version': '3', 'force_update': true",
                  withoutAddress);
        // Each of these is dropped like a missing address, in spite of the forced update. In the
        // third, the part before the @ is a user name and not the host, and the fourth has no host
        // at all.
        for (const char *unsafe :
             {"http://example.com/korvel", "file:///bin/sh", "https://example.com@evil.example/",
              "https:///korvel", "korvel.example", "javascript:alert(1)"})
            available(unsafe,
                      "'latest_version': '3', 'force_update': true, 'urls': {'linux': '"
                          + QByteArray(unsafe) + "'}",
                      withoutAddress);
        available("for another system",
                  "'latest_version': '3', 'urls': {'macos': 'https://example.com/a.dmg'}",
                  withoutAddress);

        // What follows the plus sign is not compared, and build 17 is not above 17.
        row("the same", "{'latest_version': '2.4.0+99', 'build_number': 17}",
            UpdateService::UpToDate);
        // An older version stays older, whatever its build number or force_update say.
        row("older", "{'latest_version': '2.3.9', 'build_number': 99, 'force_update': true}",
            UpdateService::UpToDate);
        row("nothing", "{}", UpdateService::UpToDate);
        // Covers wrong types inside an object, a number that is not whole, JSON that is no object,
        // an empty answer, and a page such as a login form sends.
        for (const char *wrong :
             {"{'latest_version': 3}", "{'latest_version': '3', 'build_number': 57.5}",
              "{'latest_version': '3', 'force_update': 'yes'}",
              "{'latest_version': '3', 'urls': ['https://example.com']}",
              "{'latest_version': '3', 'urls': {'linux': 1}}",
              "{'latest_version': '3', 'release_notes': {'en': 1}}", "[]", "",
              "<html>Log in</html>"})
            row(wrong, wrong, UpdateService::Failed);
        // This would be a valid empty manifest and thus up to date, as in the row "nothing". It
        // fails for its size alone.
        row("long", "{" + QByteArray(2'000'000, ' ') + "}", UpdateService::Failed);
    }
    void offersWhatTheManifestTells()
    {
        QFETCH(QByteArray, manifest);
        QFETCH(int, outcome);
        QFETCH(QString, buttons);
        answer(manifest);
        // True stands for a check the user has asked for, which also offers a skipped version.
        awaited(program.updates.checkForUpdates(true));
        QCOMPARE(program.updates.outcome(), outcome);
        QVERIFY(!program.updates.isChecking());
        if (outcome != UpdateService::Available)
            return;
        program.updateOffer.showUpdateDialog();
        QTRY_VERIFY(dialog());
        QCOMPARE(shownButtons(), buttons);
        // The host is given just where there is a button that leads to it. The test holds for
        // "Update Now" as well.
        QCOMPARE(program.updates.downloadHost(), buttons.contains("Update") ? "example.com" : "");
        // The next row must not find the dialog of this one.
        closeDialog();
    }

    void failsAtBadAnswers()
    {
        const auto outcomeOf = [this] {
            awaited(program.updates.checkForUpdates(true));
            return program.updates.outcome();
        };
        // The manifest itself is a good one, so it is the status that must make the check fail.
        const QByteArray manifest = "{'latest_version': '3'}";
        answer(manifest, "404 Not Found");
        QCOMPARE(outcomeOf(), int(UpdateService::Failed));
        QCOMPARE(program.updates.state().error, "Server returned status code 404");
        WebAnswer elsewhere;
        // The status text carries a header line along, which makes the answer a redirect. The
        // second server counts no request, so the redirect was not followed.
        answer({}, "302 Found\r\nLocation: " + elsewhere.address().toLatin1());
        QCOMPARE(outcomeOf(), int(UpdateService::Failed));
        QCOMPARE(elsewhere.requests(), 0);
        // The server takes the request and sends nothing. The check has to give up by itself, or
        // awaited would not come back with a failure.
        m_web.beSilent();
        QCOMPARE(outcomeOf(), int(UpdateService::Failed));
    }

    void asksNobodyWithoutASafeAddress()
    {
        const QByteArray address = qgetenv("KORVEL_UPDATE_CONFIG_URL");
        const int before = m_web.requests();
        // The last address uses https and names a host, so it is the user name and password in it
        // that get it refused.
        for (QByteArray unsafe : {"", "http://example.com/", "ftp://example.com/",
                                  "http://a@127.0.0.1/", "https://a:b@example.com/"}) {
            qputenv("KORVEL_UPDATE_CONFIG_URL", unsafe);
            QVERIFY(!program.updates.isEnabled());
            awaited(program.updates.checkForUpdates(true));
        }
        // Being disabled must also mean that no request goes out, even when the user asks.
        QCOMPARE(m_web.requests(), before);
        qputenv("KORVEL_UPDATE_CONFIG_URL", address);
    }

    void skipsAVersionUntilTheUserAsks()
    {
        const QByteArray address = "'urls': {'linux': 'https://example.com/korvel'}}";
        answer("{'latest_version': '3', 'build_number': 4, " + address);
        awaited(program.updates.checkForUpdates(false));
        QCOMPARE(program.updates.outcome(), int(UpdateService::Available));
        program.updates.skipVersion();
        QCOMPARE(program.updates.outcome(), int(UpdateService::Skipped));
        // Version and build are kept together, so a later build of the same version is not skipped
        // along with this one.
        QCOMPARE(program.store.preferences.value("skipped_app_version"), "3+4");
        awaited(program.updates.checkForUpdates(false));
        QCOMPARE(program.updates.outcome(), int(UpdateService::Skipped));
        awaited(program.updates.checkForUpdates(true));
        QCOMPARE(program.updates.outcome(), int(UpdateService::Available));
        // The same version and build are still marked as skipped, but a forced update passes over
        // the mark even in an automatic check.
        answer("{'latest_version': '3', 'build_number': 4, 'force_update': true, " + address);
        awaited(program.updates.checkForUpdates(false));
        QVERIFY(program.updates.forceUpdate());
    }

    void waitsUntilTheWindowIsFree()
    {
        // An offer still open from an earlier slot would be taken for a new one below.
        closeDialog();
        program.security.lockIfEnabled();
        QTRY_VERIFY(window.shown("Enter Security PIN"));
        UpdateOffer offer(program.updates, program.startupGate, program.store.vault, program.ui);
        answer("{'latest_version': '4', 'urls': {'linux': 'https://example.com/korvel'}}");
        awaited(program.updates.checkForUpdates(false));
        // Gives the offer time to appear wrongly over the lock.
        QTest::qWait(50);
        QVERIFY(!dialog());
        // The right PIN frees the window, and the offer found meanwhile has to follow without
        // another check.
        window.type("4711");
        QTRY_VERIFY(dialog());

        // What was meant for the page presses nothing.
        QTRY_VERIFY(dialog()->property("opened").toBool());
        // Somebody may be typing when the dialog comes up. None of these keys may close it or open
        // the address.
        for (const Qt::Key key : {Qt::Key_Return, Qt::Key_Space, Qt::Key_A})
            window.key(key);
        QVERIFY(dialog() && openedAddresses().isEmpty());
        window.press("Update");
        QCOMPARE(openedAddresses(), QList{QUrl("https://example.com/korvel")});
        // Pressing Update leaves the dialog open, so it has to be closed here.
        window.key(Qt::Key_Escape);
        QTRY_VERIFY(!dialog());
        // The same version was already offered and put away, and an automatic check must not bring
        // it up again.
        awaited(program.updates.checkForUpdates(false));
        QTest::qWait(50);
        QVERIFY(!dialog());
    }

private:
    void answer(QByteArray manifest, const QByteArray &status = "200 OK")
    {
        // Turns the single quotes into the double ones JSON needs. A manifest given here can
        // therefore hold no apostrophe in its texts.
        m_web.answer(manifest.replace('\'', '"'), status);
    }

    QObject *dialog() const
    {
        // QML names the class after the file and adds a suffix, so the beginning of the name is
        // compared. The result is null while no dialog exists.
        for (QObject *object : window.view.rootObject()->findChildren<QObject *>()) {
            if (QByteArray(object->metaObject()->className()).startsWith("UpdateDialog_QML"))
                return object;
        }
        return nullptr;
    }

    QString shownButtons() const
    {
        QStringList texts;
        // The property holds a JavaScript array, which has to become a QVariant list before it can
        // be walked through. The dialog must be open when this is called.
        for (const QVariant &action :
             dialog()->property("actions").value<QJSValue>().toVariant().toList())
            texts.append(action.toMap().value("text").toString());
        return texts.join(", ");
    }

    void closeDialog()
    {
        // Closing may be animated, so this waits until the object is gone. Without a dialog it
        // does nothing.
        if (QObject *open = dialog())
            QMetaObject::invokeMethod(open, "close");
        QTRY_VERIFY(!dialog());
    }

    QList<QUrl> openedAddresses() const
    {
        // The cast holds because the program was built from standInServices.
        return static_cast<StandInUrlLauncher *>(program.services.find<UrlLauncher>())->opened;
    }

    WebAnswer m_web;
    AppContext program{standInServices()};
    ViewWindow window{program.ui};
};

QTEST_MAIN(TestUpdates)
#include "tst_updates.moc"
