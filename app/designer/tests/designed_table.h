/*
 * Drives the table designer's state from C++ and tells what a save did to the database. The
 * constructor sets the properties as a QML page would, completes the state and waits until the
 * table is read or an error is shown. The edits then go to state, and save() runs the script
 * through change and waits for an outcome. A test takes dumpOf() before and after and gives both
 * to difference().
 */
#pragma once

#include "designer/table_designer_state.h"
#include "testing/fixtures/tree_window.h"
#include "testing/servers/client_tools.h"

#include <QQmlContext>

// One table in a form without its views, and what the engine's own tools say of the database.
class DesignedTable
{
public:
    using Task = TableDesignerState::Task;

    DesignedTable(TreeWindow &tree, DatabaseSession *session, const QString &table,
                  Task task = TableDesignerState::ModifyTable, const QString &column = {})
        : m_tree(tree)
    {
        const bool isFile = tree.profile.engine.isFile();
        const EngineType engineType = tree.profile.engine;
        state.setProperty("task", int(task));
        state.setProperty("session", QVariant::fromValue(session));
        state.setProperty("database", isFile ? QString() : tree.profile.database);
        state.setProperty("schema",
                          engineType == EngineType::PostgreSql      ? QStringLiteral("public")
                              : engineType == EngineType::SqlServer ? QStringLiteral("dbo")
                              : engineType == EngineType::Oracle    ? tree.profile.username
                                                                    : tree.profile.database);
        state.setProperty("table", table);
        state.setProperty("column", column);
        change.setProperty("session", QVariant::fromValue(session));
        QQmlEngine *engine = tree.window.view.engine();
        // An object made in C++ belongs to no QML context until it is given one.
        QQmlEngine::setContextForObject(&change, engine->rootContext());
        // Each of these three ends leaves a text in outcome, which is what save() waits for.
        QObject::connect(&change, &SchemaChange::succeeded, &change,
                         [this] { outcome = QStringLiteral("done"); });
        QObject::connect(&change, &SchemaChange::failed, &change,
                         [this](const QString &text) { outcome = text; });
        QObject::connect(&state, &TableDesignerState::nothingToDo, &change,
                         [this] { outcome = QStringLiteral("nothing"); });
        // The properties have to be set by now, since the reading starts from them.
        state.componentComplete();
        waitUntilRead();
    }

    void waitUntilRead()
    {
        // An error ends the wait as well, so that a test can look at errorText(). If neither comes
        // within the five seconds of qWaitFor(), the whole test program ends.
        if (!QTest::qWaitFor([this] { return state.isLoaded() || !state.errorText().isEmpty(); }))
            qFatal("The table is not read");
    }

    int row(const QString &column) const
    {
        for (int row = 0; row < state.rowCount(); ++row) {
            if (state.data(state.index(row), TableDesignerState::Name).toString() == column)
                return row;
        }
        qFatal("The form has no column %s", qPrintable(column));
    }

    void set(const QString &column, ColumnFlag flag, bool isOn = true)
    {
        state.setFlag(row(column), int(flag), isOn);
    }

    // Says "done", or why not.
    QString save() { return save(state.script()); }
    QString save(const QString &text)
    {
        // The outcome of an earlier save would end the wait at once.
        outcome.clear();
        state.save(&change, text);
        // The outcome can be set while the change is still running, so both are waited for.
        if (!QTest::qWaitFor([this] { return !outcome.isEmpty() && !change.isRunning(); }, 20000))
            return QStringLiteral("no answer");
        return outcome;
    }

    TableDesignerState state;
    SchemaChange change;
    QString outcome;

private:
    TreeWindow &m_tree;
};

// The structure of the whole database, by the engine's own dump.
inline QStringList dumpOf(const ConnectionSettings &profile)
{
    const QString port = QString::number(profile.port);
    // The last branch takes an engine that is neither a file nor PostgreSQL for MariaDB. Its dump
    // leaves out the date, which would differ between two dumps of the same structure.
    const QByteArray dump = profile.engine.isFile()
        ? toolOutput("sqlite3", {profile.database, ".schema"})
        : profile.engine == EngineType::PostgreSql
        ? toolOutput("pg_dump",
                     {"-h", "127.0.0.1", "-p", port, "-U", profile.username, "--schema-only",
                      profile.database})
        : toolOutput("mariadb-dump",
                     {"-h", "127.0.0.1", "-P", port, "-u", profile.username, "--no-data",
                      "--skip-dump-date", "--triggers",
                      "--ignore-table=" + profile.database + ".shown", profile.database});
    return QString::fromUtf8(dump).split(QLatin1Char('\n'));
}

// "-" and "+" before the lines that only one of the two has. Their order does not count: SQLite
// lists a table that was built anew last.
inline QString difference(QStringList before, QStringList after)
{
    QStringList lines;
    const auto isNoise = [](const QString &line) {
        return line.trimmed().isEmpty() || line.startsWith(QLatin1String("--"))
            || line.startsWith(QLatin1String("\\restrict")) // random
            || line.startsWith(QLatin1String("\\unrestrict"));
    };
    for (const QString &line : before) {
        // removeOne() takes out a single match, so repeated lines are counted: x twice before and
        // once after gives one "-x".
        if (!after.removeOne(line) && !isNoise(line))
            lines.append(QLatin1Char('-') + line.trimmed());
    }
    // What is left in after by now has no partner in before.
    for (const QString &line : after) {
        if (!isNoise(line))
            lines.append(QLatin1Char('+') + line.trimmed());
    }
    return lines.join(QLatin1Char('\n'));
}
