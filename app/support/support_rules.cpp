/*
 * Turns JSON rows of tickets, roadmap items and messages into maps of texts, icons and tones for
 * the views, and holds the rules for names of attachments. Text columns are read through textOf(),
 * which puts a default in place of a missing value, and then go through tables that give label and
 * colour. The rules for names serve both ways: describeAttachment() chooses by them how an address
 * is shown, and an upload takes its content type and key from them.
 */
#include "support/support_rules.h"

#include "platform/safe_address.h"

#include <QLocale>

using namespace Qt::StringLiterals;

static QString textOf(const QJsonObject &row, QLatin1StringView column,
                      const QString &otherwise = {})
{
    const QJsonValue value = row.value(column);
    // An empty string is kept, only null and missing give the default. The way through QVariant
    // turns numbers into text too, so an id 7 and an id "7" compare as equal.
    return value.isNull() || value.isUndefined() ? otherwise : value.toVariant().toString();
}

static QString formatTime(const QJsonObject &row, const QString &format)
{
    // Names of months are English on every system, but the hour is local: 10:30 in UTC shows as
    // 12:30 two hours east of it. A missing or unreadable time gives empty text.
    const QDateTime time = QDateTime::fromString(textOf(row, "created_at"_L1), Qt::ISODateWithMs);
    return time.isValid() ? QLocale(QLocale::English).toString(time.toLocalTime(), format)
                          : QString();
}

// Makes "IN PROGRESS" of "in_progress". The parameter is a copy, as replace() works in place.
static QString badgeText(QString value)
{
    return value.replace(u'_', u' ').toUpper();
}

QString supportId(const QJsonObject &row)
{
    return textOf(row, "id"_L1);
}

struct Kind
{
    QLatin1StringView value;
    QString label;
    QString iconName;
    QString tone = {};
};

// The last one stands for every other value.
template <std::size_t Size>
static const Kind &kindOf(const Kind (&kinds)[Size], const QString &value)
{
    // The search leaves out the last entry and returns its position when nothing matches, so there
    // is always an entry to give. Among the categories "bug" finds the first, while an unknown
    // "refund" ends at "other".
    const auto last = std::end(kinds) - 1;
    return *std::find_if(std::begin(kinds), last,
                         [&value](const Kind &kind) { return kind.value == value; });
}

static const Kind &categoryOf(const QString &category)
{
    // Static, because a reference into the table is returned.
    static const Kind categories[] = {{"bug"_L1, u"Bug Report"_s, u"bug_report"_s},
                                      {"feature_request"_L1, u"Feature Request"_s, u"lightbulb"_s},
                                      {"billing"_L1, u"Billing / Payment"_s, u"payments"_s},
                                      {"other"_L1, u"General / Other"_s, u"help"_s}};
    return kindOf(categories, category);
}

static const Kind &roadmapTypeOf(const QString &type)
{
    // The empty value of the last entry is never compared; it takes each type not named above it.
    static const Kind types[]
        = {{"bug_fix"_L1, u"Bug Fix"_s, u"bug_report"_s, u"danger"_s},
           {"new_feature"_L1, u"New Feature"_s, u"new_releases"_s, u"#E040FB"_s},
           {"improvement"_L1, u"Improvement"_s, u"trending_up"_s, u"#8BC34A"_s},
           {""_L1, u"Other"_s, u"info"_s}};
    return kindOf(types, type);
}

QString ticketStatusColor(const QString &status)
{
    static const QHash<QString, QString> tones{{u"open"_s, u"#448AFF"_s},
                                               {u"in_progress"_s, u"#FFC107"_s},
                                               {u"resolved"_s, u"accent"_s},
                                               {u"closed"_s, u"#9E9E9E"_s}};
    // A status that is not in the table gives an empty tone.
    return tones.value(status);
}

QString ticketPriorityColor(const QString &priority)
{
    static const QHash<QString, QString> tones{
        {u"high"_s, u"danger"_s}, {u"medium"_s, u"#FFAB40"_s}, {u"low"_s, u"#4CAF50"_s}};
    return tones.value(priority);
}

QString roadmapStatusColor(const QString &status)
{
    static const QHash<QString, QString> tones{{u"waiting_list"_s, u"#00BCD4"_s},
                                               {u"in_progress"_s, u"#FFAB40"_s},
                                               {u"completed"_s, u"accent"_s}};
    return tones.value(status);
}

QVariantMap describeTicket(const QJsonObject &row)
{
    const QString categoryName = textOf(row, "category"_L1, u"other"_s);
    const Kind &category = categoryOf(categoryName);
    // A missing status counts as open. An unknown one, say "on_hold", still shows as "ON HOLD",
    // but with an empty tone.
    const QString status = textOf(row, "status"_L1, u"open"_s);
    const QString priority = textOf(row, "priority"_L1, u"medium"_s);
    return {{u"id"_s, supportId(row)},
            {u"title"_s, textOf(row, "title"_L1, u"No Subject"_s)},
            {u"description"_s, textOf(row, "description"_L1)},
            {u"submitted"_s, formatTime(row, u"MMM dd, yyyy · HH:mm"_s)},
            {u"label"_s, category.label},
            {u"iconName"_s, category.iconName},
            {u"tone"_s, category.tone},
            {u"statusText"_s, badgeText(status)},
            {u"statusTone"_s, ticketStatusColor(status)},
            {u"isFinished"_s, status == u"resolved" || status == u"closed"},
            {u"priorityText"_s, badgeText(priority)},
            {u"priorityTone"_s, ticketPriorityColor(priority)},
            {u"attachment"_s, describeAttachment(textOf(row, "attachment_url"_L1))}};
}

QVariantMap describeRoadmapItem(const QJsonObject &row)
{
    // A missing type counts as a new feature, whereas an unknown one becomes "Other" in
    // roadmapTypeOf().
    const QString typeName = textOf(row, "type"_L1, u"new_feature"_s);
    const Kind &type = roadmapTypeOf(typeName);
    const QString status = textOf(row, "status"_L1, u"waiting_list"_s);
    return {{u"id"_s, supportId(row)},
            {u"title"_s, textOf(row, "title"_L1, u"No Title"_s)},
            {u"description"_s, textOf(row, "description"_L1)},
            {u"label"_s, type.label},
            {u"iconName"_s, type.iconName},
            {u"tone"_s, type.tone},
            {u"statusText"_s, badgeText(status)},
            {u"statusTone"_s, roadmapStatusColor(status)},
            {u"targetVersion"_s, textOf(row, "target_version"_L1)}};
}

QVariantMap describeMessage(const QJsonObject &row)
{
    // Only a JSON true marks the staff; a missing column or a value of another type does not.
    return {{u"isStaff"_s, row.value("is_admin"_L1).toBool()},
            {u"text"_s, textOf(row, "message"_L1)},
            {u"time"_s, formatTime(row, u"HH:mm"_s)},
            {u"attachment"_s, describeAttachment(textOf(row, "attachment_url"_L1))}};
}

QVariantMap describeAttachment(const QString &address)
{
    if (address.isEmpty())
        return {};
    // The query goes first, since a slash in it would pass for the end of the path:
    // "x/a.png?y=b/c" gives "a.png".
    const QString name = address.section(u'?', 0, 0).section(u'/', -1);
    // In strict mode a malformed address gives an empty URL, which has no scheme and so ends as
    // "text".
    const QUrl url(address, QUrl::StrictMode);
    const bool isWeb
        = (url.scheme() == u"https" || url.scheme() == u"http") && !url.host().isEmpty();
    // An allowed name is judged by its extension alone, so "notes.txt" is no picture even in a
    // folder "images". For other names the word anywhere in the address is enough.
    const bool isPicture = isImageFileName(name)
        || (!isAllowedAttachment(name) && address.contains(u"image"_s, Qt::CaseInsensitive));
    // A picture whose address fails isSafeOrHere() becomes a link, so the program does not load it
    // by itself.
    const QString kind = !isWeb          ? u"text"_s
        : isPicture && isSafeOrHere(url) ? u"picture"_s
                                         : u"file"_s;
    // The last 25 characters are kept, so that the extension stays in view. An address that ends
    // in a slash has no name and shows its own end instead.
    return {{u"kind"_s, kind},
            {u"name"_s, (name.isEmpty() ? address : name).right(25)},
            {u"address"_s, address}};
}

QString extensionOf(const QString &fileName)
{
    return fileName.section(u'.', -1).toLower();
}

bool isAllowedAttachment(const QString &fileName)
{
    static const QStringList allowed{u"jpg"_s, u"jpeg"_s, u"png"_s, u"gif"_s, u"txt"_s};
    return allowed.contains(extensionOf(fileName));
}

bool isImageFileName(const QString &fileName)
{
    // Without a dot extensionOf() returns the whole name, so a file called just "png" would pass
    // for a picture if the dot were not asked for.
    return fileName.contains(u'.') && isAllowedAttachment(fileName)
        && extensionOf(fileName) != u"txt";
}

QString attachmentContentType(const QString &fileName)
{
    static const QHash<QString, QString> types{{u"txt"_s, u"text/plain"_s},
                                               {u"jpg"_s, u"image/jpeg"_s},
                                               {u"jpeg"_s, u"image/jpeg"_s},
                                               {u"png"_s, u"image/png"_s},
                                               {u"gif"_s, u"image/gif"_s}};
    // Other extensions are sent as plain bytes, with no claim about what they hold.
    return types.value(extensionOf(fileName), u"application/octet-stream"_s);
}

QString attachmentKey(const QString &fileName, const QDateTime &time, const QUuid &id)
{
    QString safeName = fileName;
    for (QChar &unit : safeName) {
        // The limit to ASCII is needed because isLetterOrNumber() accepts letters of other
        // scripts. A slash is replaced too, so a name cannot add a folder to the key: "my
        // file/é.png" becomes "my_file__.png".
        const bool isSafe
            = unit.unicode() < 128 && (unit.isLetterOrNumber() || unit == u'.' || unit == u'-');
        if (!isSafe)
            unit = u'_';
    }
    // The time is in UTC, so keys made in different zones still sort by when they were made.
    return u"supports/"_s + time.toUTC().toString(u"yyyyMMdd_HHmmss"_s) + u'_'
        + id.toString(QUuid::WithoutBraces) + u'/' + safeName;
}
