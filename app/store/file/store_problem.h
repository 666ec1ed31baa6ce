#pragma once

#include "store/file/store_error.h"

// Why the saved profiles are not available; each has its own advice for the user.
enum class StoreProblem {
    None,
    KeyStoreFails,
    KeyStoreLocked,
    NoKeyStore,
    KeyMissing,
    FileUnusable,
    FileNewer,
    FileDamaged,
    EraseUnfinished
};

// The device key cannot be had. Nothing was changed.
class DeviceKeyError : public StoreError
{
public:
    DeviceKeyError(StoreProblem problem, const QString &text)
        : StoreError(text)
        , problem(problem)
    { }
    const StoreProblem problem;
};
