#include "engines/mysql/mysql_ddl.h"

#include "engines/engine_catalog.h"
#include "sql/codereader.h"
#include "sql/names.h"
#include "sql/tabletext.h"

#include <QRegularExpression>

QString createTextOf(const CellView &cell)
{
    const QByteArrayView whole(cell.bytes.data(), qsizetype(cell.bytes.size()));
    if (whole.isValidUtf8())
        return cell.toText();
    const Dialect dialect{EngineId::MySql, true};
    QString text;
    SqlLexer<char> lexer(dialect, cell.bytes);
    for (SqlToken token; lexer.next(token);) {
        const QByteArrayView part = whole.sliced(token.start, token.length);
        if (part.isValidUtf8()) {
            text += QString::fromUtf8(part);
            continue;
        }
        const QByteArray bytes = textOfLiteral(dialect, QString::fromLatin1(part)).toLatin1();
        text += QStringLiteral("X'%1'").arg(QLatin1String(bytes.toHex()));
    }
    return text;
}

// One reading. The session has to stand in the database: from another one the server writes the
// database before each table of a view, and a copy under another name would read the old one.
class MySqlDdlReading
{
public:
    explicit MySqlDdlReading(EngineSession &session)
        : m_session(session)
        , m_dialect(session.state().dialect(EngineId::MySql))
    {
        const auto modes = session.query(QStringLiteral("SELECT @@sql_mode, DATABASE()"));
        m_sqlMode = modes->cell(0, 0).toText();
        m_database = modes->cell(0, 1).toText();
    }

    DdlText object(const SchemaObject &object)
    {
        switch (object.kind) {
        case ObjectKind::Routine:
            m_text.create.append(withBody(object, object.routineType, 2, 1));
            break;
        case ObjectKind::View:
            m_text.create.append(plain(object, QStringLiteral("VIEW")));
            break;
        case ObjectKind::Sequence:
            m_text.create.append(plain(object, QStringLiteral("SEQUENCE")));
            break;
        case ObjectKind::Table:
        case ObjectKind::Other:
            m_text.create.append(plain(object, QStringLiteral("TABLE")));
            break;
        }
        if (object.kind == ObjectKind::Table)
            addTriggers(object.name);
        return std::move(m_text);
    }

    DdlText database()
    {
        const QString name = quoteIdentifier(m_dialect, m_database);
        const auto made = m_session.query(QStringLiteral("SHOW CREATE DATABASE ") + name);
        m_text.create.append({{}, closed(made->cell(0, 1).toText())});
        m_text.create.append({{}, QStringLiteral("USE %1;").arg(name)});

        QList<SchemaObject> tables;
        QList<SchemaObject> views;
        const auto relations = m_session.query(
            QStringLiteral("SELECT TABLE_NAME, TABLE_TYPE FROM information_schema.TABLES "
                           "WHERE TABLE_SCHEMA = %1 ORDER BY TABLE_NAME")
                .arg(textLiteral(m_dialect, m_database)));
        for (qint64 row = 0; row < relations->rowCount(); ++row) {
            const QString type = relations->cell(row, 1).toText();
            SchemaObject object{.schema = m_database, .name = relations->cell(row, 0).toText()};
            if (type == QLatin1String("SEQUENCE")) {
                object.kind = ObjectKind::Sequence;
                add([&] { return plain(object, QStringLiteral("SEQUENCE")); }, object);
            } else if (type == QLatin1String("VIEW")) {
                object.kind = ObjectKind::View;
                views.append(object);
            } else {
                tables.append(object);
            }
        }
        addTables(tables);
        addRoutines();
        addViews(views);
        addTriggers({});
        addEvents();
        return std::move(m_text);
    }

private:
    template <typename Read> void add(Read read, const SchemaObject &object)
    {
        try {
            m_text.create.append(read());
        } catch (const EngineError &error) {
            miss(object, error);
        }
    }

    void miss(const SchemaObject &object, const EngineError &error)
    {
        if (error.kind != EngineError::Server)
            throw error;
        m_text.missing.append(QStringLiteral("%1: %2").arg(titleOf(object), error.message));
    }

    std::shared_ptr<const ResultTable> show(const SchemaObject &object, const QString &type)
    {
        return m_session.query(
            QStringLiteral("SHOW CREATE %1 %2").arg(type, quoteIdentifier(m_dialect, object.name)));
    }

    DdlStatement plain(const SchemaObject &object, const QString &type)
    {
        const auto rows = show(object, type);
        if (rows->rowCount() == 0 || rows->cell(0, 1).isNull())
            throwNotFound(object);
        return {object, closed(createTextOf(rows->cell(0, 1))), drop(type, object)};
    }

    // The server shows a view whose tables are gone, but does not make it again: its client would
    // end there, in front of all rows.
    void refuseInvalidView()
    {
        constexpr int invalidView = 1356;
        if (m_session.state().warnings == 0)
            return;
        const auto warnings = m_session.query(QStringLiteral("SHOW WARNINGS"));
        for (qint64 row = 0; row < warnings->rowCount(); ++row) {
            if (warnings->cell(row, 1).integer == invalidView)
                throw EngineError(EngineError::Server, warnings->cell(row, 2).toText());
        }
    }

    // A body holds ";" and means what the modes of its making say.
    DdlStatement withBody(const SchemaObject &object, const QString &type, int textColumn,
                          int modeColumn)
    {
        const auto rows = show(object, type);
        if (rows->rowCount() == 0 || rows->cell(0, textColumn).isNull())
            throwNotFound(object);
        const QString body = rows->cell(0, textColumn).toText();
        QString delimiter = QStringLiteral(";;");
        while (body.contains(delimiter))
            delimiter += QLatin1Char('$');
        QString sql = QStringLiteral("DELIMITER ") + delimiter + QLatin1Char('\n') + body
            + QLatin1Char('\n') + delimiter + QStringLiteral("\nDELIMITER ;");
        const QString mode = rows->cell(0, modeColumn).toText();
        if (mode != m_sqlMode) {
            sql = QStringLiteral("SET @saved_sql_mode = @@sql_mode, sql_mode = '%1';\n").arg(mode)
                + sql + QStringLiteral("\nSET sql_mode = @saved_sql_mode;");
        }
        return {object, sql, drop(type, object)};
    }

    QString drop(const QString &type, const SchemaObject &object) const
    {
        return QStringLiteral("DROP %1 IF EXISTS %2;")
            .arg(type, quoteIdentifier(m_dialect, object.name));
    }

    // Foreign keys are part of a table's text, so each comes behind those that it leads to. Only a
    // circle has to go without the check.
    void addTables(const QList<SchemaObject> &tables)
    {
        QHash<QString, qsizetype> places;
        for (const SchemaObject &table : tables)
            places.insert(table.name, places.size());
        QList<QList<qsizetype>> needs(tables.size());
        const auto keys = m_session.query(
            QStringLiteral("SELECT DISTINCT TABLE_NAME, REFERENCED_TABLE_NAME "
                           "FROM information_schema.KEY_COLUMN_USAGE WHERE TABLE_SCHEMA = %1 "
                           "AND REFERENCED_TABLE_SCHEMA = %1 ORDER BY 1, 2")
                .arg(textLiteral(m_dialect, m_database)));
        for (qint64 row = 0; row < keys->rowCount(); ++row) {
            const qsizetype from = places.value(keys->cell(row, 0).toText(), -1);
            const qsizetype to = places.value(keys->cell(row, 1).toText(), -1);
            if (from >= 0 && to >= 0)
                needs[from].append(to);
        }
        QSet<qsizetype> circular;
        for (const qsizetype place : orderByNeed(needs, &circular)) {
            const SchemaObject &table = tables[place];
            const auto read = [&] {
                DdlStatement statement = plain(table, QStringLiteral("TABLE"));
                if (circular.contains(place)) {
                    statement.sql = QStringLiteral("SET @saved_checks = @@foreign_key_checks, "
                                                   "foreign_key_checks = 0;\n")
                        + statement.sql
                        + QStringLiteral("\nSET foreign_key_checks = @saved_checks;");
                }
                return statement;
            };
            add(read, table);
        }
    }

    void addRoutines()
    {
        const auto rows = m_session.query(
            QStringLiteral("SELECT ROUTINE_NAME, ROUTINE_TYPE FROM information_schema.ROUTINES "
                           "WHERE ROUTINE_SCHEMA = %1 ORDER BY ROUTINE_TYPE, ROUTINE_NAME")
                .arg(textLiteral(m_dialect, m_database)));
        for (qint64 row = 0; row < rows->rowCount(); ++row) {
            const SchemaObject routine{ObjectKind::Routine, m_database, rows->cell(row, 0).toText(),
                                       rows->cell(row, 1).toText()};
            if (routine.routineType.startsWith(QLatin1String("PACKAGE")))
                m_text.missing.append(titleOf(routine));
            else
                add([&] { return withBody(routine, routine.routineType, 2, 1); }, routine);
        }
    }

    // The server has no list of what a view reads, but writes each table's name the same way: with
    // its database when the view reads from two.
    void addViews(const QList<SchemaObject> &views)
    {
        QList<DdlStatement> statements;
        QHash<QString, qsizetype> places;
        for (const SchemaObject &view : views) {
            try {
                const DdlStatement statement = plain(view, QStringLiteral("VIEW"));
                refuseInvalidView();
                statements.append(statement);
                places.insert(view.name, places.size());
            } catch (const EngineError &error) {
                miss(view, error);
            }
        }
        const QString quote = QLatin1String(m_dialect.ansiQuotes ? "\"" : "`");
        const QString database = quote + QString(m_database).replace(quote, quote + quote) + quote;
        const QRegularExpression tableName(
            QStringLiteral("(?:\\bfrom |\\bjoin |[(,])(?:%2\\.)?%1((?:[^%1]|%1%1)+)%1(?![.%1])")
                .arg(quote, QRegularExpression::escape(database)),
            QRegularExpression::CaseInsensitiveOption);
        QList<QList<qsizetype>> needs;
        for (const DdlStatement &statement : std::as_const(statements)) {
            QList<qsizetype> &own = needs.emplaceBack();
            auto names = tableName.globalMatch(statement.sql);
            while (names.hasNext()) {
                const QString name = names.next().captured(1).replace(quote + quote, quote);
                if (const auto place = places.constFind(name); place != places.constEnd())
                    own.append(*place);
            }
        }
        for (const qsizetype place : orderByNeed(needs))
            m_text.create.append(statements[place]);
    }

    // Of one table, or of all.
    void addTriggers(const QString &table)
    {
        const QString condition = table.isEmpty()
            ? QString()
            : QStringLiteral(" AND EVENT_OBJECT_TABLE = ") + textLiteral(m_dialect, table);
        const auto rows = m_session.query(
            QStringLiteral("SELECT TRIGGER_NAME, EVENT_OBJECT_TABLE "
                           "FROM information_schema.TRIGGERS WHERE TRIGGER_SCHEMA = ")
            + textLiteral(m_dialect, m_database) + condition
            + QStringLiteral(" ORDER BY EVENT_OBJECT_TABLE, ACTION_TIMING, EVENT_MANIPULATION, "
                             "ACTION_ORDER"));
        for (qint64 row = 0; row < rows->rowCount(); ++row) {
            const SchemaObject trigger{ObjectKind::Other, m_database, rows->cell(row, 0).toText(),
                                       QStringLiteral("TRIGGER")};
            try {
                DdlStatement statement = withBody(trigger, trigger.routineType, 2, 1);
                statement.object = {.schema = m_database, .name = rows->cell(row, 1).toText()};
                m_text.afterRows.append(statement);
            } catch (const EngineError &error) {
                miss(trigger, error);
            }
        }
    }

    void addEvents()
    {
        const auto names
            = m_session.query(QStringLiteral("SELECT EVENT_NAME FROM information_schema.EVENTS "
                                             "WHERE EVENT_SCHEMA = %1 ORDER BY EVENT_NAME")
                                  .arg(textLiteral(m_dialect, m_database)));
        for (const QString &name : firstColumn(*names)) {
            m_text.missing.append(
                titleOf({ObjectKind::Other, m_database, name, QStringLiteral("EVENT")}));
        }
    }

    EngineSession &m_session;
    const Dialect m_dialect;
    QString m_sqlMode;
    QString m_database;
    DdlText m_text;
};

class MySqlDdl : public EngineDdl
{
public:
    DdlText read(EngineSession &session, const DdlScope &scope) const override
    {
        MySqlDdlReading reading(session);
        return scope.object ? reading.object(*scope.object) : reading.database();
    }
};

std::shared_ptr<const EngineDdl> mySqlDdl()
{
    return std::make_shared<MySqlDdl>();
}
