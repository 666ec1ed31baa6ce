#pragma once

#include "flow/cancel_token.h"
#include "storage/adapters/s3_signer.h"

#include <QCoroTask>
#include <QUrl>

#include <chrono>
#include <optional>

class AppEnvironment;

// The store that keeps what users add to their tickets. Everybody may read what lies in it.
struct SupportStore
{
    QUrl address; // of the bucket
    S3Credentials credentials;

    // Nothing when a setting is missing, or when the address cannot be used safely.
    static std::optional<SupportStore> from(const AppEnvironment &environment);
};

// Puts files into the store for attachments.
class SupportAttachmentUploader
{
public:
    void setStore(const std::optional<SupportStore> &store) { m_store = store; }
    // Without a store there are no attachments.
    bool hasStore() const { return m_store.has_value(); }
    // How long the store may take nothing more.
    void setPatience(std::chrono::milliseconds patience) { m_patience = patience; }

    // The public address; empty when the upload failed or was cancelled, which the log tells.
    QCoro::Task<QString> upload(QString path, QString fileName, CancelToken cancel) const;

private:
    std::optional<SupportStore> m_store;
    std::chrono::milliseconds m_patience = std::chrono::minutes(5);
};
