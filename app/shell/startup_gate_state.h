#pragma once

#include "ui/engine_objects.h"

#include <QCoroTask>
#include <QtQml/qqmlregistration.h>

class PreferencesStore;
class SecurityProvider;
class VaultNotifier;

// Decides what the window shows below pages and dialogs: the introduction, a page of the vault, or
// the home screen.
class StartupGateState : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON
    Q_PROPERTY(Page page READ page NOTIFY pageChanged)
    Q_PROPERTY(bool isCovered READ isCovered NOTIFY pageChanged)

public:
    // Nothing: the app lock covers the window, and nobody has opened it yet.
    enum Page { Nothing, Waiting, Onboarding, LocalWelcome, VaultSetup, VaultUnlock, Home };
    Q_ENUM(Page)

    StartupGateState(PreferencesStore &preferences, VaultNotifier &vault,
                     const SecurityProvider &security);
    static StartupGateState *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<StartupGateState>(engine);
    }

    Page page() const { return m_page; }
    // The vault was closed while it was in use: its password is asked for above all that runs on.
    bool isCovered() const { return m_isCovered; }

    // The first call opens the user's data, once the introduction is over.
    void refreshVaultOnce();
    Q_INVOKABLE void finishOnboarding();

Q_SIGNALS:
    void pageChanged();

private:
    Page choosePage() const;
    void update();

    PreferencesStore &m_preferences;
    VaultNotifier &m_vault;
    const SecurityProvider &m_security;
    bool m_isOnboarding;
    bool m_isRefreshRequested = false;
    bool m_wasUnlocked;
    Page m_page;
    bool m_isCovered = false;
};
