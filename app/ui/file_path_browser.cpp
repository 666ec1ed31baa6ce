/*
 * Runs the choice of a path from the system's dialog to the signal picked(). browse() starts the
 * flow run(), which builds a request from the properties, awaits the picker and checks the answer.
 * Opening and saving part there: a file to open must have an allowed extension, while a path to
 * save to is completed with one. A failure is told in a dialog; a choice that was cancelled or
 * refused emits nothing.
 */
#include "ui/file_path_browser.h"

#include "flow/flow.h"
#include "platform/typed_path.h"
#include "ui/dialog_service.h"
#include "ui/file_paths.h"
#include "ui/file_picker.h"
#include "ui/snack_bar.h"
#include "ui/translator.h"

#include <QQmlEngine>

using namespace Qt::StringLiterals;

QString FilePathBrowser::fileName(const QString &path)
{
    return fileNameOfPath(path);
}

QString FilePathBrowser::withExtension(const QString &path, const QString &extension)
{
    // Without the leading colons the method would call itself without end.
    return ::withExtension(path, extension);
}

void FilePathBrowser::browse(const QString &currentPath)
{
    startFlow("Browsing for a file failed", run(currentPath));
}

QString FilePathBrowser::suggestedName(const QString &currentPath) const
{
    // "/tmp/dump.sql" suggests "dump.sql". A path that is empty or ends in a separator has no
    // name, and the defaults follow.
    const QString name = fileNameOfPath(currentPath.trimmed());
    if (!name.isEmpty())
        return name;
    if (!m_defaultName.isEmpty())
        return m_defaultName;
    return u"export."_s + m_extensions.value(0, u"sql"_s);
}

static QString wrongFormatText(const Translator &texts, QStringList extensions)
{
    // The empty entry, which allows files without extension, would show as a gap between two
    // commas.
    extensions.removeAll(QString());
    return texts.translate(u"invalid_file_format"_s, {{u"formats"_s, extensions.join(u", "_s)}});
}

FileDialogRequest FilePathBrowser::request(const QString &currentPath) const
{
    FileDialogRequest request;
    request.mode = m_saving ? FileDialogRequest::SaveFile : FileDialogRequest::OpenFile;
    request.title = m_title;
    request.extensions = m_extensions;
    request.usualFolder = typedPath(m_usualFolder);
    if (m_saving)
        request.suggestedPath = suggestedName(currentPath);
    return request;
}

// The path is taken by value because the flow goes on after browse() has returned, when a
// reference could be dangling.
QCoro::Task<void> FilePathBrowser::run(QString currentPath)
{
    QQmlEngine *engine = qmlEngine(this);
    auto *dialogs = engineObject<DialogService>(engine);
    const auto *texts = engineObject<Translator>(engine);
    auto *picker = engineObject<FilePicker>(engine);

    const FileDialogAnswer answer = co_await whileAlive(this, picker->pick(request(currentPath)));
    if (!answer.error.isEmpty()) {
        const DialogQuestion report = fileDialogFailure(*texts, answer.error);
        co_await dialogs->ask(report);
        co_return;
    }
    const QString path = answer.paths.value(0);
    if (path.isEmpty())
        co_return;

    if (!m_saving) {
        if (hasAllowedExtension(path, m_extensions))
            Q_EMIT picked(path);
        else
            engineObject<SnackBar>(engine)->show(wrongFormatText(*texts, m_extensions),
                                                 SnackBar::Danger);
        co_return;
    }

    const QString complete = withAllowedExtension(path, m_extensions);
    // The system has asked about the name as it was typed, not about the completed one.
    if (complete != path) {
        // With "sql" allowed, "dump" becomes "dump.sql", which may exist although "dump" does not.
        const bool agreed = co_await whileAlive(this, mayReplaceFile(dialogs, texts, complete));
        if (!agreed)
            co_return;
    }
    Q_EMIT picked(complete);
}
