/*
 * Checks the connection form without a window: it sets properties by name, as the page would, and
 * compares the problems, messages, settings and change flags that come out. Nearly all input goes
 * through type(), which writes the values one by one, so their order is part of each test:
 * choosing an engine or a host also rewrites other fields. Each test makes its own form, and the
 * first one makes a new form for every row of its table.
 */
#include "connections/connection_form_state.h"
#include "sql/connect_descriptor.h"

#include <QStandardPaths>
#include <QTest>

// Types into the fields, in the given order, as the page does.
using Typed = QList<std::pair<const char *, QVariant>>;

// A name with a dot leads to an object of the route: "jump.host" is split into the route's
// property "jump" and that object's field "host". A failing check in here leaves only this helper;
// the calling test goes on, though it is marked as failed.
static void type(ConnectionFormState &form, const Typed &typed)
{
    for (const auto &[name, value] : typed) {
        QObject *fields = &form;
        QByteArray field = name;
        if (const qsizetype dot = field.indexOf('.'); dot > 0) {
            fields = form.route()->property(field.left(dot).constData()).value<QObject *>();
            field = field.mid(dot + 1);
        }
        // These three switches belong to the route itself, not to its server or jump host, so they
        // are typed without a dot.
        if (field == "useSSH" || field == "useJumpHost" || field == "useProxy")
            fields = form.route();
        // setProperty() gives false for an undeclared property or a value that does not convert,
        // so a misspelt name fails here instead of passing as a field that was never set.
        QVERIFY2(fields->setProperty(field.constData(), value), name);
    }
}

// Puts each problem on a line of its own in the order of the list, so a comparison covers the
// number, order, field and wording at once.
static QString described(const QList<FieldProblem> &problems)
{
    QStringList lines;
    for (const auto &[field, text] : problems)
        lines << field + ": " + text;
    return lines.join('\n');
}

class TestConnectionFormState : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void findsWhatIsWrong_data()
    {
        QTest::addColumn<Typed>("typed");
        QTest::addColumn<QString>("problems");

        // The rows below append to these lists. What is appended is typed last and so replaces the
        // earlier value of the same field.
        const Typed complete{{"name", "Orders"}, {"host", "db"}, {"database", "shop"}};
        const Typed file{{"name", "Notes"}, {"engine", "SQLite"}};
        const QString extension
            = "SQLite file must have a valid extension (.db, .sqlite, .sqlite3, .db3)";

        QTest::newRow("complete") << complete << "";
        QTest::newRow("nothing typed")
            << Typed()
            << "name: Connection name is required\nhost: Host is required\n"
               "database: Database Name is required";
        // A single space counts as nothing typed. The database is still there from the complete
        // list, so only two problems are left.
        QTest::newRow("blanks") << complete + Typed{{"name", " "}, {"host", " "}}
                                << "name: Connection name is required\nhost: Host is required";
        QTest::newRow("all databases")
            << Typed{{"name", "Orders"}, {"host", "db"}, {"allDatabases", true}} << "";
        // Oracle can do without a database name, which the default engine asks for in the row
        // "nothing typed".
        QTest::newRow("unnamed service")
            << Typed{{"engine", "Oracle"}, {"name", "Orders"}, {"host", "db"}} << "";
        // The descriptor names the host itself, so the empty host field is no problem here.
        QTest::newRow("connect descriptor")
            << Typed{{"engine", "Oracle"},
                     {"name", "Orders"},
                     {"database", "(DESCRIPTION=(HOST=db1)(SID=ERP))"}}
            << "";
        QTest::newRow("no port") << complete + Typed{{"port", ""}} << "port: Port is required";
        // A trailing letter, a fraction and a hexadecimal prefix: none of these may be read as a
        // number in part.
        for (const char *port : {"5432x", "5.4", "0x10"}) {
            QTest::addRow("port %s", port)
                << complete + Typed{{"port", port}} << "port: Port must be a valid number";
        }
        // The last one has twenty digits and does not fit into 64 bits. It must still be reported
        // as out of range, not as something other than a number.
        for (const char *port : {"0", "-5", "70000", "99999999999999999999"}) {
            QTest::addRow("port %s", port)
                << complete + Typed{{"port", port}} << "port: Invalid port number (1-65535)";
        }
        // The tunnel is not typed, yet ticking the jump host is enough for the SSH server's fields
        // to be asked for. The jump host's problems come before the server's.
        QTest::newRow("route")
            << complete + Typed{{"useJumpHost", true}, {"jump.host", "b"}, {"jump.username", "u"}}
            << "jump.password: Jump Password is required\nserver.host: SSH Host is required\n"
               "server.username: SSH Username is required\n"
               "server.password: SSH Password is required";
        // Going to SQLite and back leaves the jump host ticked but the tunnel off, which is then
        // the only problem. The jump password is a single space and is accepted: unlike names and
        // hosts, passwords may be blank.
        QTest::newRow("jump host without tunnel")
            << complete + Typed{{"useJumpHost", true},  {"jump.host", "b"},
                                {"jump.username", "u"}, {"jump.password", " "},
                                {"engine", "SQLite"},   {"engine", "PostgreSQL"}}
            << "useSSH: SSH Tunnel must be enabled when using a Jump Host.";

        QTest::newRow("no file") << file << "filePath: SQLite file path is required";
        QTest::newRow("odd file") << file + Typed{{"filePath", "/data/notes.sqlite4"}}
                                  << "filePath: " + extension;
        // Spaces around the path and the case of the extension do not matter.
        QTest::newRow("file") << file + Typed{{"filePath", " /data/notes.SQLITE3 "}} << "";
        // A file is not reached over a network, so the unfilled proxy is not reported.
        QTest::newRow("route of a file")
            << file + Typed{{"filePath", "a.db"}, {"useProxy", true}} << "";
        // The folder and the file name are filled in beforehand. The next row has to empty them to
        // get their problems.
        QTest::newRow("new file") << file + Typed{{"createsFile", true}} << "";
        QTest::newRow("new file without names")
            << file + Typed{{"createsFile", true}, {"folder", ""}, {"fileName", ""}}
            << "folder: Database folder is required\nfileName: Database name is required";
        // The name consists of the letters of an extension but has no dot, so it has no extension.
        QTest::newRow("odd new file")
            << file + Typed{{"createsFile", true}, {"fileName", "db"}} << "fileName: " + extension;
    }
    void findsWhatIsWrong()
    {
        QFETCH(Typed, typed);
        ConnectionFormState form;
        type(form, typed);
        QTEST(described(form.problems()), "problems");
    }

    void showsMessagesUntilTheFieldIsEdited()
    {
        ConnectionFormState form;
        // The sections are folded first, so that validate() has something to open. It opens those
        // with a problem in them and leaves the SSL section closed.
        type(form, {{"identityExpanded", false}, {"useSSH", true}, {"routeExpanded", false}});
        QVERIFY(!form.validate());
        QVERIFY(form.property("identityExpanded").toBool());
        QVERIFY(form.property("routeExpanded").toBool());
        QVERIFY(!form.property("sslExpanded").toBool());
        QCOMPARE(form.errors().keys(), QStringList({"database", "host", "name"}));

        // Editing a field takes away its own message only. The server keeps its messages itself,
        // which is why form.errors() did not list its host above.
        type(form, {{"host", "d"}, {"server.host", "s"}});
        QCOMPARE(form.errors().keys(), QStringList({"database", "name"}));
        QVERIFY(!form.route()->server()->property("errors").toMap().contains("host"));
    }

    void followsTheEngine()
    {
        ConnectionFormState form;
        QCOMPARE(form.property("port"), "5432");
        type(form,
             {{"port", "1"}, {"database", "shop"}, {"sslMode", "verify-full"}, {"useSSL", true}});
        // The typed port gives way to the new engine's default, while the database stays and the
        // SSL mode is translated: verify-full becomes verify_identity.
        type(form, {{"engine", "MariaDB"}});
        QCOMPARE(form.property("port"), "3306");
        QCOMPARE(form.property("database"), "shop");
        QCOMPARE(form.sslMode(), "verify_identity");
        QVERIFY(!form.sslModes().contains("disabled"));

        // The settings of a file leave out SSL and the tunnel but keep the rest of the route. The
        // SSH port is not tied to the engine, so even the invalid "22x" stays as typed.
        type(form, {{"useJumpHost", true}, {"server.port", "22x"}, {"engine", "SQLite"}});
        const ConnectionSettings file = form.settings();
        QVERIFY(!file.useSSL && !file.useSSH && file.route.useJumpHost);
        QCOMPARE(form.route()->server()->property("port"), "22x");

        // A database that the user has named says where to connect, also behind the ticked box.
        type(form, {{"engine", "CockroachDB"}, {"allDatabases", true}});
        QCOMPARE(form.settings().database, "shop");
        // The name defaultdb does not count as the user's choice: it is left out while the box is
        // ticked, and unticking brings it back, so the field has kept its text.
        type(form, {{"allDatabases", false}, {"database", "defaultdb"}, {"allDatabases", true}});
        QCOMPARE(form.settings().database, "");
        type(form, {{"allDatabases", false}});
        QCOMPARE(form.settings().database, "defaultdb");
        // Passing through Oracle unticks the box for good; the way back to PostgreSQL does not
        // tick it again.
        type(form, {{"allDatabases", true}, {"engine", "Oracle"}, {"engine", "PostgreSQL"}});
        QVERIFY(!form.settings().allDatabases);
    }

    // A test and a tunnel lead where the saved profile will.
    void takesTheServerOfAConnectDescriptor()
    {
        ConnectionFormState form;
        type(form,
             {{"engine", "Oracle"},
              {"host", "old"},
              {"database",
               "(DESCRIPTION=(ADDRESS=(PROTOCOL=TCPS)(HOST=db1)(PORT=2484))"
               "(CONNECT_DATA=(SERVICE_NAME=sales)))"}});
        // The descriptor wins over the host typed before it, its service name becomes the
        // database, and the protocol TCPS turns SSL on.
        const ConnectionSettings settings = form.settings();
        QCOMPARE(settings.host, "db1");
        QCOMPARE(settings.port, 2484);
        QCOMPARE(settings.database, "sales");
        QVERIFY(settings.useSSL);

        // One with a SID stays in its field, and what is typed behind it holds.
        type(form, {{"database", "(DESCRIPTION=(ADDRESS=(HOST=db1)(PORT=1522))(SID=ERP))"}});
        QCOMPARE(form.settings().host, "db1");
        type(form, {{"host", "db2"}});
        QCOMPARE(form.settings().host, "db2");
        QCOMPARE(form.settings().port, 1522);
        // Reading the stored text again shows that the new host was written into the descriptor
        // itself, beside the unchanged port and SID.
        QCOMPARE(ConnectDescriptor::fromText(form.settings().database)->host, "db2");
        QCOMPARE(ConnectDescriptor::fromText(form.settings().database)->sid, "ERP");
    }

    void turnsSslOnForHostsThatRequireIt()
    {
        ConnectionFormState form;
        // The capital letter shows that hosts are compared without regard to case.
        type(form, {{"host", "x1.Neon.tech"}});
        QVERIFY(form.useSSL() && form.isSslAutoEnabled());
        type(form, {{"engine", "MSSQL"}});
        QVERIFY(!form.isSslAutoEnabled());
        type(form, {{"engine", "PostgreSQL"}});
        QVERIFY(form.property("sslExpanded").toBool());
        // An ordinary host ends the automatic state but does not switch SSL off.
        type(form, {{"host", "10.0.0.1"}});
        QVERIFY(form.useSSL() && !form.isSslAutoEnabled());

        // The same host as above, but with MSSQL it does not turn SSL on.
        type(form, {{"useSSL", false}, {"engine", "MSSQL"}, {"host", "x1.neon.tech"}});
        QVERIFY(!form.useSSL());
    }

    void namesTheNewFile()
    {
        ConnectionFormState form;
        type(form, {{"engine", "SQLite"}, {"createsFile", true}});
        const QString documents
            = QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation);
        QCOMPARE(form.filePath(), documents + "/new_database.db");
        // An empty file name falls back to the default one in the path, although validation
        // reports it.
        type(form, {{"folder", "/data"}, {"fileName", ""}});
        QCOMPARE(form.filePath(), "/data/new_database.db");
        type(form, {{"fileName", "a.db"}, {"createsFile", false}});
        QCOMPARE(form.settings().database, "/data/a.db");

        // A stored one: switching to a new file makes the same path again.
        ConnectionSettings stored;
        stored.id = "1";
        stored.engine = EngineType::Sqlite;
        // The first path lies in the root, where joining folder and name must not double the
        // slash; the last one has the separators of Windows.
        for (const char *path : {"/a.db", "/data/b.db", "C:\\data\\c.db"}) {
            stored.database = path;
            ConnectionFormState edited;
            edited.load(stored);
            QCOMPARE(edited.filePath(), path);
            QVERIFY(!edited.isChanged());
            type(edited, {{"createsFile", true}});
            // Splitting the path and joining it again may change the kind of slash, so both sides
            // are brought to one kind.
            QCOMPARE(edited.filePath().replace('\\', '/'), QString(path).replace('\\', '/'));
        }
    }

    void givesBackWhatItWasGiven()
    {
        ConnectionSettings stored;
        stored.id = "1";
        stored.folderId = "2";
        // The form must hand back values that nobody could type into it, such as this name, an
        // engine it cannot open, or a password with spaces around it.
        stored.name = "A name that is far longer than the form lets anybody type";
        stored.engine = EngineType::fromText("Firebird");
        stored.host = "db";
        stored.port = 3050;
        stored.database = "shop";
        stored.username = "ada";
        stored.password = " s3cret ";
        stored.useSSH = true;
        stored.linkedSshClientId = "3";
        stored.route.server.password = "p ";
        ConnectionFormState form;
        form.load(stored);
        ConnectionSettings given = form.settings();
        QCOMPARE(given.sslMode, "disabled"); // the only mode of an engine without a session
        // The form sets the mode itself, so it is put back before all other fields are compared at
        // once. That forced mode must not count as a change either.
        given.sslMode = stored.sslMode;
        QVERIFY(given == stored);
        QVERIFY(!form.isChanged());
        type(form, {{"server.port", "2222"}});
        QVERIFY(form.isChanged() && form.isRouteChanged());
    }

    // What is to be saved beside the connection would go with the form.
    void countsFilesToSaveAsChanges()
    {
        // Unticking has to lead back to unchanged, so it is the state that counts and not whether
        // a box was touched.
        for (const char *tick : {"server.savesKey", "jump.savesKey", "savesCaCert"}) {
            ConnectionFormState form;
            type(form, {{tick, true}});
            QVERIFY2(form.isChanged(), tick);
            type(form, {{tick, false}});
            QVERIFY2(!form.isChanged(), tick);
        }
    }

    void takesTheRouteOfAnSshClient()
    {
        RouteSettings route;
        route.server.host = "gate";
        route.useJumpHost = true;
        route.useProxy = true;
        ConnectionFormState form;
        type(form, {{"useSSH", true}, {"server.host", "typed"}});
        // The client's route replaces the typed host and becomes the state that later changes are
        // measured against.
        form.linkSshClient("1", route);
        QVERIFY(form.settings().route == route);
        QVERIFY(!form.isRouteChanged());
        // Without an id the link is removed and the route passed along is ignored, so the user
        // goes on with the client's values.
        form.linkSshClient("", {});
        QCOMPARE(form.linkedSshClientId(), "");
        QVERIFY(form.settings().route == route);
    }
};

// No window is made, so an application object without a GUI is enough.
QTEST_GUILESS_MAIN(TestConnectionFormState)
#include "tst_connection_form_state.moc"
