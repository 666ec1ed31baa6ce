#pragma once

#include "editor/query_tab.h"
#include "editor/query_tab_store.h"
#include "sessions/query_results_notifier.h"
#include "sql/connect_descriptor.h"

#include <QAbstractListModel>
#include <QTimer>

class ClosingSteps;
class DatabaseSession;
class DialogService;
class EncryptionService;
class SettingsNotifier;
class SnackBar;

// What the editors of all sessions share; alive until the program ends.
struct EditorServices
{
    LocalStore &store;
    const EncryptionService &encryption;
    SettingsNotifier &settings;
    SnackBar &snackBar;
    DialogService &dialogs;
    ClosingSteps &closingSteps;
};

// The editor of one database session: its tabs in their order, which of them is shown, and all that
// the toolbar does. Belongs to the session. The tabs outlast the program.
class QueryEditorState : public QAbstractListModel
{
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("Each database session has one")
    Q_PROPERTY(int count READ count NOTIFY countChanged)
    Q_PROPERTY(int currentIndex READ currentIndex NOTIFY currentChanged)
    Q_PROPERTY(QueryTab *currentTab READ currentTab NOTIFY currentChanged)
    Q_PROPERTY(QueryResultsNotifier *results READ results CONSTANT)
    Q_PROPERTY(bool transactionOpen READ isTransactionOpen NOTIFY transactionChanged)
    Q_PROPERTY(QString sessionDatabase READ sessionDatabase NOTIFY transactionChanged)

public:
    enum Role { Tab = Qt::UserRole };

    QueryEditorState(DatabaseSession &session, QueryResultsNotifier &results,
                     EditorServices services);
    ~QueryEditorState() override;

    int count() const { return int(m_tabs.size()); }
    int currentIndex() const { return m_current; }
    QueryTab *currentTab() const { return m_tabs.value(m_current); }
    QueryTab *tab(int index) const { return m_tabs.value(index); }
    DatabaseSession &session() const { return m_session; }
    QueryResultsNotifier *results() const { return &m_results; }
    bool isTransactionOpen() const;
    QString sessionDatabase() const; // where tabs without a database run
    Dialect dialect() const;

    Q_INVOKABLE QString databaseLabel(const QString &database) const // as people read it
    {
        return ::databaseLabel(database);
    }
    Q_INVOKABLE void selectTab(int index);
    Q_INVOKABLE void newTab();
    Q_INVOKABLE void closeTab(int index); // the last one is replaced by a fresh one
    Q_INVOKABLE void closeOtherTabs(int index);
    Q_INVOKABLE void closeAllTabs();
    Q_INVOKABLE void moveTab(int from, int to); // `to` is the index that it has in the end
    Q_INVOKABLE void renameTab(int index);
    Q_INVOKABLE void setActiveTabDatabase(const QString &name);
    // The connection leads elsewhere, and the shown tab goes along, now and later.
    void followProfileTo(const QString &database);
    // Tabs of a renamed database go on in it.
    void renameDatabase(const QString &before, const QString &now);
    // Where a run has led the session into a new database, takes it back to where the shown tab
    // runs: a server copies no database in which one stands.
    void leaveCreatedDatabase(const QString &name);
    // Tabs of a dropped one keep its name: nothing of theirs may run in another one unasked.
    void noteDropped(const QString &database);
    Q_INVOKABLE void setAutoCommit(bool autoCommit);
    Q_INVOKABLE void clearActiveEditor();
    Q_INVOKABLE void showHistory();

    // Puts SQL in front of the user without running it. Without a title the text gives one.
    void addTab(const QString &text, const QString &database, const QString &title = {});
    // The same, and runs it. A tab that holds text is never overwritten.
    void updateActiveTab(const QString &text, const QString &database);

    // Behind a change that its user has made in it, reads the shown rows anew, if that does nothing
    // else: the statement alone, never the script around it. False when they stay as they are, with
    // a note.
    QCoro::Task<bool> readAgain(QPointer<QueryTab> tab);
    // Tells the tabs whose rows may come from that database. Nobody knows what a view reads, or
    // what goes with the rows of another table.
    void noteEmptied(const QString &database, const QString &table);
    // Asks before the editor ends with edited rows, or with text that the store could not take.
    // True when they may go.
    QCoro::Task<bool> mayForgetAll();

    Q_INVOKABLE void runActiveTab();
    Q_INVOKABLE void explainActiveTab();
    Q_INVOKABLE void executeAgain();
    // Ends what the shown tab waits with, or else the running statement.
    Q_INVOKABLE void cancel();
    // The same for whoever may only want to see the rows as they are now: asks before it writes.
    Q_INVOKABLE void refresh();
    Q_INVOKABLE void commitTransaction();
    Q_INVOKABLE void rollbackTransaction();

    int rowCount(const QModelIndex &parent = {}) const override;
    QVariant data(const QModelIndex &index, int role) const override;
    QHash<int, QByteArray> roleNames() const override;

Q_SIGNALS:
    void countChanged();
    void currentChanged();
    void transactionChanged();
    void databaseRenamed(const QString &before, const QString &now);
    void committed(); // the open transaction, by whatever
    void rolledBack(); // likewise
    // A tab's text was run or explained, with whatever outcome.
    void ran();
    void textReplaced(); // at the user's wish, who goes on writing there

private:
    enum class Ending { Commit, Rollback };

    void restoreTabs();
    void insertTab(int index, const StoredQueryTab &stored);
    void removeTab(int index);
    // Asks before edited rows go with their tabs. True when they may.
    QCoro::Task<bool> mayForget(QList<QPointer<QueryTab>> tabs);
    // After that question.
    QCoro::Task<void> closeTabs(QList<QPointer<QueryTab>> tabs);
    void offerToReopen(const QList<StoredQueryTab> &tabs); // which held text kept nowhere else
    void reopenTabs(const QList<StoredQueryTab> &tabs);
    void appendAndSelect(const StoredQueryTab &tab);
    void setCurrent(int index);
    void titleAndSave(QueryTab *tab);
    // None before the stored tabs were read: writing would replace tabs that nobody has seen.
    std::optional<QList<StoredQueryTab>> tabsToSave();
    bool save(); // false when text would be lost now
    void saveBeside(); // while the user goes on typing
    void noteSessionState();
    void forgetOpenChanges();
    void noteTransactionEnd(TransactionEnd end);
    QString profileDatabase() const;
    void followProfile();
    QString freshTitle() const;

    // One text of a tab that waits for its turn or runs.
    struct Asked
    {
        const QueryTab *tab;
        QString sql;
        QueryRequest::Change change;

        bool operator==(const Asked &) const = default;
    };

    // What is marked in the tab's text, or all of it.
    static QueryRequest requestOf(QueryTab &tab);
    // False, and says so, for a text that is under way: a second press means no second run.
    bool mayStart(const QueryTab &tab, const QueryRequest &request);
    QCoro::Task<QueryResultState> inTurn(QPointer<QueryTab> tab, QueryRequest request);
    QCoro::Task<void> run(QPointer<QueryTab> tab, QueryRequest request);
    QCoro::Task<void> explain(QPointer<QueryTab> tab, QueryRequest request);
    QCoro::Task<bool> readIfHarmless(QPointer<QueryTab> tab);
    QCoro::Task<void> execute(QPointer<QueryTab> tab, QueryRequest request);
    QCoro::Task<void> askAndExecuteAgain(QPointer<QueryTab> tab);
    QCoro::Task<void> endTransaction(Ending ending);
    QCoro::Task<void> askForTitle(QPointer<QueryTab> tab);
    QCoro::Task<void> loadFromHistory(QPointer<QueryTab> tab);
    void noteRun(QueryTab &tab, const QueryResultState &state);

    DatabaseSession &m_session;
    QueryResultsNotifier &m_results;
    const EditorServices m_services;
    QueryTabStore m_store;
    QList<QueryTab *> m_tabs;
    // Right as soon as the rows have changed: a view lays out the whole text of the one it names.
    int m_current = -1;
    QTimer m_saveDelay;
    QList<Asked> m_asked;
    QList<QPointer<QueryTab>> m_writers; // in a transaction whose end is not known yet
    QList<QPointer<QueryTab>> m_insiders; // that ran in the open transaction
};
