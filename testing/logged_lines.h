#pragma once

#include <QLoggingCategory>
#include <QMutex>
#include <QStringList>

// Keeps all that this process logs from now on, the details for developers too, so that a test can
// look for what must never stand there.
class LoggedLines
{
public:
    static void keep()
    {
        QLoggingCategory::setFilterRules(QStringLiteral("korvel.*=true"));
        s_next = qInstallMessageHandler(take);
    }

    // The first line with one of the texts, or an empty text.
    static QString firstWith(const QStringList &texts)
    {
        const QMutexLocker lock(&s_mutex);
        for (const QString &line : s_lines) {
            for (const QString &text : texts) {
                if (line.contains(text))
                    return line;
            }
        }
        return {};
    }

private:
    static void take(QtMsgType type, const QMessageLogContext &context, const QString &line)
    {
        {
            const QMutexLocker lock(&s_mutex);
            s_lines.append(line);
        }
        if (type != QtDebugMsg)
            s_next(type, context, line);
    }

    static inline QtMessageHandler s_next = nullptr;
    static inline QMutex s_mutex;
    static inline QStringList s_lines;
};
