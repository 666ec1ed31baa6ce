#pragma once

#include "platform/preferences_store.h"

#include <QJsonObject>
#include <QSet>

// Keeps the preferences in one JSON file that is always written whole. While the program runs, what
// it has in memory counts. A save changes only the keys that were set since the last one, so that
// it does not undo what somebody else has written into the file.
class JsonPreferences : public PreferencesStore
{
public:
    explicit JsonPreferences(const QString &file);

    QVariant value(const QString &name) const override;
    QStringList names() const override { return m_values.keys(); }
    void setValue(const QString &name, const QVariant &value) override;
    QString save() override;

private:
    struct Content
    {
        QJsonObject values;
        bool isLost = false; // gone or damaged
        QString error; // not empty when the file is there but cannot be read: it must stay as it is
    };
    Content read() const;

    QString m_file;
    QJsonObject m_values;
    QSet<QString> m_changed;
};
