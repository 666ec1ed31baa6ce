/*
 * Opens a local file with the system's program for it, or copies any other path to the clipboard;
 * the snack bar reports the copy and each failure, while a file that opens brings no message.
 */
#include "storage/transfers/transfer_targets.h"

#include "flow/flow.h"
#include "flow/on_worker.h"
#include "platform/url_launcher.h"
#include "ui/one_line.h"
#include "ui/snack_bar.h"

#include <QClipboard>
#include <QFileInfo>
#include <QGuiApplication>

using namespace Qt::StringLiterals;

void TransferTargets::open(const QString &path, bool isLocalFile)
{
    if (isLocalFile)
        return startFlow("Opening a file failed", openFile(path));
    QGuiApplication::clipboard()->setText(path);
    m_snackBar.show(u"Path copied to clipboard: "_s + onOneLine(path));
}

QCoro::Task<void> TransferTargets::openFile(QString path)
{
    // Holds its own copy of the path, since it runs on a worker.
    const auto look = [path] { return QFileInfo::exists(path); };
    const bool exists = co_await whileAlive(this, onWorker(look));
    // A null launcher ends in the same message as one that fails.
    if (!exists)
        m_snackBar.show(u"File does not exist: "_s + onOneLine(path));
    else if (!m_launcher || !m_launcher->open(QUrl::fromLocalFile(path)))
        m_snackBar.show(u"Could not open file: the system has no program for it"_s);
}
