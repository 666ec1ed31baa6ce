#pragma once

#include "schema/schema_menu.h"

#include <QUrl>
#include <QVariantMap>

class PageRegistry;

// The form that an entry of a node's menu opens, and what it is told of the node.
struct ObjectForm
{
    QUrl page;
    QVariantMap properties;
    bool leadsBackToTree = false; // it gets the tree, which goes on from what the form has done
};

// Nothing for an entry that opens no form.
std::optional<ObjectForm> objectForm(const SchemaMenuEntry &entry, const Dialect &dialect,
                                     const PageRegistry &pages);
