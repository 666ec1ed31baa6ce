#pragma once

#include <QHash>
#include <QList>
#include <QSet>
#include <QString>

class SqliteDatabase;

// Keeps what another copy of the program has saved of an entry while it stood in a form here: when
// the form is saved, that version becomes an entry of its own.
class OthersVersions
{
public:
    // The entry is about to be read into a form.
    void noteRead(SqliteDatabase &database, const QString &id);

    // An entry that stands in a form, around a write.
    struct Seen
    {
        QString id;
        QString changedAt; // when it was last saved, by whomever
        QString copyId; // of the other copy's version; null without one
    };
    // Both inside the transaction of the write. The name has {name} for that of the entry.
    QList<Seen> beforeWrite(SqliteDatabase &database, const QSet<QString> &edited,
                            const QString &olderName) const;
    // Answers those entries that the write has changed.
    static QList<Seen> afterWrite(SqliteDatabase &database, const QList<Seen> &before);
    // Once the transaction is done.
    void noteWritten(const QList<Seen> &changed);

private:
    QHash<QString, QString> m_known; // when the version that this copy knows was saved, by id
};
