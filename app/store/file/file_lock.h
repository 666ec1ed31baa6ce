#pragma once

#include <QCoroTask>
#include <QLockFile>

#include <memory>

// Waits for a lock that copies of the program take in turn. Throws StoreOpenError when the file
// cannot be written.
QCoro::Task<void> waitForLock(std::shared_ptr<QLockFile> lock);
