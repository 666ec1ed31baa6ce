#include "import_export/script_words.h"

bool isWholePostgres(const EngineRow &row)
{
    return isPostgresFamilyType(row.dialect()) && row.takesCopyData && !row.skipsReplicationRole;
}

static ScriptWords postgresWords(const EngineRow &row, const SessionState &state)
{
    ScriptWords words;
    words.reading = {QStringLiteral("SET row_security TO off"),
                     QStringLiteral("SET synchronize_seqscans TO off"),
                     QStringLiteral("SET intervalstyle TO postgres"),
                     QStringLiteral("SET statement_timeout TO 0")};
    words.beginReading = QStringLiteral("BEGIN ISOLATION LEVEL REPEATABLE READ READ ONLY");
    words.before = {QStringLiteral("SET client_encoding = 'UTF8';"),
                    QStringLiteral("SET standard_conforming_strings = on;")};
    words.after = {QStringLiteral("RESET standard_conforming_strings;"),
                   QStringLiteral("RESET client_encoding;")};
    words.dialect = row.dialect();
    if (!row.takesCopyData) {
        // Redshift reads texts in a way of its own, which no setting changes.
        words.dialect.backslashEscapes = state.backslashEscapes;
        words.before.removeLast();
        words.after.removeFirst();
    }
    if (isWholePostgres(row)) {
        const QString role
            = QStringLiteral("SELECT set_config('session_replication_role', '%1', false) "
                             "WHERE current_setting('is_superuser') = 'on';");
        words.beforeRowsAlone = {role.arg(QStringLiteral("replica"))};
        words.afterRowsAlone = {role.arg(QStringLiteral("origin"))};
    }
    return words;
}

static ScriptWords mySqlWords()
{
    ScriptWords words;
    // The modes of the script: routines of other modes then say so themselves.
    words.reading = {QStringLiteral("SET time_zone = '+00:00'"),
                     QStringLiteral("SET sql_mode = 'NO_AUTO_VALUE_ON_ZERO'"),
                     QStringLiteral("SET SESSION TRANSACTION ISOLATION LEVEL REPEATABLE READ"),
                     // Each server knows one of them. A large table takes its time.
                     QStringLiteral("SET SESSION max_statement_time = 0"),
                     QStringLiteral("SET SESSION max_execution_time = 0")};
    words.beginReading = QStringLiteral("START TRANSACTION WITH CONSISTENT SNAPSHOT");
    words.before
        = {QStringLiteral("/*!40014 SET @OLD_FOREIGN_KEY_CHECKS=@@FOREIGN_KEY_CHECKS, "
                          "FOREIGN_KEY_CHECKS=0 */;"),
           QStringLiteral("SET @OLD_CHARACTER_SET_CLIENT=@@CHARACTER_SET_CLIENT, "
                          "@OLD_CHARACTER_SET_RESULTS=@@CHARACTER_SET_RESULTS, "
                          "@OLD_COLLATION_CONNECTION=@@COLLATION_CONNECTION;"),
           QStringLiteral("SET NAMES utf8mb4;"),
           QStringLiteral("SET @OLD_TIME_ZONE=@@TIME_ZONE, TIME_ZONE='+00:00';"),
           QStringLiteral("SET @OLD_SQL_MODE=@@SQL_MODE, SQL_MODE='NO_AUTO_VALUE_ON_ZERO';")};
    words.after = {QStringLiteral("SET SQL_MODE=@OLD_SQL_MODE;"),
                   QStringLiteral("SET TIME_ZONE=@OLD_TIME_ZONE;"),
                   QStringLiteral("SET CHARACTER_SET_CLIENT=@OLD_CHARACTER_SET_CLIENT, "
                                  "CHARACTER_SET_RESULTS=@OLD_CHARACTER_SET_RESULTS, "
                                  "COLLATION_CONNECTION=@OLD_COLLATION_CONNECTION;"),
                   QStringLiteral("/*!40014 SET FOREIGN_KEY_CHECKS=@OLD_FOREIGN_KEY_CHECKS */;")};
    words.namesSchemas = false;
    words.makesItsDatabase = true;
    words.dialect = {EngineId::MySql, true};
    return words;
}

static ScriptWords sqliteWords()
{
    ScriptWords words;
    words.beginReading = QStringLiteral("BEGIN");
    words.before = {QStringLiteral("PRAGMA foreign_keys = OFF;"), QStringLiteral("BEGIN;")};
    words.after = {QStringLiteral("COMMIT;"), QStringLiteral("PRAGMA foreign_keys = ON;")};
    words.namesSchemas = false;
    words.dialect = {EngineId::Sqlite};
    return words;
}

static ScriptWords oracleWords()
{
    ScriptWords words;
    words.reading = {QStringLiteral("ROLLBACK")}; // the next one has to be the first of its own
    words.beginReading = QStringLiteral("SET TRANSACTION READ ONLY");
    words.rowsInInsert = 1; // the server takes no more
    words.dialect = {EngineId::Oracle};
    return words;
}

static ScriptWords sqlServerWords()
{
    ScriptWords words;
    words.beginReading = QStringLiteral("BEGIN TRANSACTION");
    words.before = {QStringLiteral("SET ANSI_NULLS ON;"),
                    QStringLiteral("SET QUOTED_IDENTIFIER ON;"), QStringLiteral("GO")};
    words.makesItsDatabase = true;
    words.dialect = {EngineId::SqlServer};
    return words;
}

ScriptWords scriptWords(const EngineRow &row, const SessionState &state)
{
    const Dialect dialect = row.dialect();
    return isMySqlType(dialect)    ? mySqlWords()
        : isSqliteType(dialect)    ? sqliteWords()
        : isSqlServerType(dialect) ? sqlServerWords()
        : isOracleType(dialect)    ? oracleWords()
                                   : postgresWords(row, state);
}

void beginReading(const ScriptWords &words, EngineSession &session)
{
    for (const QString &setting : words.reading) {
        try {
            session.execute(setting);
        } catch (const EngineError &error) {
            if (error.kind != EngineError::Server)
                throw; // relatives of the server do without
        }
    }
    session.execute(words.beginReading);
}
