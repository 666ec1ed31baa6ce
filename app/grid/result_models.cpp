/*
 * Model and edits are made when a tab is first asked for them and become direct children of the
 * tab, which is where later calls find them again and what ends them with the tab.
 */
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
        // The signal tells of later results only, so one that the tab has already is taken here.
        follow();
    }
    return model;
}

RowEdits *ResultModels::editsOf(QueryEditorState *editor, QueryTab *tab)
{
    if (!tab)
        return nullptr;
    auto *edits = tab->findChild<RowEdits *>(QString(), Qt::FindDirectChildrenOnly);
    if (edits)
        return edits;
    edits = new RowEdits(*editor, *tab, *modelOf(tab));
    connect(edits, &RowEdits::failed, &m_snackBar,
            [&snackBar = m_snackBar](const QString &message) {
                snackBar.show(message, SnackBar::Danger);
            });
    connect(edits, &RowEdits::noted, &m_snackBar,
            [&snackBar = m_snackBar](const QString &message) { snackBar.show(message); });
    return edits;
}
