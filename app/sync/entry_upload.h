#pragma once

#include "sync/settled_entry.h"

#include <QCoroTask>

#include <exception>

class BackendClient;
class PassWork;
struct SyncReport;

// Sends what a pass has settled, several entries at once, and notes here what the account answers.
class EntryUpload
{
public:
    EntryUpload(PassWork &work, BackendClient &client, const QString &userId, SyncReport &report);

    void add(const QList<Outgoing> &messages) { m_outgoing += messages; }
    // Throws what has ended it. Refusals of single entries stand in the report.
    QCoro::Task<void> sendAll();

private:
    QCoro::Task<void> sendFromQueue();
    QCoro::Task<void> send(Outgoing message);
    QCoro::Task<void> noteAnswers();

    PassWork &m_work;
    BackendClient &m_client;
    const QString m_userId;
    SyncReport &m_report;
    QList<Outgoing> m_outgoing;
    QList<Outgoing> m_queue;
    QList<Outgoing> m_answered;
    std::exception_ptr m_failure;
};
