/*
 * Drives a RouteForm the way the user interface does, by setting properties by name, and checks
 * its problems, messages, stored settings and linked switches. type() enters the texts; problems()
 * then lists the faulty fields in order, and validateConnectionRoute() returns the message for the
 * first of them. The same call makes the errors visible on the fields, which typing alone does not
 * do.
 */
#include "ssh/profiles/route_form.h"

#include <QTest>

// Sets properties as the blocks do: "server.host" is the host of the SSH server.
static void type(RouteForm &form, const QVariantMap &texts)
{
    // The map hands out its keys in alphabetical order, not in the order written in the test, so a
    // test that depends on the order of typing needs several calls.
    for (const auto &[name, value] : texts.asKeyValueRange()) {
        // "server.host" gives the place "server" and the property "host"; "useSSH" has no dot, so
        // its place is empty and the form itself is meant.
        const QByteArray place = name.section('.', 0, -2).toUtf8();
        QObject *fields
            = place.isEmpty() ? &form : form.property(place.constData()).value<QObject *>();
        // setProperty() returns false for a property the class does not declare, so a misspelt
        // name fails here instead of passing unnoticed. The check leaves just this helper, not the
        // calling test.
        QVERIFY2(fields->setProperty(qPrintable(name.section(QChar(u'.'), -1)), value),
                 qPrintable(name));
    }
}

class TestRouteForm : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void findsWhatIsWrong_data()
    {
        QTest::addColumn<QVariantMap>("texts");
        QTest::addColumn<QStringList>("fields");
        QTest::addColumn<QString>("message");

        // A complete log-in that the rows vary. The password is a single space, which counts as
        // filled in, whereas a host of one space counts as missing.
        const QVariantMap login{{"useSSH", true},
                                {"server.host", "db"},
                                {"server.username", "ada"},
                                {"server.password", " "}};
        // Works on a copy and replaces keys that exist already, so a row states its differences
        // alone.
        const auto with = [&login](QVariantMap more) {
            QVariantMap texts = login;
            texts.insert(more);
            return texts;
        };
        // A bad port does not matter while neither SSH nor a proxy is switched on.
        QTest::newRow("nothing in use")
            << QVariantMap{{"server.port", "x"}} << QStringList() << QString();
        QTest::newRow("complete") << login << QStringList() << QString();
        // Three fields are reported, but the message speaks of the first.
        QTest::newRow("nothing typed")
            << QVariantMap{{"useSSH", true}}
            << QStringList{"server.host", "server.username", "server.password"}
            << "SSH Host is required when SSH Tunnel is enabled.";
        QTest::newRow("blank host") << with({{"server.host", " "}}) << QStringList{"server.host"}
                                    << "SSH Host is required when SSH Tunnel is enabled.";
        // Without a chosen source the form expects a saved key, so the id is missing and not the
        // path.
        QTest::newRow("no key") << with({{"server.authMethod", "privateKey"}})
                                << QStringList{"server.privateKeyId"}
                                << "Select an SSH private key when SSH Tunnel is enabled.";
        QTest::newRow("no key file")
            << with({{"server.authMethod", "privateKey"}, {"server.privateKeySource", "file"}})
            << QStringList{"server.privateKeyPath"}
            << "SSH private key path is required when SSH Tunnel is enabled.";
        // 0 and 65536 lie just outside the range, and "2222x" must not be read as 2222.
        for (const char *port : {"", "0", "2222x", "-22", "65536"}) {
            QTest::addRow("port '%s'", port)
                << with({{"server.port", port}}) << QStringList{"server.port"}
                << "Invalid port number (1-65535)";
        }
        // The jump host's problems come before the server's, and so its message wins. useSSH is
        // not set here: switching on the jump host does that, which is why the server is checked
        // too.
        QTest::newRow("jump host first")
            << QVariantMap{{"useJumpHost", true},  {"jump.host", "b"},
                           {"jump.username", "u"}, {"jump.authMethod", "privateKey"},
                           {"server.host", "db"},  {"server.password", "p"}}
            << QStringList{"jump.privateKeyId", "server.username"}
            << "Select a Jump Host private key when bastion is enabled.";
        // A proxy can be used without SSH, so the empty server fields are not reported.
        QTest::newRow("proxy alone") << QVariantMap{{"useProxy", true}, {"proxy.port", ""}}
                                     << QStringList{"proxy.host", "proxy.port"}
                                     << "Proxy Host is required when proxy is enabled";
    }
    void findsWhatIsWrong()
    {
        QFETCH(QVariantMap, texts);
        QFETCH(QStringList, fields);
        QFETCH(QString, message);
        RouteForm form;
        type(form, texts);
        QStringList found;
        for (const RouteProblem &problem : form.problems())
            found.append(problem.field);
        QCOMPARE(found, fields);
        QCOMPARE(form.validateConnectionRoute(), message);
    }

    void showsErrorsOnlyWhereAsked()
    {
        RouteForm form;
        form.setUseSSH(true);
        // Both fields are wrong now, yet no error shows, since validation has not been asked for.
        type(form, {{"server.host", ""}, {"server.port", "2222x"}});
        const auto errors = [&form] { return form.server()->property("errors").toMap(); };
        QCOMPARE(errors(), QVariantMap());

        form.validateConnectionRoute();
        QCOMPARE(errors()["host"], "SSH Host is required");
        QCOMPARE(errors()["port"], "Invalid port number (1-65535)");
        // Typing clears the host's error without another validation, while the other fields keep
        // theirs. The keys come sorted from the map.
        type(form, {{"server.host", "db"}});
        QCOMPARE(errors().keys(), (QStringList{"password", "port", "username"}));
        // Emptying the host again does not bring its error back while the user is still typing.
        type(form, {{"server.host", ""}});
        QVERIFY(!errors().contains("host"));
    }

    void keepsSettings()
    {
        RouteSettings stored;
        // Key path, key id and passphrase are filled in although the method is "password": the
        // form must hand back the values that are not in use too, with the blanks in the secrets.
        stored.server = {"db", 2222, "ada", "password", " blank ", "file", "/k", "id", " p "};
        stored.useJumpHost = true;
        stored.jump.host = "jump";
        stored.proxy = {"http", "proxy", 3128, "u", " w "};
        RouteForm form;
        form.setSettings(stored, true);
        QCOMPARE(form.settings(), stored);

        // Blanks around host and port are dropped, so " 23 " becomes 23, but a password of one
        // space is kept as typed.
        type(form, {{"server.host", " db2 "}, {"server.port", " 23 "}, {"server.password", " "}});
        stored.server.host = "db2";
        stored.server.port = 23;
        stored.server.password = " ";
        QCOMPARE(form.settings(), stored);
    }

    void switchesWhatBelongsTogether()
    {
        RouteForm form;
        // A jump host makes no sense without SSH, so switching it on brings SSH along, and
        // switching SSH off takes it away.
        form.setUseJumpHost(true);
        QVERIFY(form.useSSH());
        form.setUseSSH(false);
        QVERIFY(!form.useJumpHost());

        // Changes the proxy's type and returns the port shown afterwards.
        const auto portFor = [&form](const char *type) {
            form.proxy()->setProperty("type", type);
            return form.proxy()->property("port").toString();
        };
        QCOMPARE(portFor("http"), "8080");
        QCOMPARE(portFor("socks5"), "1080");
        // 3128 is no default of either type, so it counts as the user's choice and survives the
        // change of type.
        form.proxy()->setProperty("port", "3128");
        QCOMPARE(portFor("http"), "3128");
    }
};

// The form's objects need no window, so an application object without a GUI is enough.
QTEST_GUILESS_MAIN(TestRouteForm)
#include "tst_route_form.moc"
