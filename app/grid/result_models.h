#pragma once

#include "grid/row_edits.h"
#include "ui/engine_objects.h"

// Gives each editor tab the model of its result and the edits of its rows, so that all of it is
// still there when the user comes back to the tab.
class ResultModels : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    explicit ResultModels(QQmlEngine *engine = nullptr)
        : m_engine(engine)
    { }
    static ResultModels *create(QQmlEngine *engine, QJSEngine *)
    {
        return new ResultModels(engine);
    }

    Q_INVOKABLE ResultModel *modelOf(QueryTab *tab);
    // What they have to say is shown wherever the user is by then.
    Q_INVOKABLE RowEdits *editsOf(QueryEditorState *editor, QueryTab *tab);

private:
    QQmlEngine *const m_engine;
};
