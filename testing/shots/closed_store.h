#pragma once

#include "shot.h"

#include "testing/fixtures/memory_secret_store.h"
#include "testing/fixtures/standins.h"
#include "ui/module_file.h"

#include <QQmlEngine>
#include <QTemporaryDir>

// A program with saved data and a key store of its own, for what it shows before those are open.
struct ClosedStore
{
    // Once everything is as the screen needs it.
    void start(ShotStage &stage)
    {
        program = std::make_unique<Program>(*this, stage.holders);
        QQmlEngine *engine = stage.view.engine();
        holders.giveTo(engine);
        setEngineObject(engine, &program->actions);
        setEngineObject(engine, &program->security);
        setEngineObject(engine, &program->gate);
        program->gate.refreshVaultOnce();
        stage.view.setSource(moduleFile(u"Shell", u"AppRoot"));
    }

    // What decides over the first page; made when the preferences stand.
    struct Program
    {
        Program(ClosedStore &store, UiHolders &ui)
            : actions(store.holders.vault, store.holders.vaultService, store.holders.cloud, ui)
            , security(store.holders, {})
            , gate(store.preferences, store.holders.vault, security)
        { }
        VaultActions actions;
        SecurityProvider security;
        StartupGateState gate;
    };

    QTemporaryDir folder;
    StandInPreferences preferences;
    MemorySecretStore secrets;
    StoreHolders holders{folder.path(), &secrets, preferences};
    std::unique_ptr<Program> program;
};
