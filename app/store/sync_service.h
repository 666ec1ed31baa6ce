#pragma once

// Hears of every change that the user saved on this device.
class SyncService
{
public:
    virtual ~SyncService() = default;
    virtual void notifyLocalChange() = 0;
};
