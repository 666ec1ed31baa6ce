#pragma once

#include "schema/schema_menu.h"
#include "schema/schema_tree_model.h"
#include "sessions/database_names.h"

class ObjectActions;
struct ObjectForm;
class QueryEditorState;
struct UiHolders;

// The schema tree of one database session: which nodes are open, what is searched and selected, and
// what keys, clicks and menus do. Belongs to the session, so that a page that is made anew finds
// the tree as it was.
class SchemaExplorerState : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("Each database session has one")
    Q_PROPERTY(SchemaTreeModel *rows READ rows CONSTANT)
    Q_PROPERTY(int currentRow READ currentRow NOTIFY rowsChanged)
    Q_PROPERTY(QString summary READ summary NOTIFY rowsChanged)
    Q_PROPERTY(QString search READ search WRITE setSearch NOTIFY rowsChanged)
    Q_PROPERTY(bool readingAll READ isReadingAll NOTIFY rowsChanged)
    Q_PROPERTY(bool canRefresh READ canRefresh NOTIFY rowsChanged)
    Q_PROPERTY(bool refreshing READ isRefreshing NOTIFY rowsChanged)

public:
    SchemaExplorerState(DatabaseSession &session, DatabaseNames &databases,
                        QueryEditorState &editor, ObjectActions &actions, UiHolders &ui);

    SchemaTreeModel *rows() { return &m_rows; }
    int currentRow() const { return m_currentRow; } // -1: nothing that is in sight
    QString summary() const; // "1 database · 14 tables"
    QString search() const { return m_search; }
    void setSearch(const QString &search);
    // Whether the search covers everything there is, which takes a look at all that was read.
    Q_INVOKABLE bool searchesAll() const;
    // Reads the rest of what a search covers.
    Q_INVOKABLE void readAll();
    bool isReadingAll() const { return m_readingAll; }
    bool canRefresh() const;
    bool isRefreshing() const { return m_refreshing; }

    Q_INVOKABLE void select(int row);
    // What a click and Return do: open or close, copy the name of a column, open the text of a
    // routine or sequence in a new tab, try again what failed.
    Q_INVOKABLE void activate(int row);
    // To the right and to the left in the tree.
    Q_INVOKABLE void stepIn();
    Q_INVOKABLE void stepOut();
    // Selects the next row that begins with what was typed within a second.
    Q_INVOKABLE void typeAhead(const QString &letter);
    // The first rows of the table or view, through the editor's tab.
    Q_INVOKABLE void selectAll(int row);
    // A statement for the node's database, in the editor's tab.
    Q_INVOKABLE void runInEditor(const QString &sql, const QString &database);
    // The same for a page that leads out of the tree: what is typed next is SQL.
    Q_INVOKABLE void goOnInEditor(const QString &sql, const QString &database);
    // Reads a node anew, with all that is loaded below it.
    Q_INVOKABLE void refresh(int row);
    Q_INVOKABLE void refreshAll();

    // Keeps its node open and selected. An empty database is the only one.
    Q_INVOKABLE void renameTable(const QString &database, const QString &schema,
                                 const QString &before, const QString &now);
    void renameDatabase(const QString &before, const QString &now);

    QList<SchemaMenuEntry> menu(int row) const;
    Q_INVOKABLE QVariantList menuEntries(int row) const; // the same for a view
    Q_INVOKABLE void choose(const SchemaMenuEntry &entry);

Q_SIGNALS:
    void rowsChanged();

private:
    bool isSearching() const { return !m_search.trimmed().isEmpty(); }
    const SchemaRow *row(int index) const;
    void openForm(const NodeKey &node, ObjectForm form);
    void moveTo(int index);
    void setOpen(const NodeKey &node, bool open);
    void refresh(NodeKey node);
    bool isConnectedOrTells() const;
    bool needsList(const NodeKey &node) const;
    QList<NodeKey> listsWithin(const NodeKey &node) const;
    QList<NodeKey> openListsWithin(const NodeKey &node) const;
    QList<NodeKey> unreadLists() const;
    QCoro::Task<void> readLevels();
    void openFirstDatabase();
    void forgetServer();
    void noteStatus();
    void reloadAll();
    QCoro::Task<void> openText(NodeKey node);
    QCoro::Task<void> finishRefresh(QList<NodeKey> nodes);
    QCoro::Task<void> reload(QList<NodeKey> nodes, QString message);
    void showRows();
    void findCurrentRow();
    void showSelected();
    void readWhatWasGivenUp();

    DatabaseSession &m_session;
    DatabaseNames &m_databases;
    QueryEditorState &m_editor;
    ObjectActions &m_actions;
    UiHolders &m_ui;
    LoadedSchema m_loaded;
    SchemaTreeModel m_rows;
    QSet<NodeKey> m_open;
    QString m_search;
    QHash<NodeKey, bool> m_openInSearch;
    QSet<NodeKey> m_textsUnderWay;
    std::optional<SchemaRow> m_selected;
    int m_currentRow = -1;
    int m_databaseCount = 0;
    int m_tableCount = 0;
    bool m_hasOpenedFirst = false;
    bool m_refreshing = false;
    bool m_readingAll = false;
    QDeadlineTimer m_namesPatience;
    QString m_typed;
    QDeadlineTimer m_typing;
};
