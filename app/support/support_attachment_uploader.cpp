/*
 * Builds the address and credentials of an S3 store from the environment and puts single files
 * there by a signed PUT. upload() copies what the work needs into an Upload and hands it to run()
 * on another thread, which hashes the file, sends it from its start and waits in an event loop of
 * its own. The hash has to come first, since the request is signed with it. A failed or cancelled
 * transfer comes back as an empty string.
 */
#include "support/support_attachment_uploader.h"

#include "flow/on_worker.h"
#include "platform/app_environment.h"
#include "platform/safe_address.h"
#include "support/support_log.h"
#include "support/support_rules.h"

#include <QCryptographicHash>
#include <QEventLoop>
#include <QFile>
#include <QNetworkAccessManager>
#include <QNetworkReply>
#include <QTimer>

using namespace Qt::StringLiterals;

std::optional<SupportStore> SupportStore::from(const AppEnvironment &environment)
{
    if (!environment.isLoaded())
        return std::nullopt;
    QStringList values;
    // The values are picked by their place in this list further down, so a change of the order has
    // to be made there too.
    for (const char *name : {"HOST", "BUCKET", "REGION", "KEY_ID", "SECRET"})
        values.append(
            environment.value(u"SUPPORT_STORE_"_s + QLatin1StringView(name)).value_or(QString()));
    // QString() equals an empty text as well, so a setting that is there but blank counts as
    // missing.
    if (values.contains(QString()))
        return std::nullopt;
    const QString &host = values[0];
    const QString &bucket = values[1];
    // A store on this machine gets the bucket as its path, another one gets it in front of the
    // host: "h.test" and "b" make "b.h.test".
    const bool isHere = host.startsWith(u"http://127.0.0.1:");
    const QUrl address(isHere ? host + u'/' + bucket : u"https://"_s + bucket + u'.' + host,
                       QUrl::StrictMode);
    // The path has to be just what was put together above. For a remote host a bucket "a/b" would
    // make "a" the host and leave a path, so it is turned down.
    if (isSafeOrHere(address) && address.path() == (isHere ? u'/' + bucket : QString()))
        return SupportStore{address, {values[3].toUtf8(), values[4].toUtf8(), values[2].toUtf8()}};
    qCWarning(supportLog,
              "SUPPORT_STORE_HOST and SUPPORT_STORE_BUCKET make no address: there are no "
              "attachments");
    return std::nullopt;
}

// What the thread of an upload needs.
struct Upload
{
    SupportStore store;
    QString path;
    QString fileName;
    std::chrono::milliseconds patience;
    CancelToken cancel;
};

// Reads pieces of 1 MiB, so that memory does not grow with the file and a cancel is noticed
// between two pieces. An empty file still has a hash; an empty result means a read error or a
// cancel.
static QByteArray hashOf(QFile &file, const CancelToken &cancel)
{
    QCryptographicHash hash(QCryptographicHash::Sha256);
    QByteArray piece(1 << 20, Qt::Uninitialized);
    while (!cancel.isCancelled()) {
        const qint64 size = file.read(piece.data(), piece.size());
        if (size < 0)
            return {};
        if (size == 0)
            return hash.result().toHex();
        hash.addData(QByteArrayView(piece).first(size));
    }
    return {};
}

static QNetworkRequest signedRequest(const Upload &upload, const QUrl &address,
                                     const QByteArray &hash)
{
    // The authority keeps the port, which the host name alone would drop.
    const QByteArray host = address.authority(QUrl::FullyEncoded).toLatin1();
    const S3Request wanted{"PUT", host, address.path().toUtf8(),
                           {},    hash, {{"x-amz-acl", "public-read"}}};
    QNetworkRequest request(address);
    const SignedS3Request proof
        = signS3Request(wanted, upload.store.credentials, QDateTime::currentDateTimeUtc());
    for (const QByteArray &line : proof.headers) {
        // Cut at the first ": ", so the value may hold further ones.
        const qsizetype colon = line.indexOf(": ");
        request.setRawHeader(line.first(colon), line.sliced(colon + 2));
    }
    request.setHeader(QNetworkRequest::ContentTypeHeader, attachmentContentType(upload.fileName));
    // The signature is for this host alone.
    request.setAttribute(QNetworkRequest::RedirectPolicyAttribute,
                         QNetworkRequest::ManualRedirectPolicy);
    request.setAttribute(QNetworkRequest::Http2AllowedAttribute, false);
    return request;
}

// Blocks its thread, so that neither a slow disk nor the size of the file is felt in the window.
static QString run(const Upload &upload)
{
    QFile file(upload.path);
    const QByteArray hash = file.open(QFile::ReadOnly) ? hashOf(file, upload.cancel) : QByteArray();
    // Hashing has read the file to its end; without going back the request would have nothing to
    // send.
    if (hash.isEmpty() || !file.seek(0)) {
        qCWarning(supportLog, "S3 Upload Exception: %ls", qUtf16Printable(file.errorString()));
        return {};
    }
    QUrl address = upload.store.address;
    address.setPath(
        address.path() + u'/'
        + attachmentKey(upload.fileName, QDateTime::currentDateTimeUtc(), QUuid::createUuid()));

    // Declared after the file, so that the manager and the reply it owns go before the file that
    // the reply reads from.
    QNetworkAccessManager network;
    QNetworkReply *reply = network.put(signedRequest(upload, address, hash), &file);
    QEventLoop loop;
    QObject::connect(reply, &QNetworkReply::finished, &loop, &QEventLoop::quit);
    // Qt's own time-out does not see that an upload goes on.
    QTimer silence;
    silence.setSingleShot(true);
    silence.callOnTimeout(reply, &QNetworkReply::abort);
    silence.start(upload.patience);
    // Each sign of progress starts the whole patience anew: with five minutes, an upload may last
    // an hour if no gap reaches five minutes.
    QObject::connect(reply, &QNetworkReply::uploadProgress, &silence,
                     [&silence] { silence.start(); });
    // The cancel may come from another thread, but a reply may only be touched on its own, so the
    // abort is queued for the loop below.
    const auto watch = upload.cancel.onCancel(
        [reply] { QMetaObject::invokeMethod(reply, &QNetworkReply::abort, Qt::QueuedConnection); });
    // A reply that has finished already sends no second signal, and the loop would never end.
    if (!reply->isFinished())
        loop.exec();

    const int status = reply->attribute(QNetworkRequest::HttpStatusCodeAttribute).toInt();
    if (status == 200 && reply->error() == QNetworkReply::NoError)
        return address.toString(QUrl::FullyEncoded);
    // Without an answer the attribute is empty and the status 0, which tells a refusal by the
    // store from a failure on the way.
    if (status > 0)
        qCWarning(supportLog, "S3 Upload Failed with status %d: %s", status,
                  reply->read(1000).constData());
    else if (!upload.cancel.isCancelled())
        qCWarning(supportLog, "S3 Upload Exception: %ls", qUtf16Printable(reply->errorString()));
    return {};
}

QCoro::Task<QString> SupportAttachmentUploader::upload(QString path, QString fileName,
                                                       CancelToken cancel) const
{
    if (!m_store)
        co_return QString();
    // Copied as a whole, so that a later setStore() or setPatience() does not touch an upload
    // under way.
    const Upload upload{*m_store, path, fileName, m_patience, cancel};
    const auto work = [upload] { return run(upload); };
    co_return co_await onOwnThread(work);
}
