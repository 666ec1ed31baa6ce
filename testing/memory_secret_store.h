#pragma once

#include "platform/secret_store.h"

#include <QCoreApplication>
#include <QHash>

// The key store of a test. It can be locked, fail from one call on, or lose what is written.
struct MemorySecretStore : SecretStore
{
    void read(const QString &name, Answered answered) override
    {
        if (entries.contains(name))
            answer(answered, {SecretAnswer::Found, entries[name]});
        else
            answer(answered, {SecretAnswer::Absent, {}});
    }

    void write(const QString &name, const QString &text, Answered answered) override
    {
        if (answer(answered, {SecretAnswer::Found, text}) && !losesWrites)
            entries[name] = text;
    }

    void remove(const QString &name, Answered answered) override
    {
        if (answer(answered, {SecretAnswer::Absent, {}}))
            entries.remove(name);
    }

    QHash<QString, QString> entries;
    bool isLocked = false;
    bool isMissing = false; // the machine has no key store
    bool isSilent = false; // never answers, as if the user did not type the password
    bool losesWrites = false;
    int worksFor = std::numeric_limits<int>::max(); // this many calls; all later ones fail
    int calls = 0;

private:
    // Answers later, as the system's store does, and tells whether the call works.
    bool answer(const Answered &answered, SecretAnswer good)
    {
        const bool works = !isLocked && !isMissing && calls < worksFor;
        ++calls;
        if (isLocked)
            good = {SecretAnswer::Locked, QStringLiteral("The keyring is locked")};
        else if (isMissing)
            good = {SecretAnswer::NoKeyStore, QStringLiteral("There is no keyring")};
        else if (!works)
            good = {SecretAnswer::Failed, QStringLiteral("The keyring does not answer")};
        if (isSilent)
            return false;
        QMetaObject::invokeMethod(
            QCoreApplication::instance(), [answered, good] { answered(good); },
            Qt::QueuedConnection);
        return works;
    }
};
