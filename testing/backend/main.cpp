/*
 * Starts the account service as a program of its own and prints how to reach it. It creates a
 * database, loads the schema, and gives BackendServer a new key and the way to that database. The
 * settings go to the standard output once the server listens, since the port is not known before.
 * Then the event loop runs until the standard input closes.
 */
#include "backend_server.h"
#include "testing/servers/file_servers.h"
#include "testing/servers/postgres_server.h"

#include <QCoreApplication>
#include <QFile>
#include <QSocketNotifier>

#include <unistd.h>

using namespace Qt::StringLiterals;

// For those who try the support centre out: something to read, and a store for attachments. Answers
// the settings of that store.
static QString addSupport(PostgresServer &postgres, const QString &database)
{
    postgres.query(
        u"INSERT INTO product_roadmap (title, description, type, status, target_version) VALUES"
        " ('Search in all open tabs', 'One search field for all that you have open.',"
        " 'new_feature', 'in_progress', '1.1'),"
        " ('Shorter waits on slow links', 'Large results come in smaller pieces.',"
        " 'improvement', 'waiting_list', NULL),"
        " ('Lost focus after a dialog', 'The keyboard goes back to where it was.',"
        " 'bug_fix', 'completed', '1.0')"_s,
        database);
    // Ends with a space, because main() prints these settings in front of "./dev run" on the same
    // line. Without support the string is empty and the line still holds together.
    return u"KORVEL_SUPPORT_STORE_HOST=http://127.0.0.1:%1 "
           "KORVEL_SUPPORT_STORE_BUCKET=%2 KORVEL_SUPPORT_STORE_REGION=us-east-1 "
           "KORVEL_SUPPORT_STORE_KEY_ID=%3 KORVEL_SUPPORT_STORE_SECRET='%4' "_s
               .arg(S3Server::instance().port())
               .arg(S3Server::bucket(), S3Server::accessKey(), S3Server::secretKey());
}

// A whole account service for this machine. Everything that it holds ends with it, and it ends with
// its standard input. With "--support" it has a support service that can be used at once.
int main(int argc, char *argv[])
{
    QCoreApplication app(argc, argv);
    PostgresServer &postgres = PostgresServer::instance();
    const QString database = postgres.createDatabase();
    QFile schema(QStringLiteral(KORVEL_SCHEMA));
    if (!schema.open(QFile::ReadOnly))
        qFatal("%s", qPrintable(schema.errorString()));
    postgres.query(QString::fromUtf8(schema.readAll()), database);

    const QString key = newId();
    const QByteArray port = QByteArray::number(postgres.port());
    BackendServer server(key,
                         {{"host", "127.0.0.1"},
                          {"port", port},
                          {"user", postgres.user().toUtf8()},
                          {"password", postgres.password().toUtf8()},
                          {"dbname", database.toUtf8()},
                          {"client_encoding", "UTF8"}});
    // Without a port in the call the system picks a free one, so several of these servers can run
    // side by side. serverPort() tells which it was.
    if (!server.listen(QHostAddress::LocalHost))
        qFatal("There is no free port");
    const bool hasSupport = QCoreApplication::arguments().contains(u"--support"_s);
    const QString supportSettings = hasSupport ? addSupport(postgres, database) : QString();
    // TestBackend reads these two lines.
    std::printf("KORVEL_BACKEND_URL=http://127.0.0.1:%d KORVEL_BACKEND_KEY=%s %s./dev run\n",
                server.serverPort(), qPrintable(key), qPrintable(supportSettings));
    // Signs such as "@" or "/" in a password would break the address apart, so they are encoded.
    const QByteArray password = QUrl::toPercentEncoding(postgres.password());
    std::printf("psql postgresql://%s:%s@127.0.0.1:%s/%s\n", qPrintable(postgres.user()),
                password.constData(), port.constData(), qPrintable(database));
    if (hasSupport)
        std::puts(
            "There you answer the latest ticket as the support staff:\n"
            "INSERT INTO support_ticket_messages (ticket_id, message, is_admin)\n"
            "    SELECT id, 'Hello', true FROM support_tickets ORDER BY created_at DESC LIMIT 1;");
    // Output into a pipe is buffered in blocks. Without this a program that waits for the lines
    // would not get them while the server runs.
    std::fflush(stdout);

    QSocketNotifier input(STDIN_FILENO, QSocketNotifier::Read);
    QObject::connect(&input, &QSocketNotifier::activated, &app, [] {
        char text[256];
        // At the end of the input read() gives 0, and on an error -1; both end the program.
        // Anything typed is read and dropped, or the notifier would fire for it again and again.
        if (read(STDIN_FILENO, text, sizeof text) <= 0)
            QCoreApplication::quit();
    });
    return app.exec();
}
