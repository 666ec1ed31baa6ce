/*
 * Answers preferences from memory and merges the changed ones into a JSON file. The constructor
 * reads the file once; after that value() and setValue() touch memory alone, and setValue() notes
 * each name in m_changed. save() reads the file anew and lays the noted names over it. When it
 * fails, the names stay noted, so that the next call tries them again.
 */
#include "platform/desktop/json_preferences.h"

#include "platform/whole_file.h"

#include <QDateTime>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QJsonArray>
#include <QJsonDocument>
#include <QLoggingCategory>

using namespace Qt::StringLiterals;

Q_LOGGING_CATEGORY(preferencesLog, "korvel.preferences")

JsonPreferences::JsonPreferences(const QString &file)
    : m_file(file)
{
    // A file that cannot be read is only logged, and the program starts without values. save()
    // reads again and gives up on such an error before it writes.
    const Content content = read();
    if (!content.error.isEmpty())
        qCWarning(preferencesLog, "%ls", qUtf16Printable(content.error));
    m_values = content.values;
}

QVariant JsonPreferences::value(const QString &name) const
{
    const QJsonValue value = m_values.value(name);
    // toVariant() would make a whole number an integer and 3.5 a double; this way every number has
    // one type.
    if (value.isDouble())
        return value.toDouble();
    if (!value.isArray())
        return value.isUndefined() ? QVariant() : value.toVariant();
    const QVariantList list = value.toArray().toVariantList();
    // An empty list passes as well and becomes an empty QStringList; one text beside a number
    // stays a QVariantList.
    const bool allTexts = std::ranges::all_of(
        list, [](const QVariant &item) { return item.typeId() == QMetaType::QString; });
    return allTexts ? QVariant(QVariant(list).toStringList()) : QVariant(list);
}

void JsonPreferences::setValue(const QString &name, const QVariant &value)
{
    if (value.isValid())
        m_values.insert(name, QJsonValue::fromVariant(value));
    else
        m_values.remove(name);
    m_changed.insert(name);
}

// Out of the way, but never lost: a user may still want to read it.
static bool setAside(const QString &file)
{
    // QFile::rename() does not overwrite, so the milliseconds keep the names of two damaged files
    // apart.
    const QString stamp = QDateTime::currentDateTimeUtc().toString(u"yyyyMMddTHHmmsszzz"_s);
    const QString name = u"%1.damaged-%2"_s.arg(file, stamp);
    if (!QFile::rename(file, name))
        return false;
    qCWarning(preferencesLog, "The preferences were damaged and are kept as %ls",
              qUtf16Printable(name));
    return true;
}

JsonPreferences::Content JsonPreferences::read() const
{
    // exists() follows a link. One whose target is missing must not count as lost, and fails to
    // open below instead.
    const QFileInfo info(m_file);
    if (!info.exists() && !info.isSymLink())
        return {.isLost = true};
    QFile source(m_file);
    if (!source.open(QIODevice::ReadOnly))
        return {.error = u"%1 cannot be read: %2"_s.arg(m_file, source.errorString())};
    const QByteArray text = source.readAll();
    // Without this check a text that was cut short by a read error would look damaged and be set
    // aside.
    if (source.error() != QFileDevice::NoError)
        return {.error = u"%1 cannot be read: %2"_s.arg(m_file, source.errorString())};
    source.close();
    const QJsonDocument document = QJsonDocument::fromJson(text);
    if (document.isObject())
        return {.values = document.object()};
    if (!setAside(m_file))
        return {.error = u"%1 is damaged and cannot be set aside"_s.arg(m_file)};
    return {.isLost = true};
}

QString JsonPreferences::save()
{
    if (m_changed.isEmpty())
        return {};
    const QString folder = QFileInfo(m_file).path();
    if (!QDir().mkpath(folder))
        return u"%1 cannot be created"_s.arg(folder);
    Content content = read();
    if (!content.error.isEmpty())
        return content.error;
    if (content.isLost)
        content.values = m_values; // what this program last knew is better than nothing
    // A noted name that m_values no longer has was removed by setValue(), so it leaves the file,
    // too.
    for (const QString &name : std::as_const(m_changed)) {
        if (m_values.contains(name))
            content.values.insert(name, m_values.value(name));
        else
            content.values.remove(name);
    }
    QSaveFile target(m_file);
    if (!target.open(QIODevice::WriteOnly))
        return u"%1 cannot be written: %2"_s.arg(m_file, target.errorString());
    target.write(QJsonDocument(content.values).toJson());
    if (!commitWhole(target))
        return u"%1 cannot be written: %2"_s.arg(m_file, target.errorString());
    m_changed.clear();
    return {};
}
