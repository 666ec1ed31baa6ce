#pragma once

#include "platform/secret_store.h"

// The key store of the desktop: the keychain of macOS, on Linux a keyring behind the session bus.
class KeychainSecretStore : public SecretStore
{
public:
    void read(const QString &name, Answered answered) override;
    void write(const QString &name, const QString &text, Answered answered) override;
    void remove(const QString &name, Answered answered) override;
#ifdef Q_OS_LINUX
    void findWhetherLocked(std::function<void(bool isLocked)> found) override;
#endif
};
