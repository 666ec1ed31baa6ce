#pragma once

#include "grid/row_edits.h"
#include "ui/snack_bar.h"

// Gives each editor tab the model of its result and the edits of its rows, so that all of it is
// still there when the user comes back to the tab.
class ResultModels : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    explicit ResultModels(SnackBar &snackBar)
        : m_snackBar(snackBar)
    { }
    static ResultModels *create(QQmlEngine *, QJSEngine *engine)
    {
        return new ResultModels(*engineObject<SnackBar>(engine));
    }

    Q_INVOKABLE static ResultModel *modelOf(QueryTab *tab);
    // What they have to say is shown wherever the user is by then.
    Q_INVOKABLE RowEdits *editsOf(QueryEditorState *editor, QueryTab *tab);

private:
    SnackBar &m_snackBar;
};
