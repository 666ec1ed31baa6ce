// vault-probe FOLDER STEP: a process of its own that changes the master password of the vault there
// and is killed before one of the steps: the calls of the key store, and the write. Tells the code
// that the user has confirmed. Part of tst_vault.
#include "store/store_holders.h"
#include "testing/fixtures/kept_secret_store.h"
#include "testing/fixtures/standins.h"

#include <csignal>
#include <cstdio>

struct KilledSecretStore : KeptSecretStore
{
    using KeptSecretStore::KeptSecretStore;

    void read(const QString &name, Answered answered) override
    {
        beginStep();
        KeptSecretStore::read(name, answered);
        // The last thing that a change looks for.
        if (isWritten && name.startsWith("db_encryption_iv"))
            QCoreApplication::quit();
    }

    void write(const QString &name, const QString &text, Answered answered) override
    {
        beginStep();
        KeptSecretStore::write(name, text, answered);
    }

    void beginStep()
    {
        if (stepsLeft-- == 0)
            std::raise(SIGKILL);
    }

    int stepsLeft = -1;
    bool isWritten = false;
};

int main(int argc, char *argv[])
{
    QCoreApplication app(argc, argv);
    const QString folder = app.arguments().value(1);
    KilledSecretStore secrets(folder);
    StandInPreferences preferences;
    StoreHolders store(folder, &secrets, preferences);
    QCoro::waitFor(store.vault.refresh());

    secrets.stepsLeft = app.arguments().value(2).toInt();
    const VaultDraft draft = QCoro::waitFor(
        store.vaultService.changeMasterPassword("first password", "second password"));
    std::puts(qPrintable(draft.recoveryCode));
    std::fflush(stdout);
    secrets.beginStep();
    secrets.isWritten = true;
    store.vault.completeSetup(draft);
    return app.exec();
}
