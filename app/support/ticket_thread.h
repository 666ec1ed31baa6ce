#pragma once

#include "flow/answer.h"
#include "support/picked_attachment.h"
#include "support/support_rows.h"

#include <QVariantMap>

// The conversation about one ticket, with the reply that the user is writing. It lives on while
// another ticket is shown, so that what is under way ends where it began.
class TicketThread : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("Belongs to the support centre")
    Q_PROPERTY(QVariantMap ticket READ ticket NOTIFY ticketChanged)
    Q_PROPERTY(QVariantList messages READ messages NOTIFY messagesChanged)
    Q_PROPERTY(bool isLoading READ isLoading NOTIFY changed)
    Q_PROPERTY(QString errorText READ errorText NOTIFY changed)
    Q_PROPERTY(QString draft READ draft WRITE setDraft NOTIFY draftChanged)
    Q_PROPERTY(PickedAttachment *attachment READ attachment CONSTANT)
    Q_PROPERTY(bool isSending READ isSending NOTIFY changed)
    Q_PROPERTY(bool isResolving READ isResolving NOTIFY changed)

public:
    // The ticket itself is the row of this id in the list.
    TicketThread(const SupportServices &services, SupportRows &tickets, const QString &id,
                 QObject *parent);

    QVariantMap ticket() const;
    const QVariantList &messages() const { return m_messages; }
    bool isLoading() const { return m_rows.isLoading(); }
    QString errorText() const { return m_rows.errorText(); }
    QString draft() const { return m_draft; }
    void setDraft(const QString &draft);
    PickedAttachment *attachment() { return &m_attachment; }
    bool isSending() const { return m_isSending; } // with an attachment
    bool isResolving() const { return m_isResolving; }
    bool hasUnsentReply() const { return !m_draft.isEmpty() || m_attachment.isPicked(); }

    Q_INVOKABLE void loadThread() { m_rows.load(); }
    Q_INVOKABLE void sendMessage();
    Q_INVOKABLE void confirmResolve();

Q_SIGNALS:
    void changed();
    void ticketChanged();
    void messagesChanged();
    void draftChanged();

private:
    QCoro::Task<QJsonArray> read();
    QCoro::Task<void> send(QString text);
    QCoro::Task<void> resolveTicket();
    void takeRows();
    void setSending(bool isSending);
    void setResolving(bool isResolving);

    const SupportServices m_services;
    SupportRows &m_tickets;
    const QString m_id;
    const QJsonValue m_sentId; // as it came
    SupportRows m_rows;
    QVariantList m_messages;
    QString m_draft;
    PickedAttachment m_attachment;
    std::optional<Answer<bool>> m_lastSent;
    bool m_isSending = false;
    bool m_isResolving = false;
};
