/*
 * Reads and changes the free-form fields of a saved file store, and turns the store into maps.
 * Since a field can be stored under several names, field, secret and setField all ask namesOf for
 * the full set, and the other readers build on them. toMap and storedForm write the same profile
 * with different keys for different receivers.
 */
#include "store/profiles/storage_host.h"

#include "store/file/record_maps.h"

using namespace Qt::StringLiterals;

// All names of a field, in the order in which they are tried.
static QStringList namesOf(const QString &field)
{
    // Within a list the order is the priority, whichever name was asked for: a request for
    // "Endpoint URL" tries "EndpointUrl" first. The comparison is exact, so a spelling that
    // differs only in case needs its own entry, as "Port" and "port" have.
    static const QList<QStringList> aliases = {
        {u"AccessKeyId"_s, u"Access Key ID"_s},
        {u"SecretAccessKey"_s, u"Secret Access Key"_s},
        {u"EndpointUrl"_s, u"Endpoint URL"_s},
        {u"Region"_s, u"region"_s},
        {u"BucketName"_s, u"Bucket Name"_s},
        {u"HostName"_s, u"Host Name"_s},
        {u"Port"_s, u"port"_s},
        {u"FtpSecurity"_s, u"FTP Security"_s, u"Security"_s},
        {u"PasswordKeyPath"_s, u"Password / Key Path"_s},
    };
    for (const QStringList &names : aliases) {
        if (names.contains(field))
            return names;
    }
    // A field without aliases, such as "Address", goes by its own name only.
    return {field};
}

QString StorageHost::field(const QString &name, const QString &absent) const
{
    for (const QString &alias : namesOf(name)) {
        // Blank text counts as absent, so the next name is tried: with "Region" holding two spaces
        // and "region" holding "eu-west-1", the answer is "eu-west-1".
        const QString value = fields.value(alias).trimmed();
        if (!value.isEmpty())
            return value;
    }
    return absent;
}

// Only a truly empty value is skipped. A password of one space is returned as it is, where field()
// would have trimmed it away.
QString StorageHost::secret(const QString &name) const
{
    for (const QString &alias : namesOf(name)) {
        const QString value = fields.value(alias);
        if (!value.isEmpty())
            return value;
    }
    return {};
}

// The value goes in under the name that the caller used, which need not be the first alias.
// Setting "port" removes "Port" too.
void StorageHost::setField(const QString &name, const QString &value)
{
    for (const QString &alias : namesOf(name))
        fields.remove(alias);
    // A null text would be stored as null.
    fields.insert(name, value.isNull() ? u""_s : value);
}

int StorageHost::readPort(int absent) const
{
    bool isNumber = false;
    // The whole text must be a number: an empty field or "22a" gives the default.
    const int port = field(u"Port"_s).toInt(&isNumber);
    return isNumber ? port : absent;
}

// Looks for parts of the text, whatever its case, so longer labels match too. "kunci" is
// Indonesian for key. A missing field matches nothing and so means no key.
bool StorageHost::usesKeyAuth() const
{
    const QString method = readAuthentication().toLower();
    return method.contains("private key"_L1) || method.contains("kunci"_L1)
        || method.contains("ssh key"_L1);
}

QString StorageHost::displayAddress() const
{
    // For S3 the last choice is never empty, because readRegion has a default. Otherwise the
    // protocol name stands in when there is neither address nor host name; this branch also serves
    // protocols that storageKind does not know.
    const QStringList places = isS3()
        ? QStringList{readEndpointUrl(), readBucketName(), amazonS3Host(readRegion())}
        : QStringList{readAddress(), readHostName(), protocol};
    for (const QString &place : places) {
        if (!place.isEmpty())
            return place;
    }
    return {};
}

static QJsonObject fieldsMap(const QMap<QString, QString> &fields)
{
    QJsonObject values;
    for (const auto &[key, value] : fields.asKeyValueRange())
        values[key] = value;
    return values;
}

// The times below are left out when null, while an absent folder is written as an explicit null.
QJsonObject StorageHost::toMap() const
{
    QJsonObject map{{"id"_L1, id},
                    {"protocol"_L1, protocol},
                    {"displayName"_L1, displayName},
                    {"folderId"_L1, textOrNull(folderId)},
                    {"fields"_L1, fieldsMap(fields)},
                    {"createdAt"_L1, createdAt.toString(Qt::ISODateWithMs)},
                    {"syncDirty"_L1, sync.dirty == 1},
                    {"syncDeleted"_L1, sync.deleted == 1}};
    if (!updatedAt.isNull())
        map["updatedAt"_L1] = updatedAt;
    if (!sync.lastLocalChangeAt.isNull())
        map["syncLastLocalChangeAt"_L1] = sync.lastLocalChangeAt;
    if (!sync.lastCloudUpdatedAt.isNull())
        map["syncLastCloudUpdatedAt"_L1] = sync.lastCloudUpdatedAt;
    return map;
}

// The keys are those that StorageHostDao reads, including "createdAt" beside the underscored ones.
// The update time is left out, so the DAO stamps its own on each write.
QJsonObject StorageHost::storedForm() const
{
    QJsonObject map{{"id"_L1, id},
                    {"name"_L1, displayName},
                    {"protocol"_L1, protocol},
                    {"folder_id"_L1, textOrNull(folderId)},
                    {"fields"_L1, fieldsMap(fields)},
                    {"sync_last_cloud_updated_at"_L1, textOrNull(sync.lastCloudUpdatedAt)}};
    // An invalid time is left out, so that insertHost fills in the present one for a new host.
    if (createdAt.isValid())
        map["createdAt"_L1] = createdAt.toString(Qt::ISODateWithMs);
    return map;
}

// Regions in China have their own domain ending: "cn-north-1" gets the one with ".cn", "eu-west-1"
// the plain one.
QString amazonS3Host(const QString &region)
{
    return "s3."_L1 + region
        + (region.startsWith("cn-"_L1) ? ".amazonaws.com.cn"_L1 : ".amazonaws.com"_L1);
}

QString storageProtocolShortLabel(const QString &protocol)
{
    const StorageKind *kind = storageKind(protocol);
    // An unknown protocol is cut to five capitals, so "example" would show as "EXAMP".
    return kind ? QString(QLatin1StringView(kind->label)) : protocol.left(5).toUpper();
}
