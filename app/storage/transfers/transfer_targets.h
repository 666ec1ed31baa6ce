#pragma once

#include "ui/engine_objects.h"

#include <QCoroTask>
#include <QObject>
#include <QtQml/qqmlregistration.h>

class SnackBar;
class UrlLauncher;

// Opens files that have arrived with the system's own program for them.
class TransferTargets : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    TransferTargets(UrlLauncher *launcher, SnackBar &snackBar)
        : m_launcher(launcher)
        , m_snackBar(snackBar)
    { }
    static TransferTargets *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<TransferTargets>(engine);
    }

    // Of any other path there is only the text, which goes to the clipboard.
    Q_INVOKABLE void open(const QString &path, bool isLocalFile);

private:
    QCoro::Task<void> openFile(QString path);

    UrlLauncher *const m_launcher;
    SnackBar &m_snackBar;
};
