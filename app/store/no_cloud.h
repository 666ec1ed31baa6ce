#pragma once

#include "store/cloud_services.h"

// The forms for a program without a backend: nobody is signed in, and nothing is kept elsewhere.

class NoAccount : public Account
{
public:
    QString userId() const override { return {}; }
    QCoro::Task<QString> endOtherSessions() override { co_return QString(); }
};

class NoCloudVault : public CloudVault
{
public:
    QCoro::Task<CloudData> hasData() override { co_return CloudData::No; }
    QCoro::Task<std::optional<QString>> recoverMasterPassword(QString) override
    {
        co_return std::nullopt;
    }
    QCoro::Task<QString> clear() override { co_return QString(); }
    QCoro::Task<OpenedCopy> opens(QString) override { co_return OpenedCopy(); }
};

// The rows say themselves what waits for a sync.
class NoSync : public SyncService
{
public:
    void notifyLocalChange() override { }
};
