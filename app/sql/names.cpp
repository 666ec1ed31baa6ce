/*
 * Writes names into SQL in the quotes of the dialect's engine and reads them back out of quotes.
 * The list, the schema and the single name share one quoting routine, so an engine's rule stands
 * in one place. The limited SELECT quotes nothing itself: its columns and table must arrive ready
 * to use.
 */
#include "sql/names.h"

#include <QStringBuilder>

using namespace Qt::StringLiterals;

// Only the closing quote is doubled: a]b becomes [a]]b], while a "[" inside stays single.
static QString quoted(QStringView name, QChar open, QChar close)
{
    QString text;
    text.reserve(name.size() + 2);
    text += open;
    for (const QChar letter : name) {
        if (letter == close)
            text += close;
        text += letter;
    }
    text += close;
    return text;
}

QString quoteIdentifier(const Dialect &dialect, QStringView name)
{
    if (isMySqlType(dialect))
        return quoted(name, u'`', u'`');
    if (isSqlServerType(dialect))
        return quoted(name, u'[', u']');
    return quoted(name, u'"', u'"');
}

QString quoteIdentifiers(const Dialect &dialect, const QStringList &names)
{
    QStringList quoted;
    for (const QString &name : names)
        quoted.append(quoteIdentifier(dialect, name));
    return quoted.join(u", ");
}

QString unquotedName(QStringView written)
{
    const QChar opening = written.isEmpty() ? QChar() : written.front();
    if (written.size() < 2
        || (opening != u'"' && opening != u'`' && opening != u'[' && opening != u'\''))
        return written.toString();
    const QChar closing = opening == u'[' ? QChar(u']') : opening;
    // Takes off the outer quotes first, then halves the doubled ones inside: [a]]b] gives a]b.
    return written.sliced(1).chopped(1).toString().replace(QString(2, closing), closing);
}

QString qualifyName(const Dialect &dialect, QStringView schema, QStringView name)
{
    if (isSqliteType(dialect) || schema.isEmpty())
        return quoteIdentifier(dialect, name);
    return quoteIdentifier(dialect, schema) % u'.' % quoteIdentifier(dialect, name);
}

QString buildLimitedSelect(const Dialect &dialect, QStringView columns, qint64 limit,
                           QStringView table, bool distinct)
{
    const QString select = distinct ? u"SELECT DISTINCT "_s : u"SELECT "_s;
    const QString count = QString::number(limit);
    if (isOracleType(dialect))
        return select % columns % u" FROM " % table % u" FETCH FIRST " % count % u" ROWS ONLY";
    // TOP stands behind DISTINCT and before the columns: SELECT DISTINCT TOP 5 a FROM t.
    if (isSqlServerType(dialect))
        return select % u"TOP " % count % u' ' % columns % u" FROM " % table;
    return select % columns % u" FROM " % table % u" LIMIT " % count;
}

QString commentLine(QStringView text)
{
    QString line = u"-- "_s % text;
    for (QChar &letter : line) {
        const char16_t code = letter.unicode();
        // A break left in the text would end the comment and turn the rest into SQL.
        const bool breaksLine
            = (code >= 0x0A && code <= 0x0D) || code == 0x85 || code == 0x2028 || code == 0x2029;
        if (breaksLine)
            letter = u' ';
    }
    return line;
}

QString baseTypeName(QStringView type)
{
    const qsizetype bracket = type.indexOf(u'(');
    // Trimming matters for "decimal (10,2)", which gives "decimal" without the space.
    return bracket < 0 ? type.toString() : type.first(bracket).trimmed().toString();
}
