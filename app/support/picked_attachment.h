#pragma once

#include "flow/cancel_token.h"
#include "support/support_services.h"

#include <QCoroTask>
#include <QJsonValue>
#include <QObject>
#include <QUrl>
#include <QtQml/qqmlregistration.h>

// Thrown out of an upload when the user has removed its file meanwhile.
struct AttachmentRemoved
{ };

// The file that a ticket or a reply takes along.
class PickedAttachment : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("Belongs to a ticket")
    Q_PROPERTY(QString name READ name NOTIFY changed)
    Q_PROPERTY(QString details READ details NOTIFY changed)
    Q_PROPERTY(bool isImage READ isImage NOTIFY changed)
    Q_PROPERTY(QUrl file READ file NOTIFY changed)
    Q_PROPERTY(bool isUploading READ isUploading NOTIFY changed)

public:
    PickedAttachment(const SupportServices &services, QObject *parent);
    ~PickedAttachment() override;

    bool isPicked() const { return !m_path.isEmpty(); }
    QString name() const { return m_name; } // empty: there is none
    QString details() const; // size and kind
    bool isImage() const;
    QUrl file() const { return isPicked() ? QUrl::fromLocalFile(m_path) : QUrl(); }
    bool isUploading() const { return m_isUploading; }

    Q_INVOKABLE void pick();
    // Ends its upload too.
    Q_INVOKABLE void remove();

    // The public address; null without a file. Throws BackendError or AttachmentRemoved.
    QCoro::Task<QJsonValue> upload();

Q_SIGNALS:
    void changed();

private:
    QCoro::Task<void> choose();

    const SupportServices m_services;
    QString m_path;
    QString m_name;
    qint64 m_size = 0;
    bool m_isUploading = false;
    CancelToken m_cancel;
};
