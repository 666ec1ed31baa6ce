#pragma once

#include "sql/column_definition.h"

#include <optional>

// What can stand in the line of a column, in the order in which new clauses are put there.
enum class ClauseKind {
    Name,
    Type,
    CharacterSet,
    Collation,
    Generated,
    Nullability, // NOT NULL or NULL
    Default,
    OnUpdate,
    AutoIncrement,
    PrimaryKey,
    Unique,
    Comment,
    Other,
    Check,
    References
};

// A clause and the blanks and comments in front of it.
struct ColumnClause
{
    ClauseKind kind = ClauseKind::Other;
    QString gap;
    QString text;
};

// One column of a stored text, in parts that can be exchanged.
class TableTextColumn
{
public:
    QString name;
    QString before; // blanks and comments around the line
    QList<ColumnClause> clauses;
    QString after;

    bool has(ClauseKind kind) const { return !clause(kind).isEmpty(); }
    QString clause(ClauseKind kind) const; // the first one's text
    // Exchanges the clause or puts a new one in its place; an empty text takes all of them away.
    void setClause(ClauseKind kind, const QString &text);
    QString text() const; // without what is around it
    bool isNotNull() const;
    QString defaultValue() const; // the expression; a NULL is none
    QString generatedAs() const; // the expression that computes it
    std::optional<ForeignKey> reference() const;

    Dialect dialect;
};

// What stands behind the columns.
struct TableTextConstraint
{
    enum Kind { PrimaryKey, Unique, ForeignKey, Other };

    Kind kind = Other;
    QString name;
    QStringList columns; // empty with expressions or parts of a column
    QString before;
    QString text;
    QString after;
    Dialect dialect;

    std::optional<::ForeignKey> reference() const;
};

// The CREATE TABLE that a server keeps, cut into columns, their clauses and constraints. What is
// not exchanged keeps every byte.
class TableText
{
public:
    TableText(const Dialect &dialect, const QString &text);

    // False for a text without a list of columns, or with one that was read wrongly.
    bool isUnderstood() const { return m_isUnderstood; }
    QString text() const;

    QString beginning; // up to the parenthesis
    QList<TableTextColumn> columns;
    QList<TableTextConstraint> constraints;
    QString options; // behind the parenthesis

    const TableTextColumn *column(const QString &name) const;
    TableTextColumn *column(const QString &name);
    void addColumn(const QString &name, const QString &definition);
    void addConstraint(const QString &definition);
    void removeConstraint(qsizetype place);

    QString comment() const; // of the table, from its options

private:
    Dialect m_dialect;
    bool m_isUnderstood = false;
};

// The text behind '...': doubled quotes, and backslashes where the dialect reads them.
QString textOfLiteral(const Dialect &dialect, QStringView literal);
