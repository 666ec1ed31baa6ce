#pragma once

#include "ui/answer.h"

#include <QThreadPool>

// What the form does with files runs here: one on a network drive may keep its reader waiting.
template <typename Work> auto onWorker(Work work) -> QCoro::Task<decltype(work())>
{
    const Answer<decltype(work())> answer;
    QThreadPool::globalInstance()->start([answer, work] { answer.give(work()); });
    return answer.wait();
}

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
