#include "ssh/profiles/ssh_client_form_state.h"

using namespace Qt::StringLiterals;

SshClientFormState::SshClientFormState(QObject *parent)
    : QObject(parent)
{
    m_route.setUseSSH(true);
    m_loadedRoute = m_route.settings();
    connect(&m_route, &RouteForm::changed, this, &SshClientFormState::changed);
}

void SshClientFormState::load(const QString &id, const QString &name, const RouteSettings &route)
{
    m_id = id;
    m_name = m_loadedName = name;
    m_route.setSettings(route, true);
    m_loadedRoute = m_route.settings();
    setNameError({});
    Q_EMIT changed();
}

void SshClientFormState::setName(const QString &name)
{
    if (std::exchange(m_name, name) == name)
        return;
    setNameError({}); // nothing is called wrong while it is being typed
    Q_EMIT changed();
}

bool SshClientFormState::isChanged() const
{
    return m_name != m_loadedName || m_route.settings() != m_loadedRoute || m_route.savesKeys();
}

bool SshClientFormState::validate()
{
    setNameError(m_name.trimmed().isEmpty() ? u"Session name is required"_s : QString());
    const bool isRouteGood = m_route.validateConnectionRoute().isEmpty();
    const bool isGood = isRouteGood && m_nameError.isEmpty();
    if (!isGood)
        Q_EMIT problemsShown();
    return isGood;
}

void SshClientFormState::showProblem(const QString &field, const QString &text)
{
    m_route.showError(field, text);
    Q_EMIT problemsShown();
}

void SshClientFormState::setNameError(const QString &text)
{
    if (std::exchange(m_nameError, text) != text)
        Q_EMIT nameErrorChanged();
}

void SshClientFormState::setSaving(bool saving)
{
    m_isSaving = saving;
    Q_EMIT busyChanged();
}

void SshClientFormState::setTesting(bool testing)
{
    m_isTesting = testing;
    Q_EMIT busyChanged();
}
