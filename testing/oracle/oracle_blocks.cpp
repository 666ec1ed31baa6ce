/*
 * Reads a block of PL/SQL and runs it in one go, without a syntax tree: each method takes its
 * words from m_code at m_place and acts at once. m_isLive decides whether a statement is carried
 * out or only read past, which is how branches not taken, the ends of blocks and isKnown work. SQL
 * goes out through m_run, and expressions are sent as a SELECT with the variables put in as
 * literals. An error in an answer becomes a Failure, which travels up to the nearest handler or to
 * run; text that is not understood throws Unknown.
 */
#include "oracle_blocks.h"

#include <QRegularExpression>

using namespace Qt::StringLiterals;

static QString codeOf(const QString &text)
{
    // Places found in this text are used to cut from m_text, so each piece has to keep its length.
    // Quoted text becomes a letter that is neither blank nor part of a word, so that no keyword or
    // semicolon is found in it; comments become blanks and are skipped.
    return replacePieces(text, [](QString &result, const QString &piece, bool isCode) {
        const bool isComment = !isCode && (piece[0] == u'-' || piece[0] == u'/');
        result += isCode ? piece.toUpper() : QString(piece.size(), isComment ? u' ' : QChar(1));
    });
}

OracleBlock::OracleBlock(const QString &text, Run run)
    : m_text(text)
    , m_code(codeOf(text))
    , m_run(std::move(run))
{ }

bool OracleBlock::isKnown(const QString &text)
{
    // The block is read to its end with m_isLive off. Nothing is sent then, so the empty Run is
    // not called.
    OracleBlock block(text, {});
    block.m_isLive = false;
    try {
        block.run();
        return true;
    } catch (const Unknown &) {
        return false;
    }
}

OracleAnswer OracleBlock::run()
{
    // Only a Failure becomes an answer; an Unknown goes on to the caller, so a text should pass
    // isKnown first. One object serves for one run, since m_place is not set back.
    try {
        if (take("DECLARE"))
            declarations();
        else
            expect("BEGIN");
        block();
        skipBlanks();
        if (m_place != m_code.size())
            throw Unknown();
        return {.changed = 1};
    } catch (const Failure &failure) {
        const auto line = m_text.first(failure.place).count(QLatin1Char('\n')) + 1;
        return {.error = failure.number,
                .message
                = u"%1\nORA-06512: at line %2"_s.arg(failure.message, QString::number(line))};
    }
}

void OracleBlock::skipBlanks()
{
    while (m_place < m_code.size() && m_code[m_place].isSpace())
        ++m_place;
}

static QRegularExpression formOf(const char *words)
{
    thread_local QHash<QByteArray, QRegularExpression> forms;
    // A new entry has an empty pattern and is built once for each thread. Blanks in the words
    // match any number of blanks, or none, and a word boundary is asked for only beside a letter
    // or digit: END does not match in ENDING, while END ; also finds END;.
    QRegularExpression &known = forms[words];
    if (!known.pattern().isEmpty())
        return known;
    QStringList parts = QString::fromLatin1(words).split(QLatin1Char(' '));
    for (QString &part : parts)
        part = QRegularExpression::escape(part);
    const QString form = parts.join("\\s*"_L1);
    const auto edge = [](QChar letter) { return letter.isLetterOrNumber() ? u"\\b"_s : QString(); };
    known = QRegularExpression(edge(QLatin1Char(words[0])) + form
                               + edge(QLatin1Char(words[strlen(words) - 1])));
    return known;
}

bool OracleBlock::take(const char *words)
{
    skipBlanks();
    // Matches only right at m_place, which moves on just when the words are there. The check of
    // the text is left out, so m_code has to be valid UTF-16.
    const auto match
        = formOf(words).match(m_code, m_place, QRegularExpression::NormalMatch,
                              QRegularExpression::AnchorAtOffsetMatchOption
                                  | QRegularExpression::DontCheckSubjectStringMatchOption);
    if (match.hasMatch())
        m_place = match.capturedEnd();
    return match.hasMatch();
}

void OracleBlock::expect(const char *words)
{
    if (!take(words))
        throw Unknown();
}

QString OracleBlock::takeUntil(const char *words)
{
    skipBlanks();
    const auto match = formOf(words).match(m_code, m_place, QRegularExpression::NormalMatch,
                                           QRegularExpression::DontCheckSubjectStringMatchOption);
    if (!match.hasMatch())
        throw Unknown();
    // Searched in m_code but cut from m_text, so the case and the quoted text are kept: 'a;b';
    // gives 'a;b' and does not end at the first semicolon.
    const QString text = m_text.mid(m_place, match.capturedStart() - m_place).trimmed();
    m_place = match.capturedEnd();
    return text;
}

QString OracleBlock::name()
{
    skipBlanks();
    static const QRegularExpression word(u"[A-Z]\\w*"_s);
    const auto match = word.match(m_code, m_place, QRegularExpression::NormalMatch,
                                  QRegularExpression::AnchorAtOffsetMatchOption);
    if (!match.hasMatch())
        throw Unknown();
    m_place = match.capturedEnd();
    return match.captured();
}

// name TYPE; or name TYPE := value;
void OracleBlock::declarations()
{
    while (!take("BEGIN")) {
        // The failed take has already skipped the blanks, so this is the place of the name and an
        // error gets its line.
        const qsizetype place = m_place;
        const QString variable = name();
        const QString rest = takeUntil(";");
        const qsizetype start = rest.indexOf(":="_L1);
        m_values.insert(variable, start < 0 ? QVariant() : value(rest.mid(start + 2), place));
    }
}

// Behind its BEGIN.
void OracleBlock::block()
{
    // The statements are first read without effect, to learn where they end. Only then do they
    // run, from the start again. When one fails, the reading goes on at that end, where EXCEPTION
    // or END stands, and not in the middle of the failed statement.
    const qsizetype start = m_place;
    const bool wasLive = std::exchange(m_isLive, false);
    statements();
    const qsizetype end = m_place;
    m_isLive = wasLive;
    std::optional<Failure> failure;
    if (m_isLive) {
        m_place = start;
        try {
            statements();
        } catch (const Failure &thrown) {
            failure = thrown;
            m_isLive = true;
            m_place = end;
        }
    }
    if (take("EXCEPTION"))
        handlers(failure);
    else if (failure)
        throw Failure(*failure);
    expect("END ;");
}

bool OracleBlock::isAtEnd()
{
    // Only looks ahead: the word is left for the caller, who knows which end it expects.
    const qsizetype place = m_place;
    const bool isEnd = take("END") || take("EXCEPTION") || take("ELSE") || take("WHEN");
    m_place = place;
    return isEnd;
}

void OracleBlock::statements()
{
    while (!isAtEnd())
        statement();
}

void OracleBlock::statement()
{
    skipBlanks();
    // Keywords are tried before the assignment at the bottom, as name would take them for
    // variables. Each branch reads its whole statement even when it is not live, so that m_place
    // comes out behind it.
    const qsizetype place = m_place;
    if (take("BEGIN"))
        return block();
    if (take("FOR"))
        return loop();
    if (take("IF"))
        return condition();
    if (take("NULL ;"))
        return;
    if (take("RAISE ;")) {
        if (m_isLive && m_handled)
            throw Failure(*m_handled);
        return;
    }
    if (take("RAISE_APPLICATION_ERROR (")) {
        const QString number = takeUntil(",");
        const QString message = takeUntil(") ;");
        // A Failure holds the number without its minus: -20001 is kept as 20001, and SQLCODE puts
        // the minus back.
        if (m_isLive)
            throw Failure{-value(number, place).toInt(), value(message, place).toString(), place};
        return;
    }
    if (take("EXECUTE IMMEDIATE")) {
        const QString text = takeUntil(";");
        if (m_isLive)
            send(value(text, place).toString(), place);
        return;
    }
    if (take("DBMS_APPLICATION_INFO.SET_CLIENT_INFO (")) {
        const QString text = takeUntil(") ;");
        if (m_isLive)
            m_run(u"SELECT SET_CLIENT_INFO(%1)"_s.arg(withValues(text)));
        return;
    }
    if (take("DBMS_METADATA.SET_TRANSFORM_PARAM (")) {
        takeUntil(") ;");
        return;
    }
    for (const char *verb : {"INSERT", "UPDATE", "DELETE"}) {
        if (!take(verb))
            continue;
        // Back to the verb, which belongs to the SQL that is sent. The count of changed rows is
        // kept for SQL%ROWCOUNT.
        m_place = place;
        const QString sql = takeUntil(";");
        if (m_isLive)
            m_changed = send(sql, place).changed;
        return;
    }
    const QString variable = name();
    expect(":=");
    const QString expression = takeUntil(";");
    // Asked also when the statement is only read, so isKnown turns down a variable that was not
    // declared.
    if (!m_values.contains(variable))
        throw Unknown();
    if (m_isLive)
        m_values[variable] = value(expression, place);
}

// FOR k IN (query) LOOP ... END LOOP;
void OracleBlock::loop()
{
    const qsizetype place = m_place;
    const QString variable = name();
    expect("IN (");
    const QString query = takeUntil(") LOOP");
    const qsizetype start = m_place;
    const bool wasLive = m_isLive;
    const OracleAnswer rows = wasLive ? send(query, place) : OracleAnswer();
    for (const QVariantList &row : rows.rows) {
        // The columns of the row become variables such as K.NAME, in capitals like the code that
        // withValues searches.
        for (qsizetype i = 0; i < row.size(); ++i)
            m_values.insert(variable + QLatin1Char('.') + rows.columns[i].name.toUpper(), row[i]);
        m_place = start;
        statements();
    }
    // Read once more without effect, which brings m_place behind the body even when the query gave
    // no rows.
    m_place = start;
    m_isLive = false;
    statements();
    m_isLive = wasLive;
    expect("END LOOP ;");
}

// IF ... THEN ... ELSE ... END IF;
void OracleBlock::condition()
{
    const qsizetype place = m_place;
    const QString wanted = takeUntil("THEN");
    const bool wasLive = m_isLive;
    // A condition that is null falls to the ELSE of the CASE and counts as not met. Both branches
    // are read, and at most one of them is live.
    const bool holds
        = wasLive && value(u"CASE WHEN %1 THEN 1 ELSE 0 END"_s.arg(wanted), place).toBool();
    m_isLive = wasLive && holds;
    statements();
    if (take("ELSE")) {
        m_isLive = wasLive && !holds;
        statements();
    }
    m_isLive = wasLive;
    expect("END IF ;");
}

// WHEN DUP_VAL_ON_INDEX THEN ...; WHEN OTHERS THEN ...;
void OracleBlock::handlers(const std::optional<Failure> &failure)
{
    const bool wasLive = m_isLive;
    bool isHandled = !failure;
    while (take("WHEN")) {
        const QString kind = takeUntil("THEN").toUpper();
        if (kind != "OTHERS"_L1 && kind != "DUP_VAL_ON_INDEX"_L1)
            throw Unknown();
        // Only the first handler that fits is live. With no failure isHandled is true from the
        // start, so the failure is not looked into. Number 1 is the error for a duplicate key.
        const bool takesIt = !isHandled && (kind == "OTHERS"_L1 || failure->number == 1);
        isHandled = isHandled || takesIt;
        m_isLive = wasLive && takesIt;
        // RAISE, SQLCODE and SQLERRM in the handler refer to this failure; the one of an outer
        // handler comes back behind it.
        const auto outer = std::exchange(m_handled, failure);
        statements();
        m_handled = outer;
    }
    m_isLive = wasLive;
    if (!isHandled)
        throw Failure(*failure);
}

static QString literalOf(const QVariant &value)
{
    if (value.isNull())
        return u"NULL"_s;
    if (value.typeId() != QMetaType::QString)
        return value.toString();
    return QLatin1Char('\'') + value.toString().replace(QLatin1Char('\''), "''"_L1)
        + QLatin1Char('\'');
}

QString OracleBlock::withValues(const QString &expression) const
{
    return replacePieces(expression, [this](QString &result, const QString &piece, bool isCode) {
        if (!isCode) {
            result += piece;
            return;
        }
        QString code = piece.toUpper();
        code.replace("SQL%ROWCOUNT"_L1, QString::number(m_changed));
        if (m_handled) {
            code.replace("SQLCODE"_L1, QString::number(-m_handled->number));
            code.replace("SQLERRM"_L1,
                         literalOf(u"ORA-%1: %2"_s.arg(QString::number(m_handled->number),
                                                       m_handled->message)));
        }
        // SQLite has these two functions under other names.
        code.replace("SUBSTRB"_L1, "SUBSTR"_L1);
        code.replace("CHR("_L1, "CHAR("_L1);
        for (auto one = m_values.cbegin(); one != m_values.cend(); ++one) {
            // A name is not replaced inside a longer word or beside a dot or quote: N stays as it
            // is in N1 and in K.N.
            const QRegularExpression word(
                u"(?<![\\w.'])%1(?![\\w.'])"_s.arg(QRegularExpression::escape(one.key())));
            QString literal = literalOf(one.value());
            code.replace(word, literal.replace(QLatin1Char('\\'), "\\\\"_L1));
        }
        result += code;
    });
}

QVariant OracleBlock::value(const QString &expression, qsizetype place)
{
    if (!m_isLive)
        return {};
    // A missing text is an empty one here.
    const QString text = withValues(expression).replace("NULL ||"_L1, "'' ||"_L1);
    const OracleAnswer answer = send(u"SELECT %1 FROM dual"_s.arg(text), place);
    // No row gives a null value.
    return answer.rows.value(0).value(0);
}

OracleAnswer OracleBlock::send(const QString &sql, qsizetype place)
{
    const OracleAnswer answer = m_run(sql);
    // From here on an error is an exception, with the place of the statement for its line number.
    if (answer.error != 0)
        throw Failure{answer.error, answer.message, place};
    return answer;
}
