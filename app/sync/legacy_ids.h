#pragma once

#include "store/profiles/profile_writer.h"

class EncryptionService;
class LocalStore;

// Earlier versions gave some entries ids that are no UUIDs, which the account's tables expect.
bool isLegacyId(const QString &id);

// Gives such entries new ids before their first upload, together with all that names them. What the
// account knows already keeps its id: a second one would make it another entry. Answers the lists
// that changed.
ProfileLists renewLegacyIds(LocalStore &store, EncryptionService &encryption,
                            const std::function<bool(const QString &connectionId)> &isInUse);

// The same for saved queries, which nothing names. Answers whether there were any.
bool renewSavedQueryIds(LocalStore &store);
