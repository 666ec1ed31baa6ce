#pragma once

#include "ssh/profiles/saved_ssh_keys.h"
#include "ssh/profiles/trusted_hosts.h"
#include "ssh/route/host_key_verifier.h"
#include "ssh/route/ssh_tunnel_service.h"
#include "ssh/terminal/terminal_session.h"
#include "store/profiles/known_hosts_notifier.h"

struct StoreHolders;
struct UiHolders;

// All objects of this room, in building order. The program owns one set.
struct SshHolders
{
    SshHolders(StoreHolders &store, UiHolders &ui);

    // Before the engine loads the first file.
    void giveTo(QJSEngine *engine);

    SshKeysNotifier &keys;
    KnownHostsNotifier &knownHosts;
    HostKeyVerifier hostKeys;
    SshTunnelService tunnels;
    const TerminalServices terminals;
    SavedSshKeys savedKeys;
    TrustedHosts trustedHosts;
};
