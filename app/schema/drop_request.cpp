/*
 * Turns a node of the schema tree into a request to drop it, or to empty it if it is a table, and
 * into the texts of the dialog that asks first. dropRequest picks the kind from the node, then
 * fills in the quoted name, the statement and the success message. The overloads and the losses in
 * other schemas are left for the caller to add before dialogProperties is called, since the
 * message is put together from them at that moment.
 */
#include "schema/drop_request.h"

#include "sql/connect_descriptor.h"
#include "sql/names.h"

#include <array>

using namespace Qt::StringLiterals;

namespace {

struct DropTexts
{
    const char *title;
    const char *message; // %1 is the object, %2 the column
    const char *button;
    const char *chip; // what the object is called
    const char *icon;
};

} // namespace

// The kind is the index into the table, so its rows must keep the order of SchemaConfirmType:
// TruncateTable is row 0 and DeleteDatabase row 7. A new kind needs a row at the same place and a
// larger array size.
static const DropTexts &textsOf(SchemaConfirmType kind)
{
    static constexpr std::array<DropTexts, 8> texts{{
        {"Truncate Table", "All rows in %1 will be permanently removed. Table structure is kept.",
         "Truncate Table", "Table", "table_chart"},
        {"Delete Table", "Table %1 and all its data will be permanently deleted.", "Delete Table",
         "Table", "table_chart"},
        {"Drop Column", "Column \"%2\" will be removed from %1. This cannot be undone.",
         "Drop Column", "Table", "table_chart"},
        {"Drop View", "View %1 will be permanently dropped.", "Drop View", "View", "visibility"},
        {"Drop Sequence", "Sequence %1 will be permanently dropped.", "Drop Sequence", "Sequence",
         "format_list_numbered"},
        {"Drop Programmability", "Programmability object %1 will be permanently dropped.",
         "Drop Routine", "Routine", "functions"},
        {"Drop Schema",
         "Schema %1 and all its tables, views, and functions will be permanently dropped.",
         "Drop Schema", "Schema", "device_hub"},
        {"Drop Database",
         "Database %1 and all its schemas, tables, and data will be permanently deleted. "
         "This cannot be undone.",
         "Drop Database", "", "storage"},
    }};
    return texts[std::size_t(kind)];
}

static SchemaConfirmType kindOf(const NodeKey &node, bool truncates)
{
    // The kind of node decides first; only groups and objects go on to the kind of object below.
    // So the truncates flag matters for tables alone, and a column with it set is still a
    // DropColumn.
    switch (node.kind) {
    case NodeKey::Database:
        return SchemaConfirmType::DeleteDatabase;
    case NodeKey::Schema:
        return SchemaConfirmType::DeleteSchema;
    case NodeKey::Column:
        return SchemaConfirmType::DropColumn;
    case NodeKey::Group:
    case NodeKey::Object:
        break;
    }
    switch (node.objects) {
    case ObjectKind::View:
        return SchemaConfirmType::DeleteView;
    case ObjectKind::Sequence:
        return SchemaConfirmType::DeleteSequence;
    case ObjectKind::Routine:
        return SchemaConfirmType::DeleteRoutine;
    case ObjectKind::Table:
    case ObjectKind::Other: // no row of the tree
        break;
    }
    return truncates ? SchemaConfirmType::TruncateTable : SchemaConfirmType::DeleteTable;
}

// Without quotes or schema, unlike the name field, which is written for statements.
QString DropRequest::bareName() const
{
    switch (node.kind) {
    case NodeKey::Database:
        return node.database;
    case NodeKey::Schema:
        return node.schema;
    case NodeKey::Column:
        return node.detail;
    case NodeKey::Group:
    case NodeKey::Object:
        break;
    }
    return node.name;
}

QVariantMap DropRequest::dialogProperties() const
{
    const DropTexts &texts = textsOf(kind);
    const QString wording = QString::fromLatin1(texts.message);
    // One call with both values fills the markers in a single pass, so a table name that itself
    // contains "%2" is not replaced again.
    QString message
        = node.kind == NodeKey::Column ? wording.arg(name, node.detail) : wording.arg(name);
    // Replaces the usual text, which promises that the contents go too. Here the statement has no
    // CASCADE.
    if (mustBeEmpty) {
        message = u"Schema %1 will be permanently dropped. It must be empty: the "
                  "server keeps a schema that still holds anything."_s.arg(name);
    }
    if (!overloads.isEmpty()) {
        message += u"\n\nThere are %1 of that name, and all will be dropped:\n%2"_s
                       .arg(overloads.size())
                       .arg(overloads.join(QLatin1Char('\n')));
    }
    if (!lostElsewhere.isEmpty()) {
        // Keeps the dialog short: of 13 objects, ten are listed and the last line says "and 3
        // more".
        constexpr qsizetype most = 10;
        message += u"\n\nIn other schemas, these go with it:\n"_s
            + lostElsewhere.first(qMin(most, lostElsewhere.size())).join(QLatin1Char('\n'));
        if (lostElsewhere.size() > most)
            message += u"\nand %1 more"_s.arg(lostElsewhere.size() - most);
    }
    // In the quotes of a statement, or with its schema, the name counts too.
    QStringList accepted{bareName()};
    // The last entry is the bare name in its quotes, cut from the end of the full name. For
    // "public"."orders" that is 17 - 6 - 2 = 9, and from index 9 on stands "orders" with both
    // quotes. This counts on one quote character at each side. A column is left out because the
    // name is that of its table, which must not confirm the loss of a column.
    if (kind != SchemaConfirmType::DropColumn)
        accepted << name << name.mid(name.size() - bareName().size() - 2);
    // The form without quotes, such as public.orders.
    if (node.kind == NodeKey::Object && !node.schema.isEmpty())
        accepted << node.schema + QLatin1Char('.') + node.name;

    QVariantList chips;
    const auto addChip = [&chips](const char *icon, const char *label, const QString &value) {
        chips.append(QVariantMap{{u"icon"_s, QString::fromLatin1(icon)},
                                 {u"label"_s, QString::fromLatin1(label)},
                                 {u"value"_s, value}});
    };
    const bool isDatabase = kind == SchemaConfirmType::DeleteDatabase;
    addChip("storage", isDatabase ? "" : "Database", databaseLabel(node.database));
    // A database is described by the first chip alone.
    if (!isDatabase) {
        addChip(texts.icon, texts.chip, node.kind == NodeKey::Schema ? node.schema : QString(name));
    }
    // Comes after the chip of its table, so a column shows three chips.
    if (node.kind == NodeKey::Column)
        addChip("view_column", "Column", node.detail);

    // The dialog gets both the one name to ask for and the list of spellings that it may accept.
    return {{u"title"_s, QString::fromLatin1(texts.title)},
            {u"text"_s, message},
            {u"confirmText"_s, QString::fromLatin1(texts.button)},
            {u"busyText"_s,
             kind == SchemaConfirmType::TruncateTable ? u"Truncating..."_s : u"Dropping..."_s},
            {u"confirmationName"_s, bareName()},
            {u"acceptedNames"_s, accepted},
            {u"chips"_s, chips}};
}

DropRequest dropRequest(const Dialect &dialect, const NodeKey &node, bool truncates)
{
    DropRequest request{.kind = kindOf(node, truncates), .node = node};
    // Reads the name through the reference when it is called, so a case that needs another name
    // must set it first, as the one for schemas does.
    const auto drop = [&request](const QString &type, const QString &ending = {}) {
        request.statement = u"DROP "_s + type + QLatin1Char(' ') + request.name + ending + u';';
    };
    // Fits tables, views, sequences and routines. For a column it names the table, which is what
    // ALTER TABLE needs. Schemas and databases replace it below.
    request.name = qualifyName(dialect, node.schema, node.name);
    QString shown = u"Table "_s + request.name;
    QString done = u" dropped successfully"_s;
    switch (request.kind) {
    case SchemaConfirmType::TruncateTable:
        // SQLite has no TRUNCATE statement, so a DELETE without a condition empties the table.
        request.statement = (isSqliteType(dialect) ? u"DELETE FROM "_s : u"TRUNCATE TABLE "_s)
            + request.name + u';';
        done = u" truncated successfully"_s;
        break;
    case SchemaConfirmType::DeleteTable:
        drop(u"TABLE"_s);
        break;
    case SchemaConfirmType::DropColumn:
        request.statement = u"ALTER TABLE "_s + request.name + u" DROP COLUMN "_s
            + quoteIdentifier(dialect, node.detail) + u';';
        shown = u"Column "_s + node.detail;
        done = u" dropped from "_s + request.name;
        break;
    case SchemaConfirmType::DeleteView:
        drop(u"VIEW"_s);
        shown = u"View "_s + request.name;
        break;
    case SchemaConfirmType::DeleteSequence:
        drop(u"SEQUENCE"_s);
        shown = u"Sequence "_s + request.name;
        break;
    case SchemaConfirmType::DeleteRoutine:
        // Only the exact word FUNCTION gives DROP FUNCTION; any other detail gives DROP PROCEDURE.
        drop(node.detail == "FUNCTION"_L1 ? u"FUNCTION"_s : u"PROCEDURE"_s);
        shown = node.detail + QLatin1Char(' ') + request.name;
        break;
    case SchemaConfirmType::DeleteSchema:
        request.name = quoteIdentifier(dialect, node.schema);
        // SQL Server has no CASCADE for DROP SCHEMA. The flag leaves out the ending here and
        // changes the message of the dialog.
        request.mustBeEmpty = isSqlServerType(dialect);
        // In Oracle a schema belongs to a user and goes with it, so the statement is DROP USER
        // with CASCADE.
        drop(isOracleType(dialect) ? u"USER"_s : u"SCHEMA"_s,
             request.mustBeEmpty ? QString() : u" CASCADE"_s);
        shown = u"Schema "_s + node.schema;
        break;
    case SchemaConfirmType::DeleteDatabase:
        // The statement stays empty in this case, so whoever carries out the request must not just
        // run it.
        request.name = quoteIdentifier(dialect, node.database);
        // It takes more than a statement.
        shown = u"Database \""_s + node.database + u'"';
        break;
    }
    // Emptying a table gives, for example, Table "public"."orders" truncated successfully.
    request.successText = shown + done;
    return request;
}
