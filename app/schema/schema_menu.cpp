#include "schema/schema_menu.h"

bool canSelectAll(const NodeKey &node)
{
    return node.kind == NodeKey::Object
        && (node.objects == ObjectKind::Table || node.objects == ObjectKind::View);
}

QList<SchemaMenuEntry> schemaMenu(const NodeKey &node, const Dialect &)
{
    const SchemaMenuEntry selectAll{SchemaAction::SelectAll, QStringLiteral("SELECT *"),
                                    QStringLiteral("play_arrow")};
    SchemaMenuEntry refresh{SchemaAction::Refresh, QStringLiteral("Refresh"),
                            QStringLiteral("refresh")};
    switch (node.kind) {
    case NodeKey::Database:
    case NodeKey::Schema:
    case NodeKey::Column:
        return {refresh};
    case NodeKey::Object:
        if (node.objects == ObjectKind::View)
            return {selectAll};
        if (node.objects == ObjectKind::Table) {
            refresh.beginsPart = true;
            return {selectAll, refresh};
        }
        return {};
    case NodeKey::Group:
        return {};
    }
    return {};
}
