/*
 * Converts the names of a server between bytes and text without loss, and builds paths, temporary
 * names, names for this device and the order of listings from such texts. A byte outside valid
 * UTF-8 travels as one UTF-16 unit, 0xdc00 plus its value. textOfName() and bytesOfName() must
 * agree on this, or a listed file could not be addressed again. Names that cannot be used end in a
 * StorageError.
 */
#include "storage/adapters/remote_names.h"

#include <QStringDecoder>

#include <numeric>

using namespace Qt::StringLiterals;

static constexpr char16_t firstLoneByte = 0xdc00;

static bool isLoneByte(QChar c)
{
    // Bytes below 0x80 are valid UTF-8 by themselves, so only 0xdc80 to 0xdcff can stand for a
    // byte.
    return c.unicode() >= firstLoneByte + 0x80 && c.unicode() <= firstLoneByte + 0xff;
}

// How many bytes the valid UTF-8 character at the beginning has; 0 when there is none.
static int characterSize(QByteArrayView bytes)
{
    // The caller must pass at least one byte. 0x80 to 0xc1 cannot begin a character: they are
    // continuation bytes or would begin an overlong form. From 0xf5 on, the character would lie
    // beyond U+10FFFF.
    const auto first = uchar(bytes[0]);
    const int size = first < 0x80 ? 1
        : first < 0xc2            ? 0
        : first < 0xe0            ? 2
        : first < 0xf0            ? 3
        : first < 0xf5            ? 4
                                  : 0;
    if (size == 0 || bytes.size() < size)
        return 0;
    // The first byte only promises a size; the bytes behind it may still not fit.
    return bytes.first(size).isValidUtf8() ? size : 0;
}

// QString::fromUtf8() leaves out a byte order mark at the beginning: the rest may be the name of
// another file.
static QString decoded(QByteArrayView bytes)
{
    return QStringDecoder(QStringDecoder::Utf8, QStringDecoder::Flag::ConvertInitialBom)(bytes);
}

QString textOfName(const QByteArray &name)
{
    if (name.isValidUtf8())
        return decoded(name);
    QString text;
    // Takes one character or one bad byte per round: the bytes 61 E9 62 become "a", U+DCE9, "b".
    for (QByteArrayView rest(name); !rest.isEmpty();) {
        const int size = characterSize(rest);
        if (size > 0)
            text += decoded(rest.first(size));
        else
            text += QChar(char16_t(firstLoneByte + uchar(rest[0])));
        // A bad byte has size 0 but must still be stepped over, or the loop would never end.
        rest = rest.sliced(std::max(size, 1));
    }
    return text;
}

QByteArray bytesOfName(const QString &name)
{
    QByteArray bytes;
    for (qsizetype at = 0; at < name.size();) {
        qsizetype end = at;
        // A low surrogate behind a high one is half of a real character and not a byte: U+1F480 is
        // D83D DC80, and its second half lies in the range of the lone bytes.
        while (end < name.size()
               && !(isLoneByte(name[end]) && (end == 0 || !name[end - 1].isHighSurrogate())))
            ++end;
        bytes += QStringView(name).sliced(at, end - at).toUtf8();
        if (end < name.size())
            bytes += char(name[end].unicode() - firstLoneByte);
        at = end + 1;
    }
    return bytes;
}

QString joinRemotePath(const QString &folder, const QString &name)
{
    return folder.isEmpty() || folder.endsWith(u'/') ? folder + name : folder + u'/' + name;
}

QString remoteFolderOf(const QString &path)
{
    const qsizetype slash = path.lastIndexOf(u'/');
    // "/a/b" gives "/a", "/a" keeps its slash and gives "/", and "a" gives the empty text.
    return slash <= 0 ? path.first(slash + 1) : path.first(slash);
}

QString remoteNameOf(const QString &path)
{
    return path.sliced(path.lastIndexOf(u'/') + 1);
}

QString localNameFor(const QString &remoteName)
{
    if (remoteName.isEmpty() || remoteName == "."_L1 || remoteName == ".."_L1
        || remoteName.contains(u'/') || remoteName.contains(QChar::Null))
        throw StorageError("The name \"%1\" cannot be used on this device"_L1.arg(remoteName));
    QString name;
    for (qsizetype i = 0; i < remoteName.size(); ++i) {
        const QChar c = remoteName[i];
        // Such a unit alone is no valid text for a file system, so the byte is spelled out: U+DCE9
        // becomes "%E9".
        if (isLoneByte(c) && (i == 0 || !remoteName[i - 1].isHighSurrogate()))
            name += u'%' + QString::number(c.unicode() - firstLoneByte, 16).toUpper();
        else
            name += c;
    }
    return name;
}

void refuseLineBreaks(const QString &path)
{
    for (const QChar c : {u'\r', u'\n', u'\0'}) {
        if (path.contains(c))
            throw StorageError(u"Names with line breaks cannot be sent to this server"_s);
    }
}

QString partNameOf(const QString &transferId)
{
    // Only the first eight characters of the id count: "abcdef0123" gives ".korvel-abcdef01.part".
    return u".korvel-"_s + transferId.left(8) + u".part"_s;
}

QString asideNameOf(const QString &name)
{
    // The end of the name stays: a web server must go on running a script, and not show its text.
    static const QByteArray mark = ".korvel-old-";
    static constexpr qsizetype longestName = 255;
    // Counted in bytes, not characters: the mark takes 12, which leaves the last 243 of the name.
    // A character cut in half there survives as lone bytes.
    return textOfName(mark + bytesOfName(name).right(longestName - mark.size()));
}

QString whereIsTheFile(const QString &name)
{
    // Both names go into one arg() call, so a "%2" inside the first name is not replaced.
    return u" If \"%1\" is missing now, it is called \"%2\" until the next upload puts it back."_s
        .arg(name, asideNameOf(name));
}

void sortEntries(QList<RemoteEntry> &entries)
{
    // Lower-casing in each comparison would cost more than all the rest.
    QList<std::pair<QString, qsizetype>> keys;
    keys.reserve(entries.size());
    for (qsizetype i = 0; i < entries.size(); ++i)
        keys.emplaceBack((entries[i].isDirectory ? u'0' : u'1') + entries[i].name.toLower(), i);
    // Stable, so names that differ only in case keep the order in which they came.
    std::stable_sort(keys.begin(), keys.end(),
                     [](const auto &a, const auto &b) { return a.first < b.first; });
    QList<RemoteEntry> sorted;
    sorted.reserve(entries.size());
    for (const auto &[key, place] : keys)
        sorted.append(std::move(entries[place]));
    entries = std::move(sorted);
}
