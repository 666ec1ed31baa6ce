/*
 * Gathers the SQL that makes one object or a whole database again, from what the server answers to
 * SHOW CREATE and information_schema. MySqlDdl starts a new MySqlDdlReading for a call; its
 * constructor first takes the modes, database and collation of the session, since later texts are
 * compared with them. The statements collect in one DdlText: what to create, the triggers that
 * belong behind the rows, and the names of what could not be had. For a database the order runs
 * from what is used to what uses it, with foreign keys and views sorted by their needs.
 */
#include "engines/mysql/mysql_ddl.h"

#include "engines/catalogue_row.h"
#include "engines/engine_catalog.h"
#include "sql/code_reader.h"
#include "sql/names.h"
#include "sql/table_text.h"

#include <QRegularExpression>

using namespace Qt::StringLiterals;

// A text that is valid UTF-8 throughout goes out unchanged. Else it is put together again token by
// token, so that one literal with raw bytes does not spoil the names and comments around it.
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
        // Latin-1 gives each byte one character and takes it back unchanged, so the literal can be
        // unquoted as text without loss: a byte ff becomes U+00FF, then ff again, and comes out as
        // X'ff'.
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
        const QStringList answer
            = session.ask(u"SELECT @@sql_mode, DATABASE(), @@collation_connection"_s);
        m_sqlMode = answer.at(0);
        m_database = answer.at(1);
        m_collation = answer.at(2);
        // Set last, because quoted() needs the dialect and the database must be known. In a
        // database shop, nextval(`shop`.`s`) matches up to the dot, and plain() keeps the first
        // group, which leaves nextval(`s`).
        m_ownSequence.setPattern(
            u"(\\b(?:next|last)val\\()%1\\."_s.arg(QRegularExpression::escape(quoted(m_database))));
    }

    // Good for one call, as the result is moved out of m_text. An error in reading the object
    // itself goes to the caller here, while a trigger of a table that the server refuses is noted
    // as missing.
    DdlText object(const SchemaObject &object)
    {
        switch (object.kind) {
        case ObjectKind::Routine:
            m_text.create.append(withBody(object, object.routineType));
            break;
        case ObjectKind::View:
            m_text.create.append(view(object));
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
        // Empty, it equals no collation that the server names, so keepCollation() writes the SET
        // lines around each text that has one.
        m_collation.clear(); // another server may compare texts otherwise by itself
        const QString name = quoteIdentifier(m_dialect, m_database);
        const auto made = m_session.query(u"SHOW CREATE DATABASE "_s + name);
        m_text.create.append({{}, closed(made->cell(0, 1).toText())});
        m_text.create.append({{}, u"USE %1;"_s.arg(name)});

        QList<SchemaObject> tables;
        QList<SchemaObject> views;
        // Tables and views are first collected, because their order depends on all of them.
        // Sequences are read at once, in front of the tables, whose defaults may draw from them.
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
        // Routines may use libraries, and views may call functions, so each of these kinds comes
        // before the one that leans on it.
        addTables(tables);
        addLibraries();
        addRoutines();
        addViews(views);
        addTriggers({});
        addEvents();
        return std::move(m_text);
    }

private:
    // As the server writes names in this session.
    QString quote() const { return QLatin1String(m_dialect.ansiQuotes ? "\"" : "`"); }
    // A quote inside the name is doubled: a`b becomes `a``b`. The result has to match the server's
    // text letter for letter, as the patterns of this class search for it.
    QString quoted(QString name) const
    {
        return quote() + name.replace(quote(), quote() + quote()) + quote();
    }

    // Takes a function and not a finished statement, so that the reading happens inside the try.
    // When it throws, nothing is appended to create, and the next object still gets its turn.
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
        // Errors of any other kind do not belong to this one object, so they end the whole reading
        // instead of filling the list.
        if (error.kind != EngineError::Server)
            throw error;
        m_text.missing.append(u"%1: %2"_s.arg(titleOf(object), error.message));
    }

    std::shared_ptr<const ResultTable> show(const SchemaObject &object, const QString &type)
    {
        return m_session.query(
            u"SHOW CREATE %1 %2"_s.arg(type, quoteIdentifier(m_dialect, object.name)));
    }

    // For tables and sequences, whose text stands in the second column. No row and a null text
    // count alike as not found.
    DdlStatement plain(const SchemaObject &object, const QString &type)
    {
        const auto rows = show(object, type);
        if (rows->rowCount() == 0 || rows->cell(0, 1).isNull())
            throwNotFound(object);
        QString text = closed(createTextOf(rows->cell(0, 1)));
        if (type == "TABLE"_L1)
            text.replace(m_ownSequence, u"\\1"_s);
        return {object, text, drop(type, object)};
    }

    // Texts inside an object compare as they did in the session that made it.
    void keepCollation(QString &sql, const QString &collation) const
    {
        if (collation.isEmpty() || collation == m_collation)
            return;
        // The old value waits in a user variable, so the statements that follow run under the
        // collation they had before.
        sql = u"SET @saved_collation = @@collation_connection, collation_connection = %1;\n"_s.arg(
                  collation)
            + sql + u"\nSET collation_connection = @saved_collation;"_s;
    }

    // In addViews(), refuseInvalidView() has to follow at once: it looks at the warnings of this
    // SHOW CREATE, and another statement in between would replace them.
    DdlStatement view(const SchemaObject &object)
    {
        const auto rows = show(object, u"VIEW"_s);
        if (rows->rowCount() == 0 || rows->cell(0, 1).isNull())
            throwNotFound(object);
        DdlStatement statement{object, closed(createTextOf(rows->cell(0, 1))),
                               drop(u"VIEW"_s, object)};
        keepCollation(statement.sql, rows->cell(0, 3).toText());
        return statement;
    }

    // The server shows a view whose tables are gone, but does not make it again: its client would
    // end there, in front of all rows.
    void refuseInvalidView()
    {
        constexpr int invalidView = 1356;
        // The count comes with the state of the session, so a view without warnings costs no
        // further question.
        if (m_session.state().warnings == 0)
            return;
        const auto warnings = m_session.query(u"SHOW WARNINGS"_s);
        for (qint64 row = 0; row < warnings->rowCount(); ++row) {
            if (warnings->cell(row, 1).integer == invalidView)
                throw EngineError(EngineError::Server, warnings->cell(row, 2).toText());
        }
    }

    // A body holds ";" and means what the modes of its making say.
    DdlStatement withBody(const SchemaObject &object, const QString &type)
    {
        const auto rows = show(object, type);
        // The columns of SHOW CREATE for routines and triggers, in the server's order.
        enum { Name, Mode, Text, Encoding, Collation };
        const CatalogueRow row(*rows, 0);
        if (row.isNull(Text))
            throwNotFound(object);
        const QString body = row.text(Text);
        // Grows until the body does not hold it: a body with ";;" gets ";;$", and one that holds
        // this too gets ";;$$". It ends at the latest when the delimiter is longer than the body.
        QString delimiter = u";;"_s;
        while (body.contains(delimiter))
            delimiter += QLatin1Char('$');
        // The delimiter has a line of its own, else a body that ends in a "--" comment would
        // swallow it.
        QString sql = u"DELIMITER "_s + delimiter + QLatin1Char('\n') + body + QLatin1Char('\n')
            + delimiter + u"\nDELIMITER ;"_s;
        keepCollation(sql, row.text(Collation));
        const QString mode = row.text(Mode);
        // Goes around the lines for the collation, with a variable of its own, so that neither
        // overwrites what the other saved. An empty mode is a mode too and is written as ''.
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

    // Both places are indexes into the list given to foreignKeys(): from the table that holds the
    // key to the one it references.
    struct ForeignKey
    {
        qsizetype from; // tables
        qsizetype to;
        QString name;
        bool isMixed; // it joins texts that compare in two ways
    };

    // Gives one entry for each pair of columns, so a key over two columns comes twice under the
    // same name. Whoever uses the list has to bear such repeats.
    QList<ForeignKey> foreignKeys(const QList<SchemaObject> &tables)
    {
        QHash<QString, qsizetype> places;
        for (const SchemaObject &table : tables)
            places.insert(table.name, places.size());
        const QString database = textLiteral(m_dialect, m_database);
        const auto columns
            = m_session.query(u"SELECT TABLE_NAME, REFERENCED_TABLE_NAME, CONSTRAINT_NAME, "
                              "COLUMN_NAME, REFERENCED_COLUMN_NAME "
                              "FROM information_schema.KEY_COLUMN_USAGE WHERE TABLE_SCHEMA = %1 "
                              "AND REFERENCED_TABLE_SCHEMA = %1 ORDER BY 1, 2, 3"_s.arg(database));
        // By table and column. Columns without a collation are left out, so two numbers both yield
        // an empty string and count as equal, while a text joined to another collation is mixed.
        QHash<std::pair<QString, QString>, QString> collations;
        if (columns->rowCount() > 0) {
            const auto texts = m_session.query(
                u"SELECT TABLE_NAME, COLUMN_NAME, COLLATION_NAME FROM information_schema.COLUMNS "
                "WHERE TABLE_SCHEMA = %1 AND COLLATION_NAME IS NOT NULL"_s.arg(database));
            for (qint64 row = 0; row < texts->rowCount(); ++row)
                collations.insert({texts->cell(row, 0).toText(), texts->cell(row, 1).toText()},
                                  texts->cell(row, 2).toText());
        }
        enum { Table, ToTable, Name, Column, ToColumn };
        QList<ForeignKey> keys;
        for (qint64 number = 0; number < columns->rowCount(); ++number) {
            const CatalogueRow row(*columns, number);
            const QString table = row.text(Table);
            const QString toTable = row.text(ToTable);
            const ForeignKey key{places.value(table, -1), places.value(toTable, -1), row.text(Name),
                                 collations.value({table, row.text(Column)})
                                     != collations.value({toTable, row.text(ToColumn)})};
            // A table that is not in the list has the place -1, which must not reach the arrays in
            // addTables().
            if (key.from >= 0 && key.to >= 0)
                keys.append(key);
        }
        return keys;
    }

    // Foreign keys are part of a table's text, so each comes behind those that it leads to. Only a
    // circle has to go without the check. A key that joins two collations passes no check: the
    // server takes it in front of the table that it leads to, and nowhere else.
    void addTables(const QList<SchemaObject> &tables)
    {
        const QList<ForeignKey> keys = foreignKeys(tables);
        // needs[x] holds the places that must come before x. A plain key puts the referenced table
        // first; a mixed one turns this round and puts the table with the key first.
        QList<QList<qsizetype>> needs(tables.size());
        for (const ForeignKey &key : keys) {
            if (key.isMixed)
                needs[key.to].append(key.from);
        }
        // Copied before the plain keys are added, to have an order to fall back on that heeds the
        // mixed keys alone.
        const QList<QList<qsizetype>> mixedNeeds = needs;
        for (const ForeignKey &key : keys) {
            if (!key.isMixed)
                needs[key.from].append(key.to);
        }
        QSet<qsizetype> circular;
        QList<qsizetype> order = orderByNeed(needs, &circular);
        // With a circle not all wishes can be met. The mixed keys win, since a plain key in the
        // wrong order can still be made without the check, but a mixed one cannot.
        if (!circular.isEmpty() && std::ranges::any_of(keys, &ForeignKey::isMixed))
            order = orderByNeed(mixedNeeds); // all others can go without the check
        // The inverse of order: {2, 0, 1} gives {1, 2, 0}, so table 2 has turn 0. It relies on
        // order holding each place once.
        QList<qsizetype> turns(order.size());
        for (qsizetype turn = 0; turn < order.size(); ++turn)
            turns[order[turn]] = turn;
        QSet<qsizetype> unchecked;
        QMultiHash<qsizetype, QString> lostKeys;
        for (const ForeignKey &key : keys) {
            // Here the table with the key is made before the one it references exists, which the
            // server accepts only without the check. A table that references itself has equal
            // turns and is not in front.
            const bool isInFront = turns[key.from] < turns[key.to];
            if (isInFront)
                unchecked.insert(key.from);
            // The referenced table needs the check off as well, because it meets the waiting key
            // when it is made. A mixed key that comes behind its table cannot be made at all and
            // is taken out of the text.
            if (key.isMixed && isInFront)
                unchecked.insert(key.to);
            else if (key.isMixed)
                lostKeys.insert(key.from, key.name);
        }
        for (const qsizetype place : order) {
            const SchemaObject &table = tables[place];
            const auto read = [&] {
                DdlStatement statement = plain(table, u"TABLE"_s);
                for (const QString &key : lostKeys.values(place))
                    leaveOut(key, statement);
                if (unchecked.contains(place)) {
                    statement.sql = u"SET @saved_checks = @@foreign_key_checks, "
                                    "foreign_key_checks = 0;\n"_s
                        + statement.sql + u"\nSET foreign_key_checks = @saved_checks;"_s;
                }
                return statement;
            };
            add(read, table);
        }
    }

    // Else the table would be lost with all its rows.
    void leaveOut(const QString &key, DdlStatement &statement)
    {
        // Takes the comma in front and leaves the one behind, if any. So the list stays whole
        // whether the key stands in the middle or is the last line before the closing bracket.
        const QRegularExpression line(u",\\n  CONSTRAINT %1 FOREIGN KEY [^\\n]*?(?=,?\\n)"_s.arg(
            QRegularExpression::escape(quoted(key))));
        // A key with two mixed columns arrives here twice. The second time its line is gone, and
        // it is not reported again.
        if (!statement.sql.contains(line))
            return;
        statement.sql.remove(line);
        m_text.missing.append(
            u"foreign key %1 of %2: it joins two collations"_s.arg(key, statement.object.name));
    }

    // What routines in JavaScript share. Newer versions of MySQL alone have them.
    void addLibraries()
    {
        // Asked this way because an unknown table gives an empty list here, while a SELECT from it
        // would be an error.
        const auto isKnown
            = m_session.query(u"SHOW TABLES FROM information_schema LIKE 'LIBRARIES'"_s);
        if (isKnown->rowCount() == 0)
            return;
        const auto names = m_session.query(u"SELECT LIBRARY_NAME FROM information_schema.LIBRARIES "
                                           "WHERE LIBRARY_SCHEMA = %1 ORDER BY LIBRARY_NAME"_s.arg(
                                               textLiteral(m_dialect, m_database)));
        for (const QString &name : firstColumn(*names)) {
            const SchemaObject library{ObjectKind::Other, m_database, name, u"LIBRARY"_s};
            add([&] { return withBody(library, library.routineType); }, library);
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
            // Covers PACKAGE BODY as well. Both are named as missing without being read.
            if (routine.routineType.startsWith("PACKAGE"_L1))
                m_text.missing.append(titleOf(routine));
            else
                add([&] { return withBody(routine, routine.routineType); }, routine);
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
                const DdlStatement statement = this->view(view);
                refuseInvalidView();
                statements.append(statement);
                // Grows in step with statements, so a place is also an index there. A view that
                // failed gets none, and the views that read it are sorted without it.
                places.insert(view.name, places.size());
            } catch (const EngineError &error) {
                miss(view, error);
            }
        }
        const QString quote = this->quote();
        const QString database = quoted(m_database);
        // Finds a quoted name behind from, join, a bracket or a comma, with or without the
        // database. What a dot follows is no table: `a`.`id` is passed over, while from `shop`.`a`
        // yields a. The last look ahead also keeps a match from ending within a doubled quote.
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
                // Names of base tables have no place here and need none, as the tables are made
                // earlier.
                if (const auto place = places.constFind(name); place != places.constEnd())
                    own.append(*place);
            }
        }
        for (const qsizetype place : orderByNeed(needs))
            m_text.create.append(statements[place]);
    }

    // A column can be dropped that a trigger names, and then no server makes the trigger again.
    void refuseInvalidTrigger(const QString &sql, const QString &table)
    {
        // addTriggers() sorts by table, so the columns are asked for once per table and not for
        // each trigger.
        if (m_columnsTable != table) {
            m_columnsTable = table;
            m_columns = firstColumn(*m_session.query(
                u"SELECT COLUMN_NAME FROM information_schema.COLUMNS "
                "WHERE TABLE_SCHEMA = %1 AND TABLE_NAME = %2"_s.arg(
                    textLiteral(m_dialect, m_database), textLiteral(m_dialect, table))));
            m_columns += {u"row_start"_s, u"row_end"_s}; // of a table with versions, unseen
        }
        // In either quotes: the trigger has a mode of its own.
        const auto nameOf = [](const QString &text) {
            const QChar quote = text.front();
            return text.size() > 1 && (quote == u'`' || quote == u'"')
                ? text.sliced(1, text.size() - 2).replace(QString(2, quote), quote)
                : text;
        };
        // Goes through the tokens and looks for NEW or OLD, a dot and a name. In SET NEW.total =
        // 1, when total is read, before holds NEW and the dot, so total must be a column.
        CodeReader<char16_t> code(m_dialect, unitsOf(sql));
        QString before[2]; // the two tokens in front
        while (code.next()) {
            const QString name = nameOf(toString(code.text()));
            const bool isOfRow = before[1] == u'.'
                && (before[0].compare("NEW"_L1, Qt::CaseInsensitive) == 0
                    || before[0].compare("OLD"_L1, Qt::CaseInsensitive) == 0);
            if (isOfRow && !m_columns.contains(name, Qt::CaseInsensitive)) {
                throw EngineError(EngineError::Server,
                                  u"table %1 has no column %2"_s.arg(table, name));
            }
            // Moves both on by one: {SET, NEW} becomes {NEW, .} once the dot is read.
            before[0] = std::exchange(before[1], name);
        }
    }

    // Of one table, or of all.
    void addTriggers(const QString &table)
    {
        const QString condition = table.isEmpty()
            ? QString()
            : u" AND EVENT_OBJECT_TABLE = "_s + textLiteral(m_dialect, table);
        // Triggers of the same time and event run in the order of their making unless told
        // otherwise, so ACTION_ORDER keeps their sequence in the copy.
        const auto rows
            = m_session.query(u"SELECT TRIGGER_NAME, EVENT_OBJECT_TABLE "
                              "FROM information_schema.TRIGGERS WHERE TRIGGER_SCHEMA = "_s
                              + textLiteral(m_dialect, m_database) + condition
                              + u" ORDER BY EVENT_OBJECT_TABLE, ACTION_TIMING, EVENT_MANIPULATION, "
                                "ACTION_ORDER"_s);
        for (qint64 row = 0; row < rows->rowCount(); ++row) {
            const SchemaObject trigger{ObjectKind::Other, m_database, rows->cell(row, 0).toText(),
                                       u"TRIGGER"_s};
            const QString ownTable = rows->cell(row, 1).toText();
            try {
                DdlStatement statement = withBody(trigger, trigger.routineType);
                refuseInvalidTrigger(statement.sql, ownTable);
                // From here on the statement is filed under its table. An error is still reported
                // under the trigger's name, since miss() gets the trigger itself.
                statement.object = {.schema = m_database, .name = ownTable};
                m_text.afterRows.append(statement);
            } catch (const EngineError &error) {
                miss(trigger, error);
            }
        }
    }

    // Events are just named as missing; no statement is made for them.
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
    // Of this session. A body made under the same mode needs no SET around it.
    QString m_sqlMode;
    QString m_database;
    QString m_collation; // that a text need not name
    // The table whose columns refuseInvalidTrigger() read last; empty before the first trigger.
    QString m_columnsTable;
    QStringList m_columns; // of that table
    // A default names the database of its sequence: a copy elsewhere would count with the old one.
    QRegularExpression m_ownSequence;
    DdlText m_text;
};

// Has no state of its own; what a reading gathers lives in a MySqlDdlReading that ends with the
// call.
class MySqlDdl : public EngineDdl
{
public:
    DdlText read(EngineSession &session, const DdlScope &scope) const override
    {
        MySqlDdlReading reading(session);
        // A scope without an object means the whole database in which the session stands.
        return scope.object ? reading.object(*scope.object) : reading.database();
    }
};

std::shared_ptr<const EngineDdl> mySqlDdl()
{
    return std::make_shared<MySqlDdl>();
}
