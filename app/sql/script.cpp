#include "sql/script.h"

#include "sql/blanks.h"
#include "sql/scanner.h"

// Turns the tokens of a script into its pieces.
template <class Unit> class PieceCutter
{
public:
    using Text = std::basic_string_view<Unit>;

    explicit PieceCutter(const Dialect &dialect)
        : m_scanner(dialect, Scanner::Reading::Pieces)
        , m_isPostgres(isPostgresFamilyType(dialect))
    { }

    // The pieces that end in this text, which may since have grown.
    QList<SqlPiece> read(Text text, bool last);
    // One piece of a whole text, read by the dialect that holds by now.
    std::optional<SqlPiece> next(Text text, const Dialect &dialect);

    // No piece to come begins before this.
    qsizetype finished() const { return m_start >= 0 ? m_start : m_scanner.unread(); }
    void drop(Text text, qsizetype count);
    bool atData() const { return m_atData; }

private:
    using Scanner = SqlScanner<Unit>;

    bool readToken(Text text, bool last);
    void take(Text text, const SqlToken &token);
    void endPiece(Text text, qsizetype end);
    void endAtSemicolon(Text text);

    Scanner m_scanner;
    bool m_isPostgres;
    QList<SqlPiece> m_pieces;
    qsizetype m_start = -1; // of the open piece
    bool m_hasCode = false;
    qsizetype m_end = -1; // behind a ";" that ends the piece unless ELSE follows
    qsizetype m_next = -1; // the first comment behind that
    bool m_atData = false;
    bool m_atEnd = false;
};

template <class Unit> QList<SqlPiece> PieceCutter<Unit>::read(Text text, bool last)
{
    while (readToken(text, last))
        continue;
    return std::exchange(m_pieces, {});
}

template <class Unit>
std::optional<SqlPiece> PieceCutter<Unit>::next(Text text, const Dialect &dialect)
{
    m_scanner.setDialect(dialect);
    while (m_pieces.isEmpty() && readToken(text, true))
        continue;
    return m_pieces.isEmpty() ? std::nullopt : std::optional(m_pieces.takeFirst());
}

// False when there is none, or none that matters.
template <class Unit> bool PieceCutter<Unit>::readToken(Text text, bool last)
{
    if (m_atData || m_atEnd)
        return false;
    SqlToken token;
    if (m_scanner.next(text, last, token) == Scanner::Step::Token) {
        take(text, token);
        return true;
    }
    m_atEnd = last;
    if (last) {
        if (m_end >= 0)
            endAtSemicolon(text);
        endPiece(text, text.size());
    }
    return false;
}

template <class Unit> void PieceCutter<Unit>::drop(Text text, qsizetype count)
{
    m_scanner.drop(text, count);
    for (qsizetype *place : {&m_start, &m_end, &m_next}) {
        if (*place >= 0)
            *place -= count;
    }
}

template <class Unit> void PieceCutter<Unit>::take(Text text, const SqlToken &token)
{
    if (token.kind == TokenKind::Space)
        return;
    const bool isComment = token.kind == TokenKind::Comment && !m_scanner.isUnclosedComment();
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
        endPiece(text, token.start);
        if (token.kind == TokenKind::ClientLine && m_isPostgres) {
            const Text line = trimmedEnd(text.substr(token.start, token.length));
            m_pieces << SqlPiece{PieceKind::ClientCommand, token.start, qsizetype(line.size())};
        }
        return;
    }
    if (m_start < 0)
        m_start = token.start;
    m_hasCode |= !isComment;
    if (m_scanner.ending() == Scanner::Ending::Behind)
        m_end = token.start + token.length;
}

template <class Unit> void PieceCutter<Unit>::endAtSemicolon(Text text)
{
    endPiece(text, m_end);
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
        m_pieces << SqlPiece{kind, m_start, qsizetype(piece.size())};
    }
    m_start = -1;
    m_hasCode = false;
}

QList<SqlPiece> splitScript(const Dialect &dialect, QStringView script)
{
    return PieceCutter<char16_t>(dialect).read({script.utf16(), size_t(script.size())}, true);
}

SqlScriptReader::SqlScriptReader(const Dialect &dialect, QStringView script)
    : m_cutter(std::make_unique<PieceCutter<char16_t>>(dialect))
    , m_script(script)
{ }

SqlScriptReader::~SqlScriptReader() = default;

std::optional<SqlPiece> SqlScriptReader::next(const Dialect &dialect)
{
    return m_cutter->next({m_script.utf16(), size_t(m_script.size())}, dialect);
}

SqlScriptSplitter::SqlScriptSplitter(const Dialect &dialect)
    : m_cutter(std::make_unique<PieceCutter<char>>(dialect))
{ }

SqlScriptSplitter::~SqlScriptSplitter() = default;

QList<SqlPiece> SqlScriptSplitter::split(QByteArrayView chunk, bool last)
{
    if (m_cutter->atData())
        return {};
    const qsizetype finished = m_cutter->finished();
    m_cutter->drop(m_buffer, finished);
    m_buffer.erase(0, finished);
    m_bufferStart += finished;
    m_buffer.append(chunk.data(), chunk.size());

    QList<SqlPiece> pieces = m_cutter->read(m_buffer, last);
    for (SqlPiece &piece : pieces)
        piece.start += m_bufferStart;
    return pieces;
}

QByteArrayView SqlScriptSplitter::text(const SqlPiece &piece) const
{
    return QByteArrayView(m_buffer).sliced(piece.start - m_bufferStart, piece.length);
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
