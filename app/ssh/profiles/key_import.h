#pragma once

#include "store/profiles/route_settings.h"

#include <QCoroTask>
#include <QList>

class RouteForm;

// A route whose key files became saved keys.
struct KeyImport
{
    RouteSettings route; // names the saved keys in place of their files
    QList<QJsonObject> newKeys; // as SshKeyDao takes them; not stored yet
    QString wrongField; // "server.privateKeyPath": then nothing may be saved
    QString error; // for below that field
};

// Reads the key files that the user wants to keep. A key without a name of its own is named after
// the profile. The form is read before the first wait.
QCoro::Task<KeyImport> importKeys(RouteForm *form, QString profileName);
