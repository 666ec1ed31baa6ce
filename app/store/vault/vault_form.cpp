#include "store/vault/vault_form.h"

using namespace Qt::StringLiterals;

static constexpr int shortestPassword = 8;

void VaultForm::setBusy(bool isBusy)
{
    if (std::exchange(m_isBusy, isBusy) != isBusy)
        Q_EMIT changed();
}

void VaultForm::setRefused(bool wasRefused)
{
    if (std::exchange(m_wasRefused, wasRefused) != wasRefused)
        Q_EMIT changed();
}

void VaultForm::noteWritten()
{
    m_isWritten = true;
    Q_EMIT changed();
}

bool VaultForm::check(const QString &password, const QString &confirmation)
{
    m_passwordError
        = password.size() < shortestPassword ? u"vault_password_min_length"_s : QString();
    m_confirmationError = confirmation != password ? u"vault_password_mismatch"_s : QString();
    Q_EMIT changed();
    return m_passwordError.isEmpty() && m_confirmationError.isEmpty();
}

void VaultForm::forgetMendedErrors(const QString &password, const QString &confirmation)
{
    if (password.size() >= shortestPassword)
        m_passwordError.clear();
    if (confirmation == password)
        m_confirmationError.clear();
    Q_EMIT changed();
}

void VaultForm::setDraft(const std::optional<VaultDraft> &draft)
{
    m_draft = draft;
    Q_EMIT changed();
}
