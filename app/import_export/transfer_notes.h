#pragma once

#include <QElapsedTimer>
#include <QHash>
#include <QSet>
#include <QStringList>
#include <QVariantMap>

#include <mutex>

// How far a run is.
struct TransferFigures
{
    qint64 done = 0; // what the server has confirmed: bytes of the file, of an export rows
    qint64 total = 0; // likewise; 0: unknown
    qint64 checked = 0; // bytes of a script that were looked at before anything runs; 0: it runs
    qint64 rows = 0;
    qint64 bytes = 0; // of the file of an export; -1: this is an import
    QString statement; // that runs now, by its beginning; empty: none that is worth a name
    qint64 statementTime = 0; // for how long, in milliseconds
};

// What a run came to: the last line of its log.
struct TransferEnd
{
    enum Kind { Success, Incomplete, Failure, Cancelled };

    Kind kind = Success;
    QString key; // of the first line's text in the user's language; empty: there is none
    QVariantMap values; // for that text
    QString text; // what follows it
};

// What a run says of itself: written on the session's thread, read by a page ten times a second.
class TransferNotes
{
public:
    void log(const QString &text);
    // How it ended: never left out.
    void logEnd(const QString &text);
    // A line of its own for each key, whose text changes.
    void logUnder(const QString &key, const QString &text);
    // Equal errors in a row are one line with their count, whatever lines of the script they name.
    void logError(qint64 line, const QString &reason);

    void setTotal(qint64 total);
    void setDone(qint64 done);
    void setChecked(qint64 bytes);
    void addRows(qint64 count);
    void setBytes(qint64 bytes); // of the file that an export writes
    void beginStatement(const QString &beginning);
    void endStatement() { beginStatement({}); }

    TransferFigures figures() const;
    // The lines that were added or changed since the last call, by their places.
    QList<std::pair<int, QString>> takeChanges();

private:
    static constexpr int mostLines = 10000;

    void append(const QString &text);
    void change(int line, const QString &text);

    mutable std::mutex m_mutex;
    TransferFigures m_figures;
    QElapsedTimer m_statementClock;
    QStringList m_lines;
    QSet<int> m_changed;
    QHash<QString, int> m_places; // of the lines that change
    QString m_lastError;
    QString m_lastErrorText; // of its first time
    int m_lastErrorLine = -1;
    int m_lastErrorCount = 0;
};
