#pragma once

#include "engines/database_adapter.h"
#include "flow/answer.h"
#include "schema/node_key.h"

#include <QDeadlineTimer>
#include <QSet>

class DatabaseSession;

// One line of a list that was read.
struct LoadedEntry
{
    QString name;
    QString folded; // in lower case, as the search compares
    QString detail; // a routine's type, a column's data type
    bool isPrimaryKey = false;
    bool isForeignKey = false;

    bool operator==(const LoadedEntry &) const = default;
};

// What is known of the list below a node: the schemas of a database, the objects of a group, the
// columns of a table or view. A list that is read anew keeps its entries until the new ones come.
struct LoadedList
{
    std::shared_ptr<const QList<LoadedEntry>> entries; // by name; none: never read
    QString error; // of the last reading
    bool isLoading = false;
    QDeadlineTimer patience; // a reading that ends before it should not be seen

    bool isSlow() const { return isLoading && !entries && patience.hasExpired(); }
};

// All lists that the tree of one session has read. What is wanted from one database at a time is
// read in one step of the service session.
class LoadedSchema : public QObject
{
    Q_OBJECT

public:
    explicit LoadedSchema(DatabaseSession &session);
    ~LoadedSchema() override;

    const LoadedList &list(const NodeKey &node) const;
    // The lists of columns in a group, by the name of their table.
    const QHash<QString, LoadedList> &columnLists(const NodeKey &group) const;
    // The node and all below it, as far as their lists were read.
    QList<NodeKey> readWithin(const NodeKey &node) const;
    QSet<QString> databases() const; // that have any list

    // Reads the lists of these nodes, once more if a reading is under way. Without a connection
    // nothing happens.
    void load(const QList<NodeKey> &nodes);
    // The same; comes back when all are there, with whether each could be read.
    QCoro::Task<bool> reload(QList<NodeKey> nodes);
    // Lists of the node and below it that were never read are no longer wanted.
    void giveUp(const NodeKey &node);
    // What is known of a renamed database stays known.
    void rename(const QString &before, const QString &now);
    // The same for a table.
    void renameTable(const NodeKey &table, const QString &now);
    // Forgets the lists of a node and of all below it.
    void drop(const NodeKey &node);
    void clear();

Q_SIGNALS:
    void changed();

private:
    struct Reading;

    LoadedList *find(const NodeKey &node);
    QCoro::Task<void> read(QString database);
    void store(const NodeKey &node, const LoadedList &answer);
    void tellWatchers();
    void dropVanished(const NodeKey &node, const QList<LoadedEntry> &entries);

    DatabaseSession &m_session;
    QHash<NodeKey, LoadedList> m_lists; // of databases and groups
    QHash<NodeKey, QHash<QString, LoadedList>> m_columns; // by group and table
    QHash<QString, std::shared_ptr<Reading>> m_readings; // by database
    QList<Answer<bool>> m_watchers; // for the next list that is no longer being read
};
