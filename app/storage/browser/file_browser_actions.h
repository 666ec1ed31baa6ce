#pragma once

#include "storage/browser/file_browser_state.h"
#include "storage/browser/folder_walk.h"

#include <QCoroTask>
#include <QObject>
#include <QtQml/qqmlregistration.h>

class TransferQueue;
struct UiHolders;

// What the user does with the files of a browser. Folders are made and deleted at once; uploads and
// downloads go to the queue, after one question when they would replace something.
class FileBrowserActions : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("FileBrowsers has them")

public:
    FileBrowserActions(FileBrowserState &browser, TransferQueue &queue, UiHolders &ui);

    Q_INVOKABLE void createFolder();
    Q_INVOKABLE void uploadFiles();
    Q_INVOKABLE void uploadFolder();
    // Enters a folder, downloads a file.
    Q_INVOKABLE void open(int row);
    Q_INVOKABLE void downloadEntry(int row) { downloadKept(m_browser.keptEntry(row)); }
    Q_INVOKABLE void downloadKept(const QVariant &entry);
    Q_INVOKABLE void downloadSelected();
    Q_INVOKABLE void deleteEntry(int row) { deleteKept(m_browser.keptEntry(row)); }
    Q_INVOKABLE void deleteKept(const QVariant &entry);
    Q_INVOKABLE void deleteSelected();
    Q_INVOKABLE void openTransferQueue();

private:
    class Preparing;

    QCoro::Task<void> askAndCreateFolder();
    QCoro::Task<void> pickAndUploadFiles();
    QCoro::Task<void> pickAndUploadFolder();
    QCoro::Task<void> prepareFolderUpload(QString folder);
    QCoro::Task<void> pickAndDownload(QList<RemoteEntry> entries, QString failureText, bool isBulk);
    QCoro::Task<void> askAndDelete(QList<RemoteEntry> entries, QString title, QString text,
                                   QString failureText);
    QCoro::Task<void> showTransferQueue();

    QCoro::Task<QString> chooseFolder(QString title);
    QCoro::Task<QSet<QString>> takenRemotePaths(QList<TransferItem> items, CancelToken stop);
    // What is left to be queued; none when the user cancelled.
    QCoro::Task<std::optional<QList<TransferItem>>> askToReplace(QList<TransferItem> items,
                                                                 QSet<QString> taken);
    void tellOfQueued(const QString &what, int linksLeftOut = 0);
    void showFailure(const QString &text);
    // What the user has ended is none.
    void showFailure(const QString &what, const std::optional<StorageError> &error);

    FileBrowserState &m_browser;
    TransferQueue &m_queue;
    UiHolders &m_ui;
};
