/*
 * Works on the files of an SSH server through one SFTP client, which connect() creates and run()
 * lends to each step, turning its errors into StorageError. An upload writes a part file beside
 * the target and renames it into place, so the earlier file stays whole until the new one is
 * complete. Where a folder refuses that, the upload writes over the target itself. On servers that
 * rename over no file, the earlier one is moved aside first, and a later upload or cleanUpAfter()
 * moves it back if the connection broke in between.
 */
#include "storage/adapters/sftp_storage_adapter.h"

#include "storage/adapters/local_file.h"
#include "storage/adapters/remote_names.h"

using namespace Qt::StringLiterals;

// Where an upload goes: beside the file that it replaces, which a link may lead to.
struct SftpStorageAdapter::Place
{
    QByteArray folder;
    QByteArray target;
    QByteArray part;
    QByteArray aside;
    std::optional<SftpAttributes> before; // of the file that is replaced
};

// Names the step in what the server says: its own text may be the one word "Failure".
template <typename Work> auto SftpStorageAdapter::run(const QString &step, Work work)
{
    // Helpers that use m_client directly rely on being called from inside such a step, because
    // their SftpError is translated here. A StorageError thrown by the work passes through
    // unchanged.
    if (!m_client)
        throw StorageError(u"SFTP: Not connected"_s);
    try {
        // An earlier write() may have left the client with the patience meant for its last answer.
        m_client->setPatience(m_link.patience.silence);
        return work(*m_client);
    } catch (const SftpError &error) {
        const QString text = u"SFTP: %1: %2"_s.arg(step, QString::fromUtf8(error.what()));
        // If the link was cancelled, that is reported instead of the server's error.
        throwIfCancelled(m_link.closed);
        throw StorageError(text,
                           error.code == SftpError::ConnectionLost ? StorageError::Lost
                                                                   : StorageError::Failed);
    }
}

void SftpStorageAdapter::connect(const StorageLink &link)
{
    // Later steps need its patience and its sign of cancellation.
    m_link = link;
    try {
        m_client = std::make_unique<SftpClient>(link.session, link.patience.silence);
    } catch (const SftpError &error) {
        throw StorageError("SFTP: "_L1 + QString::fromUtf8(error.what()));
    }
}

void SftpStorageAdapter::keepAlive()
{
    run(u"Waiting"_s, [](SftpClient &client) { client.keepAlive(); });
}

FolderListing SftpStorageAdapter::listFolder(const QString &path)
{
    const QString folder = path.isEmpty() ? u"/"_s : path;
    QList<RemoteEntry> entries;
    bool hasLinks = false;
    const auto found = run(u"Failed to list "_s + folder, [&](SftpClient &client) {
        return client.list(bytesOfName(folder), mostEntries);
    });
    throwIfEndless(found.size());
    entries.reserve(found.size());
    for (const SftpEntry &entry : found) {
        if (entry.name == "." || entry.name == "..")
            continue;
        const SftpAttributes &attributes = entry.attributes;
        const QString name = textOfName(entry.name);
        const bool isFolder = attributes.isFolder();
        hasLinks |= attributes.isLink();
        // For a link these values describe the link itself until followLinks() replaces them.
        entries.append({joinRemotePath(folder, name), name, isFolder,
                        isFolder ? 0 : qint64(attributes.size),
                        attributes.modified ? QDateTime::fromSecsSinceEpoch(*attributes.modified)
                                            : QDateTime(),
                        attributes.isLink(), attributes.isSpecial()});
    }
    if (hasLinks)
        followLinks(folder, entries);
    sortEntries(entries);
    return {entries, {}};
}

// Once, to learn what kind of thing each leads to.
void SftpStorageAdapter::followLinks(const QString &folder, QList<RemoteEntry> &entries)
{
    // The pointers stay valid because the list neither grows nor shrinks while they are in use.
    QList<RemoteEntry *> links;
    QList<QByteArray> paths;
    for (RemoteEntry &entry : entries) {
        if (!entry.isLink)
            continue;
        links.append(&entry);
        paths.append(bytesOfName(entry.path));
    }
    const auto targets = run(u"Failed to list "_s + folder,
                             [&](SftpClient &client) { return client.attributes(paths); });
    // The answers stand in the order of the paths, so one index serves both lists. A link whose
    // target gave no attributes keeps its own.
    for (qsizetype i = 0; i < links.size(); ++i) {
        if (!targets[i])
            continue;
        links[i]->isDirectory = targets[i]->isFolder();
        links[i]->isSpecial = targets[i]->isSpecial();
        links[i]->size = links[i]->isDirectory ? 0 : qint64(targets[i]->size);
    }
}

void SftpStorageAdapter::createFolder(const QString &path)
{
    run(u"Failed to create directory "_s + path,
        [&](SftpClient &client) { client.makeFolder(bytesOfName(path)); });
}

void SftpStorageAdapter::deletePath(const RemoteEntry &entry)
{
    const QByteArray path = bytesOfName(entry.path);
    run(u"Failed to delete "_s + entry.path, [&](SftpClient &client) {
        // A link to a folder counts as a directory after followLinks(), yet the link is what must
        // go, so it is removed like a file.
        if (!entry.isDirectory || entry.isLink)
            return client.removeFile(path);
        try {
            client.removeFolder(path);
        } catch (const SftpError &error) {
            // The server says "Failure" for a folder that is not empty.
            if (error.code != SftpError::Failure || client.list(path, 2).size() <= 2)
                throw;
            // An empty folder lists no more than "." and "..", so a third entry proves that
            // something is in it. Otherwise the server's own error goes on.
            throw SftpError(SftpError::Failure, "The folder is not empty");
        }
    });
}

void SftpStorageAdapter::write(const QByteArray &path, const std::optional<SftpAttributes> &before,
                               QIODevice &from, TransferProgress &progress)
{
    // An upload may write twice, first into the part file and then into the target, so each write
    // counts from zero.
    progress.bytes = 0;
    const auto read = [&](char *to, qint64 most) {
        progress.throwIfStopped();
        const qint64 size = readLocalFile(from, to, most);
        // The file is read to its end and only the server's answer is outstanding, which has a
        // patience of its own.
        if (size == 0)
            m_client->setPatience(m_link.patience.answer);
        return size;
    };
    // Progress counts what the client reports as written, not what was read from the file.
    m_client->write(path, before, read, [&](qint64 bytes) { progress.bytes += bytes; });
    readEndOf(from);
}

SftpStorageAdapter::Place SftpStorageAdapter::placeOf(const QString &path, const QString &id)
{
    Place place;
    place.target = bytesOfName(path);
    const auto own = m_client->ownAttributes(place.target);
    // Through a link the file behind it is replaced. Renaming over the link would put a plain file
    // where the link was.
    if (own && own->isLink())
        place.target = m_client->realPath(place.target);
    place.before = own && own->isLink() ? m_client->attributes(place.target) : own;
    if (place.before && place.before->isFolder())
        throw SftpError(SftpError::Failure, "There is a folder of this name");
    // For "/srv/a.txt" this is 5, which gives the folder "/srv/" and the name "a.txt". Without a
    // slash it is 0 and the folder is empty.
    const qsizetype name = place.target.lastIndexOf('/') + 1;
    place.folder = place.target.first(name);
    // The part file is named by the upload's id, the one set aside by the target's name, so a
    // later upload with another id still finds the latter.
    place.part = place.folder + bytesOfName(partNameOf(id));
    place.aside = place.folder + bytesOfName(asideNameOf(textOfName(place.target.sliced(name))));
    return place;
}

void SftpStorageAdapter::removeQuietly(const QByteArray &path)
{
    try {
        m_client->removeFile(path);
    } catch (const SftpError &) {
        // It is not there, or nobody can do anything about it.
    }
}

// False when the server takes no such file or does not let it be renamed.
bool SftpStorageAdapter::writeAside(const Place &place, QIODevice &from, TransferProgress &progress)
{
    try {
        // A server that was held up may still write into the one of an earlier try.
        m_client->removeFileIfThere(place.part);
        write(place.part, place.before, from, progress);
        // The last chance to stop before the target is touched.
        progress.throwIfStopped();
        putInPlace(place);
        return true;
    } catch (const SftpError &error) {
        // Nothing can be removed without a connection; the part file is left for cleanUpAfter() or
        // the next try.
        if (error.code == SftpError::ConnectionLost)
            throw;
        removeQuietly(place.part);
        // Only a refusal makes upload() write over the target instead. Other errors end the
        // upload.
        if (!error.isRefusal())
            throw;
        return false;
    } catch (...) {
        // A stopped transfer or a failure to read the local file comes here.
        removeQuietly(place.part);
        throw;
    }
}

void SftpStorageAdapter::putInPlace(const Place &place)
{
    try {
        return m_client->rename(place.part, place.target);
    } catch (const SftpError &error) {
        // The way round by a second name is taken only if the server renames over no file and one
        // is there. Otherwise the rename failed for another reason, which goes on to the caller.
        if (error.code == SftpError::ConnectionLost || m_client->renamesOverFiles()
            || !m_client->ownAttributes(place.target))
            throw;
    }
    removeQuietly(place.aside); // of an earlier try: the target is there, so it is out of date
    try {
        replace(place);
    } catch (const SftpError &error) {
        // After a lost connection it is unknown which rename went through, so the message adds
        // where to look for the file. As a StorageError it passes run() untouched, which is why
        // cancellation is checked here.
        if (error.code != SftpError::ConnectionLost)
            throw;
        const QString name = remoteNameOf(textOfName(place.target));
        throw StorageError(u"SFTP: Failed to upload: %1."_s.arg(QString::fromUtf8(error.what()))
                               + whereIsTheFile(name),
                           m_link.closed.isCancelled() ? StorageError::Cancelled
                                                       : StorageError::Lost);
    }
    // Reached only with the new file in place, so the earlier one is no longer needed.
    removeQuietly(place.aside);
}

// On a server that renames over no file. The one before is out of its place for a moment only.
void SftpStorageAdapter::replace(const Place &place)
{
    m_client->rename(place.target, place.aside);
    try {
        m_client->rename(place.part, place.target);
    } catch (const SftpError &error) {
        // Without a connection the file stays aside until putBack() finds it.
        if (error.code != SftpError::ConnectionLost)
            m_client->rename(place.aside, place.target);
        throw;
    }
}

// The connection of an earlier upload may have broken off while the file was out of its place.
// False when it was not.
bool SftpStorageAdapter::putBack(const Place &place)
{
    // All three must hold: nothing stands at the target, the server is one where files are moved
    // aside, and such a file is there.
    if (place.before || m_client->renamesOverFiles() || !m_client->ownAttributes(place.aside))
        return false;
    m_client->rename(place.aside, place.target);
    return true;
}

void SftpStorageAdapter::upload(const QString &path, QIODevice &from, const QString &id,
                                TransferProgress &progress)
{
    run(u"Failed to upload to "_s + path, [&](SftpClient &) {
        Place place = placeOf(path, id);
        // The target exists again, so its attributes must be asked for anew, or the upload would
        // take it for a new file.
        if (putBack(place))
            place = placeOf(path, id);
        // In a folder known to refuse part files the vain attempt is spared.
        if (!m_dropBoxes.contains(place.folder)) {
            if (writeAside(place, from, progress))
                return;
            // The attempt may have read part of the file or all of it.
            rewindLocalFile(from);
        }
        try {
            write(place.target, place.before, from, progress);
        } catch (const SftpError &error) {
            // A refusal goes on without the remark that the file is incomplete.
            if (error.isRefusal())
                throw;
            // The code is kept because run() tells a lost connection by it.
            throw SftpError(error.code,
                            QByteArray(error.what()) + ". The file on the server is incomplete.");
        } catch (const StorageError &error) {
            throw StorageError(error.text() + u". The file on the server is incomplete."_s,
                               error.kind);
        }
        // Noted only once writing over the target has succeeded where the part file did not.
        m_dropBoxes.insert(place.folder);
    });
}

// An unknown time becomes -1, which keeps it apart from the time 0.
static FileState stateOf(const std::optional<SftpAttributes> &attributes)
{
    if (!attributes)
        return {};
    return {qint64(attributes->size), attributes->modified ? qint64(*attributes->modified) : -1};
}

SourceChange SftpStorageAdapter::download(const QString &path, QIODevice &to,
                                          TransferProgress &progress)
{
    return run(u"Failed to download "_s + path, [&](SftpClient &client) {
        const auto take
            = [&](const char *bytes, qint64 size) { takePiece(to, bytes, size, progress); };
        // The client gives the file's attributes from before and after the reading; comparing them
        // tells the caller whether the file changed meanwhile.
        const SftpClient::States states = client.read(bytesOfName(path), take);
        return changeOf(stateOf(states.before), stateOf(states.after));
    });
}

// Clears up after an upload that was given up, and needs the same path and id to find its files.
// It does not go through run(), so it catches SftpError itself.
void SftpStorageAdapter::cleanUpAfter(const QString &path, const QString &id)
{
    try {
        const Place place = placeOf(path, id);
        // With a file at the target, the one set aside is out of date. Without one it may be the
        // only copy left, so it is moved back and not removed.
        if (place.before)
            removeQuietly(place.aside);
        else
            putBack(place);
        removeQuietly(place.part);
    } catch (const SftpError &) {
        // The next try writes over what is left.
    }
}
