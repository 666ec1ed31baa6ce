/*
 * Computes the headers and the encoded path by which a store checks who sent a request and that it
 * arrived unchanged. The request is written in one canonical form, its hash is put into a text
 * with the time and the scope, and a key derived from the secret signs that text. The result must
 * be sent as it is: another encoding of the path or a changed header no longer fits the signature.
 */
#include "storage/adapters/s3_signer.h"

#include "store/vault/cipher.h"

#include <openssl/sha.h>

using namespace Qt::StringLiterals;

QByteArray sha256Hex(const QByteArray &bytes)
{
    QByteArray hash(SHA256_DIGEST_LENGTH, '\0');
    SHA256(reinterpret_cast<const uchar *>(bytes.constData()), size_t(bytes.size()),
           reinterpret_cast<uchar *>(hash.data()));
    return hash.toHex();
}

// The map yields its names in sorted order, which the canonical form requires. A space becomes
// "%20", and an empty value keeps its equals sign.
static QByteArray canonicalQuery(const QMap<QByteArray, QByteArray> &query)
{
    QByteArrayList parts;
    for (const auto &[name, value] : query.asKeyValueRange())
        parts << name.toPercentEncoding() + '=' + value.toPercentEncoding();
    return parts.join('&');
}

SignedS3Request signS3Request(const S3Request &request, const S3Credentials &credentials,
                              const QDateTime &time)
{
    const QByteArray amzDate = time.toUTC().toString(u"yyyyMMdd'T'HHmmss'Z'"_s).toLatin1();
    // From "20240305T070911Z" this takes "20240305". Both come from one string, so the scope and
    // the date header cannot disagree around midnight.
    const QByteArray day = amzDate.first(8);
    const QByteArray path = request.path.toPercentEncoding("/");
    const QByteArray query = canonicalQuery(request.query);
    QMap<QByteArray, QByteArray> headers = request.headers;
    headers.insert("host", request.host);
    headers.insert("x-amz-content-sha256", request.payloadHash);
    headers.insert("x-amz-date", amzDate);
    // The names and the lines below come from the same sorted map, so their order agrees.
    const QByteArray signedHeaders = headers.keys().join(';');
    QByteArray headerLines;
    for (const auto &[name, value] : headers.asKeyValueRange())
        headerLines += name + ':' + value + '\n';
    // The header lines already end in a newline, so joining adds the empty line that the format
    // wants after them.
    const QByteArray canonicalRequest
        = QByteArrayList{request.method, path,          query,
                         headerLines,    signedHeaders, request.payloadHash}
              .join('\n');
    const QByteArray scope = day + '/' + credentials.region + "/s3/aws4_request";
    const QByteArray toSign
        = "AWS4-HMAC-SHA256\n" + amzDate + '\n' + scope + '\n' + sha256Hex(canonicalRequest);

    // Each result is the key of the next step, so the last key holds for one day, region and
    // service only.
    QByteArray key = "AWS4" + credentials.secretKey;
    for (const QByteArray &step :
         {day, credentials.region, QByteArray("s3"), QByteArray("aws4_request")})
        key = hmacSha256(key, step);
    const QByteArray signature = hmacSha256(key, toSign).toHex();

    QList<QByteArray> lines;
    for (const auto &[name, value] : headers.asKeyValueRange())
        lines.append(name + ": " + value);
    lines.append("Authorization: AWS4-HMAC-SHA256 Credential=" + credentials.accessKey + '/' + scope
                 + ", SignedHeaders=" + signedHeaders + ", Signature=" + signature);
    return {query.isEmpty() ? path : path + '?' + query, lines};
}
