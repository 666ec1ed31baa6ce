/*
 * Turns the callback of the system's dialogs into a task to await; where there are no dialogs, the
 * error is given before the waiting starts.
 */
#include "ui/file_picker.h"

#include "flow/answer.h"

using namespace Qt::StringLiterals;

FilePicker::FilePicker(FileDialogs *dialogs, QObject *parent)
    : QObject(parent)
    , m_dialogs(dialogs)
{ }

QCoro::Task<FileDialogAnswer> FilePicker::pick(FileDialogRequest request)
{
    const Answer<FileDialogAnswer> answer;
    if (m_dialogs)
        m_dialogs->show(request, [answer](const FileDialogAnswer &given) { answer.give(given); });
    else
        answer.give({.error = u"This machine offers no file dialog."_s});
    return answer.wait();
}
