#pragma once

#include "designer/table_designer_state.h"
#include "schema/tests/tree_window.h"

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
        QQmlEngine::setContextForObject(&change, engine->rootContext());
        QObject::connect(&change, &SchemaChange::succeeded, &change,
                         [this] { outcome = QStringLiteral("done"); });
        QObject::connect(&change, &SchemaChange::failed, &change,
                         [this](const QString &text) { outcome = text; });
        QObject::connect(&state, &TableDesignerState::nothingToDo, &change,
                         [this] { outcome = QStringLiteral("nothing"); });
        state.componentComplete();
        waitUntilRead();
    }

    void waitUntilRead()
    {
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
        outcome.clear();
        state.save(&change, text);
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

inline QStringList linesOf(const QString &program, const QStringList &arguments,
                           const QProcessEnvironment &environment)
{
    QProcess process;
    process.setProcessEnvironment(environment);
    process.start(program, arguments);
    if (!process.waitForFinished() || process.exitCode() != 0)
        qFatal("%s: %s", qPrintable(program), process.readAllStandardError().constData());
    return QString::fromUtf8(process.readAllStandardOutput()).split(QLatin1Char('\n'));
}

// The structure of the whole database, by the engine's own dump.
inline QStringList dumpOf(const ConnectionSettings &profile)
{
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    const QString port = QString::number(profile.port);
    if (profile.engine.isFile())
        return linesOf(QStringLiteral("sqlite3"), {profile.database, QStringLiteral(".schema")},
                       environment);
    if (profile.engine == EngineType::PostgreSql) {
        environment.insert(QStringLiteral("PGPASSWORD"), profile.password);
        return linesOf(QStringLiteral("pg_dump"),
                       {"-h", "127.0.0.1", "-p", port, "-U", profile.username, "--schema-only",
                        profile.database},
                       environment);
    }
    environment.insert(QStringLiteral("MYSQL_PWD"), profile.password);
    return linesOf(QStringLiteral("mariadb-dump"),
                   {"-h", "127.0.0.1", "-P", port, "-u", profile.username, "--no-data",
                    "--skip-dump-date", "--triggers",
                    "--ignore-table=" + profile.database + ".shown", profile.database},
                   environment);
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
        if (!after.removeOne(line) && !isNoise(line))
            lines.append(QLatin1Char('-') + line.trimmed());
    }
    for (const QString &line : after) {
        if (!isNoise(line))
            lines.append(QLatin1Char('+') + line.trimmed());
    }
    return lines.join(QLatin1Char('\n'));
}
