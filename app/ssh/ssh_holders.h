#pragma once

#include "ssh/host_key_verifier.h"
#include "ssh/saved_ssh_keys.h"
#include "ssh/ssh_tunnel_service.h"
#include "ssh/terminal_session.h"
#include "ssh/trusted_hosts.h"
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
