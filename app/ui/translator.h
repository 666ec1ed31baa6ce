#pragma once

#include "ui/engine_objects.h"

#include <QHash>
#include <QObject>
#include <QSet>
#include <QVariantMap>
#include <QtQml/qqmlregistration.h>

class SettingsNotifier;

// Looks up the texts of the user's language. QML goes through Tr, whose bindings follow a change of
// language.
class Translator : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON
    Q_PROPERTY(QString languageCode READ languageCode NOTIFY languageChanged)

public:
    using Table = QHash<QString, QString>;

    Translator(const SettingsNotifier &settings, QObject *parent);
    static Translator *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<Translator>(engine);
    }

    QString languageCode() const { return m_languageCode; }

    // The text of the active language, else the English one, else the key itself. Every {name} for
    // which a value is given is replaced, once. A {count} of one takes the text of "key_one" where
    // the language has that.
    Q_INVOKABLE QString translate(const QString &key, const QVariantMap &values = {}) const;

    // All texts of a language: each room brings one table of its own.
    static const Table &table(const QString &languageCode);

Q_SIGNALS:
    void languageChanged();

private:
    QString m_languageCode;
    mutable QSet<QString> m_reported;
};
