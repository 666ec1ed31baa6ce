#include "backend_server.h"
#include "testing/postgres_server.h"

#include <QCoreApplication>
#include <QFile>
#include <QSocketNotifier>

#include <unistd.h>

// A whole account service for this machine. Everything that it holds ends with it, and it ends with
// its standard input.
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
    const quint16 ownPort = server.listen(QHostAddress::LocalHost);
    if (ownPort == 0)
        qFatal("There is no free port");
    // TestBackend reads these two lines.
    std::printf("KORVEL_BACKEND_URL=http://127.0.0.1:%d KORVEL_BACKEND_KEY=%s ./dev run\n", ownPort,
                qPrintable(key));
    const QByteArray password = QUrl::toPercentEncoding(postgres.password());
    std::printf("psql postgresql://%s:%s@127.0.0.1:%s/%s\n", qPrintable(postgres.user()),
                password.constData(), port.constData(), qPrintable(database));
    std::fflush(stdout);

    QSocketNotifier input(STDIN_FILENO, QSocketNotifier::Read);
    QObject::connect(&input, &QSocketNotifier::activated, &app, [] {
        char text[256];
        if (read(STDIN_FILENO, text, sizeof text) <= 0)
            QCoreApplication::quit();
    });
    return app.exec();
}
