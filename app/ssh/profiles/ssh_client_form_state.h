#pragma once

#include "ssh/profiles/route_form.h"
#include "store/profiles/profile_records.h"

// The fields of an SshClientFormPage.
class SshClientFormState : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    // The profile is a file store; its SSH client stays in the background.
    Q_PROPERTY(bool sftpMode MEMBER m_sftpMode NOTIFY changed)
    Q_PROPERTY(QString name READ name WRITE setName NOTIFY changed)
    Q_PROPERTY(QString nameError READ nameError NOTIFY nameErrorChanged)
    Q_PROPERTY(RouteForm *route READ route CONSTANT)
    Q_PROPERTY(bool isChanged READ isChanged NOTIFY changed)
    Q_PROPERTY(bool isSaving READ isSaving NOTIFY busyChanged)
    Q_PROPERTY(bool isTesting READ isTesting NOTIFY busyChanged)

public:
    explicit SshClientFormState(QObject *parent = nullptr);

    // Fills all fields with a stored profile.
    void load(const QString &id, const QString &name, const RouteSettings &route);
    // A private key whose text the edited profile holds itself: saving makes a saved key of it.
    void setOwnKey(const std::optional<SshKeyRecord> &key) { m_ownKey = key; }
    const std::optional<SshKeyRecord> &ownKey() const { return m_ownKey; }

    bool sftpMode() const { return m_sftpMode; }
    QString id() const { return m_id; }
    bool isNew() const { return m_id.isEmpty(); }
    // The next save stores a new client: the edited one was deleted.
    void forgetId() { m_id.clear(); }
    QString name() const { return m_name; }
    void setName(const QString &name);
    RouteForm *route() { return &m_route; }
    bool isChanged() const;

    // Shows all problems below their fields. True when there are none.
    bool validate();
    // A field of the route: "server.privateKeyPath".
    void showProblem(const QString &field, const QString &text);
    QString nameError() const { return m_nameError; }

    bool isBusy() const { return m_isSaving || m_isTesting; }
    bool isSaving() const { return m_isSaving; }
    void setSaving(bool saving);
    bool isTesting() const { return m_isTesting; }
    void setTesting(bool testing);

Q_SIGNALS:
    void changed();
    void nameErrorChanged();
    void busyChanged();
    // The messages stand: the first wrong field wants the focus.
    void problemsShown();
    void saved(const QString &clientId);

private:
    void setNameError(const QString &text);

    bool m_sftpMode = false;
    QString m_id;
    QString m_name;
    QString m_nameError;
    RouteForm m_route;
    QString m_loadedName;
    RouteSettings m_loadedRoute;
    std::optional<SshKeyRecord> m_ownKey;
    bool m_isSaving = false;
    bool m_isTesting = false;
};
