#pragma once

#include <QDir>
#include <QFile>

// Lets the next start of a program find a user who is past its introduction and its tours. The
// folder is the one with all programs' settings. More settings may follow, as JSON members.
inline void writeKnownUser(const QString &folder, const QString &program = QStringLiteral("korvel"),
                           const QByteArray &more = {})
{
    const QDir settings(folder + QLatin1Char('/') + program);
    QFile file(settings.filePath(QStringLiteral("preferences.json")));
    if (!settings.mkpath(QStringLiteral(".")) || !file.open(QIODevice::WriteOnly))
        qFatal("%s cannot be written", qPrintable(file.fileName()));
    file.write("{\"onboarding_completed\": true, \"local_vault_welcome_completed\": true, "
               "\"home_tutorial_shown\": true, \"workspace_tutorial_shown\": true"
               + (more.isEmpty() ? more : ", " + more) + "}");
}
