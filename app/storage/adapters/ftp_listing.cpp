/*
 * Turns the text of an FTP listing into items, for the forms that MLSD, LIST and NLST give. The
 * first two go through readLines(), which hands each line to a reader for that form; a line of
 * LIST is tried as Unix and then as DOS. A reader returns nothing for a line it cannot read, and
 * an item without a name for a line that it understands but that stands for no entry. Only the
 * former makes the listing incomplete. Names remain bytes, and pass through Latin-1 where a
 * regular expression needs characters.
 */
#include "storage/adapters/ftp_listing.h"

#include <QRegularExpression>

#include <functional>

using namespace Qt::StringLiterals;

static QByteArrayList linesOf(const QByteArray &text)
{
    QByteArrayList lines = text.split('\n');
    for (QByteArray &line : lines) {
        if (line.endsWith('\r'))
            line.chop(1);
    }
    // Also drops the empty piece that split() leaves behind the last line end: "a\r\nb\r\n" gives
    // "a" and "b".
    lines.removeAll(QByteArray());
    return lines;
}

static std::optional<FtpListing>
readLines(const QByteArray &text,
          const std::function<std::optional<FtpItem>(const QByteArray &)> &read)
{
    FtpListing listing;
    bool namesAny = false;
    for (const QByteArray &line : linesOf(text)) {
        const auto item = read(line);
        // One unreadable line is enough, and no later line sets it back.
        listing.isWhole &= item.has_value();
        if (!item || item->name.isEmpty())
            continue;
        // Noted before "." and ".." are left out: a folder that lists only these two was read, and
        // is empty.
        namesAny = true;
        if (item->name != "." && item->name != "..")
            listing.items.append(*item);
    }
    // A folder that passes for empty would lose what an upload replaces.
    if (!namesAny && !listing.isWhole)
        return std::nullopt;
    // A text without lines comes here too, as a whole and empty listing. One with nothing but
    // unreadable lines does not.
    return listing;
}

// The first 8 characters are the date and the next 6 the time, in UTC; a fraction behind them is
// dropped. "20240229134501.250" gives 13:45:01 on 29 February 2024.
static QDateTime mlsdTime(const QByteArray &text)
{
    return QDateTime(QDate::fromString(QString::fromLatin1(text.left(8)), u"yyyyMMdd"_s),
                     QTime::fromString(QString::fromLatin1(text.mid(8, 6)), u"HHmmss"_s), Qt::UTC);
}

std::optional<FtpListing> readMlsd(const QByteArray &text)
{
    return readLines(text, [](const QByteArray &line) -> std::optional<FtpItem> {
        // One blank ends the facts, and the rest is the name.
        const qsizetype blank = line.indexOf(' ');
        // In "type=file;size=5; a b" the first blank is at 17, behind a semicolon, and the name is
        // "a b". A line that begins with a blank has a name and no facts.
        if (blank < 0 || !(blank == 0 || line[blank - 1] == ';'))
            return std::nullopt;
        FtpItem item;
        item.name = line.sliced(blank + 1);
        for (const QByteArray &fact : line.first(blank).split(';')) {
            const qsizetype equals = fact.indexOf('=');
            const QByteArray name = fact.left(equals).toLower();
            const QByteArray value = fact.mid(equals + 1);
            if (name == "type") {
                const QByteArray type = value.toLower();
                // The folder itself or its parent. Without a name, readLines() passes over the
                // line and the listing still counts as whole.
                if (type == "cdir" || type == "pdir")
                    item.name.clear();
                else if (type == "file")
                    item.kind = FtpItem::File;
                else if (type == "dir")
                    item.kind = FtpItem::Folder;
                else if (type.startsWith("os.unix=slink") || type.startsWith("os.unix=symlink"))
                    item.kind = FtpItem::Link;
            } else if (name == "size") {
                item.size = value.toLongLong();
            } else if (name == "modify") {
                item.modified = mlsdTime(value);
            }
        }
        return item;
    });
}

static int monthOf(const QString &text)
{
    static const QStringList months{u"jan"_s, u"feb"_s, u"mar"_s, u"apr"_s, u"may"_s, u"jun"_s,
                                    u"jul"_s, u"aug"_s, u"sep"_s, u"oct"_s, u"nov"_s, u"dec"_s};
    static const QRegularExpression number(u"^\\d+"_s); // "12" and the sign for a month
    const auto match = number.match(text);
    // "Mar" is at 2 and gives 3, and a number in front is taken as it is. An unknown name gives -1
    // + 1 = 0, which makes the date invalid, but the item is kept.
    return match.hasMatch() ? match.captured().toInt() : int(months.indexOf(text.toLower())) + 1;
}

static QDateTime unixTime(const QString &month, int day, const QString &yearOrTime,
                          const QDate &today)
{
    // A line with a year has no time of day, so the start of that day stands for it.
    if (!yearOrTime.contains(u':'))
        return QDate(yearOrTime.toInt(), monthOf(month), day).startOfDay();
    // Only the last months are listed without their year; a server's clock may be ahead.
    QDate date(today.year(), monthOf(month), day);
    // On 10 January 2024 "Dec 30" first becomes 30 December 2024, which is later than 11 January,
    // and so goes back to 2023. "Jan 11" stays in 2024.
    if (date > today.addDays(1))
        date = date.addYears(-1);
    // A time such as "9:05" is filled up to "09:05", since the format wants two digits.
    return {date, QTime::fromString(yearOrTime.rightJustified(5, u'0'), u"HH:mm"_s)};
}

// Each letter becomes one bit, the first one the highest: "rwxr-xr-x" gives 111101101, which is
// 755 in octal. A small s or t means that x is set as well, and counts as that alone; the capitals
// mean that it is not, and give 0.
static int permissionsOf(QStringView letters)
{
    int permissions = 0;
    for (const QChar letter : letters)
        permissions = permissions << 1 | int(u"rwxst"_s.contains(letter));
    return permissions;
}

static std::optional<FtpItem> readUnixLine(const QString &line, const QDate &today)
{
    // The month may have its name in any language, or a number with a sign behind it, and the day
    // may come first: whoever knows only some forms would lose files.
    static const QRegularExpression form(
        uR"(^[-bcdlps][-rwxsStTl]{9}\S*\s+\S.*?\s(?<size>\d+)\s+(?:(?:)"
        uR"((?<month>\d{0,2}[^\s\d]\S*)\s+(?<day>\d{1,2})|(?<dayFirst>\d{1,2})\.?\s+(?<monthThen>[^\s\d]\S*)))"
        uR"(\s+(?<yearOrTime>\d{1,2}:\d{2}|\d{4})|(?<date>\d{4}-\d{2}-\d{2})\s+(?<time>\d{2}:\d{2})) (?<name>.+)$)"_s,
        QRegularExpression::DotMatchesEverythingOption);
    // What says its time otherwise still has a name, behind as many columns as usual.
    static const QRegularExpression anyForm(
        uR"(^[-bcdlps][-rwxsStTl]{9}\S*(?:\s+\S+){7} (?<name>.+)$)"_s,
        QRegularExpression::DotMatchesEverythingOption);
    // The strict form goes first, because the other one yields only a name. Both take exactly one
    // blank before the name, so that further blanks belong to it.
    auto match = form.match(line);
    if (!match.hasMatch())
        match = anyForm.match(line);
    if (!match.hasMatch())
        return std::nullopt;
    // A group that took no part in the match gives an empty text. Hence the two orders of month
    // and day can simply be joined below, and a line in the loose form gets size 0 and no time.
    const auto part = [&match](const char16_t *name) { return match.captured(QStringView(name)); };
    FtpItem item;
    const QChar type = line.front();
    item.kind = type == u'd' ? FtpItem::Folder : type == u'l' ? FtpItem::Link : FtpItem::File;
    item.permissions = permissionsOf(QStringView(line).sliced(1, 9));
    item.size = part(u"size").toLongLong();
    if (const QString date = part(u"date"); !date.isEmpty())
        item.modified = QDateTime::fromString(date + u'T' + part(u"time"), Qt::ISODate);
    else if (const QString yearOrTime = part(u"yearOrTime"); !yearOrTime.isEmpty())
        item.modified = unixTime(part(u"month") + part(u"monthThen"),
                                 (part(u"day") + part(u"dayFirst")).toInt(), yearOrTime, today);
    item.name = part(u"name").toLatin1();
    if (item.kind == FtpItem::Link && item.name.contains(" -> ")) {
        // The size of a link is the length of what it leads to, so that a name may hold an arrow.
        const qsizetype bySize = item.name.size() - item.size - 4;
        // "a -> b -> c" has 11 bytes. With a link size of 1 the arrow is looked for at 11 - 1 - 4
        // = 6 and found, so the name is "a -> b" and the target "c". With a size of 0 there is
        // none at 7, and the first arrow divides: "a" and "b -> c".
        const bool fits = bySize > 0 && item.name.sliced(bySize).startsWith(" -> ");
        const qsizetype end = fits ? bySize : item.name.indexOf(" -> ");
        item.target = item.name.mid(end + 4);
        item.name.truncate(end);
    }
    return item;
}

static std::optional<FtpItem> readDosLine(const QString &line)
{
    static const QRegularExpression form(
        uR"(^(\d{2}-\d{2}-(?:\d{4}|\d{2}))\s+(\d{2}:\d{2}(?:[AP]M)?)\s+(?:(<DIR>) {10}|(\d+) )(.+)$)"_s,
        QRegularExpression::DotMatchesEverythingOption);
    // Ten blanks behind <DIR>, or one behind a size, end the columns; whatever follows is the
    // name, with its own blanks.
    const auto match = form.match(line);
    if (!match.hasMatch())
        return std::nullopt;
    const QString day = match.captured(1);
    const QString time = match.captured(2);
    QDate date = QDate::fromString(day, day.size() == 10 ? u"MM-dd-yyyy"_s : u"MM-dd-yy"_s);
    // Qt reads a year of two digits as one of the 1900s: 24 becomes 1924 and then 2024, while 85
    // stays 1985.
    if (date.year() < 1970)
        date = date.addYears(100);
    return FtpItem{match.captured(5).toLatin1(),
                   match.captured(3).isEmpty() ? FtpItem::File : FtpItem::Folder,
                   match.captured(4).toLongLong(),
                   {date, QTime::fromString(time, time.size() == 7 ? u"hh:mmAP"_s : u"HH:mm"_s)},
                   {},
                   {}};
}

std::optional<FtpListing> readList(const QByteArray &text, const QDate &today)
{
    return readLines(text, [today](const QByteArray &line) -> std::optional<FtpItem> {
        // The sum that "ls -l" puts first is no entry. An item without a name keeps it from
        // counting as unreadable.
        if (line.startsWith("total "))
            return FtpItem{};
        // Latin-1 keeps every byte of a name.
        const QString characters = QString::fromLatin1(line);
        const auto item = readUnixLine(characters, today);
        return item ? item : readDosLine(characters);
    });
}

// Here each line that is not empty passes for a name, so nothing shows whether the server sent
// something else.
QList<FtpItem> readNlst(const QByteArray &text, const QByteArray &folder)
{
    QList<FtpItem> items;
    // With the slash at its end "/pub" takes "/pub/a" to "a", but leaves "/public" as it is.
    const QByteArray prefix = folder.endsWith('/') ? folder : folder + '/';
    for (QByteArray name : linesOf(text)) {
        // Some servers list whole paths.
        if (name.startsWith(prefix))
            name = name.sliced(prefix.size());
        // The kind stays Unknown, and listFolder() then finds it out by trying to enter the path.
        if (name != "." && name != "..")
            items.append({name});
    }
    return items;
}
