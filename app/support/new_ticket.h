#pragma once

#include "support/picked_attachment.h"

#include <QVariantList>

// The ticket that the user is writing. It stays as it is until it was submitted.
class NewTicket : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("Belongs to the support centre")
    Q_PROPERTY(QString title MEMBER m_title NOTIFY changed)
    Q_PROPERTY(QString description MEMBER m_description NOTIFY changed)
    Q_PROPERTY(QString category MEMBER m_category NOTIFY changed)
    Q_PROPERTY(QString priority MEMBER m_priority NOTIFY changed)
    Q_PROPERTY(QString titleError READ titleError NOTIFY changed)
    Q_PROPERTY(QString descriptionError READ descriptionError NOTIFY changed)
    Q_PROPERTY(PickedAttachment *attachment READ attachment CONSTANT)
    Q_PROPERTY(bool isSubmitting READ isSubmitting NOTIFY changed)
    Q_PROPERTY(QVariantList categories READ categories CONSTANT)
    Q_PROPERTY(QVariantList priorities READ priorities CONSTANT)

public:
    NewTicket(const SupportServices &services, QObject *parent);

    // Only of a form that was tried to submit.
    QString titleError() const;
    QString descriptionError() const;
    PickedAttachment *attachment() { return &m_attachment; }
    bool isSubmitting() const { return m_isSubmitting; }
    bool hasEntries() const;
    QVariantList categories() const;
    QVariantList priorities() const;

    // Signed out it sends nothing and leads to the sign-in.
    Q_INVOKABLE void submit();

Q_SIGNALS:
    void changed();
    void submitted();
    // Nobody knows whether it has arrived.
    void unanswered();

private:
    QCoro::Task<void> send();
    void clear();
    void setSubmitting(bool isSubmitting);

    const SupportServices m_services;
    QString m_title;
    QString m_description;
    QString m_category = QStringLiteral("bug");
    QString m_priority = QStringLiteral("medium");
    PickedAttachment m_attachment;
    bool m_wasTried = false;
    bool m_isSubmitting = false;
};
