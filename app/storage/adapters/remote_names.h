#pragma once

#include "storage/adapters/storage_adapter.h"

// Names on servers are bytes. What is not UTF-8 in them becomes lone surrogates and back, so that
// every name is a text and no two names become one.
QString textOfName(const QByteArray &name);
QByteArray bytesOfName(const QString &name);

// The path of a child. The root of an S3 bucket is the empty text.
QString joinRemotePath(const QString &folder, const QString &name);
// All before the last "/"; "/" for what lies in the root of a server.
QString remoteFolderOf(const QString &path);
QString remoteNameOf(const QString &path);

// The name under which a file of a server is stored on this device. Throws StorageError for names
// that would lead out of the chosen folder.
QString localNameFor(const QString &remoteName);

// Throws StorageError for paths that would end a command and begin another.
void refuseLineBreaks(const QString &path);

// The name under which a file lies in its folder until it is complete.
QString partNameOf(const QString &transferId);
// Where a file waits for the one that replaces it, on servers that rename over none. Any later
// upload to the name finds it there.
QString asideNameOf(const QString &name);
// For the user, when nobody knows whether the file is back in its place.
QString whereIsTheFile(const QString &name);

// Folders first, then by name without case.
void sortEntries(QList<RemoteEntry> &entries);
