/*
 * Keeps files in an S3 bucket through signed HTTP requests that share one connection. The
 * connection and the address are settled by connect(), which must come first because sign() builds
 * each URL from that address. Folders exist only as common beginnings of keys, or as empty objects
 * whose key ends in a slash. A request without an answer throws in run(), while each caller judges
 * the status of an answer itself.
 */
#include "storage/adapters/s3_storage_adapter.h"

#include "storage/adapters/local_file.h"
#include "storage/adapters/remote_names.h"

#include <openssl/evp.h>

using namespace Qt::StringLiterals;

static constexpr qsizetype longestErrorText = 64 * 1024;

// What the store says when it refuses; the XML stays as it is.
static QString textOf(const QByteArray &body)
{
    return QString::fromUtf8(body.first(std::min(body.size(), longestErrorText)));
}

[[noreturn]] static void fail(const char *operation, long status, const QByteArray &body = {})
{
    QString text = u"S3 %1 failed (%2)"_s.arg(QLatin1StringView(operation)).arg(status);
    if (!body.isEmpty())
        text += ": "_L1 + textOf(body);
    throw StorageError(text);
}

S3StorageAdapter::S3StorageAdapter(const StorageHost &host)
    : m_host(host)
    , m_credentials{host.readAccessKeyId().toUtf8(), host.readSecretAccessKey().toUtf8(),
                    host.readRegion().toUtf8()}
{ }

// The method always enters the signature, but only DELETE is set on the request here: GET is what
// curl does by default, and for a PUT the callers go on to request.upload().
void S3StorageAdapter::sign(CurlRequest &request, const QByteArray &method, const QString &key,
                            const QByteArray &payloadHash, const Query &query) const
{
    const SignedS3Request parts = signS3Request(
        {method, m_address.host.toUtf8(), bytesOfName(m_address.pathOf(key)), query, payloadHash},
        m_credentials, QDateTime::currentDateTimeUtc());
    request.set(CURLOPT_URL, (m_address.urlStart().toUtf8() + parts.path).constData());
    // Without this curl would shorten a key with "/../" or "/./" in it, and the URL would differ
    // from the signed path.
    request.set(CURLOPT_PATH_AS_IS, 1L);
    request.set(CURLOPT_PROTOCOLS_STR, "http,https");
    // An object stored in compressed form arrives as it is stored, not unpacked.
    request.set(CURLOPT_HTTP_CONTENT_DECODING, 0L);
    if (method == "DELETE")
        request.set(CURLOPT_CUSTOMREQUEST, "DELETE");
    for (const QByteArray &header : parts.headers)
        request.addHeader(header);
}

// The status of the answer. Throws when there is none.
long S3StorageAdapter::run(CurlRequest &request, const QString &operation) const
{
    const CURLcode code = request.run();
    if (code != CURLE_OK) {
        throw StorageError(u"S3 %1 failed: %2"_s.arg(operation, request.errorText(code)),
                           isLostConnection(code) ? StorageError::Lost : StorageError::Failed);
    }
    return request.status();
}

void S3StorageAdapter::connect(const StorageLink &link)
{
    if (m_credentials.accessKey.isEmpty() || m_credentials.secretKey.isEmpty())
        throw StorageError(u"S3: Access key and secret key are required"_s);
    if (m_host.readBucketName().isEmpty())
        throw StorageError(u"S3: Bucket name is required"_s);
    m_connection = std::make_unique<CurlConnection>(link);
    const S3Address first = s3AddressOf(m_host);
    const S3Address other = s3PathStyleAddressOf(m_host);
    try {
        tryAddress(first);
    } catch (const StorageError &error) {
        // A cancelled attempt is not followed by another, and with equal addresses the second
        // would only repeat the first.
        if (error.kind == StorageError::Cancelled || first == other)
            throw;
        try {
            tryAddress(other);
        } catch (const StorageError &) {
            // When both fail, the error of the suggested address is reported, not that of the
            // fallback.
            throw error;
        }
    }
}

// On a server that wants the bucket in the path, a key would name another bucket: only a list of
// this bucket proves the address.
void S3StorageAdapter::tryAddress(const S3Address &address)
{
    // This comes before the listing because sign() reads it. A store that leaves out the bucket's
    // name is accepted below.
    m_address = address;
    const QString bucket = listPage({}, {}).bucket;
    if (!bucket.isEmpty() && bucket != m_host.readBucketName())
        throw StorageError(u"S3: The server answers for the bucket \"%1\""_s.arg(bucket));
}

// Fetches one page. The delimiter makes the store fold all deeper keys into common prefixes, so
// only one level comes back. The query is a copy: what is added here does not reach the caller's,
// which carries the place to go on from.
S3ListingPage S3StorageAdapter::listPage(const QString &prefix, Query query)
{
    query.insert({{"list-type", "2"}, {"delimiter", "/"}, {"max-keys", "1000"}});
    if (!prefix.isEmpty())
        query.insert("prefix", bytesOfName(prefix));
    // Asks for plain keys first, and for encoded ones only if the answer held characters that XML
    // forbids. The second round returns or throws in any case, so the end of the loop is never
    // passed.
    for (const bool isEncoded : {false, true}) {
        if (isEncoded)
            query.insert("encoding-type", "url");
        CurlRequest request(*m_connection);
        sign(request, "GET", {}, sha256Hex({}), query);
        const long status = run(request, u"ListObjects"_s);
        if (status != 200)
            fail("ListObjects", status, request.body());
        const ReadS3Listing listing = readS3Listing(request.body(), prefix);
        if (listing.page)
            return *listing.page;
        if (!listing.hasBadCharacters || isEncoded) {
            throw StorageError(u"S3 ListObjects failed (200): %1: %2"_s.arg(
                listing.error, textOf(request.body().left(1000))));
        }
    }
    Q_UNREACHABLE();
}

// Makes "photos" into "photos/", since the bare word would also match "photos2/a.jpg". The empty
// path stays empty and stands for the whole bucket.
static QString prefixOf(const QString &path)
{
    return path.isEmpty() || path.endsWith(u'/') ? path : path + u'/';
}

FolderListing S3StorageAdapter::listFolder(const QString &path)
{
    QList<RemoteEntry> folders;
    QList<RemoteEntry> files;
    Query query;
    static constexpr int mostPages = 10'000; // they may be empty
    for (int number = 1;; ++number) {
        const S3ListingPage page = listPage(prefixOf(path), query);
        folders += page.folders;
        files += page.files;
        // From page 10,001 on, a count above the limit is passed whatever was found, so that a row
        // of empty pages ends too.
        throwIfEndless(number > mostPages ? mostEntries + 1 : folders.size() + files.size());
        // A token outweighs the flag: a page that carries one is followed even if it does not call
        // itself truncated.
        if (page.isLast && page.nextToken.isEmpty())
            return {folders + files, {}};
        const bool isOld = page.nextToken.isEmpty();
        const QByteArray name = isOld ? "marker" : "continuation-token";
        const QByteArray next = (isOld ? page.nextMarker : page.nextToken).toUtf8();
        // The value just sent is compared with the next one. On the first page nothing was sent,
        // so a truncated page with neither token nor marker ends here as well, instead of being
        // asked for again.
        if (next == query.value(name))
            throw StorageError(u"S3 ListObjects failed: The store repeats one page for ever"_s);
        query.insert(name, next);
    }
}

// Stores an empty object with the folder's name and a closing slash, which listings then show as a
// folder.
void S3StorageAdapter::createFolder(const QString &path)
{
    CurlRequest request(*m_connection);
    sign(request, "PUT", prefixOf(path), sha256Hex({}));
    // An empty Expect header keeps curl from asking for leave and waiting before it sends the
    // body.
    request.addHeader("Expect:");
    request.upload(
        0, [](char *, qint64) { return 0; }, [] {});
    const long status = run(request, u"CreateDirectory"_s);
    if (status != 200)
        fail("CreateDirectory", status);
}

void S3StorageAdapter::deleteKey(const QString &key)
{
    // With an empty key the path names the bucket, and the request would be to delete that.
    if (key.isEmpty())
        throw StorageError(u"S3 DeleteObject failed: The bucket itself is never deleted"_s);
    CurlRequest request(*m_connection);
    sign(request, "DELETE", key, sha256Hex({}));
    const long status = run(request, u"DeleteObject"_s);
    // S3 answers 204 to a deletion, also when there was no such key.
    if (status != 200 && status != 204)
        fail("DeleteObject", status, request.body());
}

// A folder's path has its closing slash from the listing, so it serves both as the prefix to look
// under and as the key of the marker. The count leaves out the marker itself but includes entries
// that could not be named, so a folder holding only such entries is not taken for empty.
void S3StorageAdapter::deletePath(const RemoteEntry &entry)
{
    if (entry.isDirectory) {
        // Deleting the marker alone would leave the folder as it is, and say nothing.
        if (listPage(entry.path, {}).entryCount > 0)
            throw StorageError(u"S3 DeleteObject failed: The folder is not empty"_s);
    }
    deleteKey(entry.path);
}

// The signature covers the content, so the file is read once before it goes out.
static QByteArray hashOf(QIODevice &file, qint64 size, const TransferProgress &progress)
{
    const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> hash(EVP_MD_CTX_new(),
                                                                       EVP_MD_CTX_free);
    EVP_DigestInit_ex(hash.get(), EVP_sha256(), nullptr);
    QByteArray piece(1024 * 1024, Qt::Uninitialized);
    // Never reads beyond the given size, even if the file grows meanwhile. A file of 2.5 MiB is
    // read as 1, 1 and 0.5 MiB, after which nothing is left to ask for.
    while (const qint64 got = readLocalFile(file, piece.data(), std::min(piece.size(), size))) {
        progress.throwIfStopped();
        EVP_DigestUpdate(hash.get(), piece.constData(), size_t(got));
        size -= got;
    }
    QByteArray result(EVP_MD_size(EVP_sha256()), '\0');
    EVP_DigestFinal_ex(hash.get(), reinterpret_cast<uchar *>(result.data()), nullptr);
    return result.toHex();
}

void S3StorageAdapter::upload(const QString &path, QIODevice &from, const QString &,
                              TransferProgress &progress)
{
    progress.bytes = 0;
    const qint64 whole = from.size(); // a log may have grown when it is read again
    const QByteArray hash = hashOf(from, whole, progress);
    // Hashing has moved the file to its end.
    rewindLocalFile(from);
    CurlRequest request(*m_connection);
    sign(request, "PUT", path, hash);
    // Asking first spares a refused file the journey, and a small one nothing.
    if (whole < 1024 * 1024)
        request.addHeader("Expect:");
    const auto read = [&](char *to, qint64 most) {
        progress.throwIfStopped();
        const qint64 size = readLocalFile(from, to, most);
        progress.bytes += size;
        return size;
    };
    // Curl calls for this when it has to send the body again, for example after a reused
    // connection turned out to be dead. The count starts over with the file, or bytes would be
    // counted twice.
    const auto rewind = [&] {
        rewindLocalFile(from);
        progress.bytes = 0;
    };
    request.upload(whole, read, rewind);
    const long status = run(request, u"PutObject"_s);
    if (status != 200)
        fail("PutObject", status, request.body());
    readEndOf(from);
    progress.bytes = whole; // the store has compared the content with its hash
}

SourceChange S3StorageAdapter::download(const QString &path, QIODevice &to,
                                        TransferProgress &progress)
{
    CurlRequest request(*m_connection);
    sign(request, "GET", path, sha256Hex({}));
    // This runs during run(), piece by piece, so the status is already known when content arrives.
    request.onBody([&](const char *bytes, qint64 size) {
        // The text of an error is no content.
        if (request.status() != 200)
            return;
        progress.most = std::max(progress.most, request.announcedSize());
        takePiece(to, bytes, size, progress);
    });
    const long status = run(request, u"GetObject"_s);
    // The handler above has dropped the body of a refusal, so the message has the status alone.
    if (status != 200)
        fail("GetObject", status);
    return SourceChange::None; // stores put each new content beside the one that is read
}
