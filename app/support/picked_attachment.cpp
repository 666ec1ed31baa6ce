/*
 * Lets the user pick one file for a support ticket and uploads it on demand. choose() checks name
 * and size before it takes the file over, so a refused pick leaves the earlier one in place.
 * remove() may come during an upload: it cancels the token that upload() has copied, and upload()
 * then throws AttachmentRemoved.
 */
#include "support/picked_attachment.h"

#include "account/auth_session_controller.h"
#include "flow/flow.h"
#include "flow/on_worker.h"
#include "support/support_attachment_uploader.h"
#include "support/support_rules.h"
#include "ui/ui_holders.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;

PickedAttachment::PickedAttachment(const SupportServices &services, QObject *parent)
    : QObject(parent)
    , m_services(services)
{ }

PickedAttachment::~PickedAttachment()
{
    m_cancel.cancel();
}

// The size always shows in KB with one decimal: 1536 bytes read as 1.5 KB.
QString PickedAttachment::details() const
{
    return QString::number(double(m_size) / 1024, 'f', 1) + u" KB · "_s
        + extensionOf(m_name).toUpper() + u" File"_s;
}

bool PickedAttachment::isImage() const
{
    return isImageFileName(m_name);
}

void PickedAttachment::pick()
{
    if (!m_isUploading)
        startFlow("Picking an attachment failed", choose());
}

QCoro::Task<void> PickedAttachment::choose()
{
    UiHolders &ui = m_services.account.ui();
    const FileDialogRequest request{FileDialogRequest::OpenFile, u"Attachment"_s};
    const FileDialogAnswer answer = co_await whileAlive(this, ui.filePicker.pick(request));
    if (!answer.error.isEmpty()) {
        ui.snackBar.show(u"Failed to pick file: "_s + answer.error, SnackBar::Danger);
        co_return;
    }
    if (answer.paths.isEmpty() || m_isUploading)
        co_return;
    const QString path = answer.paths.first();
    const QString name = path.section(u'/', -1);
    if (!isAllowedAttachment(name)) {
        ui.snackBar.show(u"Invalid file format. Allowed formats: jpg, jpeg, png, gif, txt"_s,
                         SnackBar::Danger);
        co_return;
    }
    // A folder or an unreadable file gives -1, which keeps it apart from an empty file, whose size
    // of 0 is accepted.
    const auto readSize = [path]() -> qint64 {
        const QFileInfo file(path);
        return file.isFile() && file.isReadable() ? file.size() : -1;
    };
    const qint64 size = co_await whileAlive(this, onOwnThread(readSize));
    if (size < 0) {
        ui.snackBar.show(u"Failed to pick file: it cannot be read."_s, SnackBar::Danger);
        co_return;
    }
    // An upload may have begun while the size was read, and its file must not be exchanged under
    // it. The fields are set together after the last wait, so nobody sees half a pick.
    if (m_isUploading)
        co_return;
    m_path = path;
    m_name = name;
    m_size = size;
    Q_EMIT changed();
}

void PickedAttachment::remove()
{
    m_cancel.cancel();
    // A cancelled token would stop the next upload too, so that one gets a new token.
    m_cancel = CancelToken();
    m_path.clear();
    m_name.clear();
    m_isUploading = false;
    Q_EMIT changed();
}

QCoro::Task<QJsonValue> PickedAttachment::upload()
{
    if (!isPicked())
        co_return QJsonValue();
    m_isUploading = true;
    Q_EMIT changed();
    const CancelToken cancel = m_cancel;
    const QString address
        = co_await whileAlive(this, m_services.uploader.upload(m_path, m_name, cancel));
    // This comes before the flag is touched: remove() has already reset it, and by now it may
    // belong to a newer upload.
    if (cancel.isCancelled())
        throw AttachmentRemoved();
    m_isUploading = false;
    Q_EMIT changed();
    if (address.isEmpty())
        throw BackendError(BackendError::Refused, u"Failed to upload attachment."_s);
    co_return QJsonValue(address);
}
