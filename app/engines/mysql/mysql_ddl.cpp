#include "engines/mysql/mysql_ddl.h"

#include "engines/engine_catalog.h"
#include "sql/code_reader.h"
#include "sql/names.h"
#include "sql/table_text.h"

#include <QRegularExpression>

using namespace Qt::StringLiterals;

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
        text += u"X'%1'"_s.arg(QLatin1String(bytes.toHex()));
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
        const auto modes = session.query(u"SELECT @@sql_mode, DATABASE()"_s);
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
            m_text.create.append(plain(object, u"VIEW"_s));
            break;
        case ObjectKind::Sequence:
            m_text.create.append(plain(object, u"SEQUENCE"_s));
            break;
        case ObjectKind::Table:
        case ObjectKind::Other:
            m_text.create.append(plain(object, u"TABLE"_s));
            break;
        }
        if (object.kind == ObjectKind::Table)
            addTriggers(object.name);
        return std::move(m_text);
    }

    DdlText database()
    {
        const QString name = quoteIdentifier(m_dialect, m_database);
        const auto made = m_session.query(u"SHOW CREATE DATABASE "_s + name);
        m_text.create.append({{}, closed(made->cell(0, 1).toText())});
        m_text.create.append({{}, u"USE %1;"_s.arg(name)});

        QList<SchemaObject> tables;
        QList<SchemaObject> views;
        const auto relations
            = m_session.query(u"SELECT TABLE_NAME, TABLE_TYPE FROM information_schema.TABLES "
                              "WHERE TABLE_SCHEMA = %1 ORDER BY TABLE_NAME"_s.arg(
                                  textLiteral(m_dialect, m_database)));
        for (qint64 row = 0; row < relations->rowCount(); ++row) {
            const QString type = relations->cell(row, 1).toText();
            SchemaObject object{.schema = m_database, .name = relations->cell(row, 0).toText()};
            if (type == "SEQUENCE"_L1) {
                object.kind = ObjectKind::Sequence;
                add([&] { return plain(object, u"SEQUENCE"_s); }, object);
            } else if (type == "VIEW"_L1) {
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
        m_text.missing.append(u"%1: %2"_s.arg(titleOf(object), error.message));
    }

    std::shared_ptr<const ResultTable> show(const SchemaObject &object, const QString &type)
    {
        return m_session.query(
            u"SHOW CREATE %1 %2"_s.arg(type, quoteIdentifier(m_dialect, object.name)));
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
        const auto warnings = m_session.query(u"SHOW WARNINGS"_s);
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
        QString delimiter = u";;"_s;
        while (body.contains(delimiter))
            delimiter += QLatin1Char('$');
        QString sql = u"DELIMITER "_s + delimiter + QLatin1Char('\n') + body + QLatin1Char('\n')
            + delimiter + u"\nDELIMITER ;"_s;
        const QString mode = rows->cell(0, modeColumn).toText();
        if (mode != m_sqlMode) {
            sql = u"SET @saved_sql_mode = @@sql_mode, sql_mode = '%1';\n"_s.arg(mode) + sql
                + u"\nSET sql_mode = @saved_sql_mode;"_s;
        }
        return {object, sql, drop(type, object)};
    }

    QString drop(const QString &type, const SchemaObject &object) const
    {
        return u"DROP %1 IF EXISTS %2;"_s.arg(type, quoteIdentifier(m_dialect, object.name));
    }

    // Foreign keys are part of a table's text, so each comes behind those that it leads to. Only a
    // circle has to go without the check.
    void addTables(const QList<SchemaObject> &tables)
    {
        QHash<QString, qsizetype> places;
        for (const SchemaObject &table : tables)
            places.insert(table.name, places.size());
        QList<QList<qsizetype>> needs(tables.size());
        const auto keys
            = m_session.query(u"SELECT DISTINCT TABLE_NAME, REFERENCED_TABLE_NAME "
                              "FROM information_schema.KEY_COLUMN_USAGE WHERE TABLE_SCHEMA = %1 "
                              "AND REFERENCED_TABLE_SCHEMA = %1 ORDER BY 1, 2"_s.arg(
                                  textLiteral(m_dialect, m_database)));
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
                DdlStatement statement = plain(table, u"TABLE"_s);
                if (circular.contains(place)) {
                    statement.sql = u"SET @saved_checks = @@foreign_key_checks, "
                                    "foreign_key_checks = 0;\n"_s
                        + statement.sql + u"\nSET foreign_key_checks = @saved_checks;"_s;
                }
                return statement;
            };
            add(read, table);
        }
    }

    void addRoutines()
    {
        const auto rows
            = m_session.query(u"SELECT ROUTINE_NAME, ROUTINE_TYPE FROM information_schema.ROUTINES "
                              "WHERE ROUTINE_SCHEMA = %1 ORDER BY ROUTINE_TYPE, ROUTINE_NAME"_s.arg(
                                  textLiteral(m_dialect, m_database)));
        for (qint64 row = 0; row < rows->rowCount(); ++row) {
            const SchemaObject routine{ObjectKind::Routine, m_database, rows->cell(row, 0).toText(),
                                       rows->cell(row, 1).toText()};
            if (routine.routineType.startsWith("PACKAGE"_L1))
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
                const DdlStatement statement = plain(view, u"VIEW"_s);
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
            u"(?:\\bfrom |\\bjoin |[(,])(?:%2\\.)?%1((?:[^%1]|%1%1)+)%1(?![.%1])"_s.arg(
                quote, QRegularExpression::escape(database)),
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
            : u" AND EVENT_OBJECT_TABLE = "_s + textLiteral(m_dialect, table);
        const auto rows
            = m_session.query(u"SELECT TRIGGER_NAME, EVENT_OBJECT_TABLE "
                              "FROM information_schema.TRIGGERS WHERE TRIGGER_SCHEMA = "_s
                              + textLiteral(m_dialect, m_database) + condition
                              + u" ORDER BY EVENT_OBJECT_TABLE, ACTION_TIMING, EVENT_MANIPULATION, "
                                "ACTION_ORDER"_s);
        for (qint64 row = 0; row < rows->rowCount(); ++row) {
            const SchemaObject trigger{ObjectKind::Other, m_database, rows->cell(row, 0).toText(),
                                       u"TRIGGER"_s};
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
        const auto names = m_session.query(u"SELECT EVENT_NAME FROM information_schema.EVENTS "
                                           "WHERE EVENT_SCHEMA = %1 ORDER BY EVENT_NAME"_s.arg(
                                               textLiteral(m_dialect, m_database)));
        for (const QString &name : firstColumn(*names)) {
            m_text.missing.append(titleOf({ObjectKind::Other, m_database, name, u"EVENT"_s}));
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
