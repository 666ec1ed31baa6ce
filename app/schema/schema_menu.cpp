/*
 * Turns a node of the schema tree into the list of entries its menu shows. schemaMenu switches on
 * the node's kind and lets the helpers fill one MenuBuilder, whose entries come out in the order
 * of the calls. What a database or schema node offers also depends on the dialect. Lines between
 * parts are not entries: they are a flag on the entry that follows.
 */
#include "schema/schema_menu.h"

#include "sql/schema_statements.h"

using namespace Qt::StringLiterals;

// Groups and columns carry an object kind too, so the node's own kind has to be tested as well.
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
        // The first entry gets no line above it, even if a part was ended before. Danger follows
        // from the action alone, so Truncate is not marked, while every Drop is.
        entries.append({m_node, action, text, QString::fromLatin1(icon),
                        m_partEnded && !entries.isEmpty(),
                        action == SchemaAction::Drop || action == SchemaAction::Disconnect});
        m_partEnded = false;
    }
    void addTransfers(const char *what)
    {
        add(SchemaAction::Import, u"Import %1..."_s.arg(QLatin1String(what)), "file_upload");
        add(SchemaAction::Export, u"Export %1..."_s.arg(QLatin1String(what)), "file_download");
    }
    void addGenerateDdl() { add(SchemaAction::GenerateDdl, u"Generate DDL..."_s, "code"); }
    void addViewDiagram() { add(SchemaAction::ViewDiagram, u"View Diagram..."_s, "account_tree"); }
    void addCreateTable() { add(SchemaAction::CreateTable, u"Create Table..."_s, "table_chart"); }
    // Only remembers the end; the next add draws the line. A part that ends the menu, or two ends
    // in a row, therefore leave no stray line.
    void endPart() { m_partEnded = true; }

private:
    const NodeKey m_node;
    bool m_partEnded = false;
};

} // namespace

static void addTableEntries(MenuBuilder &menu)
{
    menu.add(SchemaAction::OpenQueryOptions, u"SELECT * ..."_s, "play_arrow");
    menu.add(SchemaAction::InsertRow, u"Insert Data..."_s, "add");
    menu.add(SchemaAction::ModifyTable, u"Modify Table/Column..."_s, "edit");
    menu.add(SchemaAction::CreateColumn, u"Create Column..."_s, "add_circle");
    menu.add(SchemaAction::DuplicateTable, u"Duplicate Table..."_s, "content_copy");
    menu.endPart();
    menu.addTransfers("Data");
    menu.addGenerateDdl();
    menu.endPart();
    menu.add(SchemaAction::Refresh, u"Refresh"_s, "refresh");
    menu.endPart();
    menu.add(SchemaAction::Truncate, u"Truncate"_s, "delete_sweep");
    menu.add(SchemaAction::Drop, u"Drop Table"_s, "delete");
}

static void addDatabaseEntries(MenuBuilder &menu, const QString &database, const Dialect &dialect)
{
    if (supportsDropDatabase(dialect))
        menu.add(SchemaAction::CreateDatabase, u"Create Database..."_s, "add");
    // Without schemas the groups of tables hang directly below the database, so this node has to
    // offer what a schema node otherwise would.
    if (hasSchemas(dialect)) {
        menu.add(SchemaAction::CreateSchema, u"Create Schema..."_s, "create_new_folder");
    } else {
        menu.addCreateTable();
    }
    menu.add(SchemaAction::ModifyDatabase, u"Modify Database..."_s, "edit");
    if (!isOracleType(dialect)) // there it would be every user of the server
        menu.addTransfers("Database");
    menu.addGenerateDdl();
    menu.addViewDiagram();
    menu.endPart();
    // A protected database keeps its other entries and loses only these two. Refresh still begins
    // a part then, because the part before was already ended.
    if (supportsDropDatabase(dialect) && !isProtectedSystemDatabase(dialect, database)) {
        menu.add(SchemaAction::Disconnect, u"Disconnect"_s, "link_off");
        menu.add(SchemaAction::Drop, u"Drop Database"_s, "delete");
        menu.endPart();
    }
    menu.add(SchemaAction::Refresh, u"Refresh"_s, "refresh");
}

static void addObjectEntries(MenuBuilder &menu, const NodeKey &node)
{
    switch (node.objects) {
    case ObjectKind::Table:
        addTableEntries(menu);
        break;
    case ObjectKind::View:
        menu.add(SchemaAction::OpenQueryOptions, u"SELECT * ..."_s, "play_arrow");
        menu.addGenerateDdl();
        menu.endPart();
        menu.add(SchemaAction::Drop, u"Drop View"_s, "delete");
        break;
    case ObjectKind::Sequence:
        menu.addGenerateDdl();
        menu.add(SchemaAction::Drop, u"Drop Sequence"_s, "delete");
        break;
    case ObjectKind::Routine:
        menu.addGenerateDdl();
        // The detail of a routine is its type, so with PROCEDURE the entry reads "Drop PROCEDURE".
        menu.add(SchemaAction::Drop, u"Drop "_s + node.detail, "delete");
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
        menu.add(SchemaAction::Refresh, u"Refresh"_s, "refresh");
        menu.endPart();
        // Where this is skipped, the part ended just above has no entry to mark, and Refresh
        // closes the menu.
        if (hasSchemas(dialect))
            menu.add(SchemaAction::Drop, isOracleType(dialect) ? u"Drop User"_s : u"Drop Schema"_s,
                     "delete");
        break;
    case NodeKey::Column:
        // A column of a view gets Refresh alone, and as the first entry it has no line. For a
        // column of a table the parts are Modify and Duplicate, then Refresh, then Drop.
        if (node.objects == ObjectKind::Table) {
            menu.add(SchemaAction::ModifyColumn, u"Modify Column..."_s, "edit");
            menu.add(SchemaAction::DuplicateColumn, u"Duplicate Column..."_s, "content_copy");
            menu.endPart();
        }
        menu.add(SchemaAction::Refresh, u"Refresh"_s, "refresh");
        menu.endPart();
        if (node.objects == ObjectKind::Table)
            menu.add(SchemaAction::Drop, u"Drop Column"_s, "delete");
        break;
    case NodeKey::Object:
        addObjectEntries(menu, node);
        break;
    // The empty list is how the tree model learns that a group has no menu.
    case NodeKey::Group:
        break;
    }
    return menu.entries;
}
