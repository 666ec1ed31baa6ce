#pragma once

#include <QCoroTask>
#include <QStringList>

class DialogService;
class Translator;
struct DialogQuestion;

// The last piece of a path, whichever system wrote it.
QString fileNameOfPath(const QString &path);

// Whether the path ends with one of the extensions, which are written without a dot. An empty one
// stands for a file without extension, as private keys often are. An empty list takes any file.
bool hasAllowedExtension(const QString &path, const QStringList &extensions);

// The path to save to: one without an allowed extension gets the first of the list.
QString withAllowedExtension(const QString &path, const QStringList &extensions);

// The path with this ending in place of its own.
QString withExtension(const QString &path, const QString &extension);

// Asks before a file is replaced. True when there is none or the user agreed.
QCoro::Task<bool> mayReplaceFile(DialogService *dialogs, const Translator *texts, QString path);

// Tells why the system's dialog for files or folders could not be shown.
DialogQuestion fileDialogFailure(const Translator &texts, const QString &error);
