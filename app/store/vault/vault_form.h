#pragma once

#include "store/vault/security_vault_service.h"

#include <QtQml/qqmlregistration.h>

// What a page of the vault shows beside its fields while it is open. The vault that it has worked
// out lives and dies with it until the user confirms the recovery code.
class VaultForm : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(bool busy READ isBusy NOTIFY changed)
    Q_PROPERTY(QString passwordError READ passwordError NOTIFY changed)
    Q_PROPERTY(QString confirmationError READ confirmationError NOTIFY changed)
    Q_PROPERTY(QString recoveryCode READ recoveryCode NOTIFY changed)
    Q_PROPERTY(bool wasRefused READ wasRefused NOTIFY changed)
    Q_PROPERTY(bool isWritten READ isWritten NOTIFY changed)
    Q_PROPERTY(bool replacesAccount MEMBER replacesAccount)

public:
    bool isBusy() const { return m_isBusy; }
    void setBusy(bool isBusy);

    // Text keys below the fields of a new password; empty when all is well.
    QString passwordError() const { return m_passwordError; }
    QString confirmationError() const { return m_confirmationError; }
    // Compares the two fields and tells whether the password may be set.
    bool check(const QString &password, const QString &confirmation);
    // For the fields while they are typed into: nothing is called wrong that no longer is.
    Q_INVOKABLE void forgetMendedErrors(const QString &password, const QString &confirmation);

    // The last password did not open anything.
    bool wasRefused() const { return m_wasRefused; }
    void setRefused(bool wasRefused);

    // The new password counts, whatever the account still has to hear of it. Until then it would be
    // lost with the form.
    bool isWritten() const { return m_isWritten; }
    void noteWritten();

    // The new vault goes over the one that the account has.
    bool replacesAccount = false;

    // The code that the user has to save now; empty before.
    QString recoveryCode() const { return m_draft ? m_draft->recoveryCode : QString(); }
    const std::optional<VaultDraft> &draft() const { return m_draft; }
    void setDraft(const std::optional<VaultDraft> &draft);

Q_SIGNALS:
    void changed();
    // The page has done what it was opened for.
    void done();

private:
    bool m_isBusy = false;
    bool m_wasRefused = false;
    bool m_isWritten = false;
    QString m_passwordError;
    QString m_confirmationError;
    std::optional<VaultDraft> m_draft;
};
