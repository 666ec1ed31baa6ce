/*
 * Cuts SQL scripts into statements, comments, client commands and COPY data, each given by its
 * place in the text. PieceCutter takes tokens from a scanner, keeps the state of one open piece
 * and lists it once its end is certain. SqlScriptReader uses it on a whole script in memory and
 * repeats the batches that GO runs several times. SqlScriptSplitter uses it on chunks of bytes,
 * turns places in its buffer into places in the script, and reads COPY data by itself up to the
 * end mark, where a new cutter takes over.
 */
#include "sql/script.h"

#include "sql/keyword.h"
#include "sql/scanner.h"
#include "sql/sqlcmd.h"

// Turns the tokens of a script into its pieces.
template <class Unit> class PieceCutter
{
public:
    using Text = std::basic_string_view<Unit>;

    explicit PieceCutter(const Dialect &dialect)
        : m_scanner(dialect, Scanner::Reading::Pieces)
        , m_isPostgres(isPostgresFamilyType(dialect))
        , m_isOracle(isOracleType(dialect))
        , m_isSqlServer(isSqlServerType(dialect))
    { }

    // The pieces that end in this text, which may since have grown.
    QList<SqlPiece> read(Text text, bool last);
    // One piece of it, read by the dialect that holds by now.
    std::optional<SqlPiece> next(Text text, const Dialect &dialect, bool last);

    // No piece to come begins before this.
    qsizetype finished() const { return m_start >= 0 ? m_start : m_scanner.unread(); }
    void drop(Text text, qsizetype count);

private:
    using Scanner = SqlScanner<Unit>;

    bool readToken(Text text, bool last);
    void take(Text text, const SqlToken &token);
    void addClientLine(Text text, const SqlToken &token, bool isBehindStatement);
    void endPiece(Text text, qsizetype end);
    void endAtSemicolon(Text text);

    Scanner m_scanner;
    bool m_isPostgres;
    bool m_isOracle;
    bool m_isSqlServer;
    QList<SqlPiece> m_pieces;
    qsizetype m_start = -1; // of the open piece
    // A token other than a closed comment was seen since the piece began, which makes it a
    // Statement.
    bool m_hasCode = false;
    bool m_goesOn = false; // as the next piece will
    qsizetype m_end = -1; // behind a ";" that ends the piece unless ELSE follows
    qsizetype m_next = -1; // the first comment behind that
    qsizetype m_command = -1; // the first one for the client within the open piece
    bool m_atData = false;
    bool m_atEnd = false;
};

template <class Unit> QList<SqlPiece> PieceCutter<Unit>::read(Text text, bool last)
{
    while (readToken(text, last))
        continue;
    // The list is handed over and left empty, while an open piece stays as it is for the next
    // call.
    return std::exchange(m_pieces, {});
}

template <class Unit>
std::optional<SqlPiece> PieceCutter<Unit>::next(Text text, const Dialect &dialect, bool last)
{
    m_scanner.setDialect(dialect);
    // Reads no further than the token that completes a piece, so a statement run in between can
    // change the dialect for what follows. One token may complete two pieces, a statement and the
    // client line behind it; the second then waits in m_pieces.
    while (m_pieces.isEmpty() && readToken(text, last))
        continue;
    return m_pieces.isEmpty() ? std::nullopt : std::optional(m_pieces.takeFirst());
}

// False when there is none, or none that matters.
template <class Unit> bool PieceCutter<Unit>::readToken(Text text, bool last)
{
    // Data behind COPY must not be scanned as SQL, and the rest of a script must not be closed
    // twice.
    if (m_atData || m_atEnd)
        return false;
    SqlToken token;
    if (m_scanner.next(text, last, token) == Scanner::Step::Token) {
        take(text, token);
        return true;
    }
    m_atEnd = last;
    if (last) {
        // No ELSE can follow any more, so the waiting ";" ends its piece. Comments behind it
        // become a piece that endPiece() closes below.
        if (m_end >= 0)
            endAtSemicolon(text);
        endPiece(text, text.size());
    }
    return false;
}

// `count` may not exceed finished(), or the open piece would begin before the text. Places that
// are unset stay at -1.
template <class Unit> void PieceCutter<Unit>::drop(Text text, qsizetype count)
{
    m_scanner.drop(text, count);
    for (qsizetype *place : {&m_start, &m_end, &m_next, &m_command}) {
        if (*place >= 0)
            *place -= count;
    }
}

template <class Unit> void PieceCutter<Unit>::take(Text text, const SqlToken &token)
{
    if (token.kind == TokenKind::Space && m_scanner.ending() == Scanner::Ending::None)
        return;
    // An unclosed comment counts as code, so its piece becomes a Statement and is not passed over
    // as a Comment.
    const bool isComment = token.kind == TokenKind::Comment && !m_scanner.isUnclosedComment();
    // A ";" was seen, but ELSE would carry the statement on, so the next token that is neither
    // space nor comment decides. In "SELECT 1; -- a" with "SELECT 2" on the next line, m_end is 9
    // and m_next 10: the second SELECT ends the first piece at 9, and the new one begins at 10
    // with the comment.
    if (m_end >= 0) {
        if (isComment && m_scanner.ending() == Scanner::Ending::None) {
            if (m_next < 0)
                m_next = token.start;
            return;
        }
        if (m_scanner.readElse())
            m_end = m_next = -1;
        else
            endAtSemicolon(text);
    }

    if (m_scanner.ending() == Scanner::Ending::Before) {
        // Has to be read before endPiece() clears m_hasCode. The piece that ends here still needs
        // the old m_goesOn, so the new value is set only behind that call.
        const bool isBehindStatement = m_goesOn || m_hasCode; // of the same text
        endPiece(text, token.start);
        m_goesOn = isBehindStatement && !m_scanner.endsText();
        if (token.kind == TokenKind::ClientLine)
            addClientLine(text, token, isBehindStatement);
        return;
    }
    if (m_start < 0)
        m_start = token.start;
    if (m_command < 0 && m_scanner.isClientMark())
        m_command = token.start;
    m_hasCode |= !isComment;
    if (m_scanner.ending() == Scanner::Ending::Behind)
        m_end = token.start + token.length;
}

// Most of those of other clients only cut the script.
template <class Unit>
void PieceCutter<Unit>::addClientLine(Text text, const SqlToken &token, bool isBehindStatement)
{
    const Text line = trimmedEnd(text.substr(token.start, token.length));
    const bool isGo = isGoLine(line);
    // "GO 5" behind a statement becomes a piece, as the reader must repeat the batch; "GO" and "GO
    // 1" only cut.
    const bool isRepeat = m_isSqlServer && isGo && isBehindStatement && runsOfBatch(line) > 1;
    // Behind a statement "/" merely ends it. With none before it in the same text it is listed as
    // a command, which SqlPlusScript::follow() answers with Repeat.
    const bool isEnd = m_isOracle && line.front() == '/' && isBehindStatement;
    const bool isCommand = m_isPostgres || (m_isOracle && !isEnd) || (m_isSqlServer && !isGo);
    if (!isCommand && !isRepeat)
        return;
    // The server runs what stands behind EXECUTE.
    const bool isStatement = m_isOracle && Keyword(line.substr(0, 4)) == "EXEC";
    m_pieces << SqlPiece{isStatement ? PieceKind::Statement : PieceKind::ClientCommand, token.start,
                         qsizetype(line.size()), isCommand && m_isSqlServer && isBehindStatement};
}

template <class Unit> void PieceCutter<Unit>::endAtSemicolon(Text text)
{
    const bool isStatement = m_hasCode;
    endPiece(text, m_end);
    // What follows the ";" belongs to the same text until a token that cuts before itself sets
    // m_goesOn anew. The comments put aside open the next piece.
    m_goesOn |= isStatement;
    m_start = m_next;
    m_end = m_next = -1;
}

template <class Unit> void PieceCutter<Unit>::endPiece(Text text, qsizetype end)
{
    if (m_start >= 0) {
        const Text piece = trimmedEnd(text.substr(m_start, end - m_start));
        m_atData = m_scanner.copiesFromStdin();
        const PieceKind kind = m_atData ? PieceKind::CopyFromStdin
            : m_hasCode                 ? PieceKind::Statement
                                        : PieceKind::Comment;
        // The command's place is counted from the piece: with m_start 20 and m_command 35 it is
        // 15.
        m_pieces << SqlPiece{kind, m_start, qsizetype(piece.size()), m_goesOn,
                             m_command < 0 ? -1 : m_command - m_start};
    }
    m_start = m_command = -1;
    m_hasCode = false;
}

QList<SqlPiece> splitScript(const Dialect &dialect, QStringView script)
{
    return PieceCutter<char16_t>(dialect).read({script.utf16(), size_t(script.size())}, true);
}

QStringView nextStatement(const Dialect &dialect, QStringView script)
{
    SqlScriptReader pieces(dialect, script);
    std::optional<SqlPiece> next = pieces.next(dialect);
    // Only Comment pieces are passed over, so a client command may come back, too.
    while (next && next->kind == PieceKind::Comment)
        next = pieces.next(dialect);
    return next ? script.sliced(next->start, next->length) : QStringView();
}

SqlScriptReader::SqlScriptReader(const Dialect &dialect, QStringView script)
    : m_cutter(std::make_unique<PieceCutter<char16_t>>(dialect))
    , m_script(script)
{ }

SqlScriptReader::~SqlScriptReader() = default;

// For SQL Server the statements since the last GO are kept in m_batch. At "GO 3" they have been
// returned once, so m_runsLeft becomes 2 and they come twice more before the script is read on.
// The GO line itself is not returned.
std::optional<SqlPiece> SqlScriptReader::next(const Dialect &dialect)
{
    if (m_runsLeft > 0) {
        const SqlPiece piece = m_batch[m_nextOfBatch++];
        if (m_nextOfBatch == m_batch.size()) {
            m_nextOfBatch = 0;
            --m_runsLeft;
        }
        return piece;
    }
    const std::u16string_view text(m_script.utf16(), m_script.size());
    const std::optional<SqlPiece> piece = m_cutter->next(text, dialect, true);
    if (!piece || !isSqlServerType(dialect))
        return piece;
    if (piece->kind == PieceKind::ClientCommand) {
        if (!isGoLine(text.substr(piece->start)))
            return piece;
        // An empty batch must give 0, or the branch above would index an empty list.
        m_runsLeft = m_batch.isEmpty() ? 0 : runsOfBatch(text.substr(piece->start)) - 1;
        return next(dialect);
    }
    // A piece that starts a new text starts a new batch. Comments and client commands are not
    // kept, so they are not repeated.
    if (!piece->goesOn)
        m_batch.clear();
    if (piece->kind == PieceKind::Statement)
        m_batch.append(*piece);
    return piece;
}

void SqlScriptReader::leaveBatch()
{
    m_runsLeft = 0;
    m_nextOfBatch = 0;
}

SqlScriptSplitter::SqlScriptSplitter(const Dialect &dialect)
    : m_dialect(dialect)
    , m_cutter(std::make_unique<PieceCutter<char>>(dialect))
{ }

SqlScriptSplitter::~SqlScriptSplitter() = default;

void SqlScriptSplitter::add(QByteArrayView chunk, bool last)
{
    qsizetype finished = m_dataStart;
    if (m_data == Data::None) {
        const qsizetype cut = m_cutter->finished();
        m_cutter->drop(std::string_view(m_buffer).substr(m_cutterStart), cut);
        finished = m_cutterStart + cut;
    }
    // Lines are counted before the erase, which takes their line feeds away. Afterwards
    // m_bufferStart has grown by what was dropped, so places in the script stay the same: with
    // m_bufferStart 100 and 40 bytes dropped, place 60 becomes 20, and both mean 160.
    countLines(finished);
    m_counted -= finished;
    m_cutterStart = 0;
    m_dataStart = 0;
    m_buffer.erase(0, finished);
    m_bufferStart += finished;
    m_buffer.append(chunk.data(), chunk.size());
    m_isLast = last;
}

std::optional<SqlPiece> SqlScriptSplitter::next(const Dialect &dialect)
{
    if (m_data != Data::None)
        return nextData(dialect);
    std::optional<SqlPiece> piece
        = m_cutter->next(std::string_view(m_buffer).substr(m_cutterStart), dialect, m_isLast);
    if (!piece)
        return {};
    if (piece->kind == PieceKind::CopyFromStdin) {
        m_data = Data::RestOfLine;
        m_dataStart = m_cutterStart + m_cutter->finished();
    }
    // The cutter counts from m_cutterStart, callers from the beginning of the script.
    piece->start += m_bufferStart + m_cutterStart;
    return piece;
}

// The length of the line that ends the data of a COPY; 0 for any other, none while more must tell.
static std::optional<size_t> endMarkLength(std::string_view line, bool last)
{
    static constexpr std::string_view mark = "\\.";
    // "\." with CR and LF gives 4, with LF alone 3, and "\.x" gives 0. A lone "\" or an empty rest
    // stays undecided until more is added.
    if (line.size() < mark.size() && mark.starts_with(line) && !last)
        return {};
    if (!line.starts_with(mark))
        return 0;
    size_t end = mark.size();
    if (end < line.size() && line[end] == '\r')
        ++end;
    if (end == line.size())
        return last ? std::optional(end) : std::nullopt;
    return line[end] == '\n' ? end + 1 : 0;
}

// Gives out the data up to a possible end mark; the next call then finds the mark in front. For
// the lines "1", "2" and "\." the first call returns 4 bytes, the second gets a mark of 3, puts
// m_cutterStart behind it and returns the next piece of SQL.
std::optional<SqlPiece> SqlScriptSplitter::nextData(const Dialect &dialect)
{
    std::string_view rest = std::string_view(m_buffer).substr(m_dataStart);
    if (m_data == Data::RestOfLine) {
        const size_t end = rest.find('\n');
        m_dataStart += qsizetype(end == rest.npos ? rest.size() : end + 1);
        if (end == rest.npos)
            return {};
        m_data = Data::Lines;
        m_atLineStart = true;
        rest.remove_prefix(end + 1);
    }

    size_t end = rest.size(); // of the data in sight
    std::optional<size_t> mark = 0;
    for (size_t line = m_atLineStart ? 0 : rest.npos;;) {
        if (line != rest.npos) {
            mark = endMarkLength(rest.substr(line), m_isLast);
            // Also true while the line is undecided: it is held back, and only the data before it
            // goes out.
            if (mark != 0) {
                end = line;
                break;
            }
        }
        // Only a line that begins with a backslash can be the mark, so the search jumps from one
        // to the next.
        line = rest.find("\n\\", line == rest.npos ? 0 : line);
        if (line == rest.npos)
            break;
        ++line;
    }
    if (end > 0) {
        const SqlPiece piece{PieceKind::CopyData, m_bufferStart + m_dataStart, qsizetype(end)};
        // The next chunk may begin within a line, where "\." would be data.
        m_atLineStart = rest[end - 1] == '\n';
        m_dataStart += qsizetype(end);
        return piece;
    }
    if (!mark || *mark == 0)
        return {};
    m_data = Data::None;
    m_cutterStart = m_dataStart + qsizetype(*mark);
    // The old cutter has stopped for good at the COPY, and its places belong to the text before
    // the data.
    m_cutter = std::make_unique<PieceCutter<char>>(dialect);
    return next(dialect);
}

QList<SqlPiece> SqlScriptSplitter::split(QByteArrayView chunk, bool last)
{
    add(chunk, last);
    QList<SqlPiece> pieces;
    while (const std::optional<SqlPiece> piece = next(m_dialect))
        pieces.append(*piece);
    return pieces;
}

QByteArrayView SqlScriptSplitter::text(const SqlPiece &piece) const
{
    return QByteArrayView(m_buffer).sliced(piece.start - m_bufferStart, piece.length);
}

void SqlScriptSplitter::countLines(qsizetype end)
{
    // m_counted never moves back here, so each line feed is counted once.
    if (end <= m_counted)
        return;
    m_line += countLineFeeds(std::string_view(m_buffer).substr(m_counted, end - m_counted));
    m_counted = end;
}

qint64 SqlScriptSplitter::line(const SqlPiece &piece)
{
    countLines(piece.start - m_bufferStart);
    return m_line;
}

// Where the first code begins; the end when there is none.
template <class Unit>
static qsizetype codeStart(const Dialect &dialect, std::basic_string_view<Unit> sql)
{
    using Scanner = SqlScanner<Unit>;
    Scanner scanner(dialect, Scanner::Reading::Everything);
    SqlToken token;
    while (scanner.next(sql, true, token) == Scanner::Step::Token) {
        const bool isCode = token.kind != TokenKind::Space && token.kind != TokenKind::Comment;
        // A text with an unclosed comment is therefore not comment-only, and stripping stops in
        // front of that comment.
        if (isCode || scanner.isUnclosedComment())
            return token.start;
    }
    return sql.size();
}

static qsizetype codeStart(const Dialect &dialect, QStringView sql)
{
    return codeStart(dialect, std::u16string_view(sql.utf16(), sql.size()));
}

static qsizetype codeStart(const Dialect &dialect, QByteArrayView sql)
{
    return codeStart(dialect, std::string_view(sql.data(), sql.size()));
}

bool isCommentOnly(const Dialect &dialect, QStringView sql)
{
    return codeStart(dialect, sql) == sql.size();
}

bool isCommentOnly(const Dialect &dialect, QByteArrayView sql)
{
    return codeStart(dialect, sql) == sql.size();
}

QStringView stripLeadingComments(const Dialect &dialect, QStringView sql)
{
    return sql.sliced(codeStart(dialect, sql));
}

QByteArrayView stripLeadingComments(const Dialect &dialect, QByteArrayView sql)
{
    return sql.sliced(codeStart(dialect, sql));
}
