#pragma once

#include "store/profiles/route_settings.h"

#include <QObject>
#include <QSet>
#include <QVariantMap>
#include <QtQml/qqmlregistration.h>

// One SSH log-in as it is typed into the fields of an SshLoginBlock.
class SshLoginForm : public QObject, public SshLoginSettings
{
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("A RouteForm has them")
    Q_PROPERTY(QString host MEMBER host NOTIFY changed)
    Q_PROPERTY(QString port MEMBER portText NOTIFY changed)
    Q_PROPERTY(QString username MEMBER username NOTIFY changed)
    Q_PROPERTY(QString authMethod MEMBER authMethod NOTIFY changed)
    Q_PROPERTY(QString password MEMBER password NOTIFY changed)
    Q_PROPERTY(QString privateKeySource MEMBER privateKeySource NOTIFY changed)
    Q_PROPERTY(QString privateKeyId MEMBER privateKeyId NOTIFY changed)
    Q_PROPERTY(QString privateKeyPath MEMBER privateKeyPath NOTIFY changed)
    Q_PROPERTY(QString passphrase MEMBER passphrase NOTIFY changed)
    Q_PROPERTY(bool savesKey MEMBER savesKey NOTIFY changed)
    Q_PROPERTY(QString keyName MEMBER keyName NOTIFY changed)
    Q_PROPERTY(QVariantMap errors MEMBER errors NOTIFY errorsChanged)

public:
    using QObject::QObject;

    // The key file is to become a saved key of this name. Not part of the route.
    bool savesKey = false;
    QString keyName;

Q_SIGNALS:
    void changed();
    void errorsChanged();

private:
    friend class RouteForm;
    SshLoginSettings settings() const;
    void setSettings(const SshLoginSettings &settings);

    QString portText = QStringLiteral("22");
    QVariantMap errors; // by the name of the property
};

// The fields of a ProxyBlock.
class ProxyForm : public QObject, public ProxySettings
{
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("A RouteForm has one")
    Q_PROPERTY(QString type READ proxyType WRITE setType NOTIFY changed)
    Q_PROPERTY(QString host MEMBER host NOTIFY changed)
    Q_PROPERTY(QString port MEMBER portText NOTIFY changed)
    Q_PROPERTY(QString username MEMBER username NOTIFY changed)
    Q_PROPERTY(QString password MEMBER password NOTIFY changed)
    Q_PROPERTY(QVariantMap errors MEMBER errors NOTIFY errorsChanged)

public:
    using QObject::QObject;

Q_SIGNALS:
    void changed();
    void errorsChanged();

private:
    friend class RouteForm;
    ProxySettings settings() const;
    void setSettings(const ProxySettings &settings);
    QString proxyType() const { return type; }
    void setType(const QString &newType);

    QString portText = QStringLiteral("1080");
    QVariantMap errors;
};

// One thing that is wrong with what was typed.
struct RouteProblem
{
    QString field; // "server.host"; empty when no field can show it
    QString text; // for below the field
    QString message; // the same where the field cannot be seen
};

// What stands in the blocks for SSH log-in, jump host and proxy. Typed ports stay texts, so that a
// mistyped one can be told.
class RouteForm : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(SshLoginForm *server READ server CONSTANT)
    Q_PROPERTY(SshLoginForm *jump READ jump CONSTANT)
    Q_PROPERTY(ProxyForm *proxy READ proxy CONSTANT)
    Q_PROPERTY(bool useSSH READ useSSH WRITE setUseSSH NOTIFY changed)
    Q_PROPERTY(bool useJumpHost READ useJumpHost WRITE setUseJumpHost NOTIFY changed)
    Q_PROPERTY(bool useProxy READ useProxy WRITE setUseProxy NOTIFY changed)

public:
    explicit RouteForm(QObject *parent = nullptr);

    SshLoginForm *server() { return &m_server; }
    SshLoginForm *jump() { return &m_jump; }
    ProxyForm *proxy() { return &m_proxy; }

    // The jump host leads to the SSH server: neither is used without the other.
    bool useSSH() const { return m_useSSH; }
    void setUseSSH(bool use);
    // For a database without a server: the jump host stays chosen for the next one.
    void turnTunnelOff();
    bool useJumpHost() const { return m_useJumpHost; }
    void setUseJumpHost(bool use);
    bool useProxy() const { return m_useProxy; }
    void setUseProxy(bool use);
    // Whether a key file is to become a saved key: that is lost with the form.
    bool savesKeys() const { return m_server.savesKey || m_jump.savesKey; }

    // Fields that are not shown now keep what was typed.
    RouteSettings settings() const;
    void setSettings(const RouteSettings &settings, bool useSSH);

    // Which saved keys there are: a chosen one that is not among them counts as not chosen. Nothing
    // in the fields changes by that. Without a set every key counts as saved.
    void setSavedKeys(std::optional<QSet<QString>> ids) { m_savedKeys = std::move(ids); }

    // All that is wrong with the parts and the log-in methods in use; the first matters most.
    QList<RouteProblem> problems() const;
    // Shows the problems below their fields. Answers the first one's message, else an empty text.
    Q_INVOKABLE QString validateConnectionRoute();
    // For what only others can find out about a field: "server.privateKeyPath".
    void showError(const QString &field, const QString &text);

Q_SIGNALS:
    // By the user or by setSettings().
    void changed();

private:
    SshLoginSettings withSavedKey(SshLoginSettings login) const;
    void showErrors(const QList<RouteProblem> &problems);
    void forgetMendedErrors();

    SshLoginForm m_server;
    SshLoginForm m_jump;
    ProxyForm m_proxy;
    bool m_useSSH = false;
    bool m_useJumpHost = false;
    bool m_useProxy = false;
    std::optional<QSet<QString>> m_savedKeys;
};
