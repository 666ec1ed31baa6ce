#pragma once

#include "ssh/host_key_verifier.h"
#include "ssh/terminal_session.h"
#include "ssh/terminal_text.h"
#include "store/profiles/ssh_clients_notifier.h"
#include "testing/ssh_fixture.h"
#include "testing/ssh_servers.h"

// Saved SSH servers and terminals on them, whose user trusts every host key.
struct TerminalFixture : SshFixture
{
    static QCoro::Task<std::optional<SSHFingerprintResult>> trust(HostKeyQuestion, CancelToken)
    {
        co_return SSHFingerprintResult::trustAndSave;
    }

    // The profile of the test server; more keys come on top.
    static QJsonObject profile(const QJsonObject &more = {})
    {
        QJsonObject profile{
            {"name", "Test server"},
            {"host", "127.0.0.1"},
            {"port", SshServers::instance().port(SshServers::Password)},
            {"username", SshServers::user()},
            {"password", SshServers::password()},
        };
        for (auto it = more.begin(); it != more.end(); ++it)
            profile[it.key()] = it.value();
        return profile;
    }

    // With its id, as the lists know it.
    QJsonObject save(const QJsonObject &profile)
    {
        store.sshClients.addClient(profile);
        return store.sshClients.list().last().map();
    }

    HostKeyVerifier verifier{store.repositories.knownHosts, trust};
    TerminalServices services{store.sshClients, store.sshKeys, verifier};
};

// All that a terminal holds, from its first line to its last.
inline QString wholeText(TerminalSession &session)
{
    return QString::fromStdString(session.terminal().use([](const TerminalEmulator &emulator) {
        return textIn(emulator, {{emulator.firstLine(), 0}, {emulator.endLine(), 0}});
    }));
}

inline QStringList screenLines(TerminalSession &session)
{
    return session.terminal().use([](const TerminalEmulator &emulator) {
        QStringList lines;
        for (int64_t line = emulator.screenLine(); line < emulator.endLine(); ++line) {
            lines << QString::fromStdString(textOfRow(emulator, line));
        }
        return lines;
    });
}
