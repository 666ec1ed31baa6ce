/*
 * Holds what differs between servers when a script is written: the settings for reading, the lines
 * that open and close the script, and the limits of its statements. scriptWords() picks the set
 * for a server, beginReading() applies its settings and opens the transaction that the rows are
 * read in, and awaitTables() makes sure on Oracle that the tables can be read in it. The lists are
 * run or written in order, and several of them work only in that order.
 */
#include "import_export/script_words.h"

#include "sql/names.h"
#include "sql/sqlplus.h"

#include <condition_variable>

using namespace Qt::StringLiterals;

bool isWholePostgres(const EngineRow &row)
{
    return isPostgresFamilyType(row.dialect()) && row.takesCopyData && !row.skipsReplicationRole;
}

static ScriptWords postgresWords(const EngineRow &row, const SessionState &state)
{
    ScriptWords words;
    // With row_security off the server raises an error instead of silently leaving out rows that a
    // policy hides. Without synchronized scans, a large table is not read from somewhere in its
    // middle.
    words.reading = {u"SET row_security TO off"_s, u"SET synchronize_seqscans TO off"_s,
                     u"SET intervalstyle TO postgres"_s, u"SET statement_timeout TO 0"_s};
    words.beginReading = u"BEGIN ISOLATION LEVEL REPEATABLE READ READ ONLY"_s;
    words.before = {u"SET client_encoding = 'UTF8';"_s, u"SET standard_conforming_strings = on;"_s};
    // Undoes the lines of `before` in reverse order. The block below relies on this: it takes the
    // last of `before` and the first of `after`, which have to be the same setting.
    words.after = {u"RESET standard_conforming_strings;"_s, u"RESET client_encoding;"_s};
    words.dialect = row.dialect();
    if (!row.takesCopyData) {
        // Redshift reads texts in a way of its own, which no setting changes.
        words.dialect.backslashEscapes = state.backslashEscapes;
        words.before.removeLast();
        words.after.removeFirst();
    }
    if (isWholePostgres(row)) {
        // In the replica role ordinary triggers and foreign key checks do not fire. The WHERE
        // keeps the statement from failing for users who may not set the role: they get no row and
        // set_config() is not called. The `false` makes it last for the session, not just for the
        // transaction.
        const QString role = u"SELECT set_config('session_replication_role', '%1', false) "
                             "WHERE current_setting('is_superuser') = 'on';"_s;
        words.beforeRowsAlone = {role.arg(u"replica"_s)};
        words.afterRowsAlone = {role.arg(u"origin"_s)};
    }
    return words;
}

static ScriptWords mySqlWords()
{
    ScriptWords words;
    // The modes of the script: routines of other modes then say so themselves.
    words.reading
        = {u"SET time_zone = '+00:00'"_s, u"SET sql_mode = 'NO_AUTO_VALUE_ON_ZERO'"_s,
           u"SET SESSION TRANSACTION ISOLATION LEVEL REPEATABLE READ"_s,
           // The default would be the server's own, which may leave rows out.
           u"SET SESSION sql_select_limit = 18446744073709551615"_s,
           // Each server knows one of them. A large table takes its time.
           u"SET SESSION max_statement_time = 0"_s, u"SET SESSION max_execution_time = 0"_s};
    // The snapshot is only taken at REPEATABLE READ, so the isolation level has to be set among
    // the lines of `reading`.
    words.beginReading = u"START TRANSACTION WITH CONSISTENT SNAPSHOT"_s;
    words.before
        = {u"/*!40014 SET @OLD_FOREIGN_KEY_CHECKS=@@FOREIGN_KEY_CHECKS, "
           "FOREIGN_KEY_CHECKS=0 */;"_s,
           u"SET @OLD_CHARACTER_SET_CLIENT=@@CHARACTER_SET_CLIENT, "
           "@OLD_CHARACTER_SET_RESULTS=@@CHARACTER_SET_RESULTS, "
           "@OLD_COLLATION_CONNECTION=@@COLLATION_CONNECTION;"_s,
           u"SET NAMES utf8mb4;"_s, u"SET @OLD_TIME_ZONE=@@TIME_ZONE, TIME_ZONE='+00:00';"_s,
           u"SET @OLD_SQL_MODE=@@SQL_MODE, SQL_MODE='NO_AUTO_VALUE_ON_ZERO';"_s,
           // A table may have been made while this was off, and is not made again otherwise. MySQL
           // lets only some users turn it off.
           u"SET @OLD_INNODB_STRICT_MODE=@@INNODB_STRICT_MODE "
           "/*M!100000 , INNODB_STRICT_MODE=0 */;"_s};
    // Puts back what `before` has saved in the @OLD_ variables, so a name changed in one list has
    // to change in the other.
    words.after = {u"SET SQL_MODE=@OLD_SQL_MODE "
                   "/*M!100000 , INNODB_STRICT_MODE=@OLD_INNODB_STRICT_MODE */;"_s,
                   u"SET TIME_ZONE=@OLD_TIME_ZONE;"_s,
                   u"SET CHARACTER_SET_CLIENT=@OLD_CHARACTER_SET_CLIENT, "
                   "CHARACTER_SET_RESULTS=@OLD_CHARACTER_SET_RESULTS, "
                   "COLLATION_CONNECTION=@OLD_COLLATION_CONNECTION;"_s,
                   u"/*!40014 SET FOREIGN_KEY_CHECKS=@OLD_FOREIGN_KEY_CHECKS */;"_s};
    words.namesSchemas = false;
    words.makesItsDatabase = true;
    words.dialect = {EngineId::MySql, true};
    return words;
}

static ScriptWords sqliteWords()
{
    ScriptWords words;
    words.beginReading = u"BEGIN"_s;
    words.before = {u"PRAGMA foreign_keys = OFF;"_s, u"BEGIN;"_s};
    words.after = {u"COMMIT;"_s, u"PRAGMA foreign_keys = ON;"_s};
    words.namesSchemas = false;
    words.dialect = {EngineId::Sqlite};
    return words;
}

static ScriptWords oracleWords()
{
    ScriptWords words;
    words.reading = {u"ROLLBACK"_s}; // the next one has to be the first of its own
    words.beginReading = u"SET TRANSACTION READ ONLY"_s;
    words.head = sqlPlusHead();
    words.rowsInInsert = 1; // the server takes no more
    words.dialect = {EngineId::Oracle};
    return words;
}

static ScriptWords sqlServerWords()
{
    ScriptWords words;
    words.beginReading = u"BEGIN TRANSACTION"_s;
    // Routines keep both settings from the moment they are made. GO ends the batch, as CREATE VIEW
    // and its like have to be the first statement of theirs.
    words.before = {u"SET ANSI_NULLS ON;"_s, u"SET QUOTED_IDENTIFIER ON;"_s, u"GO"_s};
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
            // Only a setting that the server itself turns down is skipped. A lost connection or a
            // cancel goes on to the caller, and so does any failure to open the transaction below.
            if (error.kind != EngineError::Server)
                throw; // relatives of the server do without
        }
    }
    session.execute(words.beginReading);
}

// False when it was cancelled.
static bool waitFor(std::chrono::seconds time, const CancelToken &cancel)
{
    // Both have to be declared before `watch`, whose callback uses them, so that they outlive it.
    std::mutex mutex;
    std::condition_variable isCancelled;
    const auto watch = cancel.onCancel([&] {
        // Without the lock, the call could fall between the test of the token and the start of the
        // wait, and the whole pause would be sat out.
        const std::lock_guard lock(mutex);
        isCancelled.notify_all();
    });
    std::unique_lock lock(mutex);
    // wait_for() returns the result of the test, which is true after a cancel, hence the negation.
    // A token that is already cancelled ends the wait at once.
    return !isCancelled.wait_for(lock, time, [&cancel] { return cancel.isCancelled(); });
}

// Expects the transaction of beginReading() to be open. Oracle refuses to read a table in it that
// was changed too shortly before, so this probes each one and starts the transaction anew until
// all of them answer.
void awaitTables(const ScriptWords &words, EngineSession &session, const QStringList &names,
                 TransferNotes &notes, const CancelToken &cancel)
{
    if (!isOracleType(words.dialect))
        return;
    constexpr int definitionChanged = 1466;
    constexpr std::chrono::seconds pause{2};
    // Shared by all tables: the sixth failure is thrown, so there are at most five pauses, 10
    // seconds in all.
    int tries = 6;
    for (qsizetype i = 0; i < names.size(); ++i) {
        try {
            session.query(buildLimitedSelect(words.dialect, u"1", 1, names[i]));
        } catch (const EngineError &error) {
            if (error.number != definitionChanged || --tries == 0)
                throw;
            notes.logUnder(
                u"new table"_s,
                u"%1 was changed a moment ago. Waiting until it can be read..."_s.arg(names[i]));
            if (!waitFor(pause, cancel))
                throw EngineError(EngineError::Cancelled);
            // A read-only transaction keeps seeing the moment it began at, so waiting alone would
            // not help. The ROLLBACK in `reading` ends the old one first.
            beginReading(words, session);
            // The loop adds 1, so it starts again at the first name.
            i = -1; // all tables at the new moment
        }
    }
}
