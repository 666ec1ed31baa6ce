#pragma once

#include "storage/adapters/storage_adapter.h"

#include <QCoroTask>

class DialogService;

// Asks whether the certificate of a server is to be trusted from now on.
QCoro::Task<bool> askToTrust(DialogService &dialogs, UnknownCertificate certificate);
