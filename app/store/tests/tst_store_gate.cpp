/*
 * Takes a store through a locked key store, a damaged file and a replaced file, and checks what
 * its status reports and which ways out it offers. The first test works through the real page with
 * the keyboard; the others call the vault directly and wait for each step. Those others begin with
 * saveConnections, which fills a file and closes it, and then change its bytes through a QFile. A
 * StoreHolders built afterwards on the same folder acts as the next start of the program.
 */
#include "store_fixture.h"

#include "store/store_holders.h"
#include "testing/fixtures/awaited.h"
#include "testing/fixtures/memory_secret_store.h"
#include "testing/fixtures/standins.h"
#include "ui/ui_holders.h"

#include <QQuickItem>
#include <QQuickView>

class TestStoreGate : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void letsTheUserRetry()
    {
        QTemporaryDir folder;
        StandInPreferences preferences;
        MemorySecretStore secrets;
        secrets.isLocked = true;
        UiHolders ui(preferences, nullptr, nullptr);
        StoreHolders store(folder.path(), &secrets, preferences);
        // Declared behind the holders, so it is destroyed before them: the page and its engine
        // must not outlive the objects they were given.
        QQuickView view;
        view.engine()->addImportPath("qrc:/qt/qml");
        ui.giveTo(view.engine());
        store.giveTo(view.engine());
        // Initial properties count only for a root object that is yet to be made, so they have to
        // be set before setSource, as do the holders given to the engine.
        view.setInitialProperties({{"section", 0}});
        view.setSource(QUrl("qrc:/qt/qml/Korvel/Store/StoreGate.qml"));
        view.resize(800, 600);
        view.show();
        view.requestActivate();
        QVERIFY(QTest::qWaitForWindowActive(&view));

        store.status.retry();
        QTRY_COMPARE(store.status.problemKey(), "store_problem_locked");
        QTRY_VERIFY(view.activeFocusItem());
        QTRY_COMPARE(view.activeFocusItem()->property("text"), "Retry");
        // The focus must also be visible, or a keyboard user could not tell that Return will
        // retry.
        QCOMPARE(view.activeFocusItem()->property("visualFocus"), true);
        QTest::keyClick(&view, Qt::Key_Return);
        // The first call came from the retry above and the second from the key, so the button
        // really asks the key store again.
        QTRY_COMPARE(secrets.calls, 2);
        QTRY_COMPARE(store.status.problemKey(), "store_problem_locked");
        QTRY_COMPARE(view.activeFocusItem()->property("text"), "Retry");

        // A profile that another key closed is told of above the page.
        secrets.isLocked = false;
        const DeviceKey key = testKey();
        secrets.entries = {{"db_encryption_key", deviceKeyText(key.key)},
                           {"db_encryption_iv", deviceKeyText(key.iv)}};
        EncryptionService other;
        // The row is sealed under another key before the store opens with testKey. That opening
        // must succeed, count this one row as unreadable and leave it in place.
        other.setKeyMaterial(otherKey());
        ConnectionDao(store.store, other).insertConnection({{"name", "a"}, {"type", "b"}});
        QTest::keyClick(&view, Qt::Key_Return);
        QTRY_VERIFY(store.status.isOpen());
        QCOMPARE(view.rootObject()->property("hasProblem"), false);
        QCOMPARE(view.rootObject()->property("noticeText"),
                 "1 entry cannot be read with this device's key. It was left as it is.");
    }

    void tellsOfSwappedPages()
    {
        QTemporaryDir folder;
        StandInPreferences preferences;
        MemorySecretStore secrets;
        QFile file(saveConnections(folder, secrets, preferences));
        QVERIFY(file.open(QIODevice::ReadWrite));
        const QByteArray whole = file.readAll();
        QVERIFY(write(file, withSwappedPages(whole)));

        StoreHolders store(folder.path(), &secrets, preferences);
        awaited(store.vault.refresh());
        QVERIFY(store.status.isOpen());
        // The store is already open when the damage becomes known, so the check ends later and the
        // test has to wait for it. A retry then closes the store and offers to open it in spite of
        // the damage.
        QTRY_COMPARE(store.status.problemKey(), "store_problem_damaged");
        awaited(store.vault.retry());
        QVERIFY(store.status.canOpenDamaged());
        awaited(store.vault.openDamaged());
        QVERIFY(store.status.isOpen());

        StoreHolders later(folder.path(), &secrets, preferences);
        awaited(later.vault.refresh());
        QTRY_VERIFY(later.status.canOpenDamaged());
        // The intact bytes go back while the holders live on, so the retry must look at the file
        // anew instead of repeating its last finding.
        QVERIFY(write(file, whole));
        awaited(later.vault.retry());
        QVERIFY(later.status.isOpen());
        QCOMPARE(later.connections.list().size(), 60);
    }

    // A device that was signed out locks, whatever is on its screen.
    void asksForThePasswordBehindADamage()
    {
        QTemporaryDir folder;
        StandInPreferences preferences;
        MemorySecretStore secrets;
        QFile file(saveConnections(folder, secrets, preferences));
        StoreHolders before(folder.path(), &secrets, preferences);
        awaited(before.vault.refresh());
        before.vault.completeSetup(awaited(before.vaultService.setUpVault("master password")));
        QVERIFY(file.open(QIODevice::ReadWrite));
        // Read only after the vault was set up, so the bytes written back contain the vault's row
        // too.
        QVERIFY(write(file, withSwappedPages(file.readAll())));

        StoreHolders store(folder.path(), &secrets, preferences);
        awaited(store.vault.refresh());
        QTRY_VERIFY(store.status.canOpenDamaged());
        awaited(store.vault.lock());
        QVERIFY(store.status.canOpenDamaged());
        awaited(store.vault.openDamaged());
        // The lock was asked for while only the damaged file was on offer. Opening that file must
        // not forget it and show the data without a password.
        QCOMPARE(store.vault.state().status, VaultStatus::Locked);
    }

    void opensTheCopyThatWasPutBack()
    {
        QTemporaryDir folder;
        StandInPreferences preferences;
        MemorySecretStore secrets;
        const QString path = saveConnections(folder, secrets, preferences);
        const QString copy = path + ".copy";
        QVERIFY(QFile::copy(path, copy));
        QFile file(path);
        QVERIFY(file.open(QIODevice::ReadWrite));
        // Unlike swapped pages, these pages lose their content altogether, so here the store does
        // not open at all.
        for (const qsizetype page : leavesOf(file.readAll()))
            QVERIFY(file.seek(page) && file.write(QByteArray(pageSize, 'x')) == pageSize);
        file.close();

        StoreHolders store(folder.path(), &secrets, preferences);
        awaited(store.vault.refresh());
        QVERIFY(!store.status.isOpen());
        // QFile::rename does not overwrite, so the damaged file has to go first.
        QVERIFY(QFile::remove(path) && QFile::rename(copy, path));
        awaited(store.vault.retry());
        QVERIFY(store.status.isOpen());
        QCOMPARE(store.connections.list().size(), 60);
    }

private:
    static QString saveConnections(const QTemporaryDir &folder, MemorySecretStore &secrets,
                                   StandInPreferences &preferences)
    {
        StoreHolders store(folder.path(), &secrets, preferences);
        awaited(store.vault.refresh());
        // Enough rows to spread over at least two leaf pages, which withSwappedPages needs.
        for (int i = 0; i < 60; ++i)
            store.connections.addConnection({{"name", QString::number(i)}, {"type", "b"}});
        return store.store.filePath();
    }

    static bool write(QFile &file, const QByteArray &content)
    {
        // Nothing is truncated, so the content must be as long as the file. The flush hands the
        // bytes to the system, where the store's own handle on the file can see them.
        return file.seek(0) && file.write(content) == content.size() && file.flush();
    }

    static constexpr qsizetype pageSize = 4096;

    // Where the pages with rows of the connections begin. Each of their many rows has a sealed
    // value; the vault's page has three, and up to six times in which "2:" may stand.
    static QList<qsizetype> leavesOf(const QByteArray &file)
    {
        constexpr char tableLeaf = 13;
        QList<qsizetype> found;
        // Starts at the second page: the first one opens with the SQLite file header, so its type
        // byte is not at its beginning.
        for (qsizetype page = pageSize; page < file.size(); page += pageSize) {
            if (file[page] == tableLeaf && file.mid(page, pageSize).count("2:") > 9)
                found.append(page);
        }
        return found;
    }

    static QByteArray withSwappedPages(const QByteArray &whole)
    {
        const QList<qsizetype> leaves = leavesOf(whole);
        QByteArray damaged = whole;
        // Both pages are taken from the untouched bytes; reading the second from the damaged copy
        // would write the same page twice. Each page stays whole in itself and only its place is
        // wrong.
        damaged.replace(leaves[0], pageSize, whole.mid(leaves[1], pageSize));
        damaged.replace(leaves[1], pageSize, whole.mid(leaves[0], pageSize));
        return damaged;
    }
};

QTEST_MAIN(TestStoreGate)
#include "tst_store_gate.moc"
