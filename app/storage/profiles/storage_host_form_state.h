#pragma once

#include "flow/cancel_token.h"
#include "store/profiles/storage_host.h"

#include <QObject>
#include <QVariantList>
#include <QtQml/qqmlregistration.h>

// What stands in the fields of a StorageHostFormPage. The page lays out what `sections` lists.
class StorageHostFormState : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QString protocol READ protocol WRITE setProtocol NOTIFY protocolChanged)
    Q_PROPERTY(bool isNew READ isNew NOTIFY protocolChanged)
    // With title and fields; a field has name, label, isSecret, isNumber and hint.
    Q_PROPERTY(QVariantList sections READ sections NOTIFY protocolChanged)
    Q_PROPERTY(QString testText READ testText NOTIFY protocolChanged)
    Q_PROPERTY(QString testIcon READ testIcon NOTIFY protocolChanged)
    // What `ftpSecurity` may be, with text and value; empty where there is no choice.
    Q_PROPERTY(QVariantList securityModes READ securityModes NOTIFY protocolChanged)
    Q_PROPERTY(QVariantMap values READ values NOTIFY changed)
    Q_PROPERTY(QVariantMap errors READ errors NOTIFY changed)
    Q_PROPERTY(QString ftpSecurity READ ftpSecurity WRITE setFtpSecurity NOTIFY changed)
    Q_PROPERTY(bool isTesting READ isTesting WRITE setTesting NOTIFY changed)
    Q_PROPERTY(bool isChanged READ isChanged NOTIFY changed)

public:
    using QObject::QObject;

    void load(const StorageHost &host);
    // What the fields describe. Unknown fields of the edited profile are kept.
    StorageHost host() const;

    QString protocol() const { return m_stored.protocol; }
    void setProtocol(const QString &protocol);
    bool isNew() const { return m_stored.id.isEmpty(); }
    // The profile was deleted: what stands here can be saved as a new one.
    void forgetId();
    QVariantList sections() const;
    QString testText() const;
    QString testIcon() const;
    QVariantList securityModes() const;
    QVariantMap values() const { return m_values; }
    QVariantMap errors() const { return m_errors; }
    Q_INVOKABLE void setValue(const QString &name, const QString &value);
    QString ftpSecurity() const { return m_ftpSecurity; }
    // The usual port of the mode follows, unless another one was typed.
    void setFtpSecurity(const QString &security);

    bool isTesting() const { return m_isTesting; }
    void setTesting(bool isTesting);
    // Of the test that runs.
    CancelToken testStop() const { return m_testStop; }
    Q_INVOKABLE void cancelTest() { m_testStop.cancel(); }
    bool isChanged() const { return m_isChanged; }

    // Shows what is wrong below the fields. False when something is.
    bool validate();
    // The user trusts the server's certificate from now on.
    void trust(const QString &sha256);

Q_SIGNALS:
    void protocolChanged();
    void changed();
    void problemsShown();
    void saved(const QString &profileId);

private:
    StorageHost m_stored;
    QVariantMap m_values; // by the name of the field
    QVariantMap m_errors;
    QString m_ftpSecurity = QStringLiteral("Plain FTP");
    QString m_trustedCertificate;
    bool m_isTesting = false;
    CancelToken m_testStop;
    bool m_isChanged = false;
};
