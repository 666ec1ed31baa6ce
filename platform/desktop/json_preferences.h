#pragma once

#include "platform/preferences_store.h"

#include <QJsonObject>
#include <QSet>

// Keeps the preferences in one JSON file that is always written whole. Two running programs do not
// undo each other: a save changes only the keys that were set here since the last one.
class JsonPreferences : public PreferencesStore
{
public:
    explicit JsonPreferences(const QString &file);

    QVariant value(const QString &name) const override;
    QStringList names() const override { return m_values.keys(); }
    void setValue(const QString &name, const QVariant &value) override;
    void refresh() override;
    QString save() override;

private:
    struct Content
    {
        QJsonObject values;
        bool damaged = false;
        QString error; // not empty when the file is there but cannot be read: it must stay as it is
    };
    Content read() const;
    // With what was set here since the last save.
    QJsonObject overlaid(QJsonObject values) const;

    QString m_file;
    QJsonObject m_values;
    QSet<QString> m_changed;
};
