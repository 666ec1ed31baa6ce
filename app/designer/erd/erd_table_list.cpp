/*
 * Serves the tables of a diagram as rows, with the ticks in a second list of the same order. A new
 * model resets all rows. The same model with other ticks reports ShownRole alone, so the view
 * keeps its rows.
 */
#include "designer/erd/erd_table_list.h"

void ErdTableList::show(std::shared_ptr<const ErdModel> model, const QList<bool> &shown)
{
    if (m_model == model) {
        m_shown = shown;
        if (!m_shown.isEmpty())
            Q_EMIT dataChanged(index(0), index(int(m_shown.size()) - 1), {ShownRole});
        return;
    }
    beginResetModel();
    m_model = std::move(model);
    m_shown = shown;
    const QList<ErdTable> &tables = m_model->tables;
    // Without tables the lambda never runs, so first() is not asked of an empty list.
    m_hasSchemas = std::any_of(tables.begin(), tables.end(), [&tables](const ErdTable &table) {
        return table.schema != tables.first().schema;
    });
    endResetModel();
}

int ErdTableList::rowCount(const QModelIndex &parent) const
{
    return parent.isValid() || !m_model ? 0 : int(m_model->tables.size());
}

QVariant ErdTableList::data(const QModelIndex &index, int role) const
{
    const ErdTable &table = m_model->tables[index.row()];
    switch (role) {
    case NameRole:
        return table.name;
    case SchemaRole:
        return m_hasSchemas ? table.schema : QString();
    case ShownRole:
        return m_shown[index.row()];
    }
    return {};
}

QHash<int, QByteArray> ErdTableList::roleNames() const
{
    return {{NameRole, "name"}, {SchemaRole, "schema"}, {ShownRole, "isShown"}};
}
