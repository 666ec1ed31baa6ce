#pragma once

#include <QString>

// Makes an empty database file with the folders above it, unless there is a file. Answers what
// failed, else an empty text.
QString createDatabaseFile(const QString &path);

struct CertificateFile
{
    QString pem;
    QString error; // why it holds no certificates; empty when it does
};

// The certificates in a PEM or DER file.
CertificateFile readCertificateFile(const QString &path);
