#pragma once

#include "ui/engine_objects.h"

#include <QCoroTask>
#include <QObject>
#include <QtQml/qqmlregistration.h>

class StartupGateState;
class UpdateService;
class VaultNotifier;
struct UiHolders;

// Tells the user of a newer version: once by itself, as soon as the home screen is there and
// nothing lies over it, and whenever the user asks.
class UpdateOffer : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    UpdateOffer(UpdateService &updates, const StartupGateState &gate, const VaultNotifier &vault,
                UiHolders &ui);
    static UpdateOffer *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<UpdateOffer>(engine);
    }

    // Behind the first frame. Whoever is just being introduced is not asked for an update too.
    void checkForUpdates();

    Q_INVOKABLE void checkNow();
    Q_INVOKABLE void showUpdateDialog() { show(false); }

private:
    void maybeShowUpdateDialog();
    QCoro::Task<void> checkAndTell();
    void show(bool comesByItself);
    QCoro::Task<void> showUntilAnswered(bool comesByItself);

    UpdateService &m_updates;
    const StartupGateState &m_gate;
    const VaultNotifier &m_vault;
    UiHolders &m_ui;
    bool m_isOpen = false;
    bool m_wasShown = false;
};
