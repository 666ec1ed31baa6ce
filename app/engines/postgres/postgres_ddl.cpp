/*
 * Builds the SQL script that recreates one object, one schema or a whole PostgreSQL database,
 * split into what comes before the rows and what comes after. One long catalogue query, filled in
 * for the scope, yields a row per statement. A second query tells which objects need which, and
 * the statements are sorted by that. Where objects need each other in a circle, checks and
 * defaults that can wait are picked out by number, and the long query runs again to move them
 * behind the rows. These reads happen inside one snapshot; CockroachDB, older servers and refused
 * queries take the plain route.
 */
#include "engines/postgres/postgres_ddl.h"

#include "engines/catalogue_row.h"
#include "engines/postgres/plain_ddl.h"
#include "engines/postgres/postgres_version.h"
#include "sql/literals.h"
#include "sql/names.h"

#include <QRegularExpression>

using namespace Qt::StringLiterals;

// Where a row of the statement below belongs. The halves of DdlText part at FirstAfterRows, and
// within a half the order of the objects counts first before it, the part behind it.
enum Part {
    // The statement has one such row per object, and piecesOf() takes its list of objects from
    // these rows. The CREATE text is NULL when a piece joined in with || is NULL, as for a range
    // type with a canonical function.
    Definition = 0,
    // Such a row carries the number of the object that it completes, so it lands in that object's
    // place. ALTER SEQUENCE ... OWNED BY carries the number of the table, not of the sequence,
    // because the column must exist before it can own anything.
    Completion = 1, // right behind the definition
    // From here on the part counts before the object: the indexes of all tables (2) come before
    // the first foreign key (5), which may refer to a unique index. Triggers (9) come late enough
    // not to fire while the rows are filled in, and comments (12) come after the indexes,
    // constraints and policies that they may describe.
    FirstAfterRows = 2,
    // For a partition whose parent the script does not make. ATTACH PARTITION then names a table
    // from outside, so it stands behind everything that the script can do by itself.
    LastPart = 90,
    // Rows of this part never become statements. Their text is a description, which piecesOf()
    // hands on as something the script leaves out.
    Missing = 99
};

// What the scope picks. %1 schemas, %2 relations, %3 routines, %4 whether all that stands in the
// schemas is wanted, %5 whether the whole database is, %6 the numbers of the checks and defaults
// that can only be added when everything else is there.
//
// Left out is what belongs to an extension ('e') or comes with another object ('i').
static const char pickedObjects[] = R"(
WITH spaces AS (
    SELECT oid, nspname FROM pg_namespace WHERE %1
), foreigners AS (
    SELECT classid, objid FROM pg_depend WHERE deptype IN ('e', 'i') AND objsubid = 0
), rels AS (
    SELECT c.tableoid, c.*, s.nspname, format('%I.%I', s.nspname, c.relname) AS full_name
    FROM pg_class c JOIN spaces s ON s.oid = c.relnamespace
    WHERE c.relkind IN ('r', 'p', 'v', 'm', 'S') AND c.relpersistence <> 't' AND (%2)
        AND (c.tableoid, c.oid) NOT IN (SELECT classid, objid FROM foreigners)
), procs AS (
    SELECT p.oid, p.tableoid, p.proname, p.prokind AS kind, s.nspname
    FROM pg_proc p JOIN spaces s ON s.oid = p.pronamespace
    WHERE p.prokind IN ('f', 'w', 'p') AND (%3)
        AND (p.tableoid, p.oid) NOT IN (SELECT classid, objid FROM foreigners)
), types AS (
    SELECT t.tableoid, t.*, s.nspname, format('%I.%I', s.nspname, t.typname) AS full_name
    FROM pg_type t JOIN spaces s ON s.oid = t.typnamespace
    WHERE %4 AND t.typtype IN ('e', 'd', 'c', 'r')
        AND (t.tableoid, t.oid) NOT IN (SELECT classid, objid FROM foreigners)
), parts AS (
    SELECT tableoid AS classid, oid AS objid, oid AS home FROM rels
    UNION ALL SELECT 'pg_class'::regclass, indexrelid, indrelid FROM pg_index
        WHERE indrelid IN (SELECT oid FROM rels)
    UNION ALL SELECT tableoid, oid, conrelid FROM pg_constraint
        WHERE conrelid IN (SELECT oid FROM rels)
    UNION ALL SELECT tableoid, oid, tgrelid FROM pg_trigger
        WHERE tgrelid IN (SELECT oid FROM rels)
    UNION ALL SELECT tableoid, oid, ev_class FROM pg_rewrite
        WHERE ev_class IN (SELECT oid FROM rels)
    UNION ALL SELECT tableoid, oid, polrelid FROM pg_policy
        WHERE polrelid IN (SELECT oid FROM rels)
    UNION ALL SELECT tableoid, oid, stxrelid FROM pg_statistic_ext
        WHERE stxrelid IN (SELECT oid FROM rels)
    UNION ALL SELECT tableoid, oid, oid FROM procs
    UNION ALL SELECT tableoid, oid, oid FROM types
    UNION ALL SELECT 'pg_class'::regclass, typrelid, oid FROM types WHERE typtype = 'c'
    UNION ALL SELECT tableoid, oid, contypid FROM pg_constraint
        WHERE contypid IN (SELECT oid FROM types)
    UNION ALL SELECT 'pg_namespace'::regclass, oid, oid FROM spaces WHERE %4
), others AS (
    SELECT tableoid AS classid, oid AS objid FROM pg_proc p
        WHERE p.prokind = 'a' AND pronamespace IN (SELECT oid FROM spaces)
    UNION ALL SELECT tableoid, oid FROM pg_class
        WHERE relkind = 'f' AND relnamespace IN (SELECT oid FROM spaces)
    UNION ALL SELECT tableoid, oid FROM pg_type
        WHERE typtype IN ('b', 'p') AND typnamespace IN (SELECT oid FROM spaces)
    UNION ALL SELECT tableoid, oid FROM pg_operator
        WHERE oprnamespace IN (SELECT oid FROM spaces)
    UNION ALL SELECT tableoid, oid FROM pg_opclass WHERE opcnamespace IN (SELECT oid FROM spaces)
    UNION ALL SELECT tableoid, oid FROM pg_opfamily WHERE opfnamespace IN (SELECT oid FROM spaces)
    UNION ALL SELECT tableoid, oid FROM pg_collation WHERE collnamespace IN (SELECT oid FROM spaces)
    UNION ALL SELECT tableoid, oid FROM pg_conversion WHERE connamespace IN (SELECT oid FROM spaces)
    UNION ALL SELECT tableoid, oid FROM pg_ts_parser WHERE prsnamespace IN (SELECT oid FROM spaces)
    UNION ALL SELECT tableoid, oid FROM pg_ts_dict WHERE dictnamespace IN (SELECT oid FROM spaces)
    UNION ALL SELECT tableoid, oid FROM pg_ts_template
        WHERE tmplnamespace IN (SELECT oid FROM spaces)
    UNION ALL SELECT tableoid, oid FROM pg_ts_config WHERE cfgnamespace IN (SELECT oid FROM spaces)
    UNION ALL SELECT tableoid, oid FROM pg_cast WHERE %5
    UNION ALL SELECT tableoid, oid FROM pg_am WHERE %5
    UNION ALL SELECT tableoid, oid FROM pg_language WHERE %5
    UNION ALL SELECT tableoid, oid FROM pg_transform WHERE %5
    UNION ALL SELECT tableoid, oid FROM pg_foreign_data_wrapper WHERE %5
    UNION ALL SELECT tableoid, oid FROM pg_foreign_server WHERE %5
    UNION ALL SELECT tableoid, oid FROM pg_event_trigger WHERE %5
    UNION ALL SELECT tableoid, oid FROM pg_publication WHERE %5
)
)";

// Read in piecesOf(). The text ends without a ";" unless the server's own function writes one.
static const char objectTexts[] = R"(
SELECT 0 AS part, 'pg_namespace'::regclass::oid AS classid, s.oid AS objid, 4 AS kind,
    'SCHEMA' AS word, '' AS schema_name, s.nspname::text AS name,
    format('CREATE SCHEMA IF NOT EXISTS %I', s.nspname) AS sql
FROM spaces s
WHERE %4 AND ('pg_namespace'::regclass, s.oid) NOT IN (SELECT classid, objid FROM foreigners)

UNION ALL
SELECT 0, e.tableoid, e.oid, 4, 'EXTENSION', '', e.extname,
    format('CREATE EXTENSION IF NOT EXISTS %I WITH SCHEMA %I', e.extname, n.nspname)
FROM pg_extension e JOIN pg_namespace n ON n.oid = e.extnamespace
WHERE %5 AND e.extname <> 'plpgsql'

UNION ALL
SELECT 0, t.tableoid, t.oid, 4, 'TYPE', t.nspname, t.typname, 'CREATE TYPE ' || t.full_name ||
    CASE t.typtype
    WHEN 'e' THEN ' AS ENUM (' || coalesce((
        SELECT string_agg(quote_literal(enumlabel), ', ' ORDER BY enumsortorder)
        FROM pg_enum WHERE enumtypid = t.oid), '') || ')'
    WHEN 'c' THEN E' AS (\n  ' || coalesce((
        SELECT string_agg(format('%I %s', attname, format_type(atttypid, atttypmod))
            || COLLATION_OF_COLUMN, E',\n  ' ORDER BY attnum)
        FROM pg_attribute a JOIN pg_type own ON own.oid = a.atttypid
        WHERE attrelid = t.typrelid AND attnum > 0 AND NOT attisdropped), '') || E'\n)'
    ELSE (SELECT ' AS RANGE (SUBTYPE = ' || format_type(r.rngsubtype, NULL)
            || format(', SUBTYPE_OPCLASS = %I.%I', o.nspname, c.opcname)
            || coalesce((SELECT format(', COLLATION = %I.%I', n.nspname, l.collname)
                FROM pg_collation l JOIN pg_namespace n ON n.oid = l.collnamespace
                WHERE l.oid = r.rngcollation), '')
            || CASE WHEN r.rngsubdiff <> 0 THEN ', SUBTYPE_DIFF = ' || r.rngsubdiff ELSE '' END
            || coalesce((SELECT format(', MULTIRANGE_TYPE_NAME = %I.%I', n.nspname, m.typname)
                FROM pg_type m JOIN pg_namespace n ON n.oid = m.typnamespace
                WHERE m.oid = (to_jsonb(r) ->> 'rngmultitypid')::oid), '') || ')'
        FROM pg_range r JOIN pg_opclass c ON c.oid = r.rngsubopc
        JOIN pg_namespace o ON o.oid = c.opcnamespace
        WHERE r.rngtypid = t.oid AND r.rngcanonical = 0)
    END
FROM types t WHERE t.typtype <> 'd'

UNION ALL
SELECT 0, t.tableoid, t.oid, 4, 'DOMAIN', t.nspname, t.typname,
    format('CREATE DOMAIN %s AS %s', t.full_name, format_type(t.typbasetype, t.typtypmod))
    || coalesce((SELECT format(' COLLATE %I.%I', n.nspname, l.collname)
        FROM pg_collation l JOIN pg_namespace n ON n.oid = l.collnamespace
        WHERE l.oid = t.typcollation
            AND l.oid <> (SELECT typcollation FROM pg_type WHERE oid = t.typbasetype)), '')
    || coalesce(' DEFAULT ' || pg_get_expr(t.typdefaultbin, 0), '')
    || CASE WHEN t.typnotnull THEN ' NOT NULL' ELSE '' END
    || coalesce((SELECT string_agg(format(E'\n  CONSTRAINT %I %s', conname,
            pg_get_constraintdef(oid)), '' ORDER BY conname)
        FROM pg_constraint
        WHERE contypid = t.oid AND contype = 'c' AND convalidated AND oid <> ALL (%6)), '')
FROM types t WHERE t.typtype = 'd'

UNION ALL
SELECT 1, t.tableoid, t.oid, 4, 'DOMAIN', t.nspname, t.typname,
    format('ALTER DOMAIN %s ADD CONSTRAINT %I %s', t.full_name, conname,
        pg_get_constraintdef(k.oid))
FROM types t JOIN pg_constraint k ON k.contypid = t.oid
WHERE k.contype = 'c' AND NOT k.convalidated AND k.oid <> ALL (%6)

UNION ALL
SELECT 0, c.tableoid, c.oid, 2, '', c.nspname, c.relname, 'CREATE '
    || CASE c.relpersistence WHEN 'u' THEN 'UNLOGGED ' ELSE '' END || 'SEQUENCE ' || c.full_name
    || ' AS ' || format_type(q.seqtypid, NULL) || OPTIONS_OF_SEQUENCE
FROM rels c JOIN pg_sequence q ON q.seqrelid = c.oid

UNION ALL
SELECT 0, c.tableoid, c.oid, 0, '', c.nspname, c.relname, 'CREATE '
    || CASE c.relpersistence WHEN 'u' THEN 'UNLOGGED ' ELSE '' END || 'TABLE ' || c.full_name
    || ' (' || coalesce(E'\n  ' || concat_ws(E',\n  ',
        (SELECT string_agg(format('%I %s', a.attname, format_type(a.atttypid, a.atttypmod))
            || COLLATION_OF_COLUMN
            || CASE WHEN a.attgenerated <> '' AND NOT c.relispartition AND EXISTS (
                    SELECT FROM pg_inherits i JOIN pg_attribute above
                        ON above.attrelid = i.inhparent AND above.attname = a.attname
                    JOIN pg_attrdef e ON e.adrelid = above.attrelid AND e.adnum = above.attnum
                    WHERE i.inhrelid = c.oid AND above.attgenerated = a.attgenerated
                        AND pg_get_expr(e.adbin, e.adrelid) = pg_get_expr(d.adbin, d.adrelid))
                    THEN '' -- the server takes it from there, and may refuse to be told again
                WHEN a.attgenerated <> '' THEN ' GENERATED ALWAYS AS ('
                    || pg_get_expr(d.adbin, d.adrelid)
                    || CASE a.attgenerated WHEN 's' THEN ') STORED' ELSE ') VIRTUAL' END
                WHEN d.oid IS NOT NULL AND d.oid <> ALL (%6)
                    THEN ' DEFAULT ' || pg_get_expr(d.adbin, d.adrelid)
                ELSE '' END
            || CASE WHEN a.attidentity = '' THEN '' ELSE coalesce((
                SELECT CASE a.attidentity WHEN 'a' THEN ' GENERATED ALWAYS'
                        ELSE ' GENERATED BY DEFAULT' END
                    || format(' AS IDENTITY (SEQUENCE NAME %I.%I', n.nspname, s.relname)
                    || OPTIONS_OF_SEQUENCE || ')'
                FROM pg_depend o JOIN pg_sequence q ON q.seqrelid = o.objid
                JOIN pg_class s ON s.oid = q.seqrelid JOIN pg_namespace n ON n.oid = s.relnamespace
                WHERE o.classid = 'pg_class'::regclass AND o.deptype = 'i'
                    AND o.refclassid = 'pg_class'::regclass AND o.refobjid = a.attrelid
                    AND o.refobjsubid = a.attnum), '') END
            || CASE WHEN a.attnotnull THEN ' NOT NULL' ELSE '' END, E',\n  ' ORDER BY a.attnum)
        FROM pg_attribute a JOIN pg_type own ON own.oid = a.atttypid
        LEFT JOIN pg_attrdef d ON d.adrelid = a.attrelid AND d.adnum = a.attnum
        WHERE a.attrelid = c.oid AND a.attnum > 0 AND NOT a.attisdropped
            AND (a.attislocal OR c.relispartition)),
        (SELECT string_agg(format('CONSTRAINT %I %s', k.conname, pg_get_constraintdef(k.oid)),
            E',\n  ' ORDER BY array_position('{p,u,x,c}'::"char"[], k.contype), k.conname)
        FROM pg_constraint k
        WHERE k.conrelid = c.oid AND k.contype IN ('p', 'u', 'x', 'c') AND NOT IS_SECOND_KEY
            AND (k.contype <> 'c' OR (k.convalidated AND (k.conislocal OR c.relispartition)
                AND k.oid <> ALL (%6))))
        ) || E'\n', '') || ')'
    || CASE WHEN c.relispartition THEN '' ELSE coalesce((
        SELECT ' INHERITS (' || string_agg(format('%I.%I', n.nspname, p.relname), ', '
            ORDER BY i.inhseqno) || ')'
        FROM pg_inherits i JOIN pg_class p ON p.oid = i.inhparent
        JOIN pg_namespace n ON n.oid = p.relnamespace WHERE i.inhrelid = c.oid), '') END
    || CASE c.relkind WHEN 'p' THEN ' PARTITION BY ' || pg_get_partkeydef(c.oid) ELSE '' END
    || OPTIONS_OF_RELATION
    || coalesce((SELECT string_agg(format(E';\nALTER TABLE %s ADD CONSTRAINT %I %s', c.full_name,
            k.conname, pg_get_constraintdef(k.oid)), '' ORDER BY k.conname)
        FROM pg_constraint k WHERE k.conrelid = c.oid AND IS_SECOND_KEY), '')
FROM rels c WHERE c.relkind IN ('r', 'p')

UNION ALL
SELECT 0, c.tableoid, c.oid, CASE c.relkind WHEN 'v' THEN 1 ELSE 4 END,
    CASE c.relkind WHEN 'v' THEN '' ELSE 'MATERIALIZED VIEW' END, c.nspname, c.relname,
    CASE c.relkind WHEN 'v' THEN 'CREATE VIEW ' ELSE 'CREATE MATERIALIZED VIEW ' END
    || c.full_name || OPTIONS_OF_RELATION || E' AS\n'
    || CASE c.relkind WHEN 'v' THEN pg_get_viewdef(c.oid)
        ELSE rtrim(pg_get_viewdef(c.oid), ';') || E'\nWITH NO DATA' END
FROM rels c WHERE c.relkind IN ('v', 'm')

UNION ALL
SELECT 0, p.tableoid, p.oid, 3, CASE p.kind WHEN 'p' THEN 'PROCEDURE' ELSE 'FUNCTION' END,
    p.nspname, p.proname, pg_get_functiondef(p.oid)
FROM procs p

UNION ALL
SELECT 1, t.tableoid, t.oid, 0, '', t.nspname, t.relname,
    format('ALTER SEQUENCE %s OWNED BY %s.%I', c.full_name, t.full_name, a.attname)
FROM rels c JOIN pg_depend d ON d.classid = c.tableoid AND d.objid = c.oid AND d.deptype = 'a'
JOIN rels t ON t.tableoid = d.refclassid AND t.oid = d.refobjid
JOIN pg_attribute a ON a.attrelid = t.oid AND a.attnum = d.refobjsubid
WHERE c.relkind = 'S'

UNION ALL
SELECT CASE WHEN i.inhparent IN (SELECT oid FROM rels) THEN 1 ELSE 90 END,
    c.tableoid, c.oid, 0, '', c.nspname, c.relname,
    format('ALTER TABLE %I.%I ATTACH PARTITION %s %s', n.nspname, p.relname, c.full_name,
        pg_get_expr(c.relpartbound, c.oid))
FROM rels c JOIN pg_inherits i ON i.inhrelid = c.oid JOIN pg_class p ON p.oid = i.inhparent
JOIN pg_namespace n ON n.oid = p.relnamespace
WHERE c.relispartition

UNION ALL
SELECT 1, c.tableoid, c.oid, 0, '', c.nspname, c.relname,
    format('ALTER TABLE %s OF %s', c.full_name, format_type(c.reloftype, NULL))
FROM rels c WHERE c.reloftype <> 0

UNION ALL
SELECT 1, c.tableoid, c.oid, CASE c.relkind WHEN 'v' THEN 1 ELSE 0 END, '', c.nspname, c.relname,
    format('ALTER TABLE %s ALTER COLUMN %I SET DEFAULT %s', c.full_name, a.attname,
        pg_get_expr(d.adbin, d.adrelid))
FROM rels c JOIN pg_attribute a ON a.attrelid = c.oid AND a.attnum > 0 AND NOT a.attisdropped
JOIN pg_attrdef d ON d.adrelid = a.attrelid AND d.adnum = a.attnum
WHERE a.attgenerated = '' AND d.oid <> ALL (%6)
    AND (c.relkind = 'v' OR (c.relkind = 'r' AND NOT a.attislocal AND NOT c.relispartition))

UNION ALL
SELECT 1, c.tableoid, c.oid, 0, '', c.nspname, c.relname,
    format('ALTER TABLE %s ALTER COLUMN %I SET NOT NULL', c.full_name, a.attname)
FROM rels c JOIN pg_attribute a ON a.attrelid = c.oid AND a.attnum > 0 AND NOT a.attisdropped
WHERE c.relkind = 'r' AND NOT a.attislocal AND NOT c.relispartition AND a.attnotnull
    AND NOT EXISTS (SELECT FROM pg_inherits i JOIN pg_attribute p ON p.attrelid = i.inhparent
        WHERE i.inhrelid = c.oid AND p.attname = a.attname AND p.attnotnull)

UNION ALL
SELECT 1, c.tableoid, c.oid, CASE c.relkind WHEN 'm' THEN 4 ELSE 0 END,
    CASE c.relkind WHEN 'm' THEN 'MATERIALIZED VIEW' ELSE '' END, c.nspname, c.relname,
    format('ALTER TABLE ONLY %s ALTER COLUMN %I SET %s', c.full_name, a.attname, s.setting)
FROM rels c JOIN pg_attribute a ON a.attrelid = c.oid AND a.attnum > 0 AND NOT a.attisdropped
JOIN pg_type own ON own.oid = a.atttypid
CROSS JOIN LATERAL (
    SELECT 'STORAGE ' || CASE a.attstorage WHEN 'p' THEN 'PLAIN' WHEN 'e' THEN 'EXTERNAL'
        WHEN 'm' THEN 'MAIN' ELSE 'EXTENDED' END WHERE a.attstorage <> own.typstorage
    UNION ALL SELECT 'STATISTICS ' || a.attstattarget WHERE a.attstattarget >= 0
    UNION ALL SELECT 'COMPRESSION ' || CASE z.method WHEN 'p' THEN 'pglz' ELSE 'lz4' END
        FROM (SELECT CASE WHEN a.attlen = -1 THEN to_jsonb(a) ->> 'attcompression' END) z(method)
        WHERE z.method <> ''
    -- pg_attver is the server's own note, which no server lets anybody set.
    UNION ALL SELECT '(' || string_agg(o, ', ') || ')' FROM unnest(a.attoptions) o
        WHERE left(o, 10) <> 'pg_attver=' HAVING count(*) > 0) s(setting)
WHERE c.relkind IN ('r', 'p', 'm')

UNION ALL
SELECT 2, c.tableoid, c.oid, 0, '', c.nspname, c.relname, pg_get_indexdef(i.indexrelid)
FROM rels c JOIN pg_index i ON i.indrelid = c.oid
WHERE NOT EXISTS (SELECT FROM pg_constraint k
    WHERE k.conindid = i.indexrelid AND k.conrelid = c.oid AND k.contype IN ('p', 'u', 'x'))

UNION ALL
SELECT 3, c.tableoid, c.oid, 0, '', c.nspname, c.relname,
    format('ALTER INDEX %s ATTACH PARTITION %I.%I', h.inhparent::regclass, c.nspname, x.relname)
FROM rels c JOIN pg_index i ON i.indrelid = c.oid JOIN pg_class x ON x.oid = i.indexrelid
JOIN pg_inherits h ON h.inhrelid = i.indexrelid
JOIN pg_index parent ON parent.indexrelid = h.inhparent
WHERE parent.indrelid IN (SELECT oid FROM rels)
    AND NOT EXISTS (SELECT FROM pg_constraint k
        WHERE k.conindid = h.inhparent AND k.conrelid = parent.indrelid
            AND k.contype IN ('p', 'u', 'x'))

UNION ALL
SELECT 4, c.tableoid, c.oid, 0, '', c.nspname, c.relname, s.sql
FROM rels c JOIN pg_index i ON i.indrelid = c.oid JOIN pg_class x ON x.oid = i.indexrelid
CROSS JOIN LATERAL (
    SELECT format('ALTER INDEX %I.%I SET (%s)', c.nspname, x.relname,
            array_to_string(x.reloptions, ', '))
        WHERE x.reloptions IS NOT NULL AND EXISTS (SELECT FROM pg_constraint k
            WHERE k.conindid = x.oid AND k.conrelid = c.oid AND k.contype IN ('p', 'u', 'x'))
    UNION ALL SELECT format('ALTER TABLE %s CLUSTER ON %I', c.full_name, x.relname)
        WHERE i.indisclustered
    UNION ALL SELECT format('ALTER TABLE ONLY %s REPLICA IDENTITY USING INDEX %I', c.full_name,
            x.relname)
        WHERE i.indisreplident) s(sql)

UNION ALL
SELECT 4, c.tableoid, c.oid, 0, '', c.nspname, c.relname,
    format('ALTER TABLE ONLY %s REPLICA IDENTITY %s', c.full_name,
        CASE c.relreplident WHEN 'f' THEN 'FULL' ELSE 'NOTHING' END)
FROM rels c WHERE c.relkind IN ('r', 'p') AND c.relreplident IN ('f', 'n')

UNION ALL
SELECT 5, c.tableoid, c.oid, 0, '', c.nspname, c.relname,
    format('ALTER TABLE %s ADD CONSTRAINT %I %s', c.full_name, k.conname,
        pg_get_constraintdef(k.oid))
FROM rels c JOIN pg_constraint k ON k.conrelid = c.oid
WHERE (k.contype = 'f' AND k.conparentid = 0)
    OR (k.contype = 'c' AND k.conislocal AND (NOT k.convalidated OR k.oid = ANY (%6)))

UNION ALL
SELECT 5, c.tableoid, c.oid, 0, '', c.nspname, c.relname,
    format('ALTER TABLE ONLY %s ALTER COLUMN %I SET DEFAULT %s', c.full_name, a.attname,
        pg_get_expr(d.adbin, d.adrelid))
FROM rels c JOIN pg_attrdef d ON d.adrelid = c.oid
JOIN pg_attribute a ON a.attrelid = c.oid AND a.attnum = d.adnum
WHERE d.oid = ANY (%6)

UNION ALL
SELECT 5, t.tableoid, t.oid, 4, 'DOMAIN', t.nspname, t.typname,
    format('ALTER DOMAIN %s ADD CONSTRAINT %I %s', t.full_name, conname,
        pg_get_constraintdef(k.oid))
FROM types t JOIN pg_constraint k ON k.contypid = t.oid
WHERE k.oid = ANY (%6)

UNION ALL
SELECT 6, c.tableoid, c.oid, 0, '', c.nspname, c.relname, pg_get_statisticsobjdef(s.oid)
FROM rels c JOIN pg_statistic_ext s ON s.stxrelid = c.oid

UNION ALL
SELECT 7, c.tableoid, c.oid, 4, 'MATERIALIZED VIEW', c.nspname, c.relname,
    'REFRESH MATERIALIZED VIEW ' || c.full_name
FROM rels c WHERE c.relkind = 'm' AND c.relispopulated

UNION ALL
SELECT 8, c.tableoid, c.oid, CASE c.relkind WHEN 'v' THEN 1 ELSE 0 END, '', c.nspname, c.relname,
    pg_get_ruledef(r.oid)
FROM rels c JOIN pg_rewrite r ON r.ev_class = c.oid
WHERE r.rulename <> '_RETURN'

UNION ALL
SELECT 9, c.tableoid, c.oid, CASE c.relkind WHEN 'v' THEN 1 ELSE 0 END, '', c.nspname, c.relname,
    pg_get_triggerdef(t.oid)
FROM rels c JOIN pg_trigger t ON t.tgrelid = c.oid
WHERE NOT t.tgisinternal AND NOT EXISTS (SELECT FROM pg_depend d
    WHERE d.classid = t.tableoid AND d.objid = t.oid AND d.refclassid = t.tableoid)

UNION ALL
SELECT 10, c.tableoid, c.oid, 0, '', c.nspname, c.relname,
    format('CREATE POLICY %I ON %s%s FOR %s TO %s', p.polname, c.full_name,
        CASE WHEN p.polpermissive THEN '' ELSE ' AS RESTRICTIVE' END,
        CASE p.polcmd WHEN 'r' THEN 'SELECT' WHEN 'a' THEN 'INSERT' WHEN 'w' THEN 'UPDATE'
            WHEN 'd' THEN 'DELETE' ELSE 'ALL' END,
        (SELECT string_agg(CASE r WHEN 0 THEN 'PUBLIC' ELSE quote_ident(pg_get_userbyid(r)) END,
            ', ') FROM unnest(p.polroles) r))
    || coalesce(' USING (' || pg_get_expr(p.polqual, p.polrelid) || ')', '')
    || coalesce(' WITH CHECK (' || pg_get_expr(p.polwithcheck, p.polrelid) || ')', '')
FROM rels c JOIN pg_policy p ON p.polrelid = c.oid

UNION ALL
SELECT 11, c.tableoid, c.oid, CASE c.relkind WHEN 'v' THEN 1 ELSE 0 END, '', c.nspname, c.relname,
    format('ALTER TABLE %s %s', c.full_name, s.action)
FROM rels c CROSS JOIN LATERAL (
    SELECT 'ENABLE ROW LEVEL SECURITY' WHERE c.relrowsecurity
    UNION ALL SELECT 'FORCE ROW LEVEL SECURITY' WHERE c.relforcerowsecurity
    UNION ALL SELECT STATE_OF(tgenabled) || ' TRIGGER ' || quote_ident(tgname) FROM pg_trigger
        WHERE tgrelid = c.oid AND NOT tgisinternal AND tgenabled <> 'O'
    UNION ALL SELECT STATE_OF(ev_enabled) || ' RULE ' || quote_ident(rulename) FROM pg_rewrite
        WHERE ev_class = c.oid AND ev_enabled <> 'O') s(action)

UNION ALL
SELECT 12, d.classoid, d.objoid, 4, '', '', '', 'COMMENT ON '
    || CASE WHEN i.type LIKE '% column' THEN 'COLUMN ' || i.identity
        WHEN i.type = 'table constraint' THEN 'CONSTRAINT ' || i.identity
        WHEN i.type = 'domain constraint' THEN (
            SELECT format('CONSTRAINT %I ON DOMAIN %s', conname, format_type(contypid, NULL))
            FROM pg_constraint WHERE oid = d.objoid)
        WHEN i.type = 'statistics object' THEN 'STATISTICS ' || i.identity
        ELSE upper(i.type) || ' ' || i.identity END
    || ' IS ' || quote_literal(d.description)
FROM parts p JOIN pg_description d ON d.classoid = p.classid AND d.objoid = p.objid
CROSS JOIN LATERAL pg_identify_object(d.classoid, d.objoid, d.objsubid) i
WHERE d.description <> 'standard public schema'

UNION ALL
SELECT 99, o.classid, o.objid, 4, '', '', '', i.type || ' ' || i.identity
FROM others o CROSS JOIN LATERAL pg_identify_object(o.classid, o.objid, 0) i
WHERE %4 AND o.objid >= 16384
    AND (o.classid, o.objid) NOT IN (SELECT classid, objid FROM foreigners)

-- Those on the public schema stay with it: the script does not make it anew.
UNION ALL
SELECT 99, 0::oid, 0::oid, 4, '', '', 'rights', 'the rights that roles were given or denied'
WHERE %4 AND (EXISTS (SELECT FROM rels WHERE relacl IS NOT NULL)
    OR EXISTS (SELECT FROM pg_attribute
        WHERE attacl IS NOT NULL AND attrelid IN (SELECT oid FROM rels))
    OR EXISTS (SELECT FROM pg_proc WHERE proacl IS NOT NULL AND oid IN (SELECT oid FROM procs))
    OR EXISTS (SELECT FROM pg_namespace
        WHERE nspacl IS NOT NULL AND nspname <> 'public' AND oid IN (SELECT oid FROM spaces)
            AND (tableoid, oid) NOT IN (SELECT classid, objid FROM foreigners)))

UNION ALL
SELECT 99, c.tableoid, c.oid, 2, '', c.nspname, c.relname,
    format('OWNED BY %s.%I', d.refobjid::regclass, a.attname)
FROM rels c JOIN pg_depend d ON d.classid = c.tableoid AND d.objid = c.oid AND d.deptype = 'a'
JOIN pg_attribute a ON a.attrelid = d.refobjid AND a.attnum = d.refobjsubid
WHERE c.relkind = 'S' AND d.refclassid = 'pg_class'::regclass
    AND d.refobjid NOT IN (SELECT oid FROM rels)

ORDER BY part, kind, schema_name, name, sql
)";

// Collations that are not those of the type, the settings of tables, and what two texts share.
static QString withSharedParts(QString sql)
{
    // The words replaced here stand for SQL that relies on the aliases around it: this one needs
    // the attribute as a and its type as own, the sequence options need q, the relation options c,
    // the test for second keys k. A query that uses one of the words must offer the same aliases.
    sql.replace("COLLATION_OF_COLUMN"_L1, R"(coalesce((
                SELECT format(' COLLATE %I.%I', n.nspname, l.collname)
                FROM pg_collation l JOIN pg_namespace n ON n.oid = l.collnamespace
                WHERE l.oid = a.attcollation AND a.attcollation <> own.typcollation), ''))"_L1);
    // Nothing for a sequence that counts from 1 on as far as its type goes.
    sql.replace("OPTIONS_OF_SEQUENCE"_L1, R"(CASE
        WHEN (q.seqstart, q.seqincrement, q.seqmin, q.seqcache, q.seqcycle) = (1, 1, 1, 1, false)
            AND q.seqmax = CASE q.seqtypid WHEN 'int2'::regtype THEN 32767
                WHEN 'int4'::regtype THEN 2147483647 ELSE 9223372036854775807 END THEN ''
        ELSE format(' START WITH %s INCREMENT BY %s MINVALUE %s MAXVALUE %s CACHE %s%s',
            q.seqstart, q.seqincrement, q.seqmin, q.seqmax, q.seqcache,
            CASE WHEN q.seqcycle THEN ' CYCLE' ELSE '' END) END)"_L1);
    // Each option is split at its first "=", so the value may contain more of them. With
    // fillfactor=70 on the table and autovacuum_enabled=false on its TOAST table the result is
    // WITH (fillfactor='70', toast.autovacuum_enabled='false'). The heap access method is left
    // out, being the usual one.
    sql.replace("OPTIONS_OF_RELATION"_L1, R"(coalesce((
        SELECT ' USING ' || quote_ident(amname) FROM pg_am m
        WHERE m.oid = c.relam AND amname <> 'heap'), '') || coalesce((
        SELECT ' WITH (' || string_agg(prefix || quote_ident(split_part(o, '=', 1)) || '='
            || quote_literal(substr(o, strpos(o, '=') + 1)), ', ') || ')'
        FROM (SELECT '' AS prefix, unnest(c.reloptions) AS o
            UNION ALL SELECT 'toast.', unnest(toast.reloptions)
                FROM pg_class toast WHERE toast.oid = c.reltoastrelid) options), ''))"_L1);
    // Of equal keys in one CREATE TABLE the server makes the first one alone.
    sql.replace("IS_SECOND_KEY"_L1, R"((k.contype IN ('p', 'u', 'x') AND EXISTS (
        SELECT FROM pg_constraint one
        WHERE one.conrelid = k.conrelid AND one.contype IN ('p', 'u', 'x')
            AND (one.contype <> 'p', one.conname) < (k.contype <> 'p', k.conname)
            AND replace(pg_get_constraintdef(one.oid), 'PRIMARY KEY', 'UNIQUE')
                = replace(pg_get_constraintdef(k.oid), 'PRIMARY KEY', 'UNIQUE'))))"_L1);
    // Unlike the other words this one takes an argument, the name of the column to look at, hence
    // the expression with a group.
    static const QRegularExpression state(u"STATE_OF\\((\\w+)\\)"_s);
    // STATE_OF(tgenabled) turns into CASE tgenabled WHEN 'D' THEN 'DISABLE' and so on. The state
    // 'O' would wrongly end up as ENABLE REPLICA, so both places that use the word filter it out
    // first.
    sql.replace(state,
                u"CASE \\1 WHEN 'D' THEN 'DISABLE' WHEN 'A' THEN 'ENABLE ALWAYS' "
                "ELSE 'ENABLE REPLICA' END"_s);
    return sql;
}

// Who needs whom: an object, what it needs, and how. What hangs on a default, a check or the rule
// of a view counts for the table, domain or view, as does the index of an EXCLUDE, which may need
// an extension; what is made after the rows does not count. At the end whether what hangs there can
// also be added later. A table needs the sequences that belong to its columns: it takes them over.
static const char needs[] = R"(
SELECT DISTINCT d.classid, d.objid, d.refclassid, d.refobjid, d.deptype,
    CASE d.classid WHEN 'pg_class'::regclass THEN
            (SELECT relkind IN ('r', 'p', 'v', 'm', 'c') OR (relkind = 'S' AND d.deptype = 'n')
                OR d.objid IN (SELECT conindid FROM pg_constraint WHERE contype = 'x')
            FROM pg_class WHERE oid = d.objid)
        WHEN 'pg_constraint'::regclass THEN
            (SELECT contype <> 'f' FROM pg_constraint WHERE oid = d.objid)
        WHEN 'pg_rewrite'::regclass THEN
            (SELECT rulename = '_RETURN' FROM pg_rewrite WHERE oid = d.objid)
        ELSE d.classid IN ('pg_proc'::regclass, 'pg_type'::regclass, 'pg_attrdef'::regclass,
            'pg_extension'::regclass) END,
    CASE d.classid WHEN 'pg_constraint'::regclass THEN
            (SELECT contype = 'c' FROM pg_constraint WHERE oid = d.objid)
        WHEN 'pg_attrdef'::regclass THEN
            (SELECT a.attgenerated = '' FROM pg_attrdef f
            JOIN pg_attribute a ON a.attrelid = f.adrelid AND a.attnum = f.adnum
            WHERE f.oid = d.objid)
        ELSE false END
FROM pg_depend d
WHERE d.deptype IN ('n', 'a', 'i', 'e') AND d.objid >= 16384
    AND (d.refobjid >= 16384 OR d.refclassid = 'pg_namespace'::regclass)
UNION ALL
SELECT d.refclassid, d.refobjid, d.classid, d.objid, 'n', true, false
FROM pg_depend d JOIN pg_class c ON c.oid = d.objid
WHERE d.classid = 'pg_class'::regclass AND d.refclassid = 'pg_class'::regclass
    AND d.deptype = 'a' AND c.relkind = 'S'
)";

// A read-only look at one moment, in which every name is written with its schema.
class Snapshot
{
public:
    // Within the look of a caller it is a part of that.
    explicit Snapshot(EngineSession &session)
        : m_session(session)
        , m_isOwn(session.state().transaction == TransactionState::None)
    {
        // Stands outside the try block: if this fails, nothing was begun and there is nothing to
        // undo. Inside a transaction of the caller the isolation level stays the caller's, and the
        // savepoint only serves to take back the settings made below.
        session.execute(m_isOwn ? u"BEGIN ISOLATION LEVEL REPEATABLE READ READ ONLY"_s
                                : u"SAVEPOINT korvel_ddl"_s);
        try {
            // With an empty path no user schema is searched, so the server's functions that print
            // definitions, and casts such as regclass and regprocedure, write the schema in front
            // of names. LOCAL lets the rollback restore the old path.
            session.execute(u"SET LOCAL search_path = ''"_s);
            // The server would compile the long statement for longer than it runs.
            session.query(u"SELECT set_config(name, 'off', true) FROM pg_settings "
                          "WHERE name = 'jit'"_s);
        } catch (const EngineError &) {
            // The destructor does not run for an object whose constructor throws, so the
            // transaction or savepoint has to be ended here.
            end();
            throw;
        }
    }

    // Rolls back rather than commits, as nothing was written. This also runs while an exception
    // passes through readFully(), so the session is out of the snapshot before a caller handles
    // the error.
    ~Snapshot() { end(); }

    // A copy would end the same transaction a second time, and perhaps one that somebody else has
    // begun since.
    Q_DISABLE_COPY_MOVE(Snapshot)

private:
    // Called from the destructor and from the failing constructor. It swallows the EngineError of
    // the rollback, because an exception that leaves a destructor ends the program.
    void end()
    {
        // Has to come before the rollback: that is the statement which must still reach the server
        // when the work before it was broken off.
        m_session.goOnToCleanUp();
        try {
            // Either form also undoes the SET LOCAL and set_config() of the constructor. ROLLBACK
            // TO leaves the caller's transaction open, with all that it did before the savepoint.
            m_session.execute(m_isOwn ? u"ROLLBACK"_s : u"ROLLBACK TO SAVEPOINT korvel_ddl"_s);
        } catch (const EngineError &) {
            // The link is lost, and the look with it.
        }
    }

    // Held by reference, so the session must outlive the snapshot.
    EngineSession &m_session;
    // Settled before BEGIN is sent, since the state of the session afterwards would no longer tell
    // whose transaction it is.
    const bool m_isOwn;
};

using ObjectId = std::pair<qint64, qint64>; // class and number

// What a script has to tell of its objects besides their texts.
struct ObjectOrder
{
    // The position of each object in the script, counted from 0. Looking up an object that is not
    // in here with value() also gives 0, which is what a script of a single object relies on.
    QHash<ObjectId, qsizetype> places;
    QStringList laterParts; // the numbers of the checks and defaults that a circle has to wait with
    QSet<ObjectId> circular; // objects that stand before one that they need
    QSet<ObjectId> lost; // objects that need one that the script does not make
};

// A graph of the objects of one script. Its nodes are positions in m_objects, and its edges are
// the entries of m_needs. The constructor does all the reading, order() only computes. The numbers
// have to come from the same snapshot as the pieces that are sorted by them.
class ObjectNeeds
{
public:
    // `missing`: what the script does not make.
    ObjectNeeds(EngineSession &session, const QList<ObjectId> &objects,
                const QList<ObjectId> &missing);

    ObjectOrder order() const;

private:
    // One edge of the graph: the object at `from` has to stand behind the one at `to`. Both are
    // positions in m_objects.
    struct Need
    {
        qsizetype from;
        qsizetype to;
        qint64 laterPart; // what needs it, if that can be added later; or 0
    };

    // The edges as a list of needed positions for each node, leaving out those that come from the
    // given checks and defaults.
    QList<QList<qsizetype>> neededWithout(const QSet<qint64> &parts) const;
    // The numbers of the checks and defaults that lie on a circle and could be added later. Empty
    // if the circles consist of firm needs alone.
    QSet<qint64> partsInCircles() const;

    QList<ObjectId> m_objects; // the missing ones behind all others
    // Positions from this one on belong to objects that the script does not make. They stay in the
    // graph so that order() can see who depends on them.
    const qsizetype m_firstMissing;
    // The same pair may occur more than once, for instance when two checks of a table call one
    // function. Setting one check aside then leaves the edge of the other in force.
    QList<Need> m_needs;
};

// Turns the dependencies between catalogue entries into edges between whole objects. It takes two
// passes over the same rows: the first learns what each part belongs to, the second follows those
// links to the objects at both ends.
ObjectNeeds::ObjectNeeds(EngineSession &session, const QList<ObjectId> &objects,
                         const QList<ObjectId> &missing)
    : m_objects(objects + missing)
    , m_firstMissing(objects.size())
{
    const auto rows = session.query(forServer(session, QString::fromLatin1(needs)));
    // Follows the order of the columns in `needs`, in both halves of its UNION, so the two must be
    // changed together.
    enum { Class, Number, NeededClass, NeededNumber, How, CountsHere, CanWait };
    const auto objectIn
        = [](const CatalogueRow &row) { return ObjectId(row.number(Class), row.number(Number)); };
    const auto neededIn = [](const CatalogueRow &row) {
        return ObjectId(row.number(NeededClass), row.number(NeededNumber));
    };
    // An object's number here has to equal its position in m_objects. That holds as long as no
    // number occurs twice: a repeated one would not make the hash grow, and all later nodes would
    // be off by one.
    QHash<ObjectId, qsizetype> nodes;
    for (const ObjectId &object : std::as_const(m_objects))
        nodes.insert(object, nodes.size());
    // A part leads to what it belongs to.
    QHash<ObjectId, ObjectId> owners;
    // Has to be finished before the next loop, because a part may be named there before the row
    // that tells its owner. Rows that do not count as needs are still of use here.
    for (qint64 number = 0; number < rows->rowCount(); ++number) {
        const CatalogueRow row(*rows, number);
        // Only 'n' is a plain need; the other kinds tie a part to its owner. The second half of
        // `needs` writes 'n' for a table and its sequence, so that the table is not taken for a
        // part of the sequence.
        if (row.text(How) != "n"_L1)
            owners.insert(objectIn(row), neededIn(row));
    }
    // Climbs from a part to the nearest object of the script. The index of an EXCLUDE leads to its
    // constraint and from there to the table, which is found on the third round. The result is -1
    // if nothing on the way is in the graph.
    const auto nodeOf = [&](ObjectId id) {
        // The limit keeps owners that point at each other from holding the loop forever.
        for (int steps = 0; steps < 8; ++steps) {
            // Looked up before the owner, so that a partition, which also belongs to its parent,
            // remains a node of its own.
            if (const auto node = nodes.constFind(id); node != nodes.constEnd())
                return *node;
            const auto owner = owners.constFind(id);
            if (owner == owners.constEnd())
                break;
            id = *owner;
        }
        return qsizetype(-1);
    };
    for (qint64 number = 0; number < rows->rowCount(); ++number) {
        const CatalogueRow row(*rows, number);
        // Foreign keys, ordinary indexes and triggers are made after the rows, when every
        // definition is there, so they must not influence the order.
        if (!row.is(CountsHere))
            continue;
        // Say default 20010 of table 20000 calls function 20020. The default is no node, so its
        // owner, the table, becomes `from`; the function is `to`, and 20010 is kept as the part
        // that can wait.
        const qsizetype from = nodeOf(objectIn(row));
        const qsizetype to = nodeOf(neededIn(row));
        // An end at -1 lies outside the script and gives nothing to sort by. A table whose check
        // reads its own columns would need itself, and that edge would look like a circle.
        if (from >= 0 && to >= 0 && from != to)
            m_needs.append({from, to, row.is(CanWait) ? row.number(Number) : 0});
    }
}

QList<QList<qsizetype>> ObjectNeeds::neededWithout(const QSet<qint64> &parts) const
{
    QList<QList<qsizetype>> needed(m_objects.size());
    for (const Need &need : m_needs) {
        // Firm needs have 0 as their laterPart. No set passed in here contains 0, so they stay in
        // every graph.
        if (!parts.contains(need.laterPart))
            needed[need.from].append(need.to);
    }
    return needed;
}

// An edge lies on a circle exactly when its end leads back to its start. This is tested for the
// edges that can wait, since the others could not be taken out anyway.
QSet<qint64> ObjectNeeds::partsInCircles() const
{
    // The full graph is used throughout: parts found along the way are not removed before the next
    // test. More than the bare minimum may thus be set aside, but the result does not depend on
    // the order of the rows.
    const QList<QList<qsizetype>> needed = neededWithout({});
    // Walks the graph with a list of open nodes instead of recursion, so a long chain of needs
    // cannot exhaust the stack.
    const auto leadsTo = [&needed](qsizetype from, qsizetype to) {
        QSet<qsizetype> seen{from};
        QList<qsizetype> open{from};
        while (!open.isEmpty()) {
            for (const qsizetype next : needed[open.takeLast()]) {
                if (next == to)
                    return true;
                // Without this mark the walk would run round a circle without end, and the graph
                // is searched just because it has some.
                if (!seen.contains(next)) {
                    seen.insert(next);
                    open.append(next);
                }
            }
        }
        return false;
    };
    QSet<qint64> parts;
    for (const Need &need : m_needs) {
        // Take a table 0 with check 201 that calls function 1, while the function takes a row of
        // the table: the edges are 0 to 1 with 201, and 1 to 0 with 0. From 1 the walk gets back
        // to 0, so 201 is picked. Several edges can come from one check, so a part already picked
        // is not tested again.
        if (need.laterPart != 0 && !parts.contains(need.laterPart) && leadsTo(need.to, need.from))
            parts.insert(need.laterPart);
    }
    return parts;
}

// Sorts once with all needs. Only if that meets a circle does it look for parts that can wait and
// sort again without them. The caller must then read the pieces anew with laterParts, or the text
// of a table would still contain the check that the order no longer respects.
ObjectOrder ObjectNeeds::order() const
{
    QSet<qsizetype> circular;
    QList<QList<qsizetype>> needed = neededWithout({});
    QList<qsizetype> nodes = orderByNeed(needed, &circular);
    ObjectOrder order;
    if (!circular.isEmpty()) {
        const QSet<qint64> parts = partsInCircles();
        for (const qint64 part : parts)
            order.laterParts.append(QString::number(part));
        // What the first run found may have been resolved by leaving parts out. Only circles that
        // remain now are to be reported.
        circular.clear();
        needed = neededWithout(parts);
        nodes = orderByNeed(needed, &circular);
    }
    // One pass is enough to hand on a loss: what an object needs stands before it, so if a table
    // is missing, the view on it is lost, and then the view on that view. Inside a remaining
    // circle this order does not hold.
    for (const qsizetype node : std::as_const(nodes)) {
        order.places.insert(m_objects[node], order.places.size());
        const auto isLost = [&](qsizetype need) {
            return need >= m_firstMissing || order.lost.contains(m_objects[need]);
        };
        // Uses the edges of the last sorting, so an object is not lost through a check that has
        // been set aside. Missing objects are skipped, being reported as missing already.
        if (node < m_firstMissing && std::ranges::any_of(needed[node], isLost))
            order.lost.insert(m_objects[node]);
    }
    for (const qsizetype node : std::as_const(circular))
        order.circular.insert(m_objects[node]);
    return order;
}

// Fills the placeholders of the long query. For schema shop the first becomes nspname = 'shop',
// relations and routines are both true, all of the schema is wanted and the database is not. For a
// single object the fourth is false, which switches off types, schemas and most of the list of
// what is missing.
static QString statementFor(const EngineSession &session, const Dialect &dialect,
                            const DdlScope &scope, const QStringList &laterParts)
{
    const QString schema = scope.object ? scope.object->schema : scope.schema;
    // No object and no schema means the whole database. Casts, languages, extensions and the like
    // belong to no schema and are looked at only then.
    const bool isDatabase = !scope.object && schema.isEmpty();
    // Names that begin with pg_ are reserved for the server's own schemas, so the pattern cannot
    // hide one made by a user.
    const QString spaces = isDatabase ? u"nspname !~ '^pg_' AND nspname <> 'information_schema'"_s
                                      : u"nspname = "_s + textLiteral(dialect, schema);
    QString relations = u"true"_s;
    QString routines = relations;
    // The name alone decides, so overloads come together: two functions named area give two CREATE
    // statements. Relations are switched off, as a table may bear the same name.
    if (scope.object && scope.object->kind == ObjectKind::Routine) {
        relations = u"false"_s;
        // The comparison with 'p' parts procedures from functions, which can share a name in the
        // list of the user. Window functions fall on the side of the functions.
        routines = u"p.proname = %1 AND p.prokind %2 'p'"_s.arg(
            textLiteral(dialect, scope.object->name),
            scope.object->routineType == "PROCEDURE"_L1 ? u"="_s : u"<>"_s);
    } else if (scope.object) {
        // With the sequences of its serial columns.
        relations = u"c.relname = %1 OR (c.relkind = 'S' AND EXISTS ("
                    "SELECT FROM pg_depend WHERE classid = 'pg_class'::regclass "
                    "AND objid = c.oid AND deptype = 'a' AND refobjid = "
                    "(SELECT oid FROM pg_class WHERE relname = %1 "
                    "AND relnamespace = s.oid)))"_s.arg(textLiteral(dialect, scope.object->name));
        routines = u"false"_s;
    }
    const auto word = [](bool value) { return value ? u"true"_s : u"false"_s; };
    // The first text ends right behind its WITH list and the second begins with the SELECT, so
    // they only make a statement together.
    const QString statement
        = withSharedParts(QString::fromLatin1(pickedObjects) + QString::fromLatin1(objectTexts));
    // All values go in with one call to arg(), which does not look for placeholders in text it has
    // just inserted. A table named a%2 therefore stays intact. For the same reason the shared
    // parts are put in before any name is. With no later parts the last value is '{}'::oid[], for
    // which <> ALL is true and = ANY false: nothing is set aside.
    return forServer(session, statement)
        .arg(spaces, relations, routines, word(!scope.object), word(isDatabase),
             u"'{%1}'::oid[]"_s.arg(laterParts.join(u',')));
}

// How statements name each function, by its number.
static QHash<qint64, QString> signatures(EngineSession &session)
{
    // Meant to run within the Snapshot: its empty search path makes regprocedure write the schema,
    // so the name also fits where the script is run. The argument types tell overloads apart.
    const auto rows = session.query(
        u"SELECT oid::bigint, oid::regprocedure::text FROM pg_proc WHERE oid >= 16384"_s);
    QHash<qint64, QString> signatures;
    for (qint64 row = 0; row < rows->rowCount(); ++row)
        signatures.insert(rows->cell(row, 0).integer, rows->cell(row, 1).toText());
    return signatures;
}

namespace {
// One row of the long query as a statement, along with the part and number that it is sorted by
// and that DdlStatement has no room for.
struct Piece
{
    qint64 part;
    ObjectId id;
    DdlStatement statement;
};

// The outcome of one run of the long query, still in the order that the server gave it.
struct Pieces
{
    QList<Piece> all;
    // Those with a Definition row, each once. ObjectNeeds makes its nodes from them.
    QList<ObjectId> objects;
    // Can be longer than missingObjects: rights, or a tie to a column outside the script, are
    // reported but are no object that another could need.
    QStringList missing;
    QList<ObjectId> missingObjects;
    bool hasRoutines = false;
};
} // namespace

// Runs the long query and sorts its rows into statements and things left out. Throws if the scope
// names a single object that has no definition. Called a second time with laterParts, it finds the
// same objects, only with some checks and defaults moved behind the rows.
static Pieces piecesOf(EngineSession &session, const Dialect &dialect, const DdlScope &scope,
                       const QStringList &laterParts)
{
    const auto rows = session.query(statementFor(session, dialect, scope, laterParts));
    // The order of the columns in objectTexts, which must be kept in step with this.
    enum { PartOfRow, Class, Number, Kind, Word, Schema, Name, Text };
    Pieces pieces;
    for (qint64 number = 0; number < rows->rowCount(); ++number) {
        const CatalogueRow row(*rows, number);
        // The number is cast as it is, so the kinds written in the SQL have to match the values of
        // ObjectKind. The word names what the kind leaves open, such as DOMAIN or PROCEDURE.
        const SchemaObject object{ObjectKind(row.number(Kind)), row.text(Schema), row.text(Name),
                                  row.text(Word)};
        const ObjectId id(row.number(Class), row.number(Number));
        const qint64 part = row.number(PartOfRow);
        if (part == Missing) {
            pieces.missing.append(row.text(Text));
            if (object.name.isEmpty()) // else it is only a part of one
                pieces.missingObjects.append(id);
            continue;
        }
        // The server had no complete text to give. When a single object was asked for, that is an
        // error; in a larger script the rest is still of use, so the object is noted and those
        // that need it are found through missingObjects.
        if (row.isNull(Text)) {
            if (scope.object)
                throwNotFound(object);
            pieces.missing.append(titleOf(object));
            pieces.missingObjects.append(id);
            continue;
        }
        pieces.hasRoutines |= object.kind == ObjectKind::Routine;
        // Completion rows repeat the number of their object, and those of later parts may carry
        // that of a constraint or an index. Taking them too would put numbers twice into the
        // graph.
        if (part == Definition)
            pieces.objects.append(id);
        pieces.all.append({part, id, {object, closed(row.text(Text))}});
    }
    // A misspelled or dropped object gives no rows at all, which must not pass for an empty
    // script.
    if (scope.object && pieces.objects.isEmpty())
        throwNotFound(*scope.object);
    return pieces;
}

// The route for servers whose catalogue the long query understands: read, find the order, read
// again if something has to wait, sort, then divide into the two halves of DdlText.
static DdlText readFully(EngineSession &session, const DdlScope &scope)
{
    // Comes first and lives until the function returns. The numbers are carried from one query to
    // the next, so the queries have to see the same state of the catalogue.
    const Snapshot snapshot(session);
    const Dialect dialect = session.state().dialect(EngineId::Postgres);
    Pieces pieces = piecesOf(session, dialect, scope, {});
    ObjectOrder order;
    // A single object has nothing to be sorted against, which saves the query for the needs. A
    // table with a serial column counts as two, since its sequence comes along.
    if (pieces.objects.size() + pieces.missingObjects.size() > 1)
        order = ObjectNeeds(session, pieces.objects, pieces.missingObjects).order();
    // The order stays valid for the new pieces: it was worked out without these parts, and the
    // objects and their numbers are the same.
    if (!order.laterParts.isEmpty())
        pieces = piecesOf(session, dialect, scope, order.laterParts);

    // Before the rows the place decides and then the part; after them it is the other way round. A
    // table in place 3 gives (0, 3, 0) for its definition and (0, 3, 1) for a completion, ahead of
    // (0, 4, 0) for the next object. Its index gets (2, 3, 0).
    const auto keyOf = [&order](const Piece &piece) {
        const qsizetype place = order.places.value(piece.id);
        return piece.part < FirstAfterRows ? std::tuple(qint64(0), place, piece.part)
                                           : std::tuple(piece.part, place, qint64(0));
    };
    // Stable, so statements with equal keys, such as several indexes of one table, keep the order
    // by name and text from the query, and the script comes out the same each time.
    std::ranges::stable_sort(pieces.all, {}, keyOf);

    DdlText text;
    text.missing = pieces.missing;
    // The signatures serve the DROP statements alone, which are not made for a single object.
    // Without routines the query is not needed either.
    const QHash<qint64, QString> names
        = !scope.object && pieces.hasRoutines ? signatures(session) : QHash<qint64, QString>();
    for (Piece &piece : pieces.all) {
        if (scope.object || piece.part != Definition)
            continue;
        DdlStatement &statement = piece.statement;
        // For anything but a routine the lookup is expected to give an empty name, and the
        // statement then goes by the object itself.
        statement.drop = dropStatement(dialect, statement.object, names.value(piece.id.second));
        // The statement stays in the script all the same; the note warns that it may fail there.
        // An object that is both lost and in a circle is reported once, as lost.
        if (order.lost.contains(piece.id)) {
            text.missing.append(
                u"%1: it needs another one of these"_s.arg(titleOf(statement.object)));
        } else if (order.circular.contains(piece.id)) {
            text.missing.append(
                u"%1: it needs what cannot be there without it"_s.arg(titleOf(statement.object)));
        }
    }

    // Bodies may name what stands further down.
    const bool checksBodies = scope.object || !pieces.hasRoutines;
    // Goes in before the loop below, so that it precedes the first routine. Its counterpart
    // follows after the loop, at the end of the first half, so both are in force for the
    // definitions only.
    if (!checksBodies)
        text.create.append({{}, u"SET check_function_bodies = false;"_s});
    // The pieces are sorted by now, and appending one by one keeps that order in both halves.
    for (const Piece &piece : std::as_const(pieces.all))
        (piece.part < FirstAfterRows ? text.create : text.afterRows).append(piece.statement);
    if (!checksBodies)
        text.create.append({{}, u"RESET check_function_bodies;"_s});
    return text;
}

// Chooses between the full and the plain way of reading. It holds nothing but the kind of server,
// so one instance can serve many sessions.
class PostgresDdl : public EngineDdl
{
public:
    explicit PostgresDdl(bool isCockroach)
        : m_isCockroach(isCockroach)
    { }

    DdlText read(EngineSession &session, const DdlScope &scope) const override
    {
        DdlText text = readEitherWay(session, scope);
        if (!scope.object && scope.schema.isEmpty()) {
            // A comment: after it, a client would fill the database where it stands.
            const Dialect dialect = session.state().dialect(EngineId::Postgres);
            const QString name = quoteIdentifier(dialect, session.state().database);
            text.create.prepend({{}, commentLine(u"CREATE DATABASE %1;"_s.arg(name))});
        }
        return text;
    }

private:
    DdlText readEitherWay(EngineSession &session, const DdlScope &scope) const
    {
        constexpr int oldestWhole = 1000;
        // CockroachDB is sent the plain way whatever version it reports.
        if (!m_isCockroach && catalogueVersion(session) >= oldestWhole) {
            try {
                // The Snapshot inside is rolled back before the handler below runs. Without that
                // the plain reading would start in a failed transaction, where the server refuses
                // every query.
                return readFully(session, scope);
            } catch (const EngineError &error) {
                // Without a code it is no refusal: the object is not there.
                if (error.kind != EngineError::Server || error.sqlState.isEmpty())
                    throw;
            }
        }
        // Reached for old servers, for CockroachDB, and after a refusal with an error code, such
        // as a catalogue column that this server does not have. A lost connection or an object
        // that is not there has been thrown on above, as a second attempt could not help.
        return readPlainDdl(session, scope, m_isCockroach);
    }

    const bool m_isCockroach;
};

std::shared_ptr<const EngineDdl> postgresDdl(bool isCockroach)
{
    return std::make_shared<PostgresDdl>(isCockroach);
}
