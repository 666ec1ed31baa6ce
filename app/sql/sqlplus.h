#pragma once

#include "sql/dialect.h"

#include <QByteArrayView>
#include <QStringList>

#include <string>

// SQL*Plus, Oracle's own client, has commands that end with their line and stand between the
// statements of most scripts that people keep.

// Whether a line that begins so, where a statement could begin, is a command. SET may be SQL, too.
bool isSqlPlusCommand(std::string_view word);
bool isSqlBehindSet(std::string_view word);

// What the server is sent for EXECUTE; any other statement as it is.
QString withoutExecute(const QString &statement);

// The first lines of a script that we write. Else the client would ask what an "&" in a text stands
// for, and take an empty line for the end of a statement.
QStringList sqlPlusHead();

// The client reads lines within a text, too: it ends the statement at one with "/" alone, and drops
// one that begins with "#". Such lines of the literals from `start` on come out of their quotes.
void keepLinesFromSqlPlus(std::string &sql, size_t start);

struct SqlPlusCommand
{
    enum Kind {
        Nothing, // it may be passed over
        Repeat, // the statement before it; see unrepeatedNote()
        Exit,
        StopOnError,
        GoOnAfterError,
        Unknown // it would change what runs
    };

    Kind kind = Nothing;
    bool rollsBack = false; // at that end
};

// Why a script is not run that holds this command or a statement with a variable.
QString sqlPlusRefusal(QStringView piece, bool isCommand);

// A "/" behind a whole statement runs it once more, which hardly anybody means who writes it. So it
// is passed over, and told where rows would have changed; empty for other statements.
QString unrepeatedNote(QStringView statement);

// Follows the commands of one script from its beginning on.
class SqlPlusScript
{
public:
    SqlPlusCommand follow(QStringView line);

    // Whether the client would put something else for a part of the statement: &name.
    bool hasVariable(QStringView statement) const;
    bool hasVariable(QByteArrayView statement) const;

private:
    SqlPlusCommand set(const QStringList &words);

    QChar m_mark = u'&'; // of variables; none: they are off
    bool m_isForClient = false; // else an "&" in a text is one of the text
};
