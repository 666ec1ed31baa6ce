/*
 * Turns a JSON list and the licence texts it names into packages sorted by name. The paragraphs of
 * an entry are built once, from its notice and its text files, and given to each package that the
 * entry names.
 */
#include "shell/licenses.h"

#include <QFile>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QLoggingCategory>

#include <map>

using namespace Qt::StringLiterals;

Q_LOGGING_CATEGORY(licensesLog, "korvel.licenses")

static constexpr qsizetype spacesPerLevel = 3;
static constexpr qsizetype spacesOfHeading = 10;

// Needs at least one line, and a visible character in the first, which licenseParagraphs()
// ensures. Seven leading spaces give level 7 / 3 = 2; ten or more give a centred heading at level
// 0.
static LicenseParagraph paragraph(const QStringList &lines)
{
    const QString &first = lines.first();
    const auto text = std::ranges::find_if(first, [](QChar letter) { return !letter.isSpace(); });
    const qsizetype spaces = text - first.begin();
    const bool centred = spaces >= spacesOfHeading;
    return {lines.join(u' ').simplified(), centred ? 0 : int(spaces / spacesPerLevel), centred};
}

QList<LicenseParagraph> licenseParagraphs(const QString &text)
{
    QList<LicenseParagraph> paragraphs;
    QStringList lines;
    // The added line break makes sure that an empty line comes last, which closes the final
    // paragraph.
    for (const QString &line : (text + u'\n').split(u'\n')) {
        if (!line.trimmed().isEmpty()) {
            lines.append(line);
        } else if (!lines.isEmpty()) {
            paragraphs.append(paragraph(lines));
            lines.clear();
        }
    }
    return paragraphs;
}

static QByteArray contentOf(const QString &file)
{
    QFile source(file);
    if (!source.open(QIODevice::ReadOnly))
        qCWarning(licensesLog, "Failed to load licenses: %ls: %ls", qUtf16Printable(file),
                  qUtf16Printable(source.errorString()));
    // Empty after a failed open, so the callers go on with nothing to parse.
    return source.readAll();
}

QList<LicensePackage> loadLicenses(const QString &folder)
{
    std::map<QString, LicensePackage> packages;
    const auto entries = QJsonDocument::fromJson(contentOf(folder + "/licenses.json"_L1)).array();
    for (const QJsonValue &entry : entries) {
        QList<LicenseParagraph> paragraphs{{.text = entry[u"notice"].toString()}};
        for (const QJsonValue &text : entry[u"texts"].toArray())
            paragraphs
                += licenseParagraphs(QString::fromUtf8(contentOf(folder + u'/' + text.toString())));
        // A name that a later entry repeats keeps the paragraphs of the first one. The map also
        // does the sorting.
        for (const QJsonValue &name : entry[u"packages"].toArray())
            packages.try_emplace(name.toString(), LicensePackage{name.toString(), paragraphs});
    }
    QList<LicensePackage> sorted;
    for (const auto &[name, package] : packages)
        sorted.append(package);
    return sorted;
}
