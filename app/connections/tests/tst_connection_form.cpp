#include "connections/connection_test.h"
#include "flow/flow.h"
#include "testing/fixtures/connections_fixture.h"
#include "testing/servers/test_certificates.h"
#include "ui/module_file.h"

#include <QAccessible>
#include <QGuiApplication>
#include <QQuickItem>
#include <QQuickView>
#include <QSslCertificate>
#include <QTcpServer>
#include <QTest>

using Typed = QList<std::pair<const char *, QVariant>>;

// The window that the form opens in, with a store of its own.
struct FormWindow : ConnectionsFixture
{
    FormWindow()
    {
        view.engine()->addImportPath("qrc:/qt/qml");
        ui.giveTo(view.engine());
        giveTo(view.engine());
        view.setResizeMode(QQuickView::SizeRootObjectToView);
        view.resize(800, 600);
        view.setSource(moduleFile(u"Ui", u"WindowLayers"));
        view.show();
    }

    QString path(const QString &name) const { return folder.filePath(name); }

    QQuickView view;
};

class TestConnectionForm : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void init()
    {
        QTest::failOnWarning(QRegularExpression("qrc:"));
        m_window = std::make_unique<FormWindow>();
        QVERIFY(QTest::qWaitForWindowActive(&m_window->view));
    }

    void focusesWhatIsWrong_data()
    {
        QTest::addColumn<Typed>("typed");
        QTest::addColumn<QString>("label");
        QTest::addColumn<QString>("message");

        const Typed named{{"name", "Orders"}, {"host", "db"}, {"database", "shop"}};
        const Typed tunnel = named
            + Typed{{"useSSH", true},
                    {"server.host", "s"},
                    {"server.username", "u"},
                    {"server.password", "p"}};
        const Typed key = tunnel + Typed{{"server.authMethod", "privateKey"}};
        const Typed jump = tunnel
            + Typed{{"useJumpHost", true},
                    {"jump.host", "j"},
                    {"jump.username", "u"},
                    {"jump.password", "p"}};
        const Typed file = named + Typed{{"engine", "SQLite"}};
        const auto row = [](const Typed &typed, const char *label, const char *message) {
            QTest::newRow(message) << typed << label << message;
        };
        row({}, "Connection Name", "Connection name is required");
        row(named + Typed{{"host", ""}}, "Host", "Host is required");
        row(named + Typed{{"port", ""}}, "Port", "Port is required");
        row(named + Typed{{"port", "x"}}, "Port", "Port must be a valid number");
        row(named + Typed{{"port", "70000"}}, "Port", "Invalid port number (1-65535)");
        row(named + Typed{{"database", ""}}, "Database Name", "Database Name is required");
        row(tunnel + Typed{{"server.host", ""}}, "SSH Host", "SSH Host is required");
        row(tunnel + Typed{{"server.username", ""}}, "SSH Username", "SSH Username is required");
        row(tunnel + Typed{{"server.password", ""}}, "SSH Password", "SSH Password is required");
        row(key + Typed{{"server.privateKeySource", "saved"}, {"server.privateKeyId", "gone"}},
            "Saved Private Key", "Select an SSH private key");
        row(key, "Private Key", "SSH private key path is required");
        row(jump + Typed{{"jump.host", ""}}, "Jump Host", "Jump Host is required");
        row(jump + Typed{{"jump.username", ""}}, "Jump Username", "Jump Username is required");
        row(jump + Typed{{"jump.password", ""}}, "Jump Password", "Jump Password is required");
        row(jump + Typed{{"engine", "SQLite"}, {"engine", "MySQL"}}, "",
            "SSH Tunnel must be enabled when using a Jump Host.");
        row(named + Typed{{"useProxy", true}}, "Proxy Host", "Proxy Host is required");
        row(file, "SQLite File Path", "SQLite file path is required");
        row(file + Typed{{"createsFile", true}, {"folder", ""}}, "Database Folder",
            "Database folder is required");
        row(file + Typed{{"createsFile", true}, {"fileName", ""}}, "Database Name",
            "Database name is required");
        row(named
                + Typed{{"useSSL", true},
                        {"caCertPath", "/nowhere/ca.pem"},
                        {"savesCaCert", true},
                        {"sslExpanded", false}},
            "CA Certificate (optional)", "There is no such file");
    }
    void focusesWhatIsWrong()
    {
        QFETCH(Typed, typed);
        open({});
        type(typed);
        press(Qt::Key_S, Qt::ControlModifier);
        QTRY_COMPARE(messageAtFocus(), QTest::currentDataTag());
        QTEST(wrongField()->property("label").toString(), "label");
        const auto isInSight = [this] {
            const QRectF field = wrongField()->mapRectToScene(wrongField()->boundingRect());
            return QRectF(0, 56, 800, 544).contains(field);
        };
        QTRY_VERIFY(isInSight());
        QVERIFY(m_window->store.connections.list().isEmpty());
    }

    void obeysKeys()
    {
        open({});
        QCOMPARE(focusedName(), "Database Type");
        press(Qt::Key_Tab);
        QCOMPARE(focusedName(), "Connection Name");
        for (const char letter : {'O', 'r', 'd'})
            QTest::keyClick(&m_window->view, letter);
        press(Qt::Key_Tab);
        QCOMPARE(focusedName(), "Host");
        press(Qt::Key_Return);
        QTRY_COMPARE(messageAtFocus(), "Host is required");

        QStringList stops;
        while (!stops.contains("Save") && stops.size() < 20) {
            press(Qt::Key_Tab);
            stops << focusedName();
        }
        QCOMPARE(stops,
                 QStringList({"Port", "Database Name", "Username", "Password",
                              "Show All Databases / Schemas", "SSL / TLS", "SSH Tunnel",
                              "Test Connection", "Save"}));

        // As it was opened, it may go.
        form()->setProperty("name", "");
        press(Qt::Key_Escape);
        QTRY_COMPARE(m_window->ui.pages.depth(), 0);
    }

    void asksBeforeEntriesAreLost_data()
    {
        QTest::addColumn<std::function<void()>>("leave");
        const auto closeWindow = [this] {
            startFlow("Closing failed", [](ClosingSteps *steps) -> QCoro::Task<void> {
                co_await steps->askAll();
            }(&m_window->ui.closingSteps));
        };
        QTest::newRow("Escape") << std::function<void()>([this] { press(Qt::Key_Escape); });
        QTest::newRow("back button") << std::function<void()>(
            [this] { QTest::mouseClick(&m_window->view, Qt::LeftButton, {}, QPoint(28, 28)); });
        QTest::newRow("closing the window") << std::function<void()>(closeWindow);
    }
    void asksBeforeEntriesAreLost()
    {
        QFETCH(std::function<void()>, leave);
        open({});
        type({{"name", "Orders"}});
        leave();
        QTRY_COMPARE(focusedName(), "Cancel");
        press(Qt::Key_Return);
        QTRY_VERIFY(focusedName() != "Cancel");
        QCOMPARE(m_window->ui.pages.depth(), 1);
        QCOMPARE(form()->property("name"), "Orders");
        if (QTest::currentDataTag() == QByteArray("closing the window"))
            return;
        leave();
        QTRY_COMPARE(focusedName(), "Cancel");
        press(Qt::Key_Tab);
        QCOMPARE(focusedName(), "Discard");
        press(Qt::Key_Return);
        QTRY_COMPARE(m_window->ui.pages.depth(), 0);
        QVERIFY(m_window->store.connections.list().isEmpty());
    }

    // What is wrong with a part that is switched off neither stops a save nor changes it.
    void renamesWithoutTouchingTheSharedClient()
    {
        RouteSettings route;
        route.server = {.host = "gate", .username = "u", .password = "p"};
        route.server.privateKeyId = "deleted";
        route.jump.privateKeyId = "deleted";
        QJsonObject client{{"id", "c"}, {"name", "Gate"}};
        route.writeToClient(client);
        m_window->store.sshClients.addClient(client);
        const QString stored = m_window->store.sshClients.list().first().updatedAt;
        ConnectionSettings orders;
        orders.name = "Orders";
        orders.host = "db";
        orders.port = 5432;
        orders.allDatabases = true;
        orders.useSSH = true;
        orders.route = route;
        orders.linkedSshClientId = "c";
        orders = m_window->store.connections.saveConnection({orders}).connection;

        open(orders.id);
        type({{"name", "Renamed"}});
        press(Qt::Key_S, Qt::ControlModifier);
        QTRY_COMPARE(m_window->ui.pages.depth(), 0);
        QCOMPARE(savedConnection().name, "Renamed");
        QCOMPARE(m_window->store.sshClients.list().first().updatedAt, stored);

        // A client that does not open is still linked.
        m_window->store.store.database().execute(
            "UPDATE ssh_clients_table SET encrypted_details = 'x'");
        m_window->store.sshClients.load();
        open(orders.id);
        QCOMPARE(form()->linkedSshClientId(), "c");
        type({{"name", "Again"}});
        press(Qt::Key_S, Qt::ControlModifier);
        QTRY_COMPARE(m_window->ui.pages.depth(), 0);
        QCOMPARE(savedConnection().linkedSshClientId, "c");
    }

    void makesLinkedProfiles()
    {
        SshKeysNotifier &keys = m_window->store.sshKeys;
        const QString keyFile = writeFile("id_test", "-----BEGIN RSA PRIVATE KEY-----\n");
        open({});
        type({{"name", "Orders"},
              {"host", "db"},
              {"allDatabases", true},
              {"useSSH", true},
              {"server.host", "s"},
              {"server.username", "u"},
              {"server.authMethod", "privateKey"},
              {"server.privateKeyPath", keyFile},
              {"server.savesKey", true}});

        press(Qt::Key_S, Qt::ControlModifier);
        QTRY_COMPARE(focusedName(), "Save"); // of the prompt
        press(Qt::Key_Escape);
        QTRY_VERIFY(!form()->isSaving());
        QVERIFY(keys.list().isEmpty() && m_window->store.connections.list().isEmpty());

        // A store that fails in the middle keeps nothing of the save, and the form stays.
        SqliteDatabase &database = m_window->store.store.database();
        database.execute("CREATE TRIGGER full BEFORE INSERT ON connections_table"
                         " BEGIN SELECT RAISE(ABORT, 'disk full'); END");
        press(Qt::Key_S, Qt::ControlModifier);
        QTRY_COMPARE(focusedName(), "Save");
        press(Qt::Key_Return);
        QTRY_VERIFY(m_window->ui.snackBar.text().contains("disk full"));
        QVERIFY(keys.list().isEmpty() && m_window->store.sshClients.list().isEmpty());
        QTRY_VERIFY(!form()->isSaving());

        database.execute("DROP TRIGGER full");
        press(Qt::Key_S, Qt::ControlModifier);
        QTRY_COMPARE(focusedName(), "Save");
        press(Qt::Key_Return);
        QTRY_COMPARE(m_window->ui.pages.depth(), 0);
        QCOMPARE(keys.list().size(), 1);
        QCOMPARE(keys.list().first().name, "Key for Orders");
        QCOMPARE(m_window->store.sshClients.list().size(), 1);
        QCOMPARE(m_window->store.sshClients.list().first().name, "Orders Tunnel");
        QCOMPARE(m_window->store.storageHosts.list().size(), 1);
        const ConnectionSettings saved = savedConnection();
        QCOMPARE(m_result, saved.id);
        QCOMPARE(saved.route.server.privateKeyId, keys.list().first().id);
        QCOMPARE(saved.linkedSshClientId, m_window->store.sshClients.list().first().id);
    }

    void sharesTheRouteOfAnSshClient()
    {
        RouteSettings route;
        route.server = {.host = "gate", .username = "u", .password = "p"};
        route.useJumpHost = route.useProxy = true;
        route.jump = {.host = "bastion", .username = "j", .password = "p"};
        route.proxy.host = "proxy";
        QJsonObject client{{"id", "c"}, {"name", "Gate"}};
        route.writeToClient(client);
        m_window->store.sshClients.addClient(client);

        open({});
        type({{"name", "Orders"}, {"host", "db"}, {"database", "shop"}, {"useSSH", true}});
        m_window->formActions.applySshClientProfile(form(), "c");
        QVERIFY(m_window->store.writer.edited.contains("c"));
        press(Qt::Key_S, Qt::ControlModifier); // no prompt: there is a client
        QTRY_COMPARE(m_window->ui.pages.depth(), 0);
        QVERIFY(savedConnection().route == route);
        QVERIFY(RouteSettings::fromClient(client) == clientRoute());

        // Another form changed the client meanwhile: this one shows its present route.
        route.server.host = "new-gate";
        route.writeToClient(client);
        m_window->store.sshClients.updateClient("c", client);
        open(savedConnection().id);
        QCOMPARE(form()->route()->server()->host, "new-gate");
        QVERIFY(m_window->store.writer.edited.contains("c")); // a sync waits for the form
        QCOMPARE(m_window->formActions.countSharedWith(form()), 2);
        type({{"server.port", "2222"}});
        press(Qt::Key_S, Qt::ControlModifier);
        QTRY_COMPARE(m_window->ui.pages.depth(), 0);
        route.server.port = 2222;
        QVERIFY(clientRoute() == route);
        QCOMPARE(m_window->store.sshClients.list().first().name, "Gate");

        // A store that does not answer is no reason to forget the link.
        SqliteDatabase &database = m_window->store.store.database();
        database.execute("ALTER TABLE ssh_clients_table RENAME TO away");
        open(savedConnection().id);
        QCOMPARE(form()->linkedSshClientId(), "c");
        QVERIFY(form()->settings().route == route);
        QVERIFY(m_window->ui.snackBar.isVisible());
        database.execute("ALTER TABLE away RENAME TO ssh_clients_table");
        press(Qt::Key_Escape);
        QTRY_COMPARE(m_window->ui.pages.depth(), 0);

        m_window->store.sshClients.deleteClient("c");
        open(savedConnection().id);
        QCOMPARE(form()->linkedSshClientId(), "");
        QCOMPARE(form()->route()->server()->host, "new-gate");
    }

    void storesADeletedConnectionAsNew()
    {
        ConnectionSettings stored;
        stored.name = "Orders";
        stored.host = "db";
        stored.database = "shop";
        stored.port = 5432;
        const QString id = m_window->store.connections.saveConnection({stored}).connection.id;
        open(id);
        type({{"name", "Typed"}});
        m_window->store.connections.deleteConnection(id);
        press(Qt::Key_S, Qt::ControlModifier);
        QTRY_VERIFY(m_window->ui.snackBar.text().contains("deleted meanwhile"));
        QTRY_VERIFY(!form()->isSaving());
        press(Qt::Key_S, Qt::ControlModifier);
        QTRY_COMPARE(m_window->ui.pages.depth(), 0);
        QCOMPARE(savedConnection().name, "Typed");
        QVERIFY(savedConnection().id != id);
    }

    void makesANewFileWhereItsPathLeads()
    {
        open({});
        type({{"engine", "SQLite"},
              {"name", "Notes"},
              {"createsFile", true},
              {"folder", "~"},
              {"fileName", "notes.db"}});
        press(Qt::Key_S, Qt::ControlModifier);
        QTRY_COMPARE(m_window->ui.pages.depth(), 0);
        QVERIFY(QFile::exists(QDir::home().filePath("notes.db")));
    }

    void takesCertificatesOnly()
    {
        const QSslCertificate authority
            = QSslCertificate::fromPath(TestCertificates::instance().authorityFile()).first();
        open({});
        type({{"name", "Orders"},
              {"host", "db"},
              {"database", "shop"},
              {"useSSL", true},
              {"savesCaCert", true}});
        const QList<std::pair<QByteArray, QString>> refused{
            {"-----BEGIN PRIVATE KEY-----\n", "The file holds no certificate"},
            {QByteArray(1024 * 1024 + 1, 'x'), "The file is larger than 1 MB"}};
        for (const auto &[bytes, message] : refused) {
            type({{"caCertPath", ""}, {"caCertPath", writeFile("ca.cer", bytes)}});
            press(Qt::Key_S, Qt::ControlModifier);
            QTRY_COMPARE(messageAtFocus(), message);
            QTRY_VERIFY(!form()->isSaving());
        }
        writeFile("ca.cer", authority.toDer());
        press(Qt::Key_S, Qt::ControlModifier);
        QTRY_COMPARE(m_window->ui.pages.depth(), 0);
        const SshKeyRecord key = m_window->store.sshKeys.list().first();
        QCOMPARE(key.privateKey.toLatin1(), authority.toPem());
        QCOMPARE(key.keyType, "CA Certificate");
        QCOMPARE(savedConnection().caCertId, key.id);
    }

    void cancelsATestAtOnce()
    {
        QTcpServer silent;
        QVERIFY(silent.listen(QHostAddress::LocalHost));
        open({});
        type({{"name", "Orders"},
              {"host", "127.0.0.1"},
              {"port", QString::number(silent.serverPort())},
              {"database", "shop"}});
        press(Qt::Key_T, Qt::ControlModifier);
        QTRY_COMPARE(focusedName(), "Cancel");
        QTRY_VERIFY(silent.hasPendingConnections());
        press(Qt::Key_Return);
        QTRY_COMPARE(focusedName(), "Database Type");
        QCOMPARE(m_window->ui.pages.depth(), 1);
    }

    void describesTheStepsOfATest_data()
    {
        QTest::addColumn<QString>("engine");
        QTest::addColumn<bool>("useSSH");
        QTest::addColumn<bool>("useProxy");
        QTest::addColumn<QStringList>("texts");

        QTest::newRow("file") << "SQLite" << true << true
                              << QStringList{"Connection Successful", "",
                                             "Successfully connected to SQLite!"};
        QTest::newRow("direct") << "PostgreSQL" << false << false
                                << QStringList{"Connection Failed", "",
                                               "Database connection failed"};
        QTest::newRow("tunnel") << "MySQL" << true << true
                                << QStringList{"Connection Failed",
                                               "SSH Tunnel Route: Failed to connect to SSH tunnel",
                                               "Waiting for SSH tunnel..."};
        QTest::newRow("proxy") << "MariaDB" << false << true
                               << QStringList{"Connection Failed",
                                              "SOCKS5 Proxy Route: Failed to connect to proxy",
                                              "Waiting for proxy route..."};
        QTest::newRow("engine without sessions")
            << "Redis" << false << false
            << QStringList{"Connection Failed", "", "Database connection failed"};
    }
    void describesTheStepsOfATest()
    {
        QFETCH(QString, engine);
        ConnectionSettings settings;
        settings.engine = EngineType::fromText(engine);
        settings.host = "127.0.0.1";
        settings.port = 1;
        settings.database = m_window->path("a.db");
        QVERIFY(QFile(settings.database).open(QIODevice::WriteOnly));
        settings.useSSH = QTest::currentDataTag() == QByteArray("tunnel") || engine == "SQLite";
        settings.route.server = {.host = "127.0.0.1", .port = 1, .username = "u", .password = "p"};
        settings.route.useProxy = QTest::currentDataTag() == QByteArray("proxy");
        settings.route.proxy = {.host = "127.0.0.1", .port = 1};

        ConnectionTest test(settings,
                            {m_window->store.repositories.sshKeys, m_window->ssh.tunnels});
        QCOMPARE(test.title(), "Testing Connection");
        awaited(test.runTest());
        QVERIFY(!test.isRunning());
        const QString route
            = test.hasRoute() ? test.routeTitle() + ": " + test.routeText() : QString();
        QTEST(QStringList({test.title(), route, test.databaseText()}), "texts");
        QCOMPARE(test.errorText().isEmpty(), !test.hasFailed());
        if (engine == "Redis")
            QCOMPARE(test.errorText(), "Redis connections are not supported.");
    }

private:
    void open(const QString &profileId)
    {
        m_result.clear();
        startFlow("Showing the form failed", keepResult(this, profileId));
        QCOMPARE(m_window->ui.pages.depth(), 1);
        QVERIFY(form());
    }

    static QCoro::Task<void> keepResult(TestConnectionForm *test, QString profileId)
    {
        const QVariantMap properties{{"profileId", profileId}, {"returnSavedProfile", true}};
        const QVariant result = co_await test->m_window->ui.pages.push(
            moduleFile(u"Connections", u"ConnectionFormPage"), properties);
        test->m_result = result.toString();
    }

    ConnectionFormState *form() const
    {
        return m_window->view.contentItem()->findChild<ConnectionFormState *>();
    }

    void type(const Typed &typed)
    {
        for (const auto &[name, value] : typed) {
            const QByteArrayList path = QByteArray(name).split('.');
            QObject *fields = form();
            if (path.size() == 2)
                fields = form()->route()->property(path[0].constData()).value<QObject *>();
            else if (form()->route()->property(name).isValid())
                fields = form()->route();
            QVERIFY2(fields->setProperty(path.last().constData(), value), name);
        }
    }

    void press(Qt::Key key, Qt::KeyboardModifiers modifiers = {})
    {
        QTest::keyClick(&m_window->view, key, modifiers);
    }

    // The field with the focus, when a message stands below it.
    QQuickItem *wrongField() const
    {
        QQuickItem *item = m_window->view.activeFocusItem();
        while (item && item->property("errorText").toString().isEmpty())
            item = item->parentItem();
        return item;
    }

    QString messageAtFocus() const
    {
        return wrongField() ? wrongField()->property("errorText").toString() : QString();
    }

    // What a screen reader says.
    QString focusedName() const
    {
        QQuickItem *item = m_window->view.activeFocusItem();
        QAccessibleInterface *accessible = QAccessible::queryAccessibleInterface(item);
        return accessible ? accessible->text(QAccessible::Name) : QString();
    }

    ConnectionSettings savedConnection() const
    {
        return ConnectionSettings::fromMap(m_window->store.connections.list().value(0).map());
    }

    RouteSettings clientRoute() const
    {
        return RouteSettings::fromClient(m_window->store.sshClients.list().value(0).map());
    }

    QString writeFile(const QString &name, const QByteArray &bytes) const
    {
        QFile file(m_window->path(name));
        if (!file.open(QIODevice::WriteOnly) || file.write(bytes) != bytes.size())
            qFatal("%s was not written", qPrintable(name));
        return file.fileName();
    }

    std::unique_ptr<FormWindow> m_window;
    QString m_result;
};

QTEST_MAIN(TestConnectionForm)
#include "tst_connection_form.moc"
