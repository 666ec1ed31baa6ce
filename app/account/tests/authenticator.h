#pragma once

#include <QProcess>

// The code that an authenticator with this key shows, now or some steps of 30 seconds later.
inline QString authenticatorCode(const QString &key, int later = 0)
{
    QProcess tool;
    tool.start(QStringLiteral("oathtool"),
               {QStringLiteral("--totp"), QStringLiteral("--base32"),
                QStringLiteral("--now=+%1 seconds").arg(30 * later), key});
    tool.waitForFinished();
    return QString::fromLatin1(tool.readAllStandardOutput()).trimmed();
}
