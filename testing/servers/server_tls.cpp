#include "server_tls.h"

#include "test_certificates.h"

#include <openssl/pem.h>
#include <openssl/ssl.h>

SSL_CTX *serverTlsContext()
{
    static SSL_CTX *const context = [] {
        SSL_CTX *made = SSL_CTX_new(TLS_server_method());
        SSL_CTX_set_max_proto_version(made, TLS1_2_VERSION);
        const TestCertificates &certificates = TestCertificates::instance();
        const QByteArray certificate = certificates.serverCertificate();
        const QByteArray key = certificates.serverKey();
        BIO *const one = BIO_new_mem_buf(certificate.constData(), int(certificate.size()));
        BIO *const other = BIO_new_mem_buf(key.constData(), int(key.size()));
        X509 *const own = PEM_read_bio_X509(one, nullptr, nullptr, nullptr);
        EVP_PKEY *const secret = PEM_read_bio_PrivateKey(other, nullptr, nullptr, nullptr);
        SSL_CTX_use_certificate(made, own);
        SSL_CTX_use_PrivateKey(made, secret);
        X509_free(own);
        EVP_PKEY_free(secret);
        BIO_free(one);
        BIO_free(other);
        return made;
    }();
    return context;
}
