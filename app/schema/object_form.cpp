/*
 * Turns the entry picked from a node's menu into the page to open, the properties it starts with,
 * and whether it gets the tree to go on with. The action picks the page, save for an export, where
 * the kind of node counts too, and small helpers build the properties from the node's key. Actions
 * without a page give nothing, and the caller then carries them out itself.
 */
#include "schema/object_form.h"

#include "sql/connect_descriptor.h"
#include "sql/schema_statements.h"
#include "ui/module_file.h"
#include "ui/page_registry.h"

using namespace Qt::StringLiterals;

// The detail means something else on other nodes: ddlProperties() passes it on as the type of a
// routine. So it counts as a column's name only when the node is a column.
static QString columnOf(const NodeKey &node)
{
    return node.kind == NodeKey::Column ? node.detail : QString();
}

// "shop · public · orders": where a form will change something. `schema`: as people read it, empty
// where the engine has none.
static QString placeOf(const NodeKey &node, const QString &schema)
{
    // The target comes first whatever else is known, so a separator is put before each later part
    // that has text. Column id without a schema gives "shop · orders · id", with no gap where the
    // schema would stand.
    QString place = connectionTarget(node.database);
    for (const QString &part : {schema, node.name, columnOf(node)}) {
        if (!part.isEmpty())
            place += u" · "_s + part;
    }
    return place;
}

static QVariantMap tableProperties(const NodeKey &node, const QString &subtitle)
{
    return {{u"subtitle"_s, subtitle}, {u"schema"_s, node.schema}, {u"table"_s, node.name}};
}

static QVariantMap designerProperties(const NodeKey &node, const QString &subtitle)
{
    QVariantMap properties = tableProperties(node, subtitle);
    properties.insert(u"column"_s, columnOf(node));
    return properties;
}

static QString exportSubtitle(const NodeKey &node, const QString &schema)
{
    if (node.kind == NodeKey::Object)
        return placeOf(node, schema);
    const QString database = connectionTarget(node.database);
    // An empty schema stands for a whole database, or for an engine without schemas. Otherwise
    // public in shop gives "Schema: public (shop)"; both texts go into one arg() call, so a "%2"
    // in a schema's name is not filled in by mistake.
    return schema.isEmpty() ? u"Database: "_s + database
                            : u"Schema: %1 (%2)"_s.arg(schema, database);
}

static QVariantMap ddlProperties(const NodeKey &node)
{
    static const QHash<ObjectKind, QString> objectKinds{
        {ObjectKind::Table, u"Table"_s},
        {ObjectKind::View, u"View"_s},
        {ObjectKind::Sequence, u"Sequence"_s},
        {ObjectKind::Routine, u"Routine"_s},
    };
    QString kind = objectKinds.value(node.objects);
    QString name = node.name;
    if (node.kind == NodeKey::Database) {
        kind = u"Database"_s;
        name = databaseLabel(node.database);
    } else if (node.kind == NodeKey::Schema) {
        kind = u"Schema"_s;
        name = node.schema;
    }
    return {{u"schema"_s, node.schema},
            {u"kind"_s, kind},
            {u"name"_s, name},
            {u"routineType"_s, node.detail}};
}

std::optional<ObjectForm> objectForm(const SchemaMenuEntry &entry, const Dialect &dialect,
                                     const PageRegistry &pages)
{
    const NodeKey &node = entry.node;
    // Just for reading: where the engine has no schemas, the tree's keys carry the database's name
    // as schema, and the place would read "shop · shop · orders".
    const QString schema = hasSchemas(dialect) ? node.schema : QString();
    const QString place = placeOf(node, schema);
    const auto own = [](QStringView name) { return moduleFile(u"Schema", name); };
    const auto ofRoomAbove = [&pages](const char *name) { return pages.file(QLatin1String(name)); };
    switch (entry.action) {
    case SchemaAction::OpenQueryOptions:
        return ObjectForm{own(u"QueryOptionsDialog"), tableProperties(node, place), true};
    case SchemaAction::InsertRow:
        return ObjectForm{own(u"InsertRowDialog"), tableProperties(node, place), true};
    case SchemaAction::DuplicateTable:
        return ObjectForm{own(u"DuplicateTableDialog"), tableProperties(node, place)};
    case SchemaAction::CreateTable:
        return ObjectForm{ofRoomAbove("schema.createTable"), designerProperties(node, place)};
    case SchemaAction::ModifyTable:
        return ObjectForm{ofRoomAbove("schema.modifyTable"), designerProperties(node, place), true};
    case SchemaAction::CreateColumn:
        return ObjectForm{ofRoomAbove("schema.addColumn"), designerProperties(node, place)};
    case SchemaAction::ModifyColumn:
        return ObjectForm{ofRoomAbove("schema.modifyColumn"), designerProperties(node, place)};
    case SchemaAction::DuplicateColumn:
        return ObjectForm{ofRoomAbove("schema.duplicateColumn"), designerProperties(node, place)};
    case SchemaAction::CreateDatabase:
        return ObjectForm{own(u"CreateDatabaseDialog"), {}};
    case SchemaAction::ModifyDatabase:
        return ObjectForm{own(u"ModifyDatabaseDialog"), {{u"name"_s, node.database}}};
    case SchemaAction::CreateSchema:
        return ObjectForm{own(u"CreateSchemaDialog"),
                          {{u"subtitle"_s, u"Database: "_s + connectionTarget(node.database)}}};
    case SchemaAction::Import:
        return ObjectForm{ofRoomAbove("importExport.import"),
                          tableProperties(node, u"Target: "_s + place), true};
    case SchemaAction::Export:
        return ObjectForm{ofRoomAbove(node.kind == NodeKey::Object ? "importExport.exportRows"
                                                                   : "importExport.exportDatabase"),
                          tableProperties(node, exportSubtitle(node, schema))};
    case SchemaAction::GenerateDdl:
        return ObjectForm{own(u"DdlViewerDialog"), ddlProperties(node)};
    case SchemaAction::ViewDiagram:
        return ObjectForm{ofRoomAbove("schema.diagram"), {{u"schema"_s, schema}}};
    // Named one by one instead of a default, so that a compiler can warn of a new action nobody
    // handled; choose() carries these out itself.
    case SchemaAction::Refresh:
    case SchemaAction::Disconnect:
    case SchemaAction::Truncate:
    case SchemaAction::Drop:
        break;
    }
    return std::nullopt;
}
