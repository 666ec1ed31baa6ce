#pragma once

#include "testing/servers/mariadb_server.h"
#include "testing/servers/postgres_server.h"

#include <QProcess>

// The output of one of the servers' own tools, which log in to the test servers by themselves.
// Throws with its message when it fails.
inline QByteArray toolOutput(const QString &program, const QStringList &arguments,
                             const QByteArray &input = {})
{
    QProcess process;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert(QStringLiteral("PGPASSWORD"), PostgresServer::instance().password());
    environment.insert(QStringLiteral("MYSQL_PWD"), MariaDbServer::instance().password());
    process.setProcessEnvironment(environment);
    process.start(program, arguments);
    process.write(input);
    process.closeWriteChannel();
    if (!process.waitForFinished(120'000) || process.exitCode() != 0)
        throw std::runtime_error(program.toStdString() + ": "
                                 + process.readAllStandardError().toStdString());
    return process.readAllStandardOutput();
}

// The lines that only one of two texts has; empty when they are equal.
inline QString difference(const QString &one, const QString &other)
{
    const QStringList lines = one.split(QLatin1Char('\n'));
    const QStringList otherLines = other.split(QLatin1Char('\n'));
    QString difference;
    for (const QString &line : lines) {
        if (!otherLines.contains(line))
            difference += QStringLiteral("\n< ") + line.left(500);
    }
    for (const QString &line : otherLines) {
        if (!lines.contains(line))
            difference += QStringLiteral("\n> ") + line.left(500);
    }
    return difference.isEmpty() && one != other ? QStringLiteral("other order")
                                                : difference.left(3000);
}
