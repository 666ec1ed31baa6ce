#include "import_export/client_command.h"

#include <QRegularExpression>
#include <QStringList>

// The words of a line, without the quotes around and in them.
static QStringList wordsOf(const QString &line)
{
    QStringList words;
    QString word;
    QChar quote;
    bool isWord = false;
    for (qsizetype i = 0; i < line.size(); ++i) {
        const QChar letter = line[i];
        if (!quote.isNull()) {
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
    if (isWord)
        words.append(word);
    return words;
}

// "dbname='we\'ird'", which dumps write for names that are no plain words.
static std::optional<QString> databaseOf(const QString &settings)
{
    static const QRegularExpression form(
        QRegularExpression::anchoredPattern(QStringLiteral("\\s*dbname\\s*=\\s*(?:'((?:[^'\\\\]|"
                                                           "\\\\.)*)'|([^'\\s]+))\\s*")));
    static const QRegularExpression escaped(QStringLiteral("\\\\(.)"));
    const QRegularExpressionMatch match = form.match(settings);
    if (!match.hasMatch())
        return std::nullopt;
    return match.captured(match.hasCaptured(2) ? 2 : 1).replace(escaped, QStringLiteral("\\1"));
}

static ClientCommand connectCommand(QStringList words)
{
    words.removeIf(
        [](const QString &word) { return word.startsWith(QLatin1String("-reuse-previous")); });
    // Another user, host or port is another server's business.
    while (words.size() > 1 && words.last() == QLatin1String("-"))
        words.removeLast();
    if (words.size() > 1)
        return {};
    const QString name = words.value(0);
    if (name.isEmpty() || name == QLatin1String("-"))
        return {ClientCommand::Nothing, {}};
    if (!name.contains(QLatin1Char('=')))
        return name.contains(QLatin1String("://")) ? ClientCommand()
                                                   : ClientCommand{ClientCommand::Connect, name};
    const std::optional<QString> database = databaseOf(name);
    return database ? ClientCommand{ClientCommand::Connect, *database} : ClientCommand();
}

ClientCommand clientCommand(QByteArrayView line)
{
    QStringList words = wordsOf(QString::fromUtf8(line));
    const QString name = words.isEmpty() ? QString() : words.takeFirst();
    if (name == QLatin1String("\\connect") || name == QLatin1String("\\c"))
        return connectCommand(words);
    if (name == QLatin1String("\\encoding")) {
        static const QRegularExpression plain(
            QRegularExpression::anchoredPattern(QStringLiteral("[\\w-]+")));
        return plain.match(words.value(0)).hasMatch()
            ? ClientCommand{ClientCommand::Encoding, words.value(0)}
            : ClientCommand();
    }
    if (name == QLatin1String("\\restrict") || name == QLatin1String("\\unrestrict")
        || name == QLatin1String("\\echo"))
        return {ClientCommand::Nothing, {}};
    if (name == QLatin1String("\\set") && words.value(0) == QLatin1String("ON_ERROR_STOP")) {
        static const QStringList off{QStringLiteral("0"), QStringLiteral("off"),
                                     QStringLiteral("false"), QStringLiteral("no")};
        return {off.contains(words.value(1).toLower()) ? ClientCommand::GoOnAfterError
                                                       : ClientCommand::StopOnError,
                {}};
    }
    return {};
}
