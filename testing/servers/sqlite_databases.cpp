#include "sqlite_databases.h"

#include <QDir>
#include <QThread>

#include <sqlite3.h>

using namespace Qt::StringLiterals;

static constexpr int lockPauseMilliseconds = 10;

static bool isSame(const QString &one, const QString &other)
{
    return one.compare(other, Qt::CaseInsensitive) == 0;
}

static QString quoted(const QString &name)
{
    return QLatin1Char('"') + QString(name).replace(QLatin1Char('"'), "\"\""_L1) + QLatin1Char('"');
}

SqliteDatabases::SqliteDatabases(QStringList schemas)
    : m_schemas(std::move(schemas))
{ }

SqliteDatabases::Database *SqliteDatabases::find(const QString &name)
{
    const auto found
        = std::find_if(m_databases.begin(), m_databases.end(),
                       [&name](const Database &one) { return isSame(one.name, name); });
    return found == m_databases.end() ? nullptr : &*found;
}

const SqliteDatabases::Database *SqliteDatabases::find(const QString &name) const
{
    return const_cast<SqliteDatabases *>(this)->find(name);
}

// Any name may be a file's in hex digits.
QString SqliteDatabases::pathOf(const Database &database, const QString &schema) const
{
    return u"%1/%2.db"_s.arg(database.folder, QString::fromLatin1(schema.toUtf8().toHex()));
}

static void makeDatabaseFile(const QString &path)
{
    sqlite3 *handle = nullptr;
    sqlite3_open(path.toUtf8().constData(), &handle);
    // Readers and one writer do not wait for one another.
    const int result = sqlite3_exec(handle, "PRAGMA journal_mode = WAL", nullptr, nullptr, nullptr);
    sqlite3_close(handle);
    if (result != SQLITE_OK)
        throw std::runtime_error("cannot make " + path.toStdString());
}

QString SqliteDatabases::create()
{
    QString name;
    {
        const QMutexLocker lock(&m_mutex);
        name = u"test_%1"_s.arg(++m_made);
    }
    create(name);
    return name;
}

bool SqliteDatabases::create(const QString &name)
{
    const QMutexLocker lock(&m_mutex);
    if (find(name))
        return false;
    const QString folder = m_folder.filePath(QString::number(++m_made) + ".dir"_L1);
    const Database database{.name = name, .folder = folder, .schemas = m_schemas};
    QDir().mkpath(database.folder);
    for (const QString &schema : m_schemas)
        makeDatabaseFile(pathOf(database, schema));
    m_databases.append(database);
    return true;
}

bool SqliteDatabases::drop(const QString &name)
{
    const QMutexLocker lock(&m_mutex);
    return m_databases.removeIf([&name](const Database &one) { return isSame(one.name, name); })
        > 0;
}

bool SqliteDatabases::rename(const QString &name, const QString &newName)
{
    const QMutexLocker lock(&m_mutex);
    Database *const found = find(name);
    if (found)
        found->name = newName;
    return found != nullptr;
}

bool SqliteDatabases::createSchema(const QString &database, const QString &schema)
{
    const QMutexLocker lock(&m_mutex);
    Database *const found = find(database);
    if (!found || found->schemas.contains(schema, Qt::CaseInsensitive))
        return false;
    makeDatabaseFile(pathOf(*found, schema));
    found->schemas.append(schema);
    return true;
}

bool SqliteDatabases::dropSchema(const QString &database, const QString &schema)
{
    const QMutexLocker lock(&m_mutex);
    Database *const found = find(database);
    if (!found || !found->schemas.contains(schema))
        return false;
    found->schemas.removeAll(schema);
    return QFile::remove(pathOf(*found, schema));
}

std::shared_ptr<void> SqliteDatabases::enter(const QString &name)
{
    const QMutexLocker lock(&m_mutex);
    const Database *const found = find(name);
    return found ? found->presence : nullptr;
}

bool SqliteDatabases::isInUse(const QString &name) const
{
    const QMutexLocker lock(&m_mutex);
    const Database *const found = find(name);
    return found && found->presence.use_count() > 1;
}

QStringList SqliteDatabases::names() const
{
    const QMutexLocker lock(&m_mutex);
    QStringList names;
    for (const Database &database : m_databases)
        names.append(database.name);
    return names;
}

QStringList SqliteDatabases::schemas(const QString &database) const
{
    const QMutexLocker lock(&m_mutex);
    const Database *const found = find(database);
    return found ? found->schemas : QStringList();
}

QString SqliteDatabases::filePath(const QString &database, const QString &schema) const
{
    const QMutexLocker lock(&m_mutex);
    const Database *const found = find(database);
    return found ? pathOf(*found, schema) : QString();
}

void SqliteAnswers::Close::operator()(sqlite3 *handle) const
{
    sqlite3_close_v2(handle);
}

struct SqliteAnswers::AddedFunction
{
    Function function;
};

static QVariant valueOf(sqlite3_value *value)
{
    switch (sqlite3_value_type(value)) {
    case SQLITE_NULL:
        return {};
    case SQLITE_INTEGER:
        return qlonglong(sqlite3_value_int64(value));
    case SQLITE_FLOAT:
        return sqlite3_value_double(value);
    case SQLITE_BLOB:
        return QByteArray(static_cast<const char *>(sqlite3_value_blob(value)),
                          sqlite3_value_bytes(value));
    default:
        return QString::fromUtf8(reinterpret_cast<const char *>(sqlite3_value_text(value)),
                                 sqlite3_value_bytes(value));
    }
}

SqliteAnswers::SqliteAnswers(const SqliteDatabases &databases, const QString &database)
    : m_databases(databases)
    , m_database(database)
{
    const QStringList schemas = databases.schemas(database);
    if (schemas.isEmpty())
        throw std::runtime_error("there is no database " + database.toStdString());
    sqlite3 *handle = nullptr;
    const QByteArray path = databases.filePath(database, schemas.first()).toUtf8();
    sqlite3_open_v2(path.constData(), &handle, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX,
                    nullptr);
    m_handle.reset(handle);
    sqlite3_extended_result_codes(handle, 1);
    m_mainName = schemas.first().toUtf8();
    sqlite3_db_config(handle, SQLITE_DBCONFIG_MAINDBNAME, m_mainName.constData());
    // Joins of many small tables lose rows by them in SQLite 3.40.
    constexpr int bloomFilters = 0x00180000;
    sqlite3_test_control(SQLITE_TESTCTRL_OPTIMIZATIONS, handle, bloomFilters);
    // "..." is a name and never a text.
    sqlite3_db_config(handle, SQLITE_DBCONFIG_DQS_DML, 0, nullptr);
    sqlite3_db_config(handle, SQLITE_DBCONFIG_DQS_DDL, 0, nullptr);
    sqlite3_busy_handler(
        handle,
        [](void *self, int) {
            const auto &isInterrupted = static_cast<SqliteAnswers *>(self)->m_isInterrupted;
            if (isInterrupted && isInterrupted())
                return 0;
            QThread::msleep(lockPauseMilliseconds);
            return 1;
        },
        this);
    sqlite3_progress_handler(
        handle, 10'000,
        [](void *self) {
            const auto &isInterrupted = static_cast<SqliteAnswers *>(self)->m_isInterrupted;
            return int(isInterrupted && isInterrupted());
        },
        this);
    for (const QString &schema : schemas.sliced(1))
        attachSchema(schema);
    run(u"PRAGMA foreign_keys = ON"_s);
    run(u"PRAGMA synchronous = OFF"_s);
}

SqliteAnswers::~SqliteAnswers() = default;

void SqliteAnswers::addFunction(const char *name, Function function)
{
    m_functions.push_back(std::make_unique<AddedFunction>(AddedFunction{std::move(function)}));
    const auto call = [](sqlite3_context *context, int count, sqlite3_value **values) {
        QVariantList arguments;
        for (int i = 0; i < count; ++i)
            arguments.append(valueOf(values[i]));
        const QVariant result
            = static_cast<AddedFunction *>(sqlite3_user_data(context))->function(arguments);
        if (result.isNull()) {
            sqlite3_result_null(context);
        } else if (result.typeId() == QMetaType::Double) {
            sqlite3_result_double(context, result.toDouble());
        } else if (result.typeId() == QMetaType::QString) {
            const QByteArray text = result.toString().toUtf8();
            sqlite3_result_text(context, text.constData(), int(text.size()), SQLITE_TRANSIENT);
        } else if (result.typeId() == QMetaType::QByteArray) {
            const QByteArray bytes = result.toByteArray();
            sqlite3_result_blob(context, bytes.constData(), int(bytes.size()), SQLITE_TRANSIENT);
        } else {
            sqlite3_result_int64(context, result.toLongLong());
        }
    };
    sqlite3_create_function(m_handle.get(), name, -1, SQLITE_UTF8, m_functions.back().get(), call,
                            nullptr, nullptr);
}

void SqliteAnswers::addCollation(const char *name)
{
    const auto compare
        = [](void *, int oneSize, const void *one, int otherSize, const void *other) {
              const auto trimmed = [](const void *text, int size) {
                  std::string_view view(static_cast<const char *>(text), size_t(size));
                  while (view.ends_with(' '))
                      view.remove_suffix(1);
                  return view;
              };
              return trimmed(one, oneSize).compare(trimmed(other, otherSize));
          };
    sqlite3_create_collation(m_handle.get(), name, SQLITE_UTF8, nullptr, compare);
}

void SqliteAnswers::attachMemory(const QString &name)
{
    run(u"ATTACH ':memory:' AS "_s + quoted(name));
}

void SqliteAnswers::attachSchema(const QString &schema)
{
    const QString path = m_databases.filePath(m_database, schema);
    run(u"ATTACH '%1' AS %2"_s.arg(path, quoted(schema)));
}

void SqliteAnswers::detach(const QString &schema)
{
    run(u"DETACH "_s + quoted(schema));
}

void SqliteAnswers::setInterrupted(std::function<bool()> isInterrupted)
{
    m_isInterrupted = std::move(isInterrupted);
}

void SqliteAnswers::setVariable(const QString &name, const QVariant &value)
{
    m_variables[name.toLower()] = value;
}

bool SqliteAnswers::isInTransaction() const
{
    return !sqlite3_get_autocommit(m_handle.get());
}

void SqliteAnswers::fail(const QByteArray &sql, Answer &answer) const
{
    answer.error = sqlite3_extended_errcode(m_handle.get());
    if (m_isInterrupted && (answer.error & 0xff) == SQLITE_BUSY && m_isInterrupted())
        answer.error = SQLITE_INTERRUPT;
    answer.message = QString::fromUtf8(sqlite3_errmsg(m_handle.get()));
    if (const int offset = sqlite3_error_offset(m_handle.get()); offset >= 0)
        answer.errorPlace = QString::fromUtf8(sql.first(offset)).size();
}

QList<SqliteAnswers::Column> SqliteAnswers::columnsOf(sqlite3_stmt *statement) const
{
    QList<Column> columns;
    for (int i = 0; i < sqlite3_column_count(statement); ++i) {
        Column column{.name = QString::fromUtf8(sqlite3_column_name(statement, i)),
                      .type = QString::fromUtf8(sqlite3_column_decltype(statement, i)),
                      .schema = QString::fromUtf8(sqlite3_column_database_name(statement, i)),
                      .table = QString::fromUtf8(sqlite3_column_table_name(statement, i)),
                      .origin = QString::fromUtf8(sqlite3_column_origin_name(statement, i))};
        int isNotNull = 0;
        if (!column.table.isEmpty()) {
            sqlite3_table_column_metadata(m_handle.get(), column.schema.toUtf8().constData(),
                                          column.table.toUtf8().constData(),
                                          column.origin.toUtf8().constData(), nullptr, nullptr,
                                          &isNotNull, nullptr, nullptr);
        }
        column.isNullable = isNotNull == 0;
        columns.append(column);
    }
    return columns;
}

sqlite3_stmt *SqliteAnswers::prepare(const QByteArray &sql, Answer &answer)
{
    sqlite3_stmt *statement = nullptr;
    const char *tail = nullptr;
    if (sqlite3_prepare_v2(m_handle.get(), sql.constData(), int(sql.size()), &statement, &tail)
        != SQLITE_OK) {
        fail(sql, answer);
        return nullptr;
    }
    answer.length = QString::fromUtf8(sql.constData(), tail - sql.constData()).size();
    for (int i = 1; i <= sqlite3_bind_parameter_count(statement); ++i) {
        const QString name = QString::fromUtf8(sqlite3_bind_parameter_name(statement, i)).toLower();
        const QVariant value = m_variables.value(name);
        if (value.isNull())
            continue;
        if (value.typeId() == QMetaType::LongLong) {
            sqlite3_bind_int64(statement, i, value.toLongLong());
        } else if (value.typeId() == QMetaType::Double) {
            sqlite3_bind_double(statement, i, value.toDouble());
        } else {
            const QByteArray text = value.toString().toUtf8();
            sqlite3_bind_text(statement, i, text.constData(), int(text.size()), SQLITE_TRANSIENT);
        }
    }
    return statement;
}

SqliteAnswers::Answer SqliteAnswers::describe(const QString &sql)
{
    Answer answer;
    const std::unique_ptr<sqlite3_stmt, int (*)(sqlite3_stmt *)> statement(
        prepare(sql.toUtf8(), answer), sqlite3_finalize);
    if (statement)
        answer.columns = columnsOf(statement.get());
    return answer;
}

SqliteAnswers::Answer SqliteAnswers::run(const QString &sql)
{
    Answer answer;
    const QByteArray text = sql.toUtf8();
    const std::unique_ptr<sqlite3_stmt, int (*)(sqlite3_stmt *)> statement(prepare(text, answer),
                                                                           sqlite3_finalize);
    if (!statement)
        return answer;
    const qint64 before = sqlite3_total_changes64(m_handle.get());
    int result = sqlite3_step(statement.get());
    // Not before: only the first step sees what others have made of a table.
    answer.columns = columnsOf(statement.get());
    for (; result == SQLITE_ROW; result = sqlite3_step(statement.get())) {
        QVariantList row;
        for (int i = 0; i < int(answer.columns.size()); ++i)
            row.append(valueOf(sqlite3_column_value(statement.get(), i)));
        answer.rows.append(row);
    }
    if (result != SQLITE_DONE)
        fail(text, answer);
    else if (sqlite3_total_changes64(m_handle.get()) != before)
        answer.changed = sqlite3_changes64(m_handle.get());
    return answer;
}

static qsizetype endOfQuoted(const QString &sql, qsizetype start)
{
    const QChar open = sql[start];
    if (sql.mid(start, 2) == "--"_L1) {
        const qsizetype end = sql.indexOf(QLatin1Char('\n'), start);
        return end < 0 ? sql.size() : end;
    }
    if (sql.mid(start, 2) == "/*"_L1) {
        const qsizetype end = sql.indexOf("*/"_L1, start + 2);
        return end < 0 ? sql.size() : end + 2;
    }
    const QChar close = open == QLatin1Char('[') ? QChar(QLatin1Char(']')) : open;
    qsizetype end = start + 1;
    while (end < sql.size()) {
        if (sql[end] != close)
            ++end;
        else if (end + 1 < sql.size() && sql[end + 1] == close)
            end += 2;
        else
            return end + 1;
    }
    return end;
}

QString replacePieces(const QString &sql, const SqlPieceReplacer &replace)
{
    QString result;
    qsizetype start = 0;
    for (qsizetype i = 0; i < sql.size();) {
        const bool opens
            = u"'\"[`"_s.contains(sql[i]) || sql.mid(i, 2) == "--"_L1 || sql.mid(i, 2) == "/*"_L1;
        if (!opens) {
            ++i;
            continue;
        }
        if (i > start)
            replace(result, sql.mid(start, i - start), true);
        start = endOfQuoted(sql, i);
        replace(result, sql.mid(i, start - i), false);
        i = start;
    }
    if (start < sql.size())
        replace(result, sql.mid(start), true);
    return result;
}
