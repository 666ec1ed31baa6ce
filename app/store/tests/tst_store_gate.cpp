#include "store_fixture.h"

#include "store/store_holders.h"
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
        QQuickView view;
        view.engine()->addImportPath("qrc:/qt/qml");
        ui.giveTo(view.engine());
        store.giveTo(view.engine());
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
        QCOMPARE(view.activeFocusItem()->property("visualFocus"), true);
        QTest::keyClick(&view, Qt::Key_Return);
        QTRY_COMPARE(secrets.calls, 2);
        QTRY_COMPARE(store.status.problemKey(), "store_problem_locked");
        QTRY_COMPARE(view.activeFocusItem()->property("text"), "Retry");

        // A profile that another key closed is told of above the page.
        secrets.isLocked = false;
        const DeviceKey key = testKey();
        secrets.entries = {{"db_encryption_key", deviceKeyText(key.key)},
                           {"db_encryption_iv", deviceKeyText(key.iv)}};
        EncryptionService other;
        other.setKeyMaterial(otherKey());
        ConnectionDao(store.store, other).insertConnection({{"name", "a"}, {"type", "b"}});
        QTest::keyClick(&view, Qt::Key_Return);
        QTRY_VERIFY(store.status.isOpen());
        QCOMPARE(view.rootObject()->property("hasProblem"), false);
        QCOMPARE(view.rootObject()->property("noticeText"),
                 "1 entry cannot be read with this device's key. It was left as it is.");
    }
};

QTEST_MAIN(TestStoreGate)
#include "tst_store_gate.moc"
