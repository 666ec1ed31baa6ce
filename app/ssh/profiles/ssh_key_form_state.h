#pragma once

#include <QCoroTask>
#include <QObject>
#include <QVariantMap>
#include <QtQml/qqmlregistration.h>

struct KeyFileText;

// The fields of an SshKeyForm, and what its buttons do.
class SshKeyFormState : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QString name MEMBER m_name NOTIFY changed)
    Q_PROPERTY(QString privateKey MEMBER m_privateKey NOTIFY changed)
    Q_PROPERTY(QString passphrase MEMBER m_passphrase NOTIFY changed)
    Q_PROPERTY(QString publicKey MEMBER m_publicKey NOTIFY changed)
    // There is one of the saved private key, but nothing tells whether it belongs to that.
    Q_PROPERTY(bool hidesPublicKey READ hidesPublicKey NOTIFY changed)
    Q_PROPERTY(bool isChanged READ isChanged NOTIFY changed)
    Q_PROPERTY(QVariantMap errors READ errors NOTIFY errorsChanged)

public:
    explicit SshKeyFormState(QObject *parent = nullptr);

    bool isChanged() const { return entries() != m_loaded; }
    bool hidesPublicKey() const
    {
        return !m_hiddenPublicKey.isEmpty() && m_privateKey == m_loaded.value(1);
    }
    // By the name of the property. Only save() looks for them.
    QVariantMap errors() const { return m_errors; }

    // Fills the fields with a saved key; an empty id stands for a new one.
    Q_INVOKABLE void edit(const QString &keyId);
    // Puts the text of a file that the user chooses into the field.
    Q_INVOKABLE void loadKeyFile(const QString &field);
    Q_INVOKABLE void save();

Q_SIGNALS:
    void changed();
    void errorsChanged();
    void saved();

private:
    QCoro::Task<void> loadChosenFile(QByteArray field);
    QCoro::Task<void> showPublicKey();
    QStringList entries() const { return {m_name, m_privateKey, m_passphrase, m_publicKey}; }
    QVariantMap findErrors() const;
    void forgetMendedErrors();
    void showFailure(const QString &text) const;

    QString m_keyId;
    QString m_name;
    QString m_privateKey;
    QString m_passphrase;
    QString m_publicKey;
    QString m_hiddenPublicKey;
    QStringList m_loaded = entries();
    QVariantMap m_errors;
};
