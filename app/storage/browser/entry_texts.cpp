/*
 * Turns an entry of a remote folder into the icon, colour and texts that a view shows, and splits
 * and joins paths for navigation by folder.
 */
#include "storage/browser/entry_texts.h"

#include "storage/transfers/transfer_texts.h"

using namespace Qt::StringLiterals;

struct FileKind
{
    QString icon = u"insert_drive_file"_s;
    QColor color = Qt::transparent;
};

static FileKind kindOf(const QString &name)
{
    static const QHash<QString, FileKind> kinds = [] {
        QHash<QString, FileKind> all;
        const auto add = [&all](const char *icon, const QColor &color, const QStringList &endings) {
            for (const QString &ending : endings)
                all.insert(ending, {QString::fromLatin1(icon), color});
        };
        const QColor none = Qt::transparent;
        // A colour given as a plain number is opaque, because QColor ignores its alpha bits.
        add("image", 0xE040FB, {u"png"_s, u"jpg"_s, u"jpeg"_s, u"gif"_s, u"webp"_s});
        add("image", none, {u"svg"_s});
        add("movie", 0xFF5252, {u"mp4"_s, u"mkv"_s, u"mov"_s});
        add("movie", none, {u"avi"_s});
        add("picture_as_pdf", 0xF44336, {u"pdf"_s});
        add("archive", 0xFFAB40, {u"zip"_s, u"rar"_s});
        add("archive", none, {u"tar"_s, u"gz"_s});
        add("code", 0x2196F3, {u"sql"_s, u"json"_s, u"dart"_s});
        add("code", none, {u"html"_s, u"css"_s, u"js"_s, u"xml"_s, u"yaml"_s});
        add("description", none, {u"txt"_s, u"md"_s});
        return all;
    }();
    // "Backup.TAR.GZ" is looked up as "gz". Without a dot lastIndexOf() is -1, so the whole name
    // is looked up, and whatever the table lacks gets FileKind's defaults.
    return kinds.value(name.sliced(name.lastIndexOf(u'.') + 1).toLower());
}

QString entryIconFor(const RemoteEntry &entry)
{
    return entry.isDirectory ? u"folder"_s : kindOf(entry.name).icon;
}

QColor entryColorFor(const RemoteEntry &entry)
{
    return entry.isDirectory ? QColor(Qt::transparent) : kindOf(entry.name).color;
}

QString entrySizeText(const RemoteEntry &entry)
{
    return entry.isDirectory ? QString() : formatBytes(entry.size);
}

QString entryTimeText(const RemoteEntry &entry)
{
    return entry.modified.isValid() ? entry.modified.toString(u"yyyy-MM-dd HH:mm"_s) : u"--"_s;
}

QStringList pathSegments(const QString &path)
{
    return path.split(u'/', Qt::SkipEmptyParts);
}

QString pathOfSegments(const QStringList &segments, qsizetype count, bool isS3)
{
    // With the segments a, b and c, a count of 2 gives "a/b" for S3 and "/a/b" elsewhere. The
    // count must not exceed the number of segments.
    const QString path = segments.first(count).join(u'/');
    return isS3 ? path : u'/' + path;
}
