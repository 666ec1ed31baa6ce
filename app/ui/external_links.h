#pragma once

#include "ui/engine_objects.h"

#include <QObject>
#include <QtQml/qqmlregistration.h>

class SnackBar;
class Translator;
class UrlLauncher;

// Opens links in the user's browser. Some come from outside, so only http and https reach the
// system.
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

private:
    UrlLauncher *m_launcher;
    SnackBar &m_snackBar;
    const Translator &m_translator;
};
