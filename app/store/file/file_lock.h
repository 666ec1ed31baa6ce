#pragma once

#include <QCoroTask>
#include <QLockFile>

#include <memory>

// Takes the lock unless somebody has it. In place of tryLock() where no time makes a lock void.
bool takeLock(QLockFile &lock);

// Waits for a lock that copies of the program take in turn. Throws StoreOpenError when the file
// cannot be written.
QCoro::Task<void> waitForLock(std::shared_ptr<QLockFile> lock);
