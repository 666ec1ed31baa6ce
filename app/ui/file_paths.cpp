/*
 * Works on paths as plain text, and holds the questions that file dialogs share. Only
 * mayReplaceFile() touches the disk; the other path functions neither need the file to exist nor
 * change it.
 */
#include "ui/file_paths.h"

#include "flow/on_worker.h"
#include "ui/dialog_service.h"
#include "ui/translator.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;

QString fileNameOfPath(const QString &path)
{
    // Without a separator both searches give -1, so the whole text is the name; after a trailing
    // separator the name is empty.
    return path.mid(qMax(path.lastIndexOf(u'/'), path.lastIndexOf(u'\\')) + 1);
}

bool hasAllowedExtension(const QString &path, const QStringList &extensions)
{
    if (extensions.isEmpty())
        return true;
    return std::any_of(extensions.begin(), extensions.end(), [&](const QString &extension) {
        if (extension.isEmpty())
            return !fileNameOfPath(path).contains(u'.');
        // The dot belongs to the comparison: "dump.SQL" passes for "sql", but "mysql" does not.
        return path.endsWith(u'.' + extension, Qt::CaseInsensitive);
    });
}

QString withAllowedExtension(const QString &path, const QStringList &extensions)
{
    if (hasAllowedExtension(path, extensions))
        return path;
    // The empty entry cannot be appended. If the list holds nothing else, the path stays as it is.
    const auto named = std::find_if(extensions.begin(), extensions.end(),
                                    [](const QString &extension) { return !extension.isEmpty(); });
    return named == extensions.end() ? path : path + u'.' + *named;
}

QString withExtension(const QString &path, const QString &extension)
{
    const QString trimmed = path.trimmed();
    // A dot in the name of a folder is none of ours, nor is the one of a hidden file.
    const qsizetype name = trimmed.lastIndexOf(u'/') + 1;
    const qsizetype dot = trimmed.lastIndexOf(u'.');
    // "/a/dump.tar.gz" with "sql" becomes "/a/dump.tar.sql". In "/a.b/dump" the last dot lies
    // before the name, and in "/a/.env" at its start, so both only gain an ending.
    return (dot > name ? trimmed.first(dot) : trimmed) + u'.' + extension;
}

QCoro::Task<bool> mayReplaceFile(DialogService *dialogs, const Translator *texts, QString path)
{
    const auto look = [path] { return QFileInfo::exists(path); };
    // The disk may be slow to answer, so it is asked away from the caller's thread.
    const bool isThere = co_await onOwnThread(look);
    if (!isThere)
        co_return true;
    QVariantMap values;
    values.insert(u"path"_s, path);
    const DialogQuestion question{
        .title = texts->translate(u"replace_file_title"_s),
        .text = texts->translate(u"replace_file_text"_s, values),
        .actions = {{texts->translate(u"cancel"_s), {}, DialogAction::Dismiss},
                    {texts->translate(u"replace"_s), true, DialogAction::Destructive}}};
    const QVariant answer = co_await dialogs->ask(question);
    // Only the replacing action carries true. The value of the cancelling one is empty and reads
    // as false.
    co_return answer.toBool();
}

DialogQuestion fileDialogFailure(const Translator &texts, const QString &error)
{
    return {.title = texts.translate(u"file_dialog_failed"_s),
            .text = error,
            .actions = {{texts.translate(u"ok"_s), {}, DialogAction::Main}}};
}
