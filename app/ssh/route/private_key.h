#pragma once

#include <QByteArray>
#include <QString>

#include <libssh/libssh.h>

#include <memory>

struct SshKeyDeleter
{
    void operator()(ssh_key key) const { ssh_key_free(key); }
};
using SshKey = std::unique_ptr<ssh_key_struct, SshKeyDeleter>;

// The text itself says how much work it takes to open it. Whoever sends a file that asks for hours
// of it would hold its user for as long.
bool wantsEndlessWork(const QByteArray &keyText);

// The key in the text; none when it does not open with the passphrase, or wants endless work.
SshKey parsePrivateKey(const QByteArray &text, const QString &passphrase);

// As servers and public keys name it, "ssh-ed25519" for example.
QString nameOfType(ssh_key key);

// What kind of key a text holds, as saved keys name it: "RSA", "OpenSSH", "ECDSA", "DSA" or
// "ED25519". "OpenSSH" stands for a key that only its passphrase opens.
QString detectSshKeyType(const QString &keyText);

// The line with the public half of a key: the given one where it is that, else one made from the
// key. Empty when the key does not open. May take a minute.
QString publicHalfOf(const QString &keyText, const QString &passphrase, const QString &given);

struct SmallFile
{
    QByteArray bytes;
    QString error; // why the file was not read; empty when it was
};

// A key, certificate or the like, on any thread. Refuses what is too large or no file.
SmallFile readSmallFile(const QString &path);

struct KeyFileText
{
    QString text;
    QString error; // why the file was not read; empty when it was
};

// The text of a key file, on any thread.
KeyFileText readKeyFile(const QString &path);
