#pragma once

#include "ssh/terminal/shell_job.h"

#include <QJsonObject>
#include <QObject>
#include <QtQml/qqmlregistration.h>

class HostKeyVerifier;
class SshClientsNotifier;
class SshKeysNotifier;

// What the terminals take from the rest of the program.
struct TerminalServices
{
    SshClientsNotifier &clients;
    SshKeysNotifier &keys;
    HostKeyVerifier &hostKeys;
};

// The shell of one tab, with all that it ever wrote. The text outlives the connection: the next one
// goes on below it.
class TerminalSession : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("A tab of the workspace has one")
    Q_PROPERTY(State state READ state NOTIFY stateChanged)
    // Why the last connection failed or was lost.
    Q_PROPERTY(QString errorText READ errorText NOTIFY stateChanged)

public:
    enum State { Connecting, Connected, Failed, Lost, Closed };
    Q_ENUM(State)

    // Each connect reads the newest stored profile; one without an id is taken as it is.
    TerminalSession(QJsonObject profile, TerminalServices services, QObject *parent = nullptr);
    ~TerminalSession() override;

    State state() const { return m_state; }
    QString errorText() const { return m_errorText; }
    SharedTerminal &terminal() { return *m_terminal; }

    // As editors do: it may hold what nobody has saved yet.
    bool runsFullScreenProgram() const;

    // The first size begins the connection, so that the shell starts in it.
    void resize(TerminalSize size);
    // Dropped while no shell runs.
    void type(const QByteArray &bytes);
    // For what nobody types, as moves of the mouse.
    void send(const QByteArray &bytes);

    Q_INVOKABLE void reconnect();
    // For whoever wants to use the session: connects it unless it is connected or about to be.
    void revive();

Q_SIGNALS:
    void stateChanged();
    // The terminal shows something new. Comes once until the change was seen.
    void changed();

private:
    void connectShell();
    void disconnectShell();
    void setState(State state, const QString &errorText = {});
    void fail(const QString &text);
    void show(std::string_view text);
    void end(const std::optional<RouteError> &error, const std::optional<ShellEnd> &shellEnd);

    const QJsonObject m_profile;
    const TerminalServices m_services;
    const std::shared_ptr<SharedTerminal> m_terminal;
    std::optional<TerminalSize> m_size; // none before the first layout
    std::shared_ptr<ShellLink> m_link; // of the present connection
    std::unique_ptr<SshRoute> m_route;
    State m_state = Connecting;
    QString m_errorText;
};
