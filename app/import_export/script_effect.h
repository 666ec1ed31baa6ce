#pragma once

#include "sql/dialect.h"

#include <QByteArrayView>
#include <QList>
#include <QSet>

// An object as a statement names it.
struct NamedObject
{
    // "TABLE" for whatever shares the names of tables, "TEMPORARY" for one that may hide another
    QByteArray type;
    QString schema; // in front of the name; empty: where the session looks
    QString name; // as the server calls it, or in small letters where it does not tell them apart
    QString written; // the name as it stands there

    bool isSchema() const { return type == "SCHEMA"; }
};

// What one statement does to what a database holds, judged by its text alone.
struct StatementEffect
{
    enum Kind {
        Nothing, // it reads, or is about settings, rights, comments and transactions
        Makes, // an object
        Fills, // a table, which keeps the rows that it has
        Extends, // an object, which loses nothing; without a name: a counter or the like
        Drops, // objects
        Changes, // anything else, and whatever is in doubt
    };

    Kind kind = Nothing;
    QList<NamedObject> objects; // that it does this to; Changes without any: who knows
    QList<NamedObject> others; // that get an index, a key, a trigger, a comment or a right
    bool mayBeThere = false; // IF NOT EXISTS: what it makes may be an old one
    bool replaces = false; // CREATE OR REPLACE TABLE drops the old one and makes a new one
    bool makesKey = false; // a foreign one
    bool bringsTriggers = false; // PostgreSQL's: those of a partitioned table and of late checks
    bool makesView = false; // or the like, which leads to rows of others
    bool copiesRows = false; // out of other tables, or keeps them under another name
    bool cascades = false;
    bool dropsMore = false; // than it names: rows of whole tables or columns
    QString place; // where names without a schema lead from now on; empty: where they did
};

StatementEffect effectOf(const Dialect &dialect, QByteArrayView statement);

// Of an INSERT: whether it changes the rows that are in its way.
bool updatesRows(const Dialect &dialect, QByteArrayView insert);

// Tells the objects of a script apart, whichever way it names them, and knows what is its own.
class ScriptObjects
{
public:
    // `place`: where names without a schema lead at first.
    explicit ScriptObjects(const QString &place)
        : m_place(place)
    { }

    // Behind the statement.
    void follow(const StatementEffect &effect);
    // Changes may have been taken back.
    void forgetOwn() { m_own.clear(); }

    // Whether what bears the name now came by the script, with all of its rows.
    bool isOwn(const NamedObject &object) const;
    // Those of the script.
    bool isView(const NamedObject &object) const { return m_views.contains(keyOf(object)); }
    bool isTemporary(const NamedObject &object) const
    {
        return keyOf(object).startsWith(temporaryType);
    }
    QString schemaOf(const NamedObject &object) const
    {
        return object.schema.isEmpty() ? m_place : object.schema;
    }
    QString keyOf(const NamedObject &object) const;

private:
    static constexpr QLatin1String temporaryType{"TEMPORARY"};

    QString m_place;
    QSet<QString> m_own; // by those keys
    QSet<QString> m_views; // likewise
};
