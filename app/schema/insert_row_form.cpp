/*
 * Loads the columns of a table into a list model, lets the user choose and fill them, and writes
 * the INSERT that results. Loading starts once QML has set the properties. Each edit goes to one
 * field and then through noteChange, which tells the views and has the statement read again. The
 * statement is not stored but built from the fields at each call, so it cannot fall behind them.
 */
#include "schema/insert_row_form.h"

#include "engines/database_adapter.h"
#include "flow/flow.h"
#include "sql/names.h"
#include "sql/typed_values.h"
#include "store/file/local_store.h"

#include <QRandomGenerator>

using namespace Qt::StringLiterals;

void InsertRowForm::componentComplete()
{
    // Not in the constructor, because the session and the table names are still unset there.
    startFlow("Reading the columns of a form failed", load());
}

// What the server numbers by itself starts left out, as does a key that it can make.
static bool startsIncluded(const ColumnSummary &column)
{
    if (column.isAutomatic || column.isGenerated)
        return false;
    // A key without a default starts included, since nobody but the user can supply it.
    if (column.isPrimaryKey)
        return !column.defaultValue;
    // A column called "id" is treated like a key even if it is not declared as one. It starts
    // included only when it is NOT NULL and has no default.
    const bool isNamedLikeKey = column.name.compare("id"_L1, Qt::CaseInsensitive) == 0;
    return !isNamedLikeKey || (!column.isNullable && !column.defaultValue);
}

// An empty value would be NULL, which such a column never takes.
static bool isDefaultWhenEmpty(const ColumnSummary &column)
{
    return !column.isNullable && (column.isAutomatic || column.defaultValue);
}

static QString valueHint(const ColumnSummary &column)
{
    // The same test decides in statement() whether DEFAULT is written, so the hint and the result
    // agree.
    if (isDefaultWhenEmpty(column))
        return u"Enter value (leave empty for the default)"_s;
    return column.isNullable ? u"Enter value (leave empty for NULL)"_s
                             : u"Enter value (required)"_s;
}

QCoro::Task<void> InsertRowForm::load()
{
    const QPointer<DatabaseAdapter> adapter = m_session ? m_session->adapter() : nullptr;
    try {
        if (!adapter)
            throw notConnectedError();
        const QList<ColumnSummary> columns
            = co_await whileAlive(this, adapter->listColumns(m_database, m_schema, m_table));
        beginResetModel();
        // Appends without clearing, which is right for a single load into an empty list.
        for (const ColumnSummary &column : columns)
            m_fields.append({.column = column, .isIncluded = startsIncluded(column)});
        endResetModel();
        // An empty list is no error for the adapter, but the form has nothing to show.
        if (columns.isEmpty())
            m_errorText = u"No columns found for this table."_s;
    } catch (const EngineError &error) {
        m_errorText = u"Failed to load columns: "_s + error.message;
    }
    // Reached after success and failure alike, so the form does not stay in its loading state.
    m_isLoading = false;
    Q_EMIT changed();
}

Dialect InsertRowForm::dialect() const
{
    return m_session ? m_session->serviceDialect() : Dialect();
}

bool InsertRowForm::isReady() const
{
    return std::ranges::any_of(m_fields, &Field::isIncluded);
}

static bool isDefault(const QString &literal, bool isRaw)
{
    // Only raw input counts. The same word typed as a plain value is ordinary text.
    return isRaw && literal.compare("DEFAULT"_L1, Qt::CaseInsensitive) == 0;
}

QString InsertRowForm::statement() const
{
    // The statement is shown to the user, so states without an INSERT are told as SQL comments.
    // After a failed load it is empty, and the error text speaks instead.
    if (m_fields.isEmpty())
        return m_isLoading ? u"-- Loading columns..."_s : QString();
    if (!isReady())
        return u"-- No columns selected for insert"_s;
    const Dialect dialect = this->dialect();
    QStringList names;
    QStringList literals;
    for (const Field &field : m_fields) {
        if (!field.isIncluded)
            continue;
        // Holds for raw fields too, and only for text that is really empty; a blank counts as a
        // value.
        const bool takesDefault = field.text.isEmpty() && isDefaultWhenEmpty(field.column);
        const QString literal = takesDefault
            ? u"DEFAULT"_s
            : insertValueLiteral(dialect, field.text, field.column.fullType, field.isRaw);
        // SQLite has no such word: a column that is left out gets its default.
        if (isSqliteType(dialect) && (takesDefault || isDefault(literal, field.isRaw)))
            continue;
        // Both lists grow together, so each name keeps its literal at the same place.
        names.append(quoteIdentifier(dialect, field.column.name));
        literals.append(literal);
    }
    const QString insert = u"INSERT INTO "_s + qualifyName(dialect, m_schema, m_table);
    // Some column is included at this point, so the list is empty only when SQLite skipped them
    // all. An empty pair of brackets would be a syntax error there.
    if (names.isEmpty())
        return insert + u" DEFAULT VALUES;"_s;
    return insert + u" ("_s + names.join(", "_L1) + u")\nVALUES ("_s + literals.join(", "_L1)
        + u");"_s;
}

QString InsertRowForm::firstRowsStatement() const
{
    const Dialect dialect = this->dialect();
    return buildLimitedSelect(dialect, u"*", 100, qualifyName(dialect, m_schema, m_table))
        + QLatin1Char(';');
}

void InsertRowForm::noteChange(int row)
{
    // Set by any edit or preset, and not by loading, so it tells whether the user has begun.
    m_isTouched = true;
    // No roles are named, so views read all of them again. Switching to raw changes the hint as
    // well as the flag.
    Q_EMIT dataChanged(index(row), index(row));
    Q_EMIT changed();
}

int InsertRowForm::firstIncluded() const
{
    const auto first = std::ranges::find_if(m_fields, &Field::isIncluded);
    return first == m_fields.end() ? 0 : int(first - m_fields.begin());
}

void InsertRowForm::setIncluded(int row, bool included)
{
    m_fields[row].isIncluded = included;
    noteChange(row);
}

void InsertRowForm::setValue(int row, const QString &text)
{
    // A text field that writes back the same text must not mark the form as touched.
    if (m_fields[row].text == text)
        return;
    m_fields[row].text = text;
    noteChange(row);
}

void InsertRowForm::setRaw(int row, bool isRaw)
{
    m_fields[row].isRaw = isRaw;
    noteChange(row);
}

QStringList InsertRowForm::presets(int row) const
{
    QStringList labels;
    // applyPreset asks for the same list, so a place among these labels picks the same preset
    // there. The order must not be changed on one side only.
    for (const ValuePreset preset : presetChoices(dialect(), m_fields[row].column.fullType))
        labels.append(presetLabel(dialect(), preset));
    return labels;
}

void InsertRowForm::applyPreset(int row, int preset)
{
    Field &field = m_fields[row];
    // Most presets are SQL expressions, which quotes would turn into text. The two that make a
    // finished value here switch it off again.
    field.isRaw = true;
    switch (presetChoices(dialect(), field.column.fullType).at(preset)) {
    case ValuePreset::ServerUuid:
        field.text = u"SYS_GUID()"_s;
        break;
    case ValuePreset::NextNumber:
        // Relies on a naming habit: the table "orders" gives ORDERS_SEQ.NEXTVAL. Whether there is
        // such a sequence is not checked.
        field.text = m_table.toUpper() + u"_SEQ.NEXTVAL"_s;
        break;
    case ValuePreset::ServerDate:
        field.text = u"SYSDATE"_s;
        break;
    case ValuePreset::Uuid:
        field.text = generateUuidV4();
        field.isRaw = false;
        break;
    case ValuePreset::RandomInt:
        // The upper bound is exclusive, so the number has six digits, from 100000 to 999999.
        field.text = QString::number(QRandomGenerator::system()->bounded(100'000, 1'000'000));
        field.isRaw = false;
        break;
    case ValuePreset::CurrentTimestamp:
        field.text = u"CURRENT_TIMESTAMP"_s;
        break;
    case ValuePreset::Default:
        // For SQLite, statement() then leaves the column out.
        field.text = u"DEFAULT"_s;
        break;
    case ValuePreset::Null:
        field.text = u"NULL"_s;
        break;
    }
    noteChange(row);
}

int InsertRowForm::rowCount(const QModelIndex &parent) const
{
    // A flat list: rows have no children.
    return parent.isValid() ? 0 : int(m_fields.size());
}

QVariant InsertRowForm::data(const QModelIndex &index, int role) const
{
    if (!index.isValid())
        return {};
    const Field &field = m_fields.at(index.row());
    switch (role) {
    case Name:
        return field.column.name;
    case DataType:
        return field.column.dataType;
    case IsPrimaryKey:
        return field.column.isPrimaryKey;
    case IsForeignKey:
        return field.column.isForeignKey;
    case Included:
        return field.isIncluded;
    case Value:
        return field.text;
    case IsRaw:
        return field.isRaw;
    case Hint:
        // Raw input gets a hint about SQL for the type, plain input one about what an empty value
        // means.
        return field.isRaw ? rawSqlHint(dialect(), field.column.fullType) : valueHint(field.column);
    default:
        return {};
    }
}

QHash<int, QByteArray> InsertRowForm::roleNames() const
{
    return {{Name, "name"},
            {DataType, "dataType"},
            {IsPrimaryKey, "isPrimaryKey"},
            {IsForeignKey, "isForeignKey"},
            {Included, "included"},
            {Value, "value"},
            {IsRaw, "isRaw"},
            {Hint, "hint"}};
}
