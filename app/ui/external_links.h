#pragma once

#include "ui/engine_objects.h"

#include <QObject>
#include <QtQml/qqmlregistration.h>

class SnackBar;
class Translator;
class UrlLauncher;

// Opens links in the user's browser and folders in the file manager. Some links come from outside,
// so only http and https reach the system.
class ExternalLinks : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    ExternalLinks(UrlLauncher *launcher, SnackBar &snackBar, const Translator &translator,
                  QObject *parent);
    static ExternalLinks *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<ExternalLinks>(engine);
    }

    // What does not open is named in a snack bar.
    Q_INVOKABLE void openExternalUrl(const QString &link);
    // The folder that holds a file of this machine, in the system's own file manager.
    Q_INVOKABLE void openFolderOf(const QString &path);

private:
    UrlLauncher *m_launcher;
    SnackBar &m_snackBar;
    const Translator &m_translator;
};
