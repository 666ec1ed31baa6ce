#pragma once

#include <QHash>
#include <QString>

#include <optional>

// The KEY=VALUE lines of the environment file that is shipped inside the program. A missing file is
// an ordinary case: what needs one of its addresses is off then. A variable of the process with
// KORVEL_ before the key goes first, so that a try-out needs no new build.
class AppEnvironment
{
public:
    // Replaces the whole previous content. Answers what failed, or an empty text.
    QString load(const QString &file);

    bool isLoaded() const { return m_values.has_value(); }
    // Throws std::logic_error while nothing is loaded.
    std::optional<QString> value(const QString &key) const;

    // Whether this copy of the program knows a service to sync with.
    bool hasBackend() const;

private:
    std::optional<QHash<QString, QString>> m_values;
};
