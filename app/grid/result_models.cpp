#include "grid/result_models.h"

ResultModel *ResultModels::modelOf(QueryTab *tab)
{
    if (!tab)
        return nullptr;
    auto *model = tab->findChild<ResultModel *>(QString(), Qt::FindDirectChildrenOnly);
    if (!model) {
        model = new ResultModel(tab);
        const auto follow = [tab, model] { model->setTable(tab->result().table()); };
        connect(tab, &QueryTab::resultChanged, model, follow);
        follow();
    }
    return model;
}
