/*
 * Holds what is typed for a route and tells what is wrong with it. The part forms signal their
 * changes to RouteForm, which drops the errors that no longer hold and passes the signal on.
 * settings() gathers the parts into a trimmed route, problems() judges them by the switches in
 * force, and validateConnectionRoute() spreads the findings over the parts. Typing can remove a
 * shown error but adds none.
 */
#include "ssh/profiles/route_form.h"

using namespace Qt::StringLiterals;

// Stored ports that are none show as an empty field.
static QString portToText(int port)
{
    return port == 0 ? QString() : QString::number(port);
}

SshLoginSettings SshLoginForm::settings() const
{
    // Copies only the SshLoginSettings part. Its port is as old as the last setSettings(), since
    // typing changes portText alone, so it is worked out anew below. Password and passphrase stay
    // untrimmed, as blanks may belong to them.
    SshLoginSettings settings = *this;
    settings.host = host.trimmed();
    settings.port = portFromText(portText);
    settings.username = username.trimmed();
    settings.privateKeyPath = privateKeyPath.trimmed();
    return settings;
}

void SshLoginForm::setSettings(const SshLoginSettings &settings)
{
    static_cast<SshLoginSettings &>(*this) = settings;
    portText = portToText(settings.port);
    Q_EMIT changed();
}

ProxySettings ProxyForm::settings() const
{
    ProxySettings settings = *this;
    settings.host = host.trimmed();
    settings.port = portFromText(portText);
    settings.username = username.trimmed();
    return settings;
}

void ProxyForm::setSettings(const ProxySettings &settings)
{
    static_cast<ProxySettings &>(*this) = settings;
    portText = portToText(settings.port);
    Q_EMIT changed();
}

void ProxyForm::setType(const QString &newType)
{
    // From here on type is the new one, so "http" below means a change to http: "1080" becomes
    // "8080", while "3128" stays.
    if (std::exchange(type, newType) == newType)
        return;
    // Each type has its usual port; any other was chosen by the user.
    if (portText == "1080"_L1 && type == "http"_L1)
        portText = u"8080"_s;
    else if (portText == "8080"_L1 && type == "socks5"_L1)
        portText = u"1080"_s;
    Q_EMIT changed();
}

RouteForm::RouteForm(QObject *parent)
    : QObject(parent)
{
    // showErrors() sets off errorsChanged and not changed, so mending errors in here does not call
    // this again.
    const auto onChanged = [this] {
        forgetMendedErrors();
        Q_EMIT changed();
    };
    connect(&m_server, &SshLoginForm::changed, this, onChanged);
    connect(&m_jump, &SshLoginForm::changed, this, onChanged);
    connect(&m_proxy, &ProxyForm::changed, this, onChanged);
}

void RouteForm::setUseSSH(bool use)
{
    if (m_useSSH == use)
        return;
    m_useSSH = use;
    m_useJumpHost = m_useJumpHost && use;
    Q_EMIT changed();
}

void RouteForm::turnTunnelOff()
{
    // m_useJumpHost may stay true with SSH off, a pair that problems() reports without a field.
    if (std::exchange(m_useSSH, false))
        Q_EMIT changed();
}

void RouteForm::setUseJumpHost(bool use)
{
    if (m_useJumpHost == use)
        return;
    m_useJumpHost = use;
    m_useSSH = m_useSSH || use;
    Q_EMIT changed();
}

void RouteForm::setUseProxy(bool use)
{
    if (std::exchange(m_useProxy, use) != use)
        Q_EMIT changed();
}

RouteSettings RouteForm::settings() const
{
    return {m_server.settings(), m_useJumpHost, m_jump.settings(), m_useProxy, m_proxy.settings()};
}

void RouteForm::setSettings(const RouteSettings &settings, bool useSSH)
{
    // Switches and errors go first, because each setSettings() below signals changed and so runs
    // problems() with the new switches. With the old errors gone, forgetMendedErrors() has none to
    // keep, and a freshly loaded route shows no errors. The same signals announce the switches.
    m_useSSH = useSSH;
    m_useJumpHost = settings.useJumpHost;
    m_useProxy = settings.useProxy;
    showErrors({});
    m_server.setSettings(settings.server);
    m_jump.setSettings(settings.jump);
    m_proxy.setSettings(settings.proxy);
}

static const QString wrongPort = u"Invalid port number (1-65535)"_s;

// How the messages name one of the two log-ins.
struct LoginWords
{
    QString place; // "server"
    QString name; // "SSH"
    QString noKey;
    QString noKeyFile;
    QString condition; // behind each message
};

// Checks host, username, credentials and port in that order. The three credential checks exclude
// each other, so at most one applies. With place "server" and name "SSH" an empty host gives the
// field "server.host", the text "SSH Host is required" and the message "SSH Host is required when
// SSH Tunnel is enabled."
static QList<RouteProblem> loginProblems(const SshLoginSettings &login, const LoginWords &words)
{
    QList<RouteProblem> problems;
    const auto add = [&](const char *field, const QString &text) {
        problems.append(
            {words.place + u'.' + QLatin1StringView(field), text, text + u' ' + words.condition});
    };
    if (login.host.isEmpty())
        add("host", words.name + " Host is required"_L1);
    if (login.username.isEmpty())
        add("username", words.name + " Username is required"_L1);
    if (login.usesPassword() && login.password.isEmpty())
        add("password", words.name + " Password is required"_L1);
    if (!login.usesPassword() && login.usesSavedKey() && login.privateKeyId.isEmpty())
        add("privateKeyId", words.noKey);
    if (!login.usesPassword() && !login.usesSavedKey() && login.privateKeyPath.isEmpty())
        add("privateKeyPath", words.noKeyFile);
    if (login.port == 0)
        problems.append({words.place + ".port"_L1, wrongPort, wrongPort});
    return problems;
}

// Works on a copy: clearing the id makes loginProblems() report privateKeyId, while the form keeps
// the choice.
SshLoginSettings RouteForm::withSavedKey(SshLoginSettings login) const
{
    if (m_savedKeys && !m_savedKeys->contains(login.privateKeyId))
        login.privateKeyId.clear();
    return login;
}

QList<RouteProblem> RouteForm::problems() const
{
    QList<RouteProblem> problems;
    if (m_useJumpHost && !m_useSSH) {
        const QString text = u"SSH Tunnel must be enabled when using a Jump Host."_s;
        problems.append({{}, text, text});
    }
    if (m_useJumpHost) {
        problems += loginProblems(withSavedKey(m_jump.settings()),
                                  {u"jump"_s, u"Jump"_s, u"Select a Jump Host private key"_s,
                                   u"Jump Host private key path is required"_s,
                                   u"when bastion is enabled."_s});
    }
    if (m_useSSH) {
        problems += loginProblems(withSavedKey(m_server.settings()),
                                  {u"server"_s, u"SSH"_s, u"Select an SSH private key"_s,
                                   u"SSH private key path is required"_s,
                                   u"when SSH Tunnel is enabled."_s});
    }
    if (m_useProxy) {
        const ProxySettings proxy = m_proxy.settings();
        if (proxy.host.isEmpty()) {
            problems.append({u"proxy.host"_s, u"Proxy Host is required"_s,
                             u"Proxy Host is required when proxy is enabled"_s});
        }
        if (proxy.port == 0)
            problems.append({u"proxy.port"_s, wrongPort, wrongPort});
    }
    return problems;
}

QString RouteForm::validateConnectionRoute()
{
    const QList<RouteProblem> found = problems();
    showErrors(found);
    return found.isEmpty() ? QString() : found.first().message;
}

void RouteForm::showError(const QString &field, const QString &text)
{
    showErrors({{field, text, text}});
}

static QVariantMap errorsBelow(const QString &place, const QList<RouteProblem> &problems)
{
    QVariantMap errors;
    for (const RouteProblem &problem : problems) {
        // With place "server." the field "server.host" is stored as "host". An empty field matches
        // no place.
        if (problem.field.startsWith(place))
            errors.insert(problem.field.mid(place.size()), problem.text);
    }
    return errors;
}

void RouteForm::showErrors(const QList<RouteProblem> &problems)
{
    // Each part's map is replaced whole, so an empty list clears all errors. setProperty() goes
    // through the property system, which sends errorsChanged.
    m_server.setProperty("errors", errorsBelow(u"server."_s, problems));
    m_jump.setProperty("errors", errorsBelow(u"jump."_s, problems));
    m_proxy.setProperty("errors", errorsBelow(u"proxy."_s, problems));
}

// Nothing is called wrong while it is being typed, and nothing any longer once it is right.
void RouteForm::forgetMendedErrors()
{
    QList<RouteProblem> left = problems();
    // Keeps a problem only if its field shows an error already. With errors on host and username,
    // a typed host leaves just the one on username, and a wrong port stays unmentioned until the
    // next check. Texts from showError() go at the next change of a field, unless problems() finds
    // that same field wrong, too.
    left.removeIf([this](const RouteProblem &problem) {
        const QString name = problem.field.section(u'.', 1);
        if (problem.field.startsWith("server."_L1))
            return !m_server.errors.contains(name);
        if (problem.field.startsWith("jump."_L1))
            return !m_jump.errors.contains(name);
        return !m_proxy.errors.contains(name);
    });
    showErrors(left);
}
