/*
 * Drives the storage host form through its window with key and mouse events, then checks what the
 * store and the window show. Each test builds its own FormFixture, which opens the form already
 * filled in, so the test changes only what it is about. Saving closes the form, so tests wait for
 * "Host Address" to vanish before they read the saved list.
 */
#include "testing/fixtures/storage_fixture.h"
#include "testing/fixtures/view_window.h"
#include "ui/module_file.h"

#include <semaphore>

// The form for a new store of the protocol, in its window.
struct FormFixture : StorageFixture
{
    FormFixture()
    {
        giveTo(window.view.engine());
        window.show("Korvel.Storage", "StorageListPage");
        ui.pages.show(moduleFile(u"Storage", u"StorageHostFormPage"),
                      {{"protocol", QString(StorageHost::ftp)}, {"returnSavedProfile", true}});
        for (const auto &[label, text] :
             {std::pair("Display Name", "Files"), std::pair("Host Address", "a.example.com"),
              std::pair("Username", "ann"), std::pair("Password", "secret")})
            fill(label, text);
    }

    void fill(const QString &label, const QString &text)
    {
        // Waits for the field to appear, so the next line has an item to focus. A timeout returns
        // from fill() alone, not from its caller.
        QTRY_VERIFY2(window.shown(label), qPrintable(label));
        // Typing goes to the focused item. A field that already has text ends up with the new text
        // alone: the last test turns "a.example.com" into "b.example.com".
        window.shown(label)->forceActiveFocus(Qt::TabFocusReason);
        window.type(text);
    }

    // Built after the base class and destroyed before it, so ui outlives the window that uses it.
    ViewWindow window{ui};
};

class TestStorageForm : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    // A busy window gets both at once.
    void savesOnceWhenReturnIsPressedTwice()
    {
        FormFixture fixture;
        for (int i = 0; i < 2; ++i) {
            QKeyEvent press(QEvent::KeyPress, Qt::Key_Return, {}, "\r");
            // sendEvent delivers at once, without a turn of the event loop between the two
            // presses.
            QCoreApplication::sendEvent(&fixture.window.view, &press);
        }
        QTRY_VERIFY(!fixture.window.shown("Host Address"));
        QCOMPARE(fixture.store.storageHosts.list().size(), 1);
    }

    void savesADeletedProfileAsANewOne()
    {
        FormFixture fixture;
        fixture.window.key(Qt::Key_Return);
        QTRY_VERIFY(!fixture.window.shown("Host Address"));
        StorageHostsNotifier &hosts = fixture.store.storageHosts;
        const QString id = hosts.list().value(0).id;
        fixture.ui.pages.show(moduleFile(u"Storage", u"StorageHostFormPage"),
                              {{"profileId", id}, {"returnSavedProfile", true}});
        QTRY_VERIFY(fixture.window.shown("Host Address"));
        // Deleted while the form still has it open: the first Save only brings up the notice, and
        // the second stores the profile under a new id.
        hosts.deleteHost(id);
        QVERIFY(fixture.window.press("Save"));
        QTRY_VERIFY(fixture.ui.snackBar.text().startsWith("This profile was deleted meanwhile."));
        QVERIFY(fixture.window.press("Save"));
        QTRY_COMPARE(hosts.list().size(), 1);
        QVERIFY(hosts.list().first().id != id);
        QCOMPARE(hosts.list().first().readAddress(), "a.example.com");
    }

    void showsWhatIsWrongInAFoldedPart()
    {
        FormFixture fixture;
        fixture.window.shown("Username")->forceActiveFocus(Qt::TabFocusReason);
        QTest::keyClick(&fixture.window.view, Qt::Key_A, Qt::ControlModifier);
        fixture.window.key(Qt::Key_Delete);
        const QQuickItem *part = fixture.window.shown("Authentication & Security");
        // The click needs window coordinates, hence the mapping of a point just inside the part's
        // corner.
        QTest::mouseClick(&fixture.window.view, Qt::LeftButton, {},
                          part->mapToScene({20, 20}).toPoint());
        QTRY_VERIFY(!fixture.window.shown("Username"));
        QVERIFY(fixture.window.press("Save"));
        QTRY_VERIFY(fixture.window.shown("Username is required"));
    }

    // A server that says nothing would hold the form for minutes.
    void givesATestUp()
    {
        FormFixture fixture;
        // Shared with the callback, so the semaphore lives as long as either side needs it. It
        // starts at 0, so acquire() blocks until the release below.
        const auto silence = std::make_shared<std::binary_semaphore>(0);
        fixture.memory.content().beforeConnect = [silence] {
            silence->acquire();
            throw StorageError("Cancelled", StorageError::Cancelled); // as a closed link does
        };
        QVERIFY(fixture.window.press("Test FTP Connection"));
        QVERIFY(fixture.window.press("Cancel"));
        // Released only after Cancel, so the error reaches a test that was already given up and
        // must not be reported.
        silence->release();
        QTRY_VERIFY(fixture.window.shown("Test FTP Connection"));
        QVERIFY(!fixture.window.shown("Connection failed: Cancelled"));
    }

    void trustsACertificateForItsServerAlone()
    {
        FormFixture fixture;
        // Atomic because the connection may run on another thread than the checks.
        std::atomic_int connections = 0;
        fixture.memory.content().beforeConnect = [&connections] {
            // The first connection counts 1 and throws; the second, made after the certificate is
            // accepted, counts 2 and succeeds.
            if (++connections > 1)
                return;
            StorageError error("Not trusted", StorageError::NotTrusted);
            error.certificate = UnknownCertificate{"a.example.com", {}, "AB:CD"};
            throw error;
        };
        QVERIFY(fixture.window.press("Test FTP Connection"));
        fixture.window.choose("Cancel", "Trust and Save");
        QTRY_COMPARE(connections, 2);
        // The certificate was accepted for a.example.com, so changing the host must drop it from
        // the saved fields.
        fixture.fill("Host Address", "b.example.com");
        fixture.window.key(Qt::Key_Return);
        QTRY_VERIFY(!fixture.window.shown("Host Address"));
        const StorageHost saved = fixture.store.storageHosts.list().value(0);
        QCOMPARE(saved.readAddress(), "b.example.com");
        QVERIFY(!saved.fields.contains("FtpCertificate"));
    }
};

QTEST_MAIN(TestStorageForm)
#include "tst_storage_form.moc"
