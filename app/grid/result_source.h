#pragma once

#include "editor/query_editor_state.h"
#include "grid/result_model.h"

#include <functional>

// The table behind the rows on the screen, and the server that they came from. The server is asked
// for the table once, when somebody is about to write.
class ResultSource : public QObject
{
    Q_OBJECT

public:
    using Settle = std::function<QCoro::Task<void>()>;

    // `settle` runs once the table is known, before anybody hears of it.
    ResultSource(QueryEditorState &editor, QueryTab &tab, ResultModel &model, Settle settle);

    const std::optional<EditSource> &table() const { return m_table; } // none: nobody knows yet
    QString error() const { return m_error; } // why nobody knows
    QString server() const { return m_server; }
    // Where the session leads by now. Another device may change the profile of an open tab.
    QString currentServer() const;
    static QString leadsElsewhere(); // the reason when the two differ
    // Why the rows cannot be written; empty as long as nobody knows.
    QString readOnlyReason() const;

    void startAnew(); // the screen has other rows
    void renameDatabase(const QString &before, const QString &now);
    void prepare();
    QCoro::Task<void> ask();
    // Goes on without an answer when that takes long.
    QCoro::Task<void> askForAMoment();

Q_SIGNALS:
    void changed();
    void answered(); // in whatever way

private:
    QueryEditorState &m_editor;
    QueryTab &m_tab;
    ResultModel &m_model;
    const Settle m_settle;
    std::optional<EditSource> m_table;
    QString m_server;
    bool m_asking = false;
    QString m_error;
};
