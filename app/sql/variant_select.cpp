#include "sql/variant_select.h"

#include "sql/code_reader.h"

using namespace Qt::StringLiterals;

// The text has all digits that the value has: dates in the order of ours, and numbers behind the
// point too.
QString variantAsText(const QString &name)
{
    return u"CONVERT(nvarchar(max), %1, "
           "CASE CAST(SQL_VARIANT_PROPERTY(%1, 'BaseType') AS nvarchar(128)) "
           "WHEN 'binary' THEN 1 WHEN 'varbinary' THEN 1 "
           "WHEN 'float' THEN 2 WHEN 'real' THEN 2 "
           "WHEN 'money' THEN 2 WHEN 'smallmoney' THEN 2 ELSE 121 END) AS %1"_s.arg(name);
}

namespace {
// Where the parts of a statement begin that reads by one SELECT.
struct SelectParts
{
    explicit SelectParts(QStringView text);

    qsizetype select = -1; // behind the tables of its WITH
    qsizetype end = 0;
    qsizetype options = -1; // of the whole statement
    bool hasWith = false;
    bool isOrdered = false; // without a TOP or OFFSET, which an inner SELECT needs for that
    bool isOneSelect = true;
};
} // namespace

SelectParts::SelectParts(QStringView text)
{
    CodeReader<char16_t> code({EngineId::SqlServer}, unitsOf(text));
    int depth = 0;
    bool hasTop = false;
    bool hasEnded = false;
    while (code.next()) {
        isOneSelect = isOneSelect && !hasEnded;
        depth += code.isMark('(') ? 1 : code.isMark(')') ? -1 : 0;
        const std::string_view word = code.keyword();
        if (depth == 0 && code.isMark(';')) {
            hasEnded = true;
            continue;
        }
        if (depth == 0 && select < 0) {
            hasWith = hasWith || word == "WITH";
            if (word == "SELECT")
                select = code.start();
        } else if (depth == 0) {
            hasTop = hasTop || word == "TOP";
            isOrdered = (isOrdered || word == "ORDER") && word != "OFFSET";
            isOneSelect = isOneSelect && word != "FOR";
            if (word == "OPTION")
                options = code.start();
        }
        end = code.end();
    }
    isOrdered = isOrdered && !hasTop;
    isOneSelect = isOneSelect && select >= 0;
}

QString selectVariantsAsTexts(QStringView select, const QList<bool> &areVariants)
{
    const SelectParts parts(select);
    if (!parts.isOneSelect)
        return {};
    QStringList names;
    QStringList shown;
    for (const bool isVariant : areVariants) {
        const QString name = u"c%1"_s.arg(names.size() + 1);
        names.append(name);
        shown.append(isVariant ? variantAsText(name) : name);
    }
    const qsizetype end = parts.options < 0 ? parts.end : parts.options;
    // The lines stay where they are, since errors are told by them.
    return u"%1%2 korvel_rows (%3) AS (%4%5\n) SELECT %6 FROM korvel_rows %7"_s.arg(
        select.first(parts.select), parts.hasWith ? u","_s : u"WITH"_s, names.join(", "_L1),
        select.sliced(parts.select, end - parts.select),
        parts.isOrdered ? u"\nOFFSET 0 ROWS"_s : QString(), shown.join(", "_L1),
        select.sliced(end, parts.end - end));
}
