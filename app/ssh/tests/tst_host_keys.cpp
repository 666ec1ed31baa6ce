/*
 * Checks against a database in a temporary folder when a HostKeyVerifier trusts a server's key,
 * when it asks the user, and which rows it leaves stored. init() sets up a fresh store and DAO;
 * the tests insert rows with store(), run verify() to its end through QCoro::waitFor, then compare
 * the verdict, the recorded questions and the rows that describe() turns into text. answering()
 * plays the user: its callback notes the question in m_questions and replies a moment later. That
 * delay lets several checks wait while one question is still open.
 */
#include "ssh/route/host_key_verifier.h"
#include "store/file/local_store.h"
#include "store/profiles/profile_repositories.h"
#include "store/vault/encryption_service.h"
#include "testing/fixtures/standins.h"

#include <QCoroTimer>
#include <QTemporaryDir>
#include <QTest>

using namespace Qt::StringLiterals;

using Reply = std::optional<SSHFingerprintResult>;
static constexpr auto save = SSHFingerprintResult::trustAndSave;
static constexpr auto once = SSHFingerprintResult::acceptOnce;
static constexpr auto refuse = SSHFingerprintResult::cancel;

// Keys are named by one letter: MD5 is "a", SHA256 "A".
static HostKey keyOf(const QString &name, quint16 port = 22)
{
    // The fingerprints differ just in case, so keyOf("a") has MD5 "a" and SHA256 "A"; a stored
    // "22:a B" then agrees with it in the first and not in the second.
    return {u"db"_s, port, u"ssh-ed25519"_s, name, name.toUpper()};
}

// Keeps no row that the verifier did not write: "port:md5 sha256" in the store's order.
static QStringList describe(const QList<KnownHostRecord> &rows)
{
    QStringList texts;
    for (const KnownHostRecord &row : rows) {
        texts << u"%1:%2 %3"_s.arg(row.port).arg(row.fingerprint, row.fingerprintSha256);
    }
    return texts;
}

class TestHostKeys : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    // Qt Test runs this before each test function and each data row, on one shared object, so
    // whatever a run leaves in the members must be reset here.
    void init()
    {
        m_folder = std::make_unique<QTemporaryDir>();
        m_store = std::make_unique<LocalStore>(m_folder->path());
        // Set again for each run, because refusesWhatItCannotCheckOrSave() makes this long-lived
        // service forget its key and store() encrypts with it.
        m_encryption.setKeyMaterial(
            {QByteArray(DeviceKey::keySize, 'k'), QByteArray(DeviceKey::ivSize, 'i')});
        m_knownHosts = std::make_unique<KnownHostDao>(*m_store, m_encryption);
        m_questions.clear();
    }

    void decides_data()
    {
        QTest::addColumn<QStringList>("before");
        QTest::addColumn<HostKey>("key");
        QTest::addColumn<Reply>("answer");
        QTest::addColumn<int>("questions");
        QTest::addColumn<bool>("trusted");
        QTest::addColumn<QStringList>("after");

        const QStringList none;
        const QStringList a{"22:a A"};
        // Reply(...) is spelled out because Qt Test requires a cell to have exactly the type of
        // its column.
        QTest::newRow("unknown, saved") << none << keyOf("a") << Reply(save) << 1 << true << a;
        QTest::newRow("unknown, once") << none << keyOf("a") << Reply(once) << 1 << true << none;
        QTest::newRow("unknown, refused")
            << none << keyOf("a") << Reply(refuse) << 1 << false << none;
        // An empty Reply means that nobody could be asked, which counts as a refusal.
        QTest::newRow("unknown, no window") << none << keyOf("a") << Reply() << 1 << false << none;
        // The reply is a refusal on purpose: the key can pass only if the verifier does not ask.
        QTest::newRow("known") << a << keyOf("a") << Reply(refuse) << 0 << true << a;
        const QStringList md5Alone{"22:a "};
        // A row without a SHA256 is matched by its MD5 and stays as it was; the missing
        // fingerprint is not filled in.
        QTest::newRow("known by MD5 alone")
            << md5Alone << keyOf("a") << Reply(refuse) << 0 << true << md5Alone;
        // The MD5 is the same, but the stored SHA256 "B" differs from the key's "A", so the user
        // is asked.
        QTest::newRow("SHA256 decides") << QStringList{"22:a B"} << keyOf("a") << Reply(refuse) << 1
                                        << false << QStringList{"22:a B"};
        QTest::newRow("changed, refused") << a << keyOf("b") << Reply(refuse) << 1 << false << a;
        QTest::newRow("changed, once") << a << keyOf("b") << Reply(once) << 1 << true << a;
        QTest::newRow("changed, no window") << a << keyOf("b") << Reply() << 1 << false << a;
        // Saving replaces both rows of port 22 with a single new one at the end and leaves port
        // 2222 alone.
        QTest::newRow("changed, two old rows")
            << QStringList{"22:a A", "2222:a A", "22:a A"} << keyOf("b") << Reply(save) << 1 << true
            << QStringList{"2222:a A", "22:b B"};
        // A row with a blank fingerprint vouches for no key: the server counts as unknown, and
        // saving replaces the row.
        QTest::newRow("stored without a fingerprint")
            << QStringList{"22: "} << keyOf("a") << Reply(save) << 1 << true << a;
        // Port 2222 of a host is a server of its own, so the key known on port 22 is asked about
        // again and both rows remain.
        QTest::newRow("other port") << a << keyOf("a", 2222) << Reply(save) << 1 << true
                                    << QStringList{"22:a A", "2222:a A"};
    }

    void decides()
    {
        QFETCH(QStringList, before);
        QFETCH(HostKey, key);
        QFETCH(Reply, answer);
        QFETCH(int, questions);
        QFETCH(bool, trusted);
        QFETCH(QStringList, after);
        for (const QString &row : before)
            store(row);

        HostKeyVerifier verifier(*m_knownHosts, answering(answer));
        const HostKeyVerdict verdict = QCoro::waitFor(verifier.verify(key, {}));
        QCOMPARE(verdict.trusted, trusted);
        QCOMPARE(m_questions.size(), questions);
        QCOMPARE(describe(m_knownHosts->loadAll().rows), after);
        // A question says "changed" when a usable row for the same port existed. With "22:a A"
        // stored, key "b" on port 22 gives true and key "a" on port 2222 gives false; the blank
        // row "22: " gives false too.
        if (questions > 0)
            QCOMPARE(m_questions.first().changed,
                     !before.isEmpty() && before != QStringList{"22: "} && key.port == 22);
    }

    void refusesWhatItCannotCheckOrSave()
    {
        HostKeyVerifier verifier(*m_knownHosts, answering(save));
        // The trigger makes the insert fail after the user has agreed to save. The verdict must
        // then be a refusal that carries the database's message.
        m_store->database().execute("CREATE TRIGGER full BEFORE INSERT ON known_hosts_table"
                                    " BEGIN SELECT RAISE(ABORT, 'disk full'); END");
        HostKeyVerdict verdict = QCoro::waitFor(verifier.verify(keyOf("a"), {}));
        QVERIFY(!verdict.trusted);
        QVERIFY(verdict.reason.contains("disk full"));

        // Without key material the stored rows cannot be decrypted and compared. The verifier must
        // refuse with a reason and not ask, so the count stays at the one question from above.
        m_encryption.forgetKeyMaterial();
        verdict = QCoro::waitFor(verifier.verify(keyOf("a"), {}));
        QVERIFY(!verdict.trusted && !verdict.reason.isEmpty());
        QCOMPARE(m_questions.size(), 1);
    }

    void asksOnceForTwoConnects()
    {
        HostKeyVerifier verifier(*m_knownHosts, answering(save));
        // QCoro tasks start running when called, and the reply needs the event loop. The second
        // check therefore begins while the first one's question is open, and it has to share that
        // answer.
        QCoro::Task<HostKeyVerdict> first = verifier.verify(keyOf("a"), {});
        QCoro::Task<HostKeyVerdict> second = verifier.verify(keyOf("a"), {});
        QVERIFY(QCoro::waitFor(std::move(first)).trusted);
        QVERIFY(QCoro::waitFor(std::move(second)).trusted);
        QCOMPARE(m_questions.size(), 1);
        QCOMPARE(describe(m_knownHosts->loadAll().rows), QStringList{"22:a A"});
    }

    void refusesForAllWhoWait()
    {
        HostKeyVerifier verifier(*m_knownHosts, answering(refuse));
        QCoro::Task<HostKeyVerdict> first = verifier.verify(keyOf("a"), {});
        QCoro::Task<HostKeyVerdict> second = verifier.verify(keyOf("a"), {});
        // A different key for the same server must not inherit the answer for "a", so it gets the
        // second question.
        QCoro::Task<HostKeyVerdict> other = verifier.verify(keyOf("b"), {});
        QVERIFY(!QCoro::waitFor(std::move(first)).trusted);
        QVERIFY(!QCoro::waitFor(std::move(second)).trusted);
        QVERIFY(!QCoro::waitFor(std::move(other)).trusted);
        QCOMPARE(m_questions.size(), 2);
    }

    void asksOnceForAllThatBelongsTogether()
    {
        HostKeyVerifier verifier(*m_knownHosts, answering(once));
        const auto trusts = [&verifier](const HostKey &key, const auto &accepted) {
            return QCoro::waitFor(verifier.verify(key, {}, accepted)).trusted;
        };
        // Keys accepted once are remembered in this shared set, not in the store. The second check
        // of "a" finds it there and raises no question.
        const auto tab = std::make_shared<AcceptedHostKeys>();
        QVERIFY(trusts(keyOf("a"), tab) && trusts(keyOf("a"), tab));
        QCOMPARE(m_questions.size(), 1);
        // Another key and another port each need a question of their own, which takes the count
        // from 1 to 3.
        QVERIFY(trusts(keyOf("b"), tab));
        QVERIFY(trusts(keyOf("a", 2222), tab));
        QCOMPARE(m_questions.size(), 3);
        // A new set knows nothing of the first one's answers, although the verifier is the same.
        QVERIFY(trusts(keyOf("a"), std::make_shared<AcceptedHostKeys>()));
        QCOMPARE(m_questions.size(), 4);
        QVERIFY(m_knownHosts->loadAll().rows.isEmpty());
    }

    void movesEntriesOfEarlierVersionsOnce()
    {
        StandInPreferences preferences;
        preferences.values = {{"known_host_10_0_0_5_2222", "a"},
                              {"known_host_db_22", "b"},
                              {"known_host_my_host", "c"},
                              {"known_host_x_22", ""},
                              {"language", "en"}};
        store("22:a A");
        KnownHostDao knownHosts(*m_store, m_encryption, &preferences);
        QStringList hosts;
        for (const KnownHostRecord &row : knownHosts.loadAll().rows)
            hosts << u"%1 %2 %3"_s.arg(row.host, QString::number(row.port), row.fingerprint);
        hosts.sort();
        // The row that the user trusted later stays.
        QCOMPARE(hosts, (QStringList{"10.0.0.5 2222 a", "db 22 a", "my_host 22 c"}));
        // The entries that gave no row, "db_22" and "x_22", are removed as well, while a setting
        // of another kind stays.
        QCOMPARE(preferences.names(), QStringList{"language"});
    }

private:
    // Past the repository, which keeps one row for each server.
    void store(const QString &text)
    {
        // "22:a A" splits into port 22 and the text "a A". Trimming turns "22:a " into "a", a row
        // with an MD5 alone, and "22: " into an empty fingerprint.
        const QStringList parts = text.split(':');
        // Host and fingerprints are encrypted, as the DAO expects to read them; port and key type
        // are stored plainly.
        m_store->database().run("INSERT INTO known_hosts_table VALUES (?, ?, ?, ?, ?, ?)",
                                generateUuidV4(), m_encryption.encryptText("db"), parts[0].toInt(),
                                m_encryption.encryptText(parts[1].trimmed()), u"ssh-ed25519"_s,
                                u"then"_s);
    }

    HostKeyVerifier::Ask answering(Reply answer)
    {
        // The question is recorded before the reply is awaited, so m_questions also counts
        // questions that are still open.
        return [this, answer](HostKeyQuestion question, CancelToken) {
            m_questions.append(question);
            return after(answer);
        };
    }

    // Takes the reply by value, because the coroutine suspends and must not depend on a variable
    // of its caller.
    static QCoro::Task<Reply> after(Reply answer)
    {
        co_await QCoro::sleepFor(std::chrono::milliseconds(1));
        co_return answer;
    }

    // Members are destroyed in reverse order, so the DAO goes before the store, and the store
    // before the folder that holds its files.
    std::unique_ptr<QTemporaryDir> m_folder;
    std::unique_ptr<LocalStore> m_store;
    EncryptionService m_encryption;
    std::unique_ptr<KnownHostDao> m_knownHosts;
    QList<HostKeyQuestion> m_questions;
};

// Provides an application object without a GUI, whose event loop the 1 ms timer in after() needs.
QTEST_GUILESS_MAIN(TestHostKeys)
#include "tst_host_keys.moc"
