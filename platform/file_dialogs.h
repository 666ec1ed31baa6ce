#pragma once

#include "platform/platform_service.h"

#include <QStringList>

#include <functional>

struct FileDialogRequest
{
    enum Mode { OpenFile, OpenFiles, SaveFile, Folder };

    Mode mode = OpenFile;
    QString title;
    // Without the dot. They are offered as a filter beside "All files"; an empty one stands for
    // files without extension.
    QStringList extensions;
    // A name or a whole path that the dialog starts with.
    QString suggestedPath;
    // Where the dialog begins if it is there; else that is where the last one ended.
    QString usualFolder;
};

struct FileDialogAnswer
{
    QStringList paths; // empty when the user cancelled
    QString error; // why no dialog could be shown
};

// The system's dialogs for files and folders. They never block: the answer comes later, on the UI
// thread. A save dialog leaves the path as the user chose it and adds no extension.
class FileDialogs : public PlatformService
{
public:
    static constexpr auto key = "file-dialogs";

    virtual void show(const FileDialogRequest &request,
                      std::function<void(FileDialogAnswer)> answered)
        = 0;
    // Closes those that are open, as the user's "Cancel" does.
    virtual void cancelAll() = 0;
};
