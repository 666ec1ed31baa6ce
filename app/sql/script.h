#pragma once

#include "sql/dialect.h"

#include <QByteArrayView>
#include <QList>

#include <memory>

enum class PieceKind { Statement, Comment, ClientCommand, CopyFromStdin, CopyData };

// One piece of a script by its place there, without white space around it.
struct SqlPiece
{
    PieceKind kind = PieceKind::Statement;
    qsizetype start = 0;
    qsizetype length = 0;
    // The client sends it in one text with the piece before it: the server runs nothing of that
    // text behind an error.
    bool goesOn = false;
    // Where the client of PostgreSQL or MySQL finds a command of its own in the statement, such as
    // "\gexec", by its place there; -1: nowhere.
    qsizetype command = -1;

    bool operator==(const SqlPiece &) const = default;
};

// Cuts a script where the server's own client would. Data follows a CopyFromStdin and no SQL, so
// it is always the last piece.
QList<SqlPiece> splitScript(const Dialect &dialect, QStringView script);

// The statement that such a client would send first; empty when none is left.
QStringView nextStatement(const Dialect &dialect, QStringView script);

template <class Unit> class PieceCutter;

// The same piece by piece, for a session that runs them: a statement may change how quotes are read
// behind it. What GO runs several times comes as often.
class SqlScriptReader
{
public:
    SqlScriptReader(const Dialect &dialect, QStringView script);
    ~SqlScriptReader();

    // `dialect` is how the session reads by now.
    std::optional<SqlPiece> next(const Dialect &dialect);
    // Goes on behind what is being repeated.
    void leaveBatch();

private:
    std::unique_ptr<PieceCutter<char16_t>> m_cutter;
    QStringView m_script;
    QList<SqlPiece> m_batch; // up to the next GO
    qsizetype m_nextOfBatch = 0;
    int m_runsLeft = 0;
};

// Cuts a script in UTF-8 that comes in chunks of any size, in the memory of its longest statement.
// The places of its pieces are bytes from the beginning of the script. Behind a CopyFromStdin come
// its data, in pieces no longer than a chunk, and then SQL again.
class SqlScriptSplitter
{
public:
    explicit SqlScriptSplitter(const Dialect &dialect);
    ~SqlScriptSplitter();

    void add(QByteArrayView chunk, bool last);
    // The next piece, read by the dialect that holds by now; none until more is added.
    std::optional<SqlPiece> next(const Dialect &dialect);
    // All pieces that this chunk completes, for who runs none of them.
    QList<SqlPiece> split(QByteArrayView chunk, bool last);

    // After the last piece: the data of a COPY lacks the line that ends it.
    bool isCutOff() const { return m_data != Data::None; }

    // The text of a piece, valid until more is added. No 0 byte closes it.
    QByteArrayView text(const SqlPiece &piece) const;
    // The line in which a piece begins, from 1 on. To be asked in the order of the pieces.
    qint64 line(const SqlPiece &piece);

private:
    enum class Data { None, RestOfLine, Lines };

    std::optional<SqlPiece> nextData(const Dialect &dialect);
    void countLines(qsizetype end);

    const Dialect m_dialect;
    std::unique_ptr<PieceCutter<char>> m_cutter;
    std::string m_buffer;
    qsizetype m_bufferStart = 0;
    qsizetype m_cutterStart = 0; // in the buffer, as are the next two
    qsizetype m_dataStart = 0;
    qsizetype m_counted = 0; // the lines before this
    qint64 m_line = 1;
    Data m_data = Data::None;
    bool m_atLineStart = true; // of the data
    bool m_isLast = false;
};

// Nothing but comments and white space. Executable comments of MySQL are code.
bool isCommentOnly(const Dialect &dialect, QStringView sql);
bool isCommentOnly(const Dialect &dialect, QByteArrayView sql);

// The text from its first code on.
QStringView stripLeadingComments(const Dialect &dialect, QStringView sql);
QByteArrayView stripLeadingComments(const Dialect &dialect, QByteArrayView sql);
