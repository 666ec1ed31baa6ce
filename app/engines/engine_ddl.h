#pragma once

#include "engines/catalog.h"
#include "engines/engine_session.h"

// What a text shall bring back: one object, one schema, or with neither the whole database.
struct DdlScope
{
    QString schema;
    std::optional<SchemaObject> object;
};

struct DdlStatement
{
    SchemaObject object; // whose text it is; no name: of the whole script
    QString sql; // with its delimiter
    QString drop = {}; // takes away what it makes, if that is there; empty: it makes no object
};

// The script that makes objects anew. Rows fit between its two halves.
struct DdlText
{
    QList<DdlStatement> create; // in an order that runs; enough to load rows
    QList<DdlStatement> afterRows; // indexes, foreign keys, triggers, rules, policies, comments
    QStringList missing; // what it does not bring back, one line each; empty: complete
    // Those that a server works out and the script can only make plain: their values belong to the
    // rows.
    QList<std::pair<TableName, QString>> storedColumns = {};

    QString text() const; // all of it, `missing` on top as comment lines
    QString takeText(); // the same, and the statements go: thousands take their time for that
    QString missingText() const; // those lines; empty when nothing is missing
};

// How one engine family writes it: blocking calls on a session that stands in the database. Reach
// it through DatabaseAdapter::ddl(). A single object that cannot be read is an EngineError, never a
// text; within a script it is a line in `missing`.
class EngineDdl
{
public:
    virtual ~EngineDdl() = default;

    virtual DdlText read(EngineSession &session, const DdlScope &scope) const = 0;
};

// "Table", or what else the object is, with its name.
QString titleOf(const SchemaObject &object);
// A statement with the ";" that ends it.
QString closed(QString statement);
// The same for a text that the server keeps as it was typed: a comment at its end would swallow the
// ";", and SQLite takes one without an end.
QString closedBehindComment(const Dialect &dialect, const QString &statement);
[[noreturn]] void throwNotFound(const SchemaObject &object);

// The places of the nodes in an order that has each behind those that it needs. A node in a circle
// stands behind as many of them as can be. `circular` gets each that stands before one it needs.
QList<qsizetype> orderByNeed(const QList<QList<qsizetype>> &needs,
                             QSet<qsizetype> *circular = nullptr);
