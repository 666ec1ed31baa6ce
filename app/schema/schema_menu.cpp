#include "schema/schema_menu.h"

#include "sql/schemastatements.h"

bool canSelectAll(const NodeKey &node)
{
    return node.kind == NodeKey::Object
        && (node.objects == ObjectKind::Table || node.objects == ObjectKind::View);
}

namespace {

// The entries of a menu, in the order in which they are added.
struct MenuBuilder
{
    QList<SchemaMenuEntry> entries;

    explicit MenuBuilder(const NodeKey &node)
        : m_node(node)
    { }

    void add(SchemaAction action, const QString &text, const char *icon)
    {
        entries.append({m_node, action, text, QString::fromLatin1(icon),
                        m_partEnded && !entries.isEmpty(),
                        action == SchemaAction::Drop || action == SchemaAction::Disconnect});
        m_partEnded = false;
    }
    void addTransfers(const char *what)
    {
        add(SchemaAction::Import, QStringLiteral("Import %1...").arg(QLatin1String(what)),
            "file_upload");
        add(SchemaAction::Export, QStringLiteral("Export %1...").arg(QLatin1String(what)),
            "file_download");
    }
    void addGenerateDdl()
    {
        add(SchemaAction::GenerateDdl, QStringLiteral("Generate DDL..."), "code");
    }
    void addViewDiagram()
    {
        add(SchemaAction::ViewDiagram, QStringLiteral("View Diagram..."), "account_tree");
    }
    void addCreateTable()
    {
        add(SchemaAction::CreateTable, QStringLiteral("Create Table..."), "table_chart");
    }
    void endPart() { m_partEnded = true; }

private:
    const NodeKey m_node;
    bool m_partEnded = false;
};

} // namespace

static void addTableEntries(MenuBuilder &menu)
{
    menu.add(SchemaAction::OpenQueryOptions, QStringLiteral("SELECT * ..."), "play_arrow");
    menu.add(SchemaAction::InsertRow, QStringLiteral("Insert Data..."), "add");
    menu.add(SchemaAction::ModifyTable, QStringLiteral("Modify Table/Column..."), "edit");
    menu.add(SchemaAction::CreateColumn, QStringLiteral("Create Column..."), "add_circle");
    menu.add(SchemaAction::DuplicateTable, QStringLiteral("Duplicate Table..."), "content_copy");
    menu.endPart();
    menu.addTransfers("Data");
    menu.addGenerateDdl();
    menu.endPart();
    menu.add(SchemaAction::Refresh, QStringLiteral("Refresh"), "refresh");
    menu.endPart();
    menu.add(SchemaAction::Truncate, QStringLiteral("Truncate"), "delete_sweep");
    menu.add(SchemaAction::Drop, QStringLiteral("Drop Table"), "delete");
}

static void addDatabaseEntries(MenuBuilder &menu, const QString &database, const Dialect &dialect)
{
    if (supportsDropDatabase(dialect))
        menu.add(SchemaAction::CreateDatabase, QStringLiteral("Create Database..."), "add");
    if (hasSchemas(dialect)) {
        menu.add(SchemaAction::CreateSchema, QStringLiteral("Create Schema..."),
                 "create_new_folder");
    } else {
        menu.addCreateTable();
    }
    menu.add(SchemaAction::ModifyDatabase, QStringLiteral("Modify Database..."), "edit");
    if (!isOracleType(dialect)) // there it would be every user of the server
        menu.addTransfers("Database");
    menu.addGenerateDdl();
    menu.addViewDiagram();
    menu.endPart();
    if (supportsDropDatabase(dialect) && !isProtectedSystemDatabase(dialect, database)) {
        menu.add(SchemaAction::Disconnect, QStringLiteral("Disconnect"), "link_off");
        menu.add(SchemaAction::Drop, QStringLiteral("Drop Database"), "delete");
        menu.endPart();
    }
    menu.add(SchemaAction::Refresh, QStringLiteral("Refresh"), "refresh");
}

static void addObjectEntries(MenuBuilder &menu, const NodeKey &node)
{
    switch (node.objects) {
    case ObjectKind::Table:
        addTableEntries(menu);
        break;
    case ObjectKind::View:
        menu.add(SchemaAction::OpenQueryOptions, QStringLiteral("SELECT * ..."), "play_arrow");
        menu.addGenerateDdl();
        menu.endPart();
        menu.add(SchemaAction::Drop, QStringLiteral("Drop View"), "delete");
        break;
    case ObjectKind::Sequence:
        menu.addGenerateDdl();
        menu.add(SchemaAction::Drop, QStringLiteral("Drop Sequence"), "delete");
        break;
    case ObjectKind::Routine:
        menu.addGenerateDdl();
        menu.add(SchemaAction::Drop, QStringLiteral("Drop ") + node.detail, "delete");
        break;
    case ObjectKind::Other: // no row of the tree
        break;
    }
}

QList<SchemaMenuEntry> schemaMenu(const NodeKey &node, const Dialect &dialect)
{
    MenuBuilder menu(node);
    switch (node.kind) {
    case NodeKey::Database:
        addDatabaseEntries(menu, node.database, dialect);
        break;
    case NodeKey::Schema:
        menu.addCreateTable();
        if (hasSchemas(dialect))
            menu.addTransfers("Schema");
        menu.addGenerateDdl();
        menu.addViewDiagram();
        menu.endPart();
        menu.add(SchemaAction::Refresh, QStringLiteral("Refresh"), "refresh");
        menu.endPart();
        if (hasSchemas(dialect))
            menu.add(SchemaAction::Drop,
                     isOracleType(dialect) ? QStringLiteral("Drop User")
                                           : QStringLiteral("Drop Schema"),
                     "delete");
        break;
    case NodeKey::Column:
        if (node.objects == ObjectKind::Table) {
            menu.add(SchemaAction::ModifyColumn, QStringLiteral("Modify Column..."), "edit");
            menu.add(SchemaAction::DuplicateColumn, QStringLiteral("Duplicate Column..."),
                     "content_copy");
            menu.endPart();
        }
        menu.add(SchemaAction::Refresh, QStringLiteral("Refresh"), "refresh");
        menu.endPart();
        if (node.objects == ObjectKind::Table)
            menu.add(SchemaAction::Drop, QStringLiteral("Drop Column"), "delete");
        break;
    case NodeKey::Object:
        addObjectEntries(menu, node);
        break;
    case NodeKey::Group:
        break;
    }
    return menu.entries;
}
