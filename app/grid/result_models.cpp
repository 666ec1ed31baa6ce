#include "grid/result_models.h"

ResultModel *ResultModels::modelOf(QueryTab *tab)
{
    if (!tab)
        return nullptr;
    auto *model = tab->findChild<ResultModel *>(QString(), Qt::FindDirectChildrenOnly);
    if (!model) {
        model = new ResultModel(tab);
        const auto follow
            = [tab, model] { model->setTable(tab->result().table(), tab->result().statement()); };
        connect(tab, &QueryTab::resultChanged, model, follow);
        follow();
    }
    return model;
}

RowEdits *ResultModels::editsOf(QueryEditorState *editor, QueryTab *tab)
{
    if (!tab)
        return nullptr;
    auto *edits = tab->findChild<RowEdits *>(QString(), Qt::FindDirectChildrenOnly);
    return edits ? edits : new RowEdits(*editor, *tab, *modelOf(tab));
}
