#pragma once

#include "sql/lexer.h"
#include "sql/piece_rules.h"

#include <array>

// The one reader of SQL text, below the lexer and the splitter. The text may still grow: a scan
// that needs more of it goes on where it stopped, so that nothing is read twice.
template <class Unit> class SqlScanner
{
public:
    using Text = std::basic_string_view<Unit>;

    enum class Reading {
        Everything, // each token
        Script, // the same, and lines for SQL*Plus, whose words could begin an expression
        Pieces, // what no piece can end or begin with is passed over
    };
    SqlScanner(const Dialect &dialect, Reading reading);

    enum class Step { Token, More, End };
    Step next(Text text, bool last, SqlToken &token);
    // What follows is read by another dialect of the same engine.
    void setDialect(const Dialect &dialect) { m_dialect = dialect; }

    // Nothing before this is needed any more, unless a piece holds it.
    qsizetype unread() const { return m_open == Open::Nothing ? m_position : m_start; }
    // The token just read is a comment that nothing closes: servers refuse it, so it is no mere
    // comment.
    bool isUnclosedComment() const { return m_isUnclosed; }

    // The token just read is the "\" of a command for the client, whatever follows.
    bool isClientMark() const { return m_isClientMark; }

    // What the token just read does to the piece before it.
    enum class Ending {
        None,
        Before, // it ends the piece and is no part of it
        Behind, // it ends the piece, unless ELSE follows, and is its last token
    };
    Ending ending() const { return m_ending; }
    // The client sends a text here, which may hold more than the piece that ends.
    bool endsText() const { return m_endsText; }
    bool readElse() const { return m_readElse; }
    // The piece that the token just read ended, or that is still open, is fed by data.
    bool copiesFromStdin() const { return m_data || m_rules.copiesFromStdin(); }

    // The first `count` units are taken off the text.
    void drop(Text text, qsizetype count);

private:
    enum class Open {
        Nothing,
        Space,
        Word,
        Number,
        Quotes, // up to m_quote
        Escapes, // the same with backslash escapes
        DollarTag,
        Closer, // up to m_closer
        LineComment,
        BlockComment,
        Line, // up to the end of the line
        Lone, // a client line if no code follows on its line
        Whole, // read already
    };

    bool has(Text text, qsizetype count, bool last) const;
    Unit at(Text text, qsizetype offset) const;
    bool isWordUnit(Unit unit) const;
    bool isFirstOnLine(Text text, qsizetype position) const;
    bool isTextPrefix(std::string_view word) const;
    // None when more text must tell.
    std::optional<bool> isAtDelimiter(Text text, bool last) const;

    bool isSqlcmdLine(Text text) const;
    std::optional<bool> isSqlPlusLine(Text text, bool last, std::string_view word) const;

    // They recognise what stands at the position, and find its end; false when more text must
    // tell.
    bool begin(Text text, bool last);
    bool beginQuotes(Text text, bool last);
    bool beginText(Text text, bool last, std::string_view prefix);
    bool beginComment(Text text, bool last);
    void become(Open open, TokenKind kind, qsizetype length);
    void becomeData(Text text);
    bool beginForeignCode(Text text);

    bool finish(Text text, bool last);
    bool finishSpace(Text text, bool last);
    bool finishWord(Text text, bool last);
    bool finishNumber(Text text, bool last);
    bool finishQuotes(Text text, bool last);
    bool finishEscapes(Text text, bool last);
    bool finishDollarTag(Text text, bool last);
    bool finishCloser(Text text, bool last);
    bool finishLineComment(Text text, bool last);
    bool finishBlockComment(Text text, bool last);
    bool finishLine(Text text, bool last);
    bool finishLone(Text text, bool last);

    void judge(Text text);
    void endPiece(Ending ending);
    void readDelimiter(Text line);
    void setDelimiter(const std::basic_string<Unit> &delimiter);
    void lookFor(std::string_view marks);

    Dialect m_dialect;
    bool m_isPostgres;
    bool m_skips;
    bool m_readsSqlPlus;
    std::array<bool, 128> m_matters = {}; // marks at which a skipping scan stops
    PieceRules m_rules;
    std::basic_string<Unit> m_delimiter; // one that a DELIMITER line named
    Unit m_delimiterStart = 0; // its first unit

    qsizetype m_position = 0; // everything before is read
    qsizetype m_start = 0; // of the open token
    qsizetype m_floor = 0; // the end of the last token: what lies behind it was skipped
    qsizetype m_lineStart = 0; // a line begins here although no line break stands before
    qsizetype m_ahead = 0;
    Open m_open = Open::Nothing;
    TokenKind m_kind = TokenKind::Space;
    bool m_isDelimiter = false;
    bool m_isUnclosed = false;
    bool m_isClientMark = false;
    bool m_isForClient = false; // a comment that the server would read as code
    Unit m_quote = 0;
    bool m_doubles = true; // a doubled quote stays inside
    std::basic_string<Unit> m_closer;
    int m_depth = 0;

    bool m_begun = false; // code of a piece was read
    // In an open block, where the client of MySQL takes a DELIMITER line. No routine has one, so
    // the block was none or lacks its end.
    bool m_isBehindSemicolon = false;
    int m_useWords = 0; // of MySQL's "USE shop", which its client ends with the line
    bool m_executable = false; // inside an executable comment
    bool m_data = false; // no SQL follows
    bool m_readElse = false;
    Ending m_ending = Ending::None;
    bool m_endsText = false;
};

extern template class SqlScanner<char16_t>;
extern template class SqlScanner<char>;
