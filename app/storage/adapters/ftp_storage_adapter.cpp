#include "storage/adapters/ftp_storage_adapter.h"

#include "storage/adapters/local_file.h"
#include "storage/adapters/remote_names.h"

#include <QLoggingCategory>
#include <QRegularExpression>

#include <openssl/ssl.h>
#include <openssl/x509v3.h>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

static Q_LOGGING_CATEGORY(ftpLog, "korvel.storage.ftp")

    enum class FtpSecurity {
        None,
        Explicit,
        Implicit
    };

static FtpSecurity securityOf(const StorageHost &host)
{
    const QString text = host.readFtpSecurity().toLower();
    if (text.contains("implicit"_L1))
        return FtpSecurity::Implicit;
    return text.contains("explicit"_L1) ? FtpSecurity::Explicit : FtpSecurity::None;
}

static QByteArray urlStartOf(const StorageHost &host)
{
    QByteArray name = host.readAddress().toUtf8();
    if (name.contains(':') && !name.startsWith('['))
        name = '[' + name + ']';
    return (securityOf(host) == FtpSecurity::Implicit ? "ftps://" : "ftp://") + name + ':'
        + QByteArray::number(host.readPort(21)) + '/';
}

// Which certificate of the server counts, and the one that it showed. A kept hash decides alone:
// private servers mostly have a certificate that nobody else vouches for.
struct FtpStorageAdapter::Trust
{
    QString keptHash;
    std::optional<UnknownCertificate> shown;

    static int check(X509_STORE_CTX *context, void *self)
    {
        auto &trust = *static_cast<Trust *>(self);
        X509 *certificate = X509_STORE_CTX_get0_cert(context);
        trust.shown = describe(certificate);
        trust.shown->isChanged = !trust.keptHash.isEmpty();
        if (trust.keptHash.isEmpty()) {
            const int isTrusted = X509_verify_cert(context);
            trust.shown->problem = problemOf(X509_STORE_CTX_get_error(context));
            return isTrusted;
        }
        if (trust.shown->sha256.compare(trust.keptHash, Qt::CaseInsensitive) == 0)
            return 1;
        X509_STORE_CTX_set_error(context, X509_V_ERR_CERT_REJECTED);
        return 0;
    }

    static QString problemOf(int error)
    {
        switch (error) {
        case X509_V_OK: // what is left to check is the name
            return u"The certificate is valid, but for a server of another name."_s;
        case X509_V_ERR_CERT_HAS_EXPIRED:
            return u"The certificate of the server has expired."_s;
        case X509_V_ERR_CERT_NOT_YET_VALID:
            return u"The certificate of the server is not valid yet."_s;
        case X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT:
        case X509_V_ERR_SELF_SIGNED_CERT_IN_CHAIN:
        case X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT:
        case X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT_LOCALLY:
        case X509_V_ERR_UNABLE_TO_VERIFY_LEAF_SIGNATURE:
            return u"Nobody that this device trusts has signed the certificate of the server."_s;
        default:
            return u"The certificate of the server was refused: %1."_s.arg(
                QLatin1StringView(X509_verify_cert_error_string(error)));
        }
    }

    static UnknownCertificate describe(X509 *certificate)
    {
        UnknownCertificate shown;
        char name[256] = {};
        X509_NAME_get_text_by_NID(X509_get_subject_name(certificate), NID_commonName, name,
                                  sizeof name);
        shown.name = QString::fromUtf8(name);
        tm end{};
        if (ASN1_TIME_to_tm(X509_get0_notAfter(certificate), &end) == 1) {
            shown.endDate = QDateTime({end.tm_year + 1900, end.tm_mon + 1, end.tm_mday},
                                      {end.tm_hour, end.tm_min, end.tm_sec}, Qt::UTC);
        }
        uchar hash[EVP_MAX_MD_SIZE];
        unsigned size = 0;
        X509_digest(certificate, EVP_sha256(), hash, &size);
        shown.sha256 = QString::fromLatin1(
            QByteArray(reinterpret_cast<char *>(hash), int(size)).toHex(':').toUpper());
        return shown;
    }
};

// The server will not do it, whoever asks again: not allowed, or a name that it does not take.
bool FtpStorageAdapter::Ending::isRefusal() const
{
    // Some say the same behind the data, when the disk is full.
    return code != CURLE_PARTIAL_FILE
        && (status == 500 || status == 502 || status == 504 || status == 532 || status == 550
            || status == 553);
}

FtpStorageAdapter::FtpStorageAdapter(const StorageHost &host)
    : m_host(host)
    , m_urlStart(urlStartOf(host))
    , m_trust(std::make_shared<Trust>())
{
    m_trust->keptHash = host.field(u"FtpCertificate"_s);
}

void FtpStorageAdapter::prepareTls(CurlRequest &request) const
{
    if (securityOf(m_host) == FtpSecurity::None)
        return;
    // Anything less goes on in clear when the server refuses TLS.
    request.set(CURLOPT_USE_SSL, long(CURLUSESSL_ALL));
    request.set(CURLOPT_SSLVERSION, m_newestTls);
    request.set(CURLOPT_SSL_VERIFYHOST, m_trust->keptHash.isEmpty() ? 2L : 0L);
    request.set(CURLOPT_SSL_CTX_DATA, m_trust.get());
    request.set(
        CURLOPT_SSL_CTX_FUNCTION, +[](CURL *, void *context, void *trust) {
            SSL_CTX_set_cert_verify_callback(static_cast<SSL_CTX *>(context), &Trust::check, trust);
            return CURLE_OK;
        });
}

void FtpStorageAdapter::prepare(CurlRequest &request, const QString &path) const
{
    QByteArray url = m_urlStart;
    // An encoded slash makes the path begin at the root and not in the log-in folder.
    if (!path.isEmpty())
        url += "%2F" + bytesOfName(path.sliced(1)).toPercentEncoding("/");
    request.set(CURLOPT_URL, url.constData());
    request.set(CURLOPT_PROTOCOLS_STR, "ftp,ftps");
    request.set(CURLOPT_PROXY, "");
    request.set(CURLOPT_FTP_FILEMETHOD, long(CURLFTPMETHOD_SINGLECWD));
    const QByteArray user = m_host.readUsername().toUtf8();
    request.set(CURLOPT_USERNAME, user.isEmpty() ? "anonymous" : user.constData());
    request.set(CURLOPT_PASSWORD, m_host.readPassword().toUtf8().constData());
    prepareTls(request);
}

// What the server said of the end: the first line of a longer answer, whose last may tell the
// speed. Empty when it said nothing of it.
QByteArray FtpStorageAdapter::lastReply(const Ending &ending)
{
    const QByteArray code = QByteArray::number(int(ending.status));
    const QByteArrayList lines = ending.replies.trimmed().split('\n');
    if (!lines.last().startsWith(code))
        return {};
    qsizetype line = lines.size() - 1;
    while (line > 0 && lines[line - 1].startsWith(code + '-'))
        --line;
    return lines[line].trimmed();
}

FtpStorageAdapter::Ending FtpStorageAdapter::run(CurlRequest &request) const
{
    Ending ending;
    request.onHeader([&ending](QByteArrayView line) { ending.replies.append(line); });
    ending.code = request.run();
    ending.status = request.status();
    if (!ending.isOk()) {
        ending.text = ending.status >= 400 ? textOfName(lastReply(ending)) : QString();
        if (ending.text.isEmpty())
            ending.text = request.errorText(ending.code);
    }
    return ending;
}

static constexpr long serviceNotAvailable = 421; // the server hangs up

bool FtpStorageAdapter::isLost(const Ending &ending)
{
    return isLostConnection(ending.code) || ending.status == serviceNotAvailable;
}

void FtpStorageAdapter::fail(const QString &text, const Ending &ending) const
{
    StorageError error(text + ": "_L1 + ending.text);
    if (ending.code == CURLE_PEER_FAILED_VERIFICATION && m_trust->shown) {
        error = StorageError(m_trust->shown->isChanged
                                 ? u"FTP: The certificate of the server has changed"_s
                                 : u"FTP: The certificate of the server is not trusted"_s,
                             StorageError::NotTrusted);
        error.certificate = m_trust->shown;
    } else if (isLost(ending)) {
        error.kind = StorageError::Lost;
    } else if (ending.code == CURLE_LOGIN_DENIED) {
        error.kind = StorageError::LoginRefused;
    }
    throw error;
}

// Commands that need no data connection. The first refusal ends them, and the connection, unless a
// star stands before the command.
FtpStorageAdapter::Ending FtpStorageAdapter::command(const QByteArrayList &commands)
{
    if (!m_connection)
        throw StorageError(u"FTP: Not connected"_s);
    CurlRequest request(*m_connection);
    prepare(request, {});
    request.set(CURLOPT_NOBODY, 1L);
    for (const QByteArray &command : commands)
        request.addCommand(command);
    return run(request);
}

void FtpStorageAdapter::connect(const StorageLink &link)
{
    if (m_host.readAddress().isEmpty())
        throw StorageError(u"FTP: Host address is required"_s);
    // The rest of an address would be a folder, or a log-in, at another host than it seems.
    static const QRegularExpression otherParts(u"[/\\\\?#@]"_s);
    if (m_host.readAddress().contains(otherParts))
        throw StorageError(u"FTP: \"%1\" is not a host"_s.arg(m_host.readAddress()));
    refuseLineBreaks(m_host.readUsername() + m_host.readPassword());
    m_link = link;
    m_connection = std::make_unique<CurlConnection>(link);
    Ending ending = command({});
    if (ending.code == CURLE_SSL_CONNECT_ERROR) {
        m_newestTls = CURL_SSLVERSION_MAX_DEFAULT;
        ending = command({});
    }
    if (!ending.isOk()) {
        fail(
            u"FTP: Failed to connect to %1:%2"_s.arg(m_host.readAddress()).arg(m_host.readPort(21)),
            ending);
    }
}

// Servers hang up on whoever rests. Whoever learns that only by his next step does not know whether
// it was done.
void FtpStorageAdapter::keepAlive()
{
    if (m_connection->hasNews())
        throw StorageError(u"FTP: The server closed the connection"_s, StorageError::Lost);
}

// The folder as the command lists it.
FtpStorageAdapter::Ending FtpStorageAdapter::list(const QString &folder, const char *command,
                                                  QByteArray &text)
{
    CurlRequest request(*m_connection);
    prepare(request, folder.endsWith(u'/') ? folder : folder + u'/');
    if (qstrcmp(command, "NLST") == 0)
        request.set(CURLOPT_DIRLISTONLY, 1L);
    else
        request.set(CURLOPT_CUSTOMREQUEST, command);
    const Ending ending = run(request);
    text = request.body();
    throwIfEndless(text.count('\n'));
    return ending;
}

// A line that cannot be read may stand for a file, which an upload would then replace unasked.
void FtpStorageAdapter::addMissingNames(const QString &folder, QList<FtpItem> &items)
{
    QByteArray text;
    const Ending ending = list(folder, "NLST", text);
    if (isLost(ending))
        fail("FTP: Failed to list all of "_L1 + folder, ending);
    if (!ending.isOk())
        qCWarning(ftpLog, "FTP: Some of the listing cannot be read: %s",
                  qUtf8Printable(ending.text));
    QSet<QByteArray> known;
    for (const FtpItem &item : std::as_const(items))
        known.insert(item.name);
    for (const FtpItem &item : readNlst(text, bytesOfName(folder))) {
        if (!known.contains(item.name))
            items.append(item);
    }
}

// Some servers stop behind 10,000 entries, or cannot read the folder, and still call that a
// success.
static QByteArray gapIn(const QByteArray &replies)
{
    static const QRegularExpression gap(
        u"^226[ -](.*(?:truncated|failed to open|unable to read).*?)\\s*$"_s,
        QRegularExpression::MultilineOption);
    return gap.match(QString::fromLatin1(replies)).captured(1).toLatin1();
}

FtpListing FtpStorageAdapter::readFolder(const QString &folder)
{
    using Reader = std::function<std::optional<FtpListing>(const QByteArray &)>;
    const Reader readLines
        = [](const QByteArray &text) { return readList(text, QDate::currentDate()); };
    // Some servers take "-a" for the name of a file, and may say that there is nothing.
    const Reader readAllLines = [&](const QByteArray &text) {
        return text.contains(" .\n") ? readLines(text) : std::nullopt;
    };
    const std::tuple<const char *, const char *, Reader> forms[] = {
        {"MLSD", "LIST", readMlsd},
        {"LIST -a", "LIST", readAllLines}, // else many leave out what begins with a dot
        {"LIST", "NLST", readLines},
        {"NLST", nullptr,
         [&](const QByteArray &text) { return FtpListing{readNlst(text, bytesOfName(folder))}; }},
    };
    QByteArray refusal;
    for (const auto &[command, next, read] : forms) {
        if (m_unknownCommands.contains(command))
            continue;
        QByteArray text;
        Ending ending = list(folder, command, text);
        if (ending.code == CURLE_REMOTE_ACCESS_DENIED)
            fail("FTP: Failed to change directory to "_L1 + folder, ending);
        if (ending.isOk()) {
            if (auto listing = read(text)) {
                if (!listing->isWhole)
                    addMissingNames(folder, listing->items);
                listing->gap = gapIn(ending.replies);
                // Where one command is not allowed, the next may find nothing, not even the folder.
                if (text.isEmpty() && listing->gap.isEmpty())
                    listing->gap = refusal;
                return *listing;
            }
            ending.text = u"The listing has an unknown form"_s;
        }
        if (!next || isLost(ending))
            fail(u"FTP listing failed on all fallback methods"_s, ending);
        if (ending.status == 500 || ending.status == 502)
            m_unknownCommands.insert(command);
        if (ending.status == 550)
            refusal = lastReply(ending).mid(4);
        qCInfo(ftpLog, "FTP: %s listing failed: %s. Falling back to %s...", command,
               qUtf8Printable(ending.text), next);
    }
    Q_UNREACHABLE();
}

static FileState stateIn(const CurlRequest &request)
{
    curl_off_t time = -1;
    curl_easy_getinfo(request.handle(), CURLINFO_FILETIME_T, &time);
    return {request.announcedSize(), time};
}

// None where there is no file.
std::optional<FileState> FtpStorageAdapter::stateOf(const QString &path)
{
    CurlRequest request(*m_connection);
    prepare(request, path);
    request.set(CURLOPT_NOBODY, 1L);
    request.set(CURLOPT_FILETIME, 1L);
    return run(request).isOk() ? std::optional(stateIn(request)) : std::nullopt;
}

FtpStorageAdapter::Ending FtpStorageAdapter::enter(const QString &folder)
{
    CurlRequest request(*m_connection);
    prepare(request, folder + u'/');
    request.set(CURLOPT_NOBODY, 1L);
    return run(request);
}

// What a name or a link stands for: a folder can be entered.
void FtpStorageAdapter::learnKind(const QString &path, RemoteEntry &entry)
{
    const Ending entered = enter(path);
    entry.isDirectory = entered.isOk();
    if (entry.isDirectory) {
        entry.size = 0;
        return;
    }
    if (entered.code != CURLE_REMOTE_ACCESS_DENIED)
        fail("FTP: Failed to resolve item type/size for "_L1 + entry.name, entered);
    if (const auto file = stateOf(path))
        entry.size = std::max<qint64>(file->size, 0);
}

FolderListing FtpStorageAdapter::listFolder(const QString &path)
{
    if (!m_connection)
        throw StorageError(u"FTP: Not connected"_s);
    const QString folder = path.isEmpty() ? u"/"_s : path;
    refuseLineBreaks(folder);
    QList<RemoteEntry> entries;
    const FtpListing listing = readFolder(folder);
    for (const FtpItem &item : listing.items) {
        const QString name = textOfName(item.name);
        RemoteEntry entry{joinRemotePath(folder, name),
                          name,
                          item.kind == FtpItem::Folder,
                          item.kind == FtpItem::Folder ? 0 : item.size,
                          item.modified,
                          item.kind == FtpItem::Link};
        if (item.kind == FtpItem::Link || item.kind == FtpItem::Unknown)
            learnKind(entry.path, entry);
        entries.append(entry);
    }
    sortEntries(entries);
    return {entries, textOfName(listing.gap)};
}

bool FtpStorageAdapter::hasFile(const QString &path)
{
    refuseLineBreaks(path);
    const Ending ending = command({"*MDTM " + bytesOfName(path)});
    if (isLost(ending))
        fail("FTP: Failed to look for "_L1 + path, ending);
    const QByteArray answer = '\n' + ending.replies;
    return answer.contains("\n213 ") || (!answer.contains("\n550 ") && stateOf(path));
}

void FtpStorageAdapter::createFolder(const QString &path)
{
    refuseLineBreaks(path);
    const Ending ending = command({"MKD " + bytesOfName(path)});
    if (!ending.isOk())
        fail("FTP: Failed to create directory "_L1 + path, ending);
}

void FtpStorageAdapter::createFolderIfMissing(const QString &path)
{
    try {
        refuseLineBreaks(path);
    } catch (const StorageError &) {
        return;
    }
    // Without the star each folder that is there would cost a new log-in.
    const Ending ending = command({"*MKD " + bytesOfName(path)});
    if (isLost(ending))
        fail("FTP: Failed to create directory "_L1 + path, ending);
}

void FtpStorageAdapter::deletePath(const RemoteEntry &entry)
{
    refuseLineBreaks(entry.path);
    const QByteArray name = bytesOfName(entry.path);
    const bool isFolder = entry.isDirectory && !entry.isLink;
    Ending ending = command({(isFolder ? "RMD " : "DELE ") + name});
    if (ending.isOk())
        return;
    if (isFolder && ending.status == 550 && !listFolder(entry.path).entries.isEmpty())
        ending.text = u"The folder is not empty"_s;
    fail("FTP: Failed to delete "_L1 + entry.path, ending);
}

FtpStorageAdapter::Ending FtpStorageAdapter::store(const QString &path, QIODevice &from,
                                                   TransferProgress &progress)
{
    progress.bytes = 0;
    CurlRequest request(*m_connection);
    prepare(request, path);
    const qint64 whole = from.size();
    const auto read = [&](char *to, qint64 most) {
        progress.throwIfStopped();
        const qint64 size = readLocalFile(from, to, most);
        progress.bytes += size;
        if (progress.bytes == whole)
            waitForTicket(request);
        return size;
    };
    const auto rewind = [&] {
        rewindLocalFile(from);
        progress.bytes = 0;
    };
    request.upload(whole, read, rewind);
    const Ending ending = run(request);
    if (ending.isOk())
        readEndOf(from);
    return ending;
}

// With TLS 1.3 the server sends a session ticket over each data connection, and many want it for
// the next one. A short upload would be over before it has come: the connection would be reset, the
// server would lose the end of the file, and refuse the next.
void FtpStorageAdapter::waitForTicket(const CurlRequest &request)
{
    const curl_tlssessioninfo *tls = nullptr;
    curl_easy_getinfo(request.handle(), CURLINFO_TLS_SSL_PTR, &tls);
    if (m_getsTickets && tls && tls->backend == CURLSSLBACKEND_OPENSSL && tls->internals
        && SSL_version(static_cast<const SSL *>(tls->internals)) == TLS1_3_VERSION)
        m_getsTickets = m_connection->waitForBytes(2s);
}

FtpStorageAdapter::Ending FtpStorageAdapter::rename(const QString &from, const QString &to)
{
    return command({"RNFR " + bytesOfName(from), "RNTO " + bytesOfName(to)});
}

static QString asidePathOf(const QString &path)
{
    return joinRemotePath(remoteFolderOf(path), asideNameOf(remoteNameOf(path)));
}

FtpStorageAdapter::Ending FtpStorageAdapter::putInPlace(const QString &part, const QString &path)
{
    const Ending first = rename(part, path);
    // A folder of that name is nothing that a file may replace.
    if (first.isOk() || isLost(first) || !stateOf(path))
        return first;
    // The server renames over no file. The one before is out of its place for a moment only.
    const QString aside = asidePathOf(path);
    command({"*DELE " + bytesOfName(aside)}); // of an earlier try: the file is there
    const auto throwIfLost = [&](const Ending &ending) {
        if (isLost(ending))
            fail("FTP: Failed to upload to "_L1 + path, ending);
    };
    try {
        const Ending moved = rename(path, aside);
        throwIfLost(moved);
        if (!moved.isOk())
            return first;
        const Ending second = rename(part, path);
        throwIfLost(second);
        if (!second.isOk())
            throwIfLost(rename(aside, path));
        else
            command({"DELE " + bytesOfName(aside)});
        return second;
    } catch (const StorageError &error) {
        throw StorageError(error.text() + u'.' + whereIsTheFile(remoteNameOf(path)), error.kind);
    }
}

// The connection of an earlier upload may have broken off while the file was out of its place.
// False when it was not.
bool FtpStorageAdapter::putBack(const QString &path)
{
    const QString aside = asidePathOf(path);
    if (!hasFile(aside))
        return false;
    const Ending ending = rename(aside, path);
    if (isLost(ending))
        fail("FTP: Failed to put back "_L1 + path, ending);
    return ending.isOk();
}

// What lies under the path itself. None also where the server does not say it as "ls -l" does.
std::optional<FtpItem> FtpStorageAdapter::look(const QString &path)
{
    const QByteArray name = bytesOfName(path);
    // Some take "a b" for two names, but all know the pattern "a?b".
    const QByteArray pattern = QByteArray(name).replace(' ', '?');
    for (const QByteArray &asked : QSet<QByteArray>{name, pattern}) {
        QByteArray lines = command({"*STAT " + asked}).replies;
        lines.replace("\n ", "\n"); // some servers put a blank before each line of a longer answer
        const FtpListing listing = readList(lines, QDate::currentDate()).value_or(FtpListing());
        for (const FtpItem &item : listing.items) {
            // Some take "a[1]" for a pattern, and answer for "a1".
            if (remoteNameOf(textOfName(item.name)) == remoteNameOf(path))
                return item;
        }
    }
    return std::nullopt;
}

// Where an upload goes: the new content belongs behind a link, and not in its place.
struct FtpStorageAdapter::Place
{
    QString path;
    std::optional<FtpItem> before; // the file that is replaced

    QString folder() const { return remoteFolderOf(path); }
};

FtpStorageAdapter::Place FtpStorageAdapter::placeOf(const QString &path)
{
    static constexpr int mostLinks = 10; // they may lead in a circle
    Place place{path, look(path)};
    for (int i = 0; i < mostLinks && place.before && place.before->kind == FtpItem::Link; ++i) {
        const QString target = textOfName(place.before->target);
        place.path = target.startsWith(u'/') ? target : joinRemotePath(place.folder(), target);
        place.before = look(place.path);
    }
    return place;
}

// False when the server takes no such file or does not let it be renamed.
bool FtpStorageAdapter::storeAside(const Place &place, QIODevice &from, const QString &id,
                                   TransferProgress &progress)
{
    const QString folder = place.folder();
    const QString part = joinRemotePath(folder, partNameOf(id));
    Ending ending;
    try {
        // A server that was held up may still write into the one of an earlier try.
        command({"*DELE " + bytesOfName(part)});
        ending = store(part, from, progress);
        if (ending.code == CURLE_REMOTE_ACCESS_DENIED)
            fail("FTP: Failed to change directory to "_L1 + folder, ending);
        if (ending.isOk()) {
            progress.throwIfStopped();
            // Else a script could not run any more, and everybody could read what was private.
            if (place.before && place.before->permissions)
                command({"*SITE CHMOD " + QByteArray::number(*place.before->permissions, 8) + ' '
                         + bytesOfName(part)});
            ending = putInPlace(part, place.path);
        }
    } catch (const StorageError &error) {
        if (error.kind != StorageError::Lost && !m_link.closed.isCancelled())
            command({"DELE " + bytesOfName(part)});
        throw;
    }
    if (ending.isOk())
        return true;
    if (!isLost(ending))
        command({"DELE " + bytesOfName(part)});
    if (!ending.isRefusal())
        fail("FTP: Failed to upload to "_L1 + place.path, ending);
    return false;
}

void FtpStorageAdapter::upload(const QString &path, QIODevice &from, const QString &id,
                               TransferProgress &progress)
{
    if (!m_connection)
        throw StorageError(u"FTP: Not connected"_s);
    refuseLineBreaks(path);
    // Some servers tell the size of a folder too, and let a file take the place of a link to one.
    // Only entering it shows what it is.
    if (enter(path).isOk())
        throw StorageError(u"FTP: There is a folder of the name "_s + path);
    // Most files are new, and STAT would look for them in the whole folder.
    const QByteArray time = '\n' + command({"*MDTM " + bytesOfName(path)}).replies;
    const bool isNew = !time.contains("\n213 ") && !putBack(path);
    const Place place = isNew ? Place{path, {}} : placeOf(path);
    if (!m_dropBoxes.contains(place.folder())) {
        if (storeAside(place, from, id, progress))
            return;
        rewindLocalFile(from);
    }
    const QString incomplete = u" The file on the server is incomplete."_s;
    Ending ending;
    try {
        ending = store(place.path, from, progress);
    } catch (const StorageError &error) {
        throw StorageError(error.text() + u'.' + incomplete, error.kind);
    }
    if (!ending.isOk() && !ending.isRefusal())
        ending.text += u'.' + incomplete;
    if (!ending.isOk())
        fail("FTP: Failed to upload to "_L1 + path, ending);
    m_dropBoxes.insert(place.folder());
}

SourceChange FtpStorageAdapter::download(const QString &path, QIODevice &to,
                                         TransferProgress &progress)
{
    if (!m_connection)
        throw StorageError(u"FTP: Not connected"_s);
    refuseLineBreaks(path);
    // An empty file is over before the ticket for the next data connection has come. Another log-in
    // brings one, once the request lets go of this connection.
    const auto renewTickets = qScopeGuard([&] {
        if (progress.bytes == 0 && securityOf(m_host) != FtpSecurity::None)
            m_connection = std::make_unique<CurlConnection>(m_link);
    });
    CurlRequest request(*m_connection);
    prepare(request, path);
    request.set(CURLOPT_FILETIME, 1L);
    request.onBody([&](const char *bytes, qint64 size) {
        progress.most = std::max(progress.most, request.announcedSize());
        takePiece(to, bytes, size, progress);
    });
    const Ending ending = run(request);
    // Of a file that grows meanwhile, as a log does, comes as much as was announced. The server
    // then complains that nobody takes the rest.
    const bool isWhole = progress.bytes > 0 && progress.bytes == request.announcedSize();
    // Nor does it send all that it has announced when somebody begins to save the file anew.
    if (!ending.isOk() && !isWhole && ending.code != CURLE_PARTIAL_FILE)
        fail("FTP: Failed to download "_L1 + path, ending);
    const std::optional<FileState> after = stateOf(path);
    // Nobody can tell any more whether it was whole.
    if (!after && (ending.isOk() || isWhole))
        return SourceChange::Other;
    const SourceChange change = changeOf(stateIn(request), after.value_or(FileState()));
    if (!ending.isOk() && !isWhole && change == SourceChange::None)
        fail("FTP: Failed to download "_L1 + path, ending);
    return change;
}

void FtpStorageAdapter::cleanUpAfter(const QString &path, const QString &id)
{
    try {
        const Place place = placeOf(path);
        // Only a server that renames over no file has one, so this cannot replace the new file.
        if (!putBack(place.path) && stateOf(place.path))
            command({"*DELE " + bytesOfName(asidePathOf(place.path))});
        command({"DELE " + bytesOfName(joinRemotePath(place.folder(), partNameOf(id)))});
    } catch (const StorageError &) {
        // The next try writes over what is left.
    }
}
