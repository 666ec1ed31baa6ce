#include "store_fixture.h"

class TestCiphers : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase() { m_encryption.setKeyMaterial(testKey()); }

    void opensKnownValues_data()
    {
        QTest::addColumn<QString>("value");
        QTest::newRow("old") << "6SKp73P387gtBpQwYghBZ/k8CSWFCha8Zq9dKUJ/joY=";
        QTest::newRow("new")
            << "2:oKGio6SlpqeoqaqrCoRWy02wGjekNG1qMqMP+AoPaVPmrlGPESeKlu9uD+F0n6eX6"
               "104ug==";
    }
    void opensKnownValues()
    {
        QFETCH(QString, value);
        QCOMPARE(m_encryption.decryptText(value), "{\"dbPassword\":\"s3cret \"}");
    }

    void agreesWithOpenssl_data()
    {
        QTest::addColumn<QString>("text");
        QTest::newRow("one block") << "0123456789abcdef";
        QTest::newRow("short") << "ü";
        QTest::newRow("long") << QString(9000, 'x') + "🔑";
    }
    void agreesWithOpenssl()
    {
        QFETCH(QString, text);
        QCOMPARE(m_encryption.decryptText(oldValue(text.toUtf8())), text);

        const QString value = m_encryption.encryptText(text);
        QVERIFY(value != m_encryption.encryptText(text));
        QCOMPARE(m_encryption.decryptText(value), text);

        const QString key
            = runTool("openssl",
                      {"kdf", "-keylen", "32", "-kdfopt", "digest:SHA256", "-kdfopt",
                       "hexkey:" + testKey().key.toHex(), "-kdfopt", "info:korvel-local-2", "HKDF"})
                  .trimmed()
                  .replace(":", "");
        const QByteArray sealed = QByteArray::fromBase64(value.sliced(2).toLatin1());
        QCOMPARE(runTool("openssl",
                         {"enc", "-d", "-aes-256-ctr", "-K", key, "-iv",
                          sealed.first(12).toHex() + "00000002"},
                         sealed.sliced(12).chopped(16)),
                 text.toUtf8());
    }

    void refusesWhatWasChanged()
    {
        const QByteArray value = m_encryption.encrypt("{\"a\":1}");
        const QByteArray sealed = QByteArray::fromBase64(value.sliced(2));
        for (int bit = 0; bit < sealed.size() * 8; ++bit) {
            QByteArray changed = sealed;
            changed[bit / 8] = char(changed[bit / 8] ^ (1 << bit % 8));
            QVERIFY_THROWS_EXCEPTION(StoreError, m_encryption.decrypt("2:" + changed.toBase64()));
        }
        for (int size = 0; size < sealed.size(); ++size) {
            QVERIFY_THROWS_EXCEPTION(StoreError,
                                     m_encryption.decrypt("2:" + sealed.first(size).toBase64()));
        }
        EncryptionService other;
        other.setKeyMaterial(otherKey());
        QVERIFY_THROWS_EXCEPTION(StoreError, other.decrypt(value));
        other.forgetKeyMaterial();
        QVERIFY_THROWS_EXCEPTION(VaultLockedException, other.decrypt(value));
        QVERIFY_THROWS_EXCEPTION(VaultLockedException, other.encrypt("text"));
    }

private:
    EncryptionService m_encryption;
};

QTEST_GUILESS_MAIN(TestCiphers)
#include "tst_ciphers.moc"
