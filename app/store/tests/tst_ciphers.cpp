/*
 * Checks the encryption of the store against fixed values and against the openssl and sha256sum
 * programs, so that a mistake shared by sealing and opening still shows. The tests of stored
 * values use one service that holds the device key, while passphrases, vault payloads and recovery
 * codes go through free functions. Both tools must be installed, since runTool ends the whole run
 * when a program fails.
 */
#include "store_fixture.h"

#include "store/vault/passphrase_cipher.h"
#include "store/vault/recovery_code.h"
#include "store/vault/vault_payload.h"

#include <QJsonDocument>

class TestCiphers : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    // Runs once before the other tests. None of them changes this key; the one that needs another
    // key makes a service of its own.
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
        // The password ends in a space, so trimming on the way would show here.
        QCOMPARE(m_encryption.decryptText(value), "{\"dbPassword\":\"s3cret \"}");
    }

    void agreesWithOpenssl_data()
    {
        // The texts cover the padding of the old form, which always adds 1 to 16 bytes. The 16
        // bytes of the first get a whole block more, the 2 bytes of "ü" get 14, and the 9004 bytes
        // of the last get 4.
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
        // The same text must not give the same value twice, as each one starts with fresh bytes.
        QVERIFY(value != m_encryption.encryptText(text));
        QCOMPARE(m_encryption.decryptText(value), text);

        // The new form does not use the device key itself but 32 bytes that HKDF derives from it.
        // Openssl prints them as hex pairs with colons between, which -K does not take.
        const QString key
            = runTool("openssl",
                      {"kdf", "-keylen", "32", "-kdfopt", "digest:SHA256", "-kdfopt",
                       "hexkey:" + testKey().key.toHex(), "-kdfopt", "info:korvel-local-2", "HKDF"})
                  .trimmed()
                  .replace(":", "");
        // After the mark come 12 bytes of nonce, the text and a 16 byte tag, so "ü" gives 12 + 2 +
        // 16 = 30 bytes. This is the layout of AES-GCM, which encrypts its first data block with
        // counter 2; plain CTR started there opens the middle part without looking at the tag.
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
        // Flips every single bit in turn, so nonce, text and tag are all covered. Bit 13, for
        // example, is byte 1 with the mask 1 << 5.
        for (int bit = 0; bit < sealed.size() * 8; ++bit) {
            QByteArray changed = sealed;
            changed[bit / 8] = char(changed[bit / 8] ^ (1 << bit % 8));
            QVERIFY_THROWS_EXCEPTION(StoreError, m_encryption.decrypt("2:" + changed.toBase64()));
        }
        // Tries every shorter length, from nothing at all to one missing byte. Below 28 bytes
        // there is not even room for nonce and tag.
        for (int size = 0; size < sealed.size(); ++size) {
            QVERIFY_THROWS_EXCEPTION(StoreError,
                                     m_encryption.decrypt("2:" + sealed.first(size).toBase64()));
        }
        // A wrong key and a missing key give different exceptions, so a caller can tell a value
        // that does not open from a closed vault.
        EncryptionService other;
        other.setKeyMaterial(otherKey());
        QVERIFY_THROWS_EXCEPTION(StoreError, other.decrypt(value));
        other.forgetKeyMaterial();
        QVERIFY_THROWS_EXCEPTION(VaultLockedException, other.decrypt(value));
        QVERIFY_THROWS_EXCEPTION(VaultLockedException, other.encrypt("text"));
    }

    void sealsUnderAPassphrase()
    {
        const QString text = "{\"key\":\"ümlaut\"}";
        // The outer spaces and the "ö" show that the passphrase is hashed as UTF-8 and untrimmed.
        const QString passphrase = " pass wörd ";
        // The AES key is the SHA-256 of the passphrase; the tool prints its 64 hex digits before
        // the file name.
        const QString key = runTool("sha256sum", {}, passphrase.toUtf8()).first(64);
        const QString sealed = encryptWithPassphrase(text, passphrase);
        QVERIFY(sealed != encryptWithPassphrase(text, passphrase));
        const QStringList parts = sealed.split(':');
        QCOMPARE(parts.size(), 2);
        const auto cipher = [&key](const QByteArray &iv) -> QStringList {
            return {"enc", "-aes-256-cbc", "-K", key, "-iv", iv.toHex()};
        };
        QCOMPARE(runTool("openssl", cipher(QByteArray::fromBase64(parts[0].toLatin1())) << "-d",
                         QByteArray::fromBase64(parts[1].toLatin1())),
                 text.toUtf8());
        // The other direction: openssl seals and our code opens.
        const QByteArray iv(16, 'i');
        const QByteArray theirs
            = iv.toBase64() + ':' + runTool("openssl", cipher(iv), text.toUtf8()).toBase64();
        QCOMPARE(decryptWithPassphrase(theirs, passphrase), text);
        QVERIFY(decryptObjectWithPassphrase(theirs, passphrase));
        // This opens correctly but holds an array, and only an object counts.
        QVERIFY(!decryptObjectWithPassphrase(encryptWithPassphrase("[1]", "p"), "p"));

        // This form has no tag. A wrong key leaves valid padding about once in 256 tries, so some
        // 39 of these 10000 get that far and must be refused because no object comes out.
        for (int attempt = 0; attempt < 10000; ++attempt)
            QVERIFY(!decryptObjectWithPassphrase(sealed, QString::number(attempt)));
        // Nothing under no passphrase stays nothing, but a real text is refused.
        QCOMPARE(encryptWithPassphrase("", ""), "");
        QVERIFY_THROWS_EXCEPTION(StoreError, encryptWithPassphrase("text", ""));
    }

    void opensNothingUnsealed_data()
    {
        QTest::addColumn<QString>("sealed");
        const QString iv = QByteArray(16, 'i').toBase64();
        QTest::newRow("plain text") << "password";
        QTest::newRow("plain object") << "{\"a\":1}";
        QTest::newRow("empty") << "";
        QTest::newRow("three parts") << iv + ':' + iv + ':' + iv;
        QTest::newRow("short IV") << "AAAA:" + iv;
        QTest::newRow("half a block") << iv + ":AAAA";
        QTest::newRow("no body") << iv + ':';
        QTest::newRow("no base64") << iv + ":!!!!";
    }
    void opensNothingUnsealed()
    {
        QFETCH(QString, sealed);
        // Unlike the service with the device key, this function answers with an empty text instead
        // of throwing.
        QCOMPARE(decryptWithPassphrase(sealed, "passphrase"), "");
        QCOMPARE(decryptWithPassphrase(sealed, ""), "");
    }

    void sealsTheVaultSlowly()
    {
        const QString known
            = "s2:AAECAwQFBgcICQoLDA0OD6ChoqOkpaanqKmqqzFv6Ma2t3giew3vq89wkgQaW9GvJP8=";
        QCOMPARE(openSlowly(known, "correct horse "), "korvel");

        // The payload is "s2:" and then Base64 of 16 bytes of salt, 12 of nonce, the text and a 16
        // byte tag, which is why the slices below start at 0, 16 and 28.
        const QString payload = sealVaultPayload(testKey(), " pass wörd ");
        const QByteArray bytes = QByteArray::fromBase64(payload.sliced(3).toLatin1());
        // Scrypt needs 128 * n * r bytes, here 128 * 131072 * 8 = 128 MiB. That is above openssl's
        // default limit, so the limit is raised to 256 MiB.
        const QString key
            = runTool("openssl",
                      {"kdf", "-keylen", "32", "-kdfopt", "pass: pass wörd ", "-kdfopt",
                       "hexsalt:" + bytes.first(16).toHex(), "-kdfopt", "n:131072", "-kdfopt",
                       "r:8", "-kdfopt", "p:1", "-kdfopt", "maxmem_bytes:268435456", "SCRYPT"})
                  .trimmed()
                  .replace(":", "");
        const QByteArray json = runTool("openssl",
                                        {"enc", "-d", "-aes-256-ctr", "-K", key, "-iv",
                                         bytes.sliced(16, 12).toHex() + "00000002"},
                                        bytes.sliced(28).chopped(16));
        const QJsonObject content = QJsonDocument::fromJson(json).object();
        QCOMPARE(content["key"].toString(), deviceKeyText(testKey().key));
        QCOMPARE(content["iv"].toString(), deviceKeyText(testKey().iv));
        QVERIFY(!isOldVaultPayload(payload));
        QCOMPARE(openVaultPayload(payload, " pass wörd "), testKey());
        QVERIFY(!openVaultPayload(payload, "pass wörd"));
        // One byte each from the salt, the nonce, the text and the tag. Every opening runs the
        // slow derivation again, so trying all bits would take long.
        for (const qsizetype place :
             {qsizetype(0), qsizetype(20), qsizetype(30), bytes.size() - 1}) {
            QByteArray changed = bytes;
            changed[place] = char(changed[place] ^ 1);
            QVERIFY(!openVaultPayload("s2:" + changed.toBase64(), " pass wörd "));
        }
    }

    void opensOldVaultPayloads_data()
    {
        QTest::addColumn<QString>("json");
        QTest::addColumn<bool>("opens");
        const QString key = deviceKeyText(testKey().key);
        const QString iv = deviceKeyText(testKey().iv);
        // An old payload is this JSON sealed under the passphrase. It opens only with a key and a
        // vector of the right lengths and a verifier that is not empty.
        const QString form = R"({"key":"%1","iv":"%2","verifier":"%3","version":"1"})";
        QTest::newRow("payload") << form.arg(key, iv, "their own") << true;
        QTest::newRow("no verifier") << form.arg(key, iv, "") << false;
        QTest::newRow("short key") << form.arg(iv, iv, "v") << false;
        QTest::newRow("long vector") << form.arg(key, key, "v") << false;
        QTest::newRow("no object") << "[1]" << false;
    }
    void opensOldVaultPayloads()
    {
        QFETCH(QString, json);
        QFETCH(bool, opens);
        const QString payload = encryptWithPassphrase(json, "master");
        // The form alone makes a payload old, so this holds also for the rows that do not open.
        QVERIFY(isOldVaultPayload(payload));
        QCOMPARE(openVaultPayload(payload, "master"),
                 opens ? std::optional(testKey()) : std::nullopt);
        QVERIFY(!openVaultPayload(payload, "other"));
        // The bare JSON must not pass, even when its content is right.
        QVERIFY(!openVaultPayload(json, "master"));
    }

    void recoveryCodes()
    {
        const QString code = generateRecoveryCode();
        QVERIFY(QRegularExpression("^([A-HJ-NP-Z2-9]{4}-){3}[A-HJ-NP-Z2-9]{4}$")
                    .match(code)
                    .hasMatch());
        const QString sealed = encryptWithRecoveryCode("master", code);
        for (const QString &typed :
             {code, code.toLower().replace('-', ' '), stripRecoveryCode(code)})
            QCOMPARE(decryptWithRecoveryCode(sealed, typed), "master");
        // Only separators were typed, so no code is left.
        QVERIFY(!decryptWithRecoveryCode(sealed, " - "));
        // Old separators are dropped before the text is grouped anew by fours. A longer text is
        // not cut: 20 characters give five groups.
        QCOMPARE(formatRecoveryCode("abc-d ef"), "ABCD-EF");
        QCOMPARE(formatRecoveryCode("ABCDEFGHJKLMNPQRSTUV"), "ABCD-EFGH-JKLM-NPQR-STUV");
        QCOMPARE(formatRecoveryCode("?!"), "");
    }

private:
    EncryptionService m_encryption;
};

QTEST_GUILESS_MAIN(TestCiphers)
#include "tst_ciphers.moc"
