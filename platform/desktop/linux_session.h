#pragma once

#include "platform/system_session.h"

#include <QObject>

class QDBusMessage;

// Hears of the session's lock from the screen savers on the session bus, and from logind.
class LinuxSession : public QObject, public SystemSession
{
    Q_OBJECT

public:
    void watchLocks(std::function<void()> locked) override;

private Q_SLOTS:
    void onActiveChanged(bool isActive);
    void onLock();

private:
    void connectToBuses();
    void connectToLogin();

    std::function<void()> m_locked;
    bool m_isConnected = false;
};
