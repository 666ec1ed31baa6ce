/*
 * Checks the way of a route's settings from stored JSON to the hops that are opened. RouteSettings
 * is written to and read from two kinds of profile, a connection and an SSH client, which differ
 * in key names and in how they treat gaps. makeRouteSpec() then turns the settings and the saved
 * keys into hops or an error message. Reading is lenient and marks a bad port with 0; refusing is
 * left to makeRouteSpec().
 */
#include "ssh/route/route_spec.h"
#include "store/profiles/profile_records.h"

#include <QTest>

class TestRouteSettings : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void survivesBothProfiles()
    {
        RouteSettings settings;
        settings.server = {"db", 2222, "me", "privateKey", "", "saved", "", "k1", " pass "};
        settings.useJumpHost = true;
        // The jump host uses a password yet also carries a key path and a passphrase, and both
        // must come back from either profile. The dropping of unused credentials tested below
        // concerns the server's log-in.
        settings.jump = {"jump", 23, "you", "password", "secret ", "file", "/k", "", "p"};
        settings.useProxy = true;
        settings.proxy = {"http", "proxy", 8080, "u", "p "};

        QJsonObject connection{{"useSSH", true}, {"name", "Orders"}};
        settings.writeToConnection(connection);
        // The two keys present before stay, and 25 are added: nine for each of the two hosts, five
        // for the proxy and the two switches.
        QCOMPARE(connection.size(), 2 + 25);
        // An empty id is written as null in a connection but as an empty text in a client; reading
        // must turn both into an empty id.
        QVERIFY(connection["jumpPrivateKeyId"].isNull());
        QCOMPARE(connection["sshPort"], QJsonValue(2222));
        QVERIFY(RouteSettings::fromConnection(connection) == settings);

        QJsonObject client{{"name", "bastion"}};
        settings.writeToClient(client);
        QCOMPARE(client["jumpPrivateKeyId"], QJsonValue(""));
        QVERIFY(RouteSettings::fromClient(client) == settings);
    }

    void storesOnlyTheCredentialsInUse()
    {
        RouteSettings settings;
        settings.server = {"db", 22, "me", "password", "secret", "file", "/k", "k1", "pass"};
        QJsonObject client;
        settings.writeToClient(client);
        const RouteSettings stored = RouteSettings::fromClient(client);
        QCOMPARE(stored.server.password, "secret");
        // Joined together, the three texts are empty just when each of them is, so one comparison
        // covers them.
        QCOMPARE(stored.server.privateKeyPath + stored.server.privateKeyId
                     + stored.server.passphrase,
                 QString());
    }

    void readsGapsByTheirMeaning()
    {
        // The same gap has two meanings: a connection without a key source means a file, a client
        // without one means a saved key.
        QCOMPARE(RouteSettings::fromConnection({}).server.privateKeySource, "file");
        QCOMPARE(RouteSettings::fromClient({}).server.privateKeySource, "saved");
        // A client that has a path but no source must mean the file, against its usual default. A
        // null password reads as an empty one.
        const QJsonObject onlyAPath{{"privateKeyPath", "/k"}, {"password", QJsonValue::Null}};
        QCOMPARE(RouteSettings::fromClient(onlyAPath).server.privateKeySource, "file");
        QCOMPARE(RouteSettings::fromClient(onlyAPath).server.password, "");
    }

    void readsPorts_data()
    {
        QTest::addColumn<QJsonValue>("stored");
        QTest::addColumn<int>("port");
        // Inserting an undefined value into a QJsonObject removes the key, so this row tests a
        // profile without a port.
        QTest::newRow("missing") << QJsonValue(QJsonValue::Undefined) << 22;
        QTest::newRow("null") << QJsonValue() << 22;
        QTest::newRow("number") << QJsonValue(2222) << 2222;
        QTest::newRow("digits") << QJsonValue(" 2222 ") << 2222;
        // 0 marks a port that is present but unusable. Falling back to 22 would quietly open a
        // different port from the one the user meant.
        QTest::newRow("mistyped") << QJsonValue("2222x") << 0;
        QTest::newRow("sign") << QJsonValue("+22") << 0;
        QTest::newRow("too large") << QJsonValue(65536) << 0;
        QTest::newRow("too large a text") << QJsonValue("65536") << 0;
    }

    void readsPorts()
    {
        QFETCH(QJsonValue, stored);
        QFETCH(int, port);
        QJsonObject client;
        client.insert("port", stored);
        QCOMPARE(RouteSettings::fromClient(client).server.port, port);
    }

    void refusesWhatCannotBeOpened_data()
    {
        QTest::addColumn<QJsonObject>("change");
        QTest::addColumn<QString>("error");
        const auto add = [](const char *name, const QJsonObject &change, const char *error) {
            QTest::newRow(name) << change << QString::fromLatin1(error);
        };
        add("good", {}, "");
        // The brackets are taken off, so the hop's host is "::1".
        add("address in brackets", {{"host", "[::1]"}}, "");
        add("no host", {{"host", " "}}, "SSH host and username are required");
        add("port", {{"port", "2222x"}}, "Invalid port number (1-65535)");
        add("no key file", {{"authMethod", "privateKey"}, {"privateKeySource", "file"}},
            "Private key file path is required");
        // An id that matches no saved key and a missing id, in the row after the next, lead to the
        // same message.
        add("deleted key", {{"authMethod", "privateKey"}, {"privateKeyId", "gone"}},
            "Selected SSH key not found");
        add("no key chosen", {{"authMethod", "privateKey"}}, "Selected SSH key not found");
        // This key is found, since the test passes in a record with that id, but the record holds
        // no text.
        add("empty key", {{"authMethod", "privateKey"}, {"privateKeyId", "empty"}},
            "Private key is empty");
        // The jump host has a name and no user, and both are required.
        add("jump host", {{"useJumpHost", true}, {"jumpHost", "j"}},
            "Jump Host and Jump Username are required");
        add("proxy host", {{"useProxy", true}}, "Proxy Host is required when proxy is enabled");
        add("proxy port", {{"useProxy", true}, {"proxyHost", "p"}, {"proxyPort", 0}},
            "Invalid port number (1-65535)");
        add("proxy type", {{"useProxy", true}, {"proxyHost", "p"}, {"proxyType", "socks4"}},
            "Unsupported proxy type: socks4");
    }

    void refusesWhatCannotBeOpened()
    {
        QFETCH(QJsonObject, change);
        QFETCH(QString, error);
        // The empty key path must not count as a path: the source stays "saved", as the rows about
        // missing keys rely on.
        QJsonObject client{
            {"host", "db "}, {"username", "me"}, {"password", "blank "}, {"privateKeyPath", ""}};
        for (auto key = change.constBegin(); key != change.constEnd(); ++key)
            client.insert(key.key(), key.value());
        SshKeyRecord empty;
        empty.id = "empty";
        const MadeRouteSpec made = makeRouteSpec(RouteSettings::fromClient(client), {empty});
        QCOMPARE(made.error, error);
        if (error.isEmpty()) {
            // Just two rows expect no error, the unchanged one and the one in brackets, so an
            // empty change tells them apart. The host "db " is trimmed; the password keeps its
            // blank. value(0) gives a default hop if the list is empty, so the comparison fails
            // instead of the program.
            QCOMPARE(made.spec.hops.value(0).host, change.isEmpty() ? "db" : "::1");
            QCOMPARE(made.spec.hops.value(0).login.password, "blank ");
        }
    }

    // The method decides, whatever an earlier one left behind.
    void usesTheChosenMethodAlone()
    {
        RouteSettings settings;
        // Both log-ins are filled with leftovers of the other method, which must not reach the
        // hops.
        settings.server = {"db", 22, "me", "privateKey", "old", "saved", "/old", "k1", "typed"};
        settings.useJumpHost = true;
        settings.jump = {"j", 22, "me", "password", "new", "saved", "/old", "k1", "old"};
        SshKeyRecord key;
        key.id = "k1";
        key.privateKey = "text";
        key.passphrase = "saved";
        const QList<RouteHop> hops = makeRouteSpec(settings, {key}).spec.hops;
        QCOMPARE(hops.size(), 2);
        // Hops stand in the order of connecting: the jump host comes first, the server last.
        QCOMPARE(hops[0].login.method, HopLogin::Password);
        QCOMPARE(hops[0].login.password, "new");
        QVERIFY(hops[0].login.keyText.isEmpty() && hops[0].login.keyFile.isEmpty());
        QCOMPARE(hops[1].login.method, HopLogin::Key);
        QCOMPARE(hops[1].login.keyText, "text");
        // The passphrase typed for this route is tried before the one saved with the key.
        QCOMPARE(hops[1].login.passphrases, (QStringList{"typed", "saved"}));
        QVERIFY(hops[1].login.password.isEmpty() && hops[1].login.keyFile.isEmpty());
    }
};

// Supplies the main function; the included moc file is needed because the class with Q_OBJECT is
// declared in this source file.
QTEST_GUILESS_MAIN(TestRouteSettings)
#include "tst_route_settings.moc"
