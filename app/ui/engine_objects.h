#pragma once

#include <QQmlEngine>
#include <QVariant>

// The holders that QML sees as singletons are built and owned by C++. They wait in properties of
// the engine for the static create() of their type; a holder must outlive the engine.
template <typename Holder> void setEngineObject(QJSEngine *engine, Holder *holder)
{
    engine->setProperty(Holder::staticMetaObject.className(),
                        QVariant::fromValue<QObject *>(holder));
}

template <typename Holder> Holder *engineObject(QJSEngine *engine)
{
    const char *name = Holder::staticMetaObject.className();
    auto *holder = qobject_cast<Holder *>(engine->property(name).template value<QObject *>());
    if (!holder)
        qFatal("The engine was given no %s", name);
    QJSEngine::setObjectOwnership(holder, QJSEngine::CppOwnership);
    return holder;
}
