/*
 * Turns the XML of one bucket listing into a page of folders and files. One pass over the stream
 * collects the keys as they stand, since the element that says whether they are encoded may come
 * after them. Decoding, naming and filtering therefore wait until the document is read to its end.
 * An error in the XML discards what was collected, so the caller gets either a whole page or an
 * error text.
 */
#include "storage/adapters/s3_listing.h"

#include "storage/adapters/remote_names.h"

#include <QXmlStreamReader>

using namespace Qt::StringLiterals;

class S3ListingReader
{
public:
    S3ListingReader(const QByteArray &xml, const QString &prefix)
        : m_xml(xml)
        , m_prefix(prefix)
    { }

    ReadS3Listing read()
    {
        // An empty answer or another root element ends here, without the flag that makes
        // listPage() ask again.
        if (!m_xml.readNextStartElement() || m_xml.name() != "ListBucketResult"_L1)
            return {{}, u"The answer is no list of objects"_s};
        while (m_xml.readNextStartElement())
            readElement();
        // The loop ends in the same way at the closing tag and at broken XML; only this check
        // tells a cut-off answer from a whole one.
        if (m_xml.hasError()) {
            const QString error = m_xml.errorString();
            // The parser's message is searched because the reader has no error code of its own for
            // a forbidden character.
            return {{}, error, error.contains("character"_L1, Qt::CaseInsensitive)};
        }
        // The marker goes back as a query value, which the signer encodes itself, so it must be
        // plain here.
        m_page.nextMarker = decoded(m_page.nextMarker);
        finish(m_page.folders);
        finish(m_page.files);
        return {m_page, {}};
    }

private:
    // Each branch reads its element to the end. Otherwise the loop in read() would go on inside
    // it.
    void readElement()
    {
        const auto name = m_xml.name();
        if (name == "CommonPrefixes"_L1)
            m_page.folders.append(readEntry(true));
        else if (name == "Contents"_L1)
            m_page.files.append(readEntry(false));
        else if (name == "Name"_L1)
            m_page.bucket = m_xml.readElementText();
        else if (name == "NextContinuationToken"_L1)
            m_page.nextToken = m_xml.readElementText();
        else if (name == "NextMarker"_L1)
            m_page.nextMarker = m_xml.readElementText();
        else if (name == "IsTruncated"_L1)
            m_page.isLast = m_xml.readElementText() != "true"_L1;
        else if (name == "EncodingType"_L1)
            m_isEncoded = m_xml.readElementText() == "url"_L1;
        else
            m_xml.skipCurrentElement();
    }

    RemoteEntry readEntry(bool isFolder)
    {
        RemoteEntry entry;
        entry.isDirectory = isFolder;
        while (m_xml.readNextStartElement()) {
            const auto name = m_xml.name();
            if ((isFolder ? "Prefix"_L1 : "Key"_L1) == name && entry.path.isEmpty()) {
                entry.path = m_xml.readElementText();
            } else if (name == "Size"_L1) {
                entry.size = m_xml.readElementText().toLongLong();
            } else if (name == "LastModified"_L1) {
                entry.modified = QDateTime::fromString(m_xml.readElementText(), Qt::ISODateWithMs);
            } else {
                m_xml.skipCurrentElement();
            }
        }
        return entry;
    }

    QString decoded(const QString &text) const
    {
        if (!m_isEncoded)
            return text;
        // The plus goes first, so that an encoded one survives: "a+b%2Bc" becomes "a b+c".
        const QByteArray encoded = text.toUtf8().replace('+', ' ');
        return textOfName(QByteArray::fromPercentEncoding(encoded));
    }

    // Names the entries. The folder's own marker is none, and what has no name cannot be shown.
    void finish(QList<RemoteEntry> &entries)
    {
        for (RemoteEntry &entry : entries) {
            entry.path = decoded(entry.path);
            if (entry.path.isEmpty() || entry.path == m_prefix)
                continue;
            ++m_page.entryCount;
            // A folder "a/b/" is named from "a/b", but its path keeps the slash.
            const bool endsWithSlash = entry.isDirectory && entry.path.endsWith(u'/');
            entry.name = remoteNameOf(endsWithSlash ? entry.path.chopped(1) : entry.path);
        }
        // This also drops the entries that the loop passed over, since their names are still
        // empty.
        entries.removeIf([](const RemoteEntry &entry) { return entry.name.isEmpty(); });
    }

    QXmlStreamReader m_xml;
    const QString m_prefix;
    bool m_isEncoded = false;
    S3ListingPage m_page;
};

ReadS3Listing readS3Listing(const QByteArray &xml, const QString &prefix)
{
    return S3ListingReader(xml, prefix).read();
}
