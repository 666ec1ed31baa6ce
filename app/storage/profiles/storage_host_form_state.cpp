/*
 * Holds the values of the file store form and turns them from and into a StorageHost. Which fields
 * exist follows from the protocol of the stored host: sectionsOf() drives loading, checking and
 * reading back alike, so a field added to a storage kind goes through all of them. load() copies
 * the profile into the values, typing changes those, and host() lays them over the profile as it
 * was loaded. The FTP mode and a newly trusted certificate are kept beside the values.
 */
#include "storage/profiles/storage_host_form_state.h"

#include "store/profiles/route_settings.h"

using namespace Qt::StringLiterals;

static const QString displayName = u"displayName"_s;
static const QString plainFtp = u"Plain FTP"_s;
static const QString explicitFtps = u"Explicit FTPS (FTPES)"_s;
static const QString implicitFtps = u"Implicit FTPS"_s;

static StorageForm formOf(const StorageHost &host)
{
    // An unknown protocol gives an empty form, so only the display name is left to fill in.
    const StorageKind *kind = storageKind(host.protocol);
    return kind ? kind->form() : StorageForm();
}

static QList<StorageSection> sectionsOf(const StorageHost &host)
{
    const StorageSection identity{.title = u"Storage Identity"_s,
                                  .fields = {{.name = displayName,
                                              .label = u"Display Name"_s,
                                              .missingText = u"Display name is required"_s}}};
    return QList{identity} + formOf(host).sections;
}

QVariantList StorageHostFormState::sections() const
{
    QVariantList all;
    for (const StorageSection &section : sectionsOf(m_stored)) {
        QVariantList fields;
        for (const StorageField &field : section.fields) {
            fields << QVariantMap{{u"name"_s, field.name},
                                  {u"label"_s, field.label},
                                  {u"isSecret"_s, field.kind == StorageField::Secret},
                                  {u"isNumber"_s, field.kind == StorageField::Port},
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
    for (const StorageSection &section : sectionsOf(host)) {
        for (const StorageField &field : section.fields) {
            // Only a new store gets the initial values; a saved one keeps its own. load() below
            // starts from the stored host, so typed values that were not saved are replaced.
            if (isNew() && !field.initial.isEmpty())
                host.fields.insert(field.name, field.initial);
        }
    }
    load(host);
}

QString StorageHostFormState::testText() const
{
    return formOf(m_stored).testText;
}

QString StorageHostFormState::testIcon() const
{
    return formOf(m_stored).testIcon;
}

QVariantList StorageHostFormState::securityModes() const
{
    if (!m_stored.isFtp())
        return {};
    QVariantList modes;
    for (const auto &[text, mode] : {std::pair(u"Plain FTP (Unsecure)"_s, plainFtp),
                                     std::pair(u"Explicit FTPS (TLS/SSL)"_s, explicitFtps),
                                     std::pair(u"Implicit FTPS (Secure Port)"_s, implicitFtps)})
        modes << QVariantMap{{u"text"_s, text}, {u"value"_s, mode}};
    return modes;
}

void StorageHostFormState::forgetId()
{
    m_stored.id.clear();
    // isNew is announced by this signal too, as the id decides it.
    Q_EMIT protocolChanged();
}

void StorageHostFormState::load(const StorageHost &host)
{
    m_stored = host;
    m_values = {{displayName, host.displayName}};
    for (const StorageSection &section : sectionsOf(host)) {
        for (const StorageField &field : section.fields) {
            if (field.name != displayName) {
                m_values[field.name] = field.kind == StorageField::Secret ? host.secret(field.name)
                                                                          : host.field(field.name);
            }
        }
    }
    // Other versions spell the mode in their own way.
    const QString security = host.readFtpSecurity().toLower();
    // Unknown or empty text counts as plain FTP. The text was put in lower case first since
    // contains() minds the case: "Implicit FTPS" is found as implicit.
    m_ftpSecurity = security.contains("implicit"_L1) ? implicitFtps
        : security.contains("explicit"_L1)           ? explicitFtps
                                                     : plainFtp;
    m_isChanged = false;
    Q_EMIT protocolChanged();
    Q_EMIT changed();
}

StorageHost StorageHostFormState::host() const
{
    StorageHost host = m_stored;
    // Compared with the loaded profile, not with the last edit: a stored port 21 typed as 2121
    // leads elsewhere, and typed back to 21 it does not.
    const bool leadsElsewhere = host.readAddress() != m_values[u"Address"_s].toString().trimmed()
        || host.field(u"Port"_s) != m_values[u"Port"_s].toString().trimmed();
    for (const StorageSection &section : sectionsOf(m_stored)) {
        for (const StorageField &field : section.fields) {
            // Secrets keep their outer spaces, as these may belong to a password; everything else
            // is trimmed.
            const QString typed = m_values[field.name].toString();
            if (field.name == displayName)
                host.displayName = typed.trimmed();
            else
                host.setField(field.name,
                              field.kind == StorageField::Secret ? typed : typed.trimmed());
        }
    }
    if (!host.isFtp())
        return host;
    host.setField(u"FtpSecurity"_s, m_ftpSecurity);
    // A certificate trusted in this form wins. Without one, the stored hash goes as soon as the
    // address or port differs, because it belongs to the old server.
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
    // Only the usual ports are swapped: 21 becomes 990 for implicit FTPS and goes back for the
    // other modes, while 2121 stays.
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
    // A new token per test, so that a cancelled one does not stop the next test at its start.
    if (isTesting)
        m_testStop = {};
    Q_EMIT changed();
}

static QString problemOf(const StorageField &field, const QString &value)
{
    // Comes before the port check, so an empty port gives its missingText. A field whose
    // missingText is empty may be left out.
    if (value.trimmed().isEmpty())
        return field.missingText;
    if (field.kind == StorageField::Port && portFromText(value) == 0)
        return u"Invalid port number (1-65535)"_s;
    return {};
}

bool StorageHostFormState::validate()
{
    m_errors.clear();
    for (const StorageSection &section : sectionsOf(m_stored)) {
        for (const StorageField &field : section.fields) {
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
