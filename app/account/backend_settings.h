#pragma once

#include <QUrl>

#include <optional>

class AppEnvironment;

// Where the account service is.
struct BackendSettings
{
    QUrl address;
    QString key; // publishable
    QString authPath = QStringLiteral("/auth");
    QString tablesPath = QStringLiteral("/rest");
    // Of the pages that a user agrees to; a link without an address is not shown.
    QString terms = {};
    QString privacy = {};

    // Nothing when the environment names no service, or one that cannot be used safely.
    static std::optional<BackendSettings> from(const AppEnvironment &environment);
};
