/*
 * Carries out what the user asks for in the file browser: making folders, uploading, downloading
 * and deleting. Transfers take one path: pick files or a folder, list the items, look which
 * destinations are taken, ask about replacing, then hand the items to the queue. Disk work goes to
 * a worker and server work through the browser's connection, while dialogs and the browser's state
 * stay with the coroutines. A StorageError is kept until the busy state or the progress dialog has
 * ended, then shown in the snack bar unless it is a cancellation.
 */
#include "storage/browser/file_browser_actions.h"

#include "flow/flow.h"
#include "flow/on_worker.h"
#include "storage/adapters/remote_names.h"
#include "storage/browser/taken_places.h"
#include "storage/transfers/transfer_queue.h"
#include "ui/counted.h"
#include "ui/module_file.h"
#include "ui/one_line.h"
#include "ui/ui_holders.h"

#include <QDir>
#include <QFileInfo>

using namespace Qt::StringLiterals;

// The dialog that stays open while files are looked for. Its "Cancel" ends that.
class FileBrowserActions::Preparing
{
public:
    Preparing(DialogService &dialogs, const QString &text)
    {
        // The flow gets copies of both tokens, which share their state with these, so it can
        // finish after this object is gone.
        startFlow("Showing the progress failed", show(dialogs, text, m_done, m_stop));
    }
    // Closes the dialog on each way out of the scope, also when an exception passes through.
    ~Preparing() { m_done.cancel(); }
    // A copy would cancel m_done at its own end and close the dialog while the work still runs.
    Preparing(const Preparing &) = delete;
    Preparing &operator=(const Preparing &) = delete;

    const CancelToken &stop() const { return m_stop; }

private:
    static QCoro::Task<void> show(DialogService &dialogs, QString text, CancelToken done,
                                  CancelToken stop)
    {
        // Without a window the work goes on unseen; returning here must not cancel `stop`.
        if (!dialogs.hasWindow())
            co_return;
        const QVariantMap properties{{u"title"_s, text}};
        auto shown = dialogs.open(moduleFile(u"Storage", u"PreparingDialog"), properties, done);
        co_await std::move(shown);
        // The dialog has ended although the work has not: the user closed it, so the work is told
        // to stop.
        if (!done.isCancelled())
            stop.cancel();
    }

    const CancelToken m_done;
    const CancelToken m_stop;
};

FileBrowserActions::FileBrowserActions(FileBrowserState &browser, TransferQueue &queue,
                                       UiHolders &ui)
    : m_browser(browser)
    , m_queue(queue)
    , m_ui(ui)
{ }

void FileBrowserActions::showFailure(const QString &text)
{
    m_ui.snackBar.show(text, SnackBar::Danger);
}

void FileBrowserActions::showFailure(const QString &what, const std::optional<StorageError> &error)
{
    // A cancellation is what the user wanted, so it passes without a message, as does an absent
    // error.
    if (error && error->kind != StorageError::Cancelled)
        showFailure(what + error->text());
}

// New folder

void FileBrowserActions::createFolder()
{
    startFlow("Creating a folder failed", askAndCreateFolder());
}

QCoro::Task<void> FileBrowserActions::askAndCreateFolder()
{
    auto asked = m_ui.dialogs.open(moduleFile(u"Storage", u"NewFolderDialog"));
    const QVariant answer = co_await whileAlive(this, std::move(asked));
    const QString name = answer.toString();
    // A dismissed dialog gives an invalid answer, which reads as an empty name and ends here too.
    // Trimming serves this check alone; the name keeps its spaces.
    if (name.trimmed().isEmpty())
        co_return;
    const QString path = joinRemotePath(m_browser.currentPath(), name);
    std::optional<StorageError> failure;
    m_browser.setChanging(true);
    try {
        // The overload without a token sends the change once, even when the connection is lost.
        auto creating = m_browser.connection().run(
            [path](StorageAdapter &store) { store.createFolder(path); });
        co_await whileAlive(this, std::move(creating));
    } catch (const StorageError &error) {
        failure = error;
    }
    m_browser.setChanging(false);
    // After a cancellation the folder is loaded again as after a success, because the server may
    // have made the new one before the answer was given up.
    if (failure && failure->kind != StorageError::Cancelled)
        showFailure(u"Failed to create folder: "_s + failure->text());
    else
        m_browser.loadFolder();
}

static qsizetype waitingIn(const QList<TransferItem> &items)
{
    // Items that are not pending go into the queue as well, but the message does not count them.
    return std::ranges::count_if(items, &TransferItem::isPending);
}

// Uploads

void FileBrowserActions::uploadFiles()
{
    startFlow("Uploading files failed", pickAndUploadFiles());
}

QCoro::Task<void> FileBrowserActions::pickAndUploadFiles()
{
    const FileDialogRequest request{FileDialogRequest::OpenFiles, u"Upload Files"_s};
    const FileDialogAnswer picked = co_await whileAlive(this, m_ui.filePicker.pick(request));
    if (!picked.error.isEmpty())
        showFailure(picked.error);
    // The paths decide, not the error: a dismissed picker brings neither, and ends here without a
    // word.
    if (picked.paths.isEmpty())
        co_return;
    // The current folder is captured now, so the files go where the user picked them for, even if
    // another folder is shown by the time the worker is done. QFileInfo reads the disk, hence the
    // worker.
    const auto makeItems = [paths = picked.paths, folder = m_browser.currentPath()] {
        QList<TransferItem> items;
        for (const QString &path : paths) {
            const QFileInfo file(path);
            const QString destination = joinRemotePath(folder, file.fileName());
            items.append(TransferItem::make(TransferType::upload, path, destination));
            items.last().totalBytes = file.size();
        }
        return items;
    };
    const QList<TransferItem> items = co_await whileAlive(this, onWorker(makeItems));
    std::optional<StorageError> failure;
    QSet<QString> taken;
    m_browser.setChanging(true); // so that a silent server can be given up
    try {
        taken = co_await whileAlive(this, takenRemotePaths(items, m_browser.connection().stop()));
    } catch (const StorageError &error) {
        failure = error;
    }
    m_browser.setChanging(false);
    showFailure(u"Failed to prepare upload: "_s, failure);
    // Needed besides the message: a cancellation shows nothing, yet nothing may be queued after
    // it.
    if (failure)
        co_return;
    const auto chosen = co_await whileAlive(this, askToReplace(items, taken));
    // No value means that the question was dismissed, an empty list that each file was skipped.
    // Neither queues anything.
    if (chosen && !chosen->isEmpty()) {
        m_queue.enqueueAll(*chosen);
        tellOfQueued(counted(waitingIn(*chosen), u"file"_s) + u" for upload"_s);
    }
}

void FileBrowserActions::uploadFolder()
{
    startFlow("Uploading a folder failed", pickAndUploadFolder());
}

QCoro::Task<QString> FileBrowserActions::chooseFolder(QString title)
{
    const FileDialogRequest request{FileDialogRequest::Folder, title};
    const FileDialogAnswer picked = co_await whileAlive(this, m_ui.filePicker.pick(request));
    if (!picked.error.isEmpty())
        showFailure(picked.error);
    // value(0) is an empty string when nothing was picked, which callers take as the sign to stop.
    co_return picked.paths.value(0);
}

QCoro::Task<void> FileBrowserActions::pickAndUploadFolder()
{
    const QString folder = co_await chooseFolder(u"Upload Folder"_s);
    if (folder.isEmpty())
        co_return;
    std::optional<StorageError> failure;
    try {
        co_await prepareFolderUpload(folder);
    } catch (const StorageError &error) {
        failure = error;
    }
    showFailure(u"Failed to prepare upload: "_s, failure);
}

// The walk first, then the question, then all items at once: half a folder must not pass for the
// whole.
QCoro::Task<void> FileBrowserActions::prepareFolderUpload(QString folder)
{
    // The picked folder itself is kept as a level: "photos", uploaded while "/docs" is shown, goes
    // to "/docs/photos".
    const QString target = joinRemotePath(m_browser.currentPath(), QFileInfo(folder).fileName());
    FolderWalk walk;
    QSet<QString> taken;
    {
        // Lives only to the end of this block, so the dialog is told to close before the question
        // about replacing opens.
        const Preparing preparing(m_ui.dialogs, u"Preparing folder upload..."_s);
        const CancelToken stop = preparing.stop();
        using Walked = std::pair<FolderWalk, std::optional<StorageError>>;
        // A StorageError comes back from the worker as a value beside the walk, and is thrown
        // again once the coroutine goes on.
        const auto look = [folder, target, stop]() -> Walked {
            try {
                return {walkLocalFolder(folder, target, stop), {}};
            } catch (const StorageError &error) {
                return {{}, error};
            }
        };
        const Walked walked = co_await whileAlive(this, onWorker(look));
        if (walked.second)
            throw *walked.second;
        walk = walked.first;
        // The same token serves the walk and this look at the server, so one "Cancel" ends
        // whichever is running.
        taken = co_await whileAlive(this, takenRemotePaths(walk.items, stop));
    }
    const auto chosen = co_await whileAlive(this, askToReplace(walk.items, taken));
    // Only a dismissed question ends it here. When each file is skipped, or the folder holds none,
    // the folders are still made on the server.
    if (!chosen)
        co_return;
    {
        const Preparing preparing(m_ui.dialogs, u"Preparing folder upload..."_s);
        // The folders come before the queue gets the items, since the uploads go into them. This
        // overload may run the step again on a new connection, which does no harm: folders made
        // the first time are passed over by createFolderIfMissing().
        auto creating = m_browser.connection().run(
            [folders = walk.folders, stop = preparing.stop()](StorageAdapter &store) {
                for (const QString &path : folders) {
                    throwIfCancelled(stop);
                    store.createFolderIfMissing(path);
                }
            },
            preparing.stop());
        co_await whileAlive(this, std::move(creating));
    }
    m_queue.enqueueAll(*chosen);
    m_browser.loadFolder();
    if (walk.items.isEmpty())
        m_ui.snackBar.show(u"No files found in selected folder."_s);
    else
        tellOfQueued(counted(waitingIn(*chosen), u"file"_s) + u" for upload"_s, walk.linksLeftOut);
}

// Downloads

void FileBrowserActions::open(int row)
{
    const auto entry = m_browser.entryAt(row);
    // Selection mode comes first: a folder is then marked like a file instead of being opened.
    if (m_browser.isSelectionMode())
        m_browser.toggleSelected(row);
    else if (entry && entry->isDirectory)
        m_browser.navigateTo(entry->path);
    else
        downloadEntry(row);
}

void FileBrowserActions::downloadKept(const QVariant &entry)
{
    // An invalid value holds no entry, so there is nothing to download.
    if (entry.isValid()) {
        startFlow(
            "Downloading failed",
            pickAndDownload({entry.value<RemoteEntry>()}, u"Failed to download folder: "_s, false));
    }
}

void FileBrowserActions::downloadSelected()
{
    const QList<RemoteEntry> entries = m_browser.selectedEntries();
    if (!entries.isEmpty()) {
        startFlow("Downloading failed",
                  pickAndDownload(entries, u"Failed to prepare downloads: "_s, true));
    }
}

// Runs on the connection's thread and gathers the whole selection in one walk, so that there is a
// single question and a single message for it.
static void addDownloads(StorageAdapter &store, const QList<RemoteEntry> &entries,
                         const QString &localFolder, const CancelToken &stop, FolderWalk &walk)
{
    for (const RemoteEntry &entry : entries) {
        if (entry.isDirectory)
            walkRemoteFolder(store, entry, localFolder, stop, walk);
        else
            walk.items.append(downloadOf(entry, localFolder));
    }
}

// Answers the first that cannot be made.
static QString makeFolders(const QStringList &folders)
{
    // Stops at the first failure, so later folders are not tried. mkpath() also makes missing
    // parents and is content with a folder that exists.
    const auto missing = std::ranges::find_if_not(
        folders, [](const QString &folder) { return QDir().mkpath(folder); });
    return missing == folders.cend() ? QString() : *missing;
}

QCoro::Task<void> FileBrowserActions::pickAndDownload(QList<RemoteEntry> entries,
                                                      QString failureText, bool isBulk)
{
    const QString folder = co_await chooseFolder(u"Select Download Folder"_s);
    if (folder.isEmpty())
        co_return;
    // Only now, so that a dismissed picker leaves the selection as it was. The entries are a copy
    // and outlast it.
    if (isBulk)
        m_browser.setSelectionMode(false);
    std::optional<StorageError> failure;
    try {
        FolderWalk walk;
        // Only folders have to be walked on the server; for files alone the entries already say
        // enough, and no connection is needed.
        const bool hasFolders = std::ranges::any_of(entries, &RemoteEntry::isDirectory);
        if (hasFolders) {
            const Preparing preparing(m_ui.dialogs,
                                      isBulk ? u"Preparing downloads..."_s
                                             : u"Scanning remote folder..."_s);
            auto walking = m_browser.connection().run(
                [entries, folder, stop = preparing.stop()](StorageAdapter &store) {
                    // A walk of its own for each run: the step may be repeated after a lost
                    // connection, and one kept outside would then hold the first entries twice.
                    FolderWalk walk;
                    addDownloads(store, entries, folder, stop, walk);
                    return walk;
                },
                preparing.stop());
            walk = co_await whileAlive(this, std::move(walking));
        } else {
            const auto list = [entries, folder] {
                QList<TransferItem> items;
                for (const RemoteEntry &entry : entries)
                    items.append(downloadOf(entry, folder));
                return items;
            };
            walk.items = co_await whileAlive(this, onWorker(list));
        }
        const auto look = [items = walk.items] { return takenLocalPaths(items); };
        const QSet<QString> taken = co_await whileAlive(this, onWorker(look));
        const auto chosen = co_await whileAlive(this, askToReplace(walk.items, taken));
        // Skipping each file ends it before a folder is made. A walk that found no files goes on,
        // so that empty folders are still made on the disk.
        if (!chosen || (chosen->isEmpty() && !walk.items.isEmpty()))
            co_return;
        m_queue.enqueueAll(*chosen);
        const auto make = [folders = walk.folders] { return makeFolders(folders); };
        const QString missing = co_await whileAlive(this, onWorker(make));
        // Thrown here to reach the catch below, which puts the action's own failure text in front.
        if (!missing.isEmpty())
            throw StorageError(u"%1 cannot be made"_s.arg(onOneLine(missing)));
        if (walk.items.isEmpty())
            m_ui.snackBar.show(u"No files found in selected folder."_s);
        else if (!isBulk && !hasFolders)
            tellOfQueued(u"download of \"%1\""_s.arg(onOneLine(entries.first().name)));
        else
            tellOfQueued(counted(waitingIn(*chosen), u"file"_s) + u" for download"_s,
                         walk.linksLeftOut);
    } catch (const StorageError &error) {
        failure = error;
    }
    showFailure(failureText, failure);
}

// Questions before something is replaced

QCoro::Task<QSet<QString>> FileBrowserActions::takenRemotePaths(QList<TransferItem> items,
                                                                CancelToken stop)
{
    // The token is given twice: the step looks at it while it works, and run() ends the connection
    // with it, which frees a step that waits for a silent server. The current path is read here,
    // before the step moves to the other thread.
    auto looking = m_browser.connection().run(
        [items, stop, shown = m_browser.currentPath()](StorageAdapter &store) {
            // The leading :: picks the free function; without it the name would mean this member.
            return ::takenRemotePaths(store, items, shown, stop);
        },
        stop);
    co_return co_await whileAlive(this, std::move(looking));
}

// Neither choice is 0, which is what toInt() gives for a value that holds no number.
enum ReplaceChoice { SkipExisting = 1, ReplaceAll };

static DialogQuestion replaceQuestion(qsizetype count, const FreeItems &free)
{
    DialogQuestion question;
    question.title = u"Replace Files?"_s;
    const QString example = onOneLine(free.exampleOfTaken);
    // The question comes only when something is taken, so a single file must be the taken one.
    // With 5 files of which 2 are free, the text says "3 of 5". All values go into one arg() call,
    // so a "%1" in a file name is not filled in.
    question.text = count == 1
        ? example + u" exists already."_s
        : u"%1 of %2 files exist already, %3 among them."_s.arg(
            QString::number(count - free.items.size()), QString::number(count), example);
    question.actions = {{u"Cancel"_s, {}, DialogAction::Dismiss},
                        {u"Skip Existing"_s, SkipExisting, DialogAction::Plain},
                        {u"Replace"_s, ReplaceAll, DialogAction::Destructive}};
    return question;
}

QCoro::Task<std::optional<QList<TransferItem>>>
FileBrowserActions::askToReplace(QList<TransferItem> items, QSet<QString> taken)
{
    // Noted before the waits below, to be compared after the question: the profile may be edited
    // while the dialog is open.
    const QString server = m_browser.connection().server();
    for (TransferItem &item : items) {
        item.server = server;
        item.hostId = m_browser.host().id;
        item.hostDisplayName = m_browser.host().displayName;
    }
    // The queue's items are copied here, so the worker does not touch the queue itself.
    const auto look
        = [items, taken, queued = m_queue.items()] { return freeOf(items, taken, queued); };
    const FreeItems free = co_await whileAlive(this, onWorker(look));
    // Nothing is taken, so there is nothing to ask. An empty list takes this way too.
    if (free.items.size() == items.size())
        co_return items;
    auto asked = m_ui.dialogs.ask(replaceQuestion(items.size(), free));
    const QVariant choice = co_await whileAlive(this, std::move(asked));
    // Dismissed, which callers must tell from the empty list that "Skip Existing" may give.
    if (!choice.isValid())
        co_return std::nullopt;
    // The items carry the old server and were checked against it, so the answer no longer fits.
    if (server != m_browser.connection().server()) {
        showFailure(u"Nothing was sent: the profile leads to another server now."_s);
        co_return std::nullopt;
    }
    if (choice.toInt() == SkipExisting)
        co_return free.items;
    co_return items;
}

void FileBrowserActions::tellOfQueued(const QString &what, int linksLeftOut)
{
    QString text = u"Enqueued "_s + what
        + u". Check progress in Transfer Queue. Do not close the app or the process will be "
          "cancelled."_s;
    if (linksLeftOut > 0)
        text += linksLeftOut == 1 ? u" 1 link to a folder was left out."_s
                                  : u" %1 links to folders were left out."_s.arg(linksLeftOut);
    m_ui.snackBar.show(text);
}

// Deleting

void FileBrowserActions::deleteKept(const QVariant &kept)
{
    if (!kept.isValid())
        return;
    const auto entry = kept.value<RemoteEntry>();
    // A link to a folder counts as a directory too, but deleting takes away just the link, so the
    // question speaks of a file.
    const bool isFolder = entry.isDirectory && !entry.isLink;
    startFlow("Deleting failed",
              askAndDelete({entry}, isFolder ? u"Delete Folder?"_s : u"Delete File?"_s,
                           u"Are you sure you want to delete \"%1\"?"_s.arg(onOneLine(entry.name)),
                           u"Failed to delete: "_s));
}

void FileBrowserActions::deleteSelected()
{
    const QList<RemoteEntry> entries = m_browser.selectedEntries();
    if (entries.isEmpty() || m_browser.isLoading()) // they may be on their way out already
        return;
    startFlow("Deleting failed",
              askAndDelete(
                  entries, u"Delete Selected Items?"_s,
                  u"Are you sure you want to delete the %1 selected items?"_s.arg(entries.size()),
                  u"Failed to delete selected: "_s));
}

QCoro::Task<void> FileBrowserActions::askAndDelete(QList<RemoteEntry> entries, QString title,
                                                   QString text, QString failureText)
{
    // Also cancelled when the profile leads to another server while the question is open.
    const CancelToken stop = m_browser.connection().stop();
    const bool isSure = co_await whileAlive(
        this, m_ui.dialogs.confirm(title, text, u"Delete"_s, DialogAction::Destructive));
    if (!isSure)
        co_return;
    std::optional<StorageError> failure;
    m_browser.setChanging(true);
    try {
        for (const RemoteEntry &entry : std::as_const(entries)) {
            // cancel() ends just the step that is running. Without this check the next run() would
            // connect again and go on deleting.
            if (stop.isCancelled())
                break;
            auto deleting = m_browser.connection().run(
                [entry](StorageAdapter &store) { store.deletePath(entry); });
            co_await whileAlive(this, std::move(deleting));
            // One by one, so that after a failure the rest stays selected: if the third of five
            // fails, the first two are deselected and three remain.
            m_browser.deselect(entry.path);
        }
    } catch (const StorageError &error) {
        failure = error;
    }
    m_browser.setChanging(false);
    // Also after a failure or a cancellation, since some entries may be gone already.
    m_browser.loadFolder();
    showFailure(failureText, failure);
}

void FileBrowserActions::openTransferQueue()
{
    startFlow("Showing the transfers failed", showTransferQueue());
}

QCoro::Task<void> FileBrowserActions::showTransferQueue()
{
    auto shown = m_ui.pages.push(moduleFile(u"Storage", u"TransferQueueScreen"));
    co_await whileAlive(this, std::move(shown));
    // Uploads may have finished while the queue was shown, so the listing may be out of date.
    m_browser.loadFolder();
}
