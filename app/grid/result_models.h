#pragma once

#include "grid/result_model.h"
#include "ui/engine_objects.h"

// Gives each editor tab the model of its result, so that search, order, page and selection are
// still there when the user comes back to the tab.
class ResultModels : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    static ResultModels *create(QQmlEngine *, QJSEngine *) { return new ResultModels; }

    Q_INVOKABLE ResultModel *modelOf(QueryTab *tab);
};
