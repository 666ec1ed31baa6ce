/*
 * Understands the lines in a dump that are meant for a command line client and not for the server.
 * clientCommand() splits a line into words, and the first one decides what the others mean. Lines
 * to connect take a path of their own, which finds the database in a plain name or in a dbname
 * setting. A ClientCommand made without values is the answer for what none of the branches
 * accepts. isMySqlCommand() stands apart and only looks a word up.
 */
#include "import_export/client_command.h"

#include "sql/keyword.h"

#include <QRegularExpression>
#include <QStringList>

using namespace Qt::StringLiterals;

// The words of a line, without the quotes around and in them.
static QStringList wordsOf(const QString &line)
{
    QStringList words;
    QString word;
    QChar quote;
    // Kept apart from the text of the word, so that a pair of quotes with nothing in it still
    // gives an empty word.
    bool isWord = false;
    for (qsizetype i = 0; i < line.size(); ++i) {
        const QChar letter = line[i];
        if (!quote.isNull()) {
            // A doubled quote stands for one: 'it''s' gives it's, and the second is skipped below.
            // Quotes do not end a word, so a"b c"d gives ab cd.
            const bool isDoubled = letter == quote && i + 1 < line.size() && line[i + 1] == quote;
            if (letter != quote || isDoubled)
                word += letter;
            else
                quote = QChar();
            i += isDoubled ? 1 : 0;
        } else if (letter == QLatin1Char('"') || letter == QLatin1Char('\'')) {
            quote = letter;
            isWord = true;
        } else if (letter.isSpace()) {
            if (isWord)
                words.append(std::exchange(word, {}));
            isWord = false;
        } else {
            word += letter;
            isWord = true;
        }
    }
    // Takes the last word, which no space has ended, even if its quote is still open.
    if (isWord)
        words.append(word);
    return words;
}

// "dbname='we\'ird'", which dumps write for names that are no plain words.
static std::optional<QString> databaseOf(const QString &settings)
{
    // The whole text has to be this one setting: a host or user beside it makes the match fail.
    // The first group holds a quoted name, the second a bare one.
    static const QRegularExpression form(
        QRegularExpression::anchoredPattern(u"\\s*dbname\\s*=\\s*(?:'((?:[^'\\\\]|"
                                            "\\\\.)*)'|([^'\\s]+))\\s*"_s));
    static const QRegularExpression escaped(u"\\\\(.)"_s);
    const QRegularExpressionMatch match = form.match(settings);
    if (!match.hasMatch())
        return std::nullopt;
    // Drops the backslash and keeps the letter after it: we\'ird becomes we'ird.
    return match.captured(match.hasCaptured(2) ? 2 : 1).replace(escaped, u"\\1"_s);
}

static ClientCommand connectCommand(QStringList words)
{
    words.removeIf([](const QString &word) { return word.startsWith("-reuse-previous"_L1); });
    // Another user, host or port is another server's business.
    while (words.size() > 1 && words.last() == "-"_L1)
        words.removeLast();
    // "sales - - -" has shrunk to "sales" by now, while "sales bob" still has two words and is not
    // accepted. A lone "-" is left for the test below.
    if (words.size() > 1)
        return {};
    const QString name = words.value(0);
    // No name, or a "-" in its place, means the current database, so there is nothing to change.
    if (name.isEmpty() || name == "-"_L1)
        return {ClientCommand::Nothing, {}};
    // An address with "=" in it goes on to databaseOf(), which finds no lone dbname there and so
    // turns it down as well.
    if (!name.contains(QLatin1Char('=')))
        return name.contains("://"_L1) ? ClientCommand()
                                       : ClientCommand{ClientCommand::Connect, name};
    const std::optional<QString> database = databaseOf(name);
    return database ? ClientCommand{ClientCommand::Connect, *database} : ClientCommand();
}

ClientCommand clientCommand(QByteArrayView line)
{
    QStringList words = wordsOf(QString::fromUtf8(line));
    const QString name = words.isEmpty() ? QString() : words.takeFirst();
    if (name == "\\connect"_L1 || name == "\\c"_L1)
        return connectCommand(words);
    if (name == "\\encoding"_L1) {
        static const QRegularExpression plain(QRegularExpression::anchoredPattern(u"[\\w-]+"_s));
        // A missing name is an empty string here, which the pattern refuses; "ISO-8859-1" passes.
        return plain.match(words.value(0)).hasMatch()
            ? ClientCommand{ClientCommand::Encoding, words.value(0)}
            : ClientCommand();
    }
    if (name == "\\restrict"_L1 || name == "\\unrestrict"_L1 || name == "\\echo"_L1)
        return {ClientCommand::Nothing, {}};
    if (name == "\\set"_L1 && words.value(0) == "ON_ERROR_STOP"_L1) {
        static const QStringList off{u"0"_s, u"off"_s, u"false"_s, u"no"_s};
        // A missing value is none of these words, so the setting without one means to stop, as
        // does "on" or "1".
        return {off.contains(words.value(1).toLower()) ? ClientCommand::GoOnAfterError
                                                       : ClientCommand::StopOnError,
                {}};
    }
    return {};
}

bool isMySqlCommand(std::string_view word)
{
    // Long names only. USE and DELIMITER are words of that client too, but get false here.
    return isOneOf(word,
                   {"CHARSET", "CLEAR",           "CONNECT",   "EDIT",   "EGO",    "EXIT",   "GO",
                    "NOPAGER", "NOTEE",           "NOWARNING", "PAGER",  "PRINT",  "PROMPT", "QUIT",
                    "REHASH",  "RESETCONNECTION", "SANDBOX",   "SOURCE", "STATUS", "SYSTEM", "TEE",
                    "WARNINGS"});
}
