#include "schema/drop_request.h"

#include "sql/connect_descriptor.h"
#include "sql/names.h"

#include <array>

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
    QString message
        = node.kind == NodeKey::Column ? wording.arg(name, node.detail) : wording.arg(name);
    if (mustBeEmpty) {
        message = QStringLiteral("Schema %1 will be permanently dropped. It must be empty: the "
                                 "server keeps a schema that still holds anything.")
                      .arg(name);
    }
    if (!overloads.isEmpty()) {
        message += QStringLiteral("\n\nThere are %1 of that name, and all will be dropped:\n%2")
                       .arg(overloads.size())
                       .arg(overloads.join(QLatin1Char('\n')));
    }
    // In the quotes of a statement, or with its schema, the name counts too.
    QStringList accepted{bareName()};
    if (kind != SchemaConfirmType::DropColumn)
        accepted << name << name.mid(name.size() - bareName().size() - 2);
    if (node.kind == NodeKey::Object && !node.schema.isEmpty())
        accepted << node.schema + QLatin1Char('.') + node.name;

    QVariantList chips;
    const auto addChip = [&chips](const char *icon, const char *label, const QString &value) {
        chips.append(QVariantMap{{QStringLiteral("icon"), QString::fromLatin1(icon)},
                                 {QStringLiteral("label"), QString::fromLatin1(label)},
                                 {QStringLiteral("value"), value}});
    };
    const bool isDatabase = kind == SchemaConfirmType::DeleteDatabase;
    addChip("storage", isDatabase ? "" : "Database", databaseLabel(node.database));
    if (!isDatabase) {
        addChip(texts.icon, texts.chip, node.kind == NodeKey::Schema ? node.schema : QString(name));
    }
    if (node.kind == NodeKey::Column)
        addChip("view_column", "Column", node.detail);

    return {{QStringLiteral("title"), QString::fromLatin1(texts.title)},
            {QStringLiteral("text"), message},
            {QStringLiteral("confirmText"), QString::fromLatin1(texts.button)},
            {QStringLiteral("busyText"),
             kind == SchemaConfirmType::TruncateTable ? QStringLiteral("Truncating...")
                                                      : QStringLiteral("Dropping...")},
            {QStringLiteral("confirmationName"), bareName()},
            {QStringLiteral("acceptedNames"), accepted},
            {QStringLiteral("chips"), chips}};
}

DropRequest dropRequest(const Dialect &dialect, const NodeKey &node, bool truncates)
{
    DropRequest request{.kind = kindOf(node, truncates), .node = node};
    const auto drop = [&request](const QString &type, const QString &ending = {}) {
        request.statement
            = QStringLiteral("DROP ") + type + QLatin1Char(' ') + request.name + ending + u';';
    };
    request.name = qualifyName(dialect, node.schema, node.name);
    QString shown = QStringLiteral("Table ") + request.name;
    QString done = QStringLiteral(" dropped successfully");
    switch (request.kind) {
    case SchemaConfirmType::TruncateTable:
        request.statement = (isSqliteType(dialect) ? QStringLiteral("DELETE FROM ")
                                                   : QStringLiteral("TRUNCATE TABLE "))
            + request.name + u';';
        done = QStringLiteral(" truncated successfully");
        break;
    case SchemaConfirmType::DeleteTable:
        drop(QStringLiteral("TABLE"));
        break;
    case SchemaConfirmType::DropColumn:
        request.statement = QStringLiteral("ALTER TABLE ") + request.name
            + QStringLiteral(" DROP COLUMN ") + quoteIdentifier(dialect, node.detail) + u';';
        shown = QStringLiteral("Column ") + node.detail;
        done = QStringLiteral(" dropped from ") + request.name;
        break;
    case SchemaConfirmType::DeleteView:
        drop(QStringLiteral("VIEW"));
        shown = QStringLiteral("View ") + request.name;
        break;
    case SchemaConfirmType::DeleteSequence:
        drop(QStringLiteral("SEQUENCE"));
        shown = QStringLiteral("Sequence ") + request.name;
        break;
    case SchemaConfirmType::DeleteRoutine:
        drop(node.detail == QLatin1String("FUNCTION") ? QStringLiteral("FUNCTION")
                                                      : QStringLiteral("PROCEDURE"));
        shown = node.detail + QLatin1Char(' ') + request.name;
        break;
    case SchemaConfirmType::DeleteSchema:
        request.name = quoteIdentifier(dialect, node.schema);
        request.mustBeEmpty = isSqlServerType(dialect);
        drop(isOracleType(dialect) ? QStringLiteral("USER") : QStringLiteral("SCHEMA"),
             request.mustBeEmpty ? QString() : QStringLiteral(" CASCADE"));
        shown = QStringLiteral("Schema ") + node.schema;
        break;
    case SchemaConfirmType::DeleteDatabase:
        request.name = quoteIdentifier(dialect, node.database);
        // It takes more than a statement.
        shown = QStringLiteral("Database \"") + node.database + u'"';
        break;
    }
    request.successText = shown + done;
    return request;
}
