#pragma once

#include "platform/platform_service.h"

#include <QString>
#include <QVariant>

// Small settings under text keys that outlast the program: truth values, numbers, texts and lists
// of texts, each kept by its type. Nothing secret belongs here.
class PreferencesStore : public PlatformService
{
public:
    static constexpr auto key = "preferences";

    // A bool, double, QString or QStringList; invalid when the key is absent.
    virtual QVariant value(const QString &name) const = 0;
    virtual QStringList names() const = 0;
    // Holds at once for value(); save() makes it last. An invalid value removes the key.
    virtual void setValue(const QString &name, const QVariant &value) = 0;
    // Writes what was set since the last save that worked. Answers what failed, or an empty text.
    virtual QString save() = 0;

    // False also for a value of another type, which this program did not write.
    bool isOn(const QString &name) const
    {
        const QVariant stored = value(name);
        return stored.typeId() == QMetaType::Bool && stored.toBool();
    }
    // Sets one value and saves.
    QString store(const QString &name, const QVariant &value)
    {
        setValue(name, value);
        return save();
    }
};
