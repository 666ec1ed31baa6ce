#include "storage/profiles/storage_host_form_state.h"

#include "store/profiles/route_settings.h"

using namespace Qt::StringLiterals;

static const QString displayName = u"displayName"_s;
static const QString implicitFtps = u"Implicit FTPS"_s;

struct FormField
{
    enum Kind { Plain, Secret, Port };

    QString name; // as it is stored
    QString label;
    Kind kind = Plain;
    QString missingText; // empty: the field may be blank
    QString hint;
};

struct FormSection
{
    QString title;
    QList<FormField> fields;
};

static QList<FormSection> s3Sections(const StorageHost &host)
{
    const bool isCompatible = host.isS3Compatible();
    return {
        {u"S3 Credentials"_s,
         {{u"Access Key ID"_s, u"Access Key ID"_s, FormField::Plain,
           u"Access Key ID is required"_s},
          {u"Secret Access Key"_s, u"Secret Access Key"_s, FormField::Secret,
           u"Secret Access Key is required"_s}}},
        {u"S3 Configuration"_s,
         {{u"Endpoint URL"_s, u"Endpoint URL"_s, FormField::Plain,
           isCompatible ? u"Endpoint URL is required"_s : QString(),
           isCompatible ? QString() : u"e.g. https://s3.eu-west-1.amazonaws.com (Optional)"_s},
          {u"Region"_s, u"Region"_s, FormField::Plain,
           isCompatible ? QString() : u"Region is required"_s,
           isCompatible ? u"e.g. us-east-1 (Optional)"_s : QString()},
          {u"Bucket Name"_s, u"Bucket Name"_s, FormField::Plain, u"Bucket Name is required"_s}}},
    };
}

static QList<FormSection> ftpSections()
{
    return {
        {u"FTP Network Settings"_s,
         {{u"Address"_s, u"Host Address"_s, FormField::Plain, u"Address is required"_s},
          {u"Port"_s, u"Port"_s, FormField::Port, u"Port is required"_s}}},
        {u"Authentication & Security"_s,
         {{u"Username"_s, u"Username"_s, FormField::Plain, u"Username is required"_s},
          {u"Password"_s, u"Password"_s, FormField::Secret, u"Password is required"_s}}},
    };
}

static QList<FormSection> sectionsOf(const StorageHost &host)
{
    QList<FormSection> sections{
        {u"Storage Identity"_s,
         {{displayName, u"Display Name"_s, FormField::Plain, u"Display name is required"_s}}}};
    if (host.isS3())
        sections += s3Sections(host);
    else if (host.isFtp())
        sections += ftpSections();
    return sections;
}

QVariantList StorageHostFormState::sections() const
{
    QVariantList all;
    for (const FormSection &section : sectionsOf(m_stored)) {
        QVariantList fields;
        for (const FormField &field : section.fields) {
            fields << QVariantMap{{u"name"_s, field.name},
                                  {u"label"_s, field.label},
                                  {u"isSecret"_s, field.kind == FormField::Secret},
                                  {u"hint"_s, field.hint}};
        }
        all << QVariantMap{{u"title"_s, section.title}, {u"fields"_s, fields}};
    }
    return all;
}

void StorageHostFormState::setProtocol(const QString &protocol)
{
    StorageHost host = m_stored;
    host.protocol = protocol;
    if (host.isFtp() && isNew())
        host.fields.insert(u"Port"_s, u"21"_s);
    load(host);
}

void StorageHostFormState::forgetId()
{
    m_stored.id.clear();
    Q_EMIT protocolChanged();
}

void StorageHostFormState::load(const StorageHost &host)
{
    m_stored = host;
    m_values = {{displayName, host.displayName}};
    for (const FormSection &section : sectionsOf(host)) {
        for (const FormField &field : section.fields) {
            if (field.name != displayName) {
                m_values[field.name] = field.kind == FormField::Secret ? host.secret(field.name)
                                                                       : host.field(field.name);
            }
        }
    }
    // Other versions spell the mode in their own way.
    const QString security = host.readFtpSecurity().toLower();
    m_ftpSecurity = security.contains("implicit"_L1) ? implicitFtps
        : security.contains("explicit"_L1)           ? u"Explicit FTPS (FTPES)"_s
                                                     : u"Plain FTP"_s;
    m_isChanged = false;
    Q_EMIT protocolChanged();
    Q_EMIT changed();
}

StorageHost StorageHostFormState::host() const
{
    StorageHost host = m_stored;
    const bool leadsElsewhere = host.readAddress() != m_values[u"Address"_s].toString().trimmed()
        || host.field(u"Port"_s) != m_values[u"Port"_s].toString().trimmed();
    for (const FormSection &section : sectionsOf(m_stored)) {
        for (const FormField &field : section.fields) {
            const QString typed = m_values[field.name].toString();
            if (field.name == displayName)
                host.displayName = typed.trimmed();
            else
                host.setField(field.name,
                              field.kind == FormField::Secret ? typed : typed.trimmed());
        }
    }
    if (!host.isFtp())
        return host;
    host.setField(u"FtpSecurity"_s, m_ftpSecurity);
    if (!m_trustedCertificate.isEmpty())
        host.setField(u"FtpCertificate"_s, m_trustedCertificate);
    else if (leadsElsewhere)
        host.fields.remove(u"FtpCertificate"_s);
    return host;
}

void StorageHostFormState::setValue(const QString &name, const QString &value)
{
    m_values[name] = value;
    m_errors.remove(name);
    // Another server has another certificate.
    if (name == u"Address"_s || name == u"Port"_s)
        m_trustedCertificate.clear();
    m_isChanged = true;
    Q_EMIT changed();
}

void StorageHostFormState::trust(const QString &sha256)
{
    m_trustedCertificate = sha256;
    m_isChanged = true;
    Q_EMIT changed();
}

void StorageHostFormState::setFtpSecurity(const QString &security)
{
    m_ftpSecurity = security;
    const QString port = u"Port"_s;
    if (security == implicitFtps && m_values[port] == u"21"_s)
        m_values[port] = u"990"_s;
    else if (security != implicitFtps && m_values[port] == u"990"_s)
        m_values[port] = u"21"_s;
    m_isChanged = true;
    Q_EMIT changed();
}

void StorageHostFormState::setTesting(bool isTesting)
{
    m_isTesting = isTesting;
    if (isTesting)
        m_testStop = {};
    Q_EMIT changed();
}

static QString problemOf(const FormField &field, const QString &value)
{
    if (value.trimmed().isEmpty())
        return field.missingText;
    if (field.kind == FormField::Port && portFromText(value) == 0)
        return u"Invalid port number (1-65535)"_s;
    return {};
}

bool StorageHostFormState::validate()
{
    m_errors.clear();
    for (const FormSection &section : sectionsOf(m_stored)) {
        for (const FormField &field : section.fields) {
            const QString problem = problemOf(field, m_values[field.name].toString());
            if (!problem.isEmpty())
                m_errors[field.name] = problem;
        }
    }
    Q_EMIT changed();
    if (!m_errors.isEmpty())
        Q_EMIT problemsShown();
    return m_errors.isEmpty();
}
