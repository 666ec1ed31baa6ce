#pragma once

#include "engines/engine_session.h"
#include "import_export/script_effect.h"

// Keeps a script of PostgreSQL in one schema: what it fills, changes or drops is found there alone,
// while the types and functions of others stay in reach. Not so for a statement that only calls a
// function: that could write anywhere.
class SchemaPath
{
public:
    SchemaPath(const Dialect &dialect, const QString &schema);

    // Before the statement runs.
    void lead(EngineSession &session, const StatementEffect &effect);
    // Likewise one that fills a table, by the name that stands there.
    void leadFill(EngineSession &session, const QString &written, QByteArrayView statement);
    // Behind it: it may have set a path itself, or taken one back.
    void follow(EngineSession &session, const StatementEffect &effect, QByteArrayView statement);

private:
    bool needsSchemaAlone(EngineSession &session, const StatementEffect &effect) const;
    bool hasRelation(EngineSession &session, const QString &name) const;

    const Dialect m_dialect;
    const QString m_schema;
    const QString m_quoted;
    QString m_path; // with the schemas of types and functions
    std::optional<bool> m_isAlone; // the schema, on the path; none: nobody knows
    QSet<QString> m_filled; // tables that are there, as they are written
};
