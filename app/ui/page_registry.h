#pragma once

#include "ui/engine_objects.h"

#include <QHash>
#include <QObject>
#include <QUrl>
#include <QtQml/qqmlregistration.h>

// Lets a room open a page that belongs to a room above it: the shell registers the page's file
// under a name that both know.
class PageRegistry : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    explicit PageRegistry(QObject *parent)
        : QObject(parent)
    { }
    static PageRegistry *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<PageRegistry>(engine);
    }

    void add(const QString &name, const QUrl &file) { m_files.insert(name, file); }
    // Empty when no room has registered the name.
    Q_INVOKABLE QUrl file(const QString &name) const { return m_files.value(name); }

private:
    QHash<QString, QUrl> m_files;
};
