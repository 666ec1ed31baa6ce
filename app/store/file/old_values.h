#pragma once

#include <QCoroTask>

class EncryptionService;
class LocalStore;
class PreferencesStore;

// Gives the values of earlier versions today's form, which shows changes and shares no key stream.
// What does not open with this key stays as it is. A failure is logged and leaves everything as it
// was: old values can still be read, and the next start tries again.
void rewriteOldValues(LocalStore &store, const EncryptionService &encryption);

// Earlier versions left deleted text in the file. Values in their form are the sign of that, so
// this comes before the rewriting. Nobody can read the file meanwhile, so the preferences remember
// the values for which it was done: some may stay for ever.
QCoro::Task<void> wipeDeletedText(LocalStore &store, PreferencesStore &preferences);
