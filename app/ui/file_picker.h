#pragma once

#include "platform/file_dialogs.h"
#include "ui/engine_objects.h"

#include <QCoroTask>
#include <QObject>

// Lets a flow await the system's file dialogs.
class FilePicker : public QObject
{
    Q_OBJECT

public:
    // Without dialogs every request is answered with an error.
    FilePicker(FileDialogs *dialogs, QObject *parent);

    QCoro::Task<FileDialogAnswer> pick(FileDialogRequest request);

private:
    FileDialogs *m_dialogs;
};
