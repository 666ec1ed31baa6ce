#pragma once

#include "testing/backend/test_backend.h"

#include <QLoggingCategory>
#include <QMutex>

// Switches every log category of a test program on and listens: what belongs to the users of the
// account service may stand in none of them.
class LogWatch
{
public:
    // From initTestCase() on: the test's own log has taken its place by then.
    void start()
    {
        QLoggingCategory::setFilterRules(
            QStringLiteral("korvel.*=true\nqt.network.*=true\nqml=true\ndefault=true"));
        s_before = qInstallMessageHandler(hear);
    }

    // Empty when all is well.
    QString leakedSecret() const
    {
        const QMutexLocker lock(&s_mutex);
        return TestBackend::instance().findSecret(s_heard);
    }

private:
    static void hear(QtMsgType type, const QMessageLogContext &context, const QString &text)
    {
        const QMutexLocker lock(&s_mutex);
        s_heard += text + QLatin1Char('\n');
        if (type != QtDebugMsg)
            s_before(type, context, text);
    }

    inline static QMutex s_mutex;
    inline static QString s_heard;
    inline static QtMessageHandler s_before = nullptr;
};
