/*
 * Turns a key into text in two steps: it finds an entry in the tables of the active language or of
 * English, then fills in the placeholders. The JSON files of the modules are merged into one table
 * per language, which is read at the first request and kept under a mutex, so that translators
 * share it.
 */
#include "ui/translator.h"

#include "ui/settings_notifier.h"

#include <QDir>
#include <QFile>
#include <QJsonDocument>
#include <QJsonObject>
#include <QLoggingCategory>

#include <map>
#include <mutex>

using namespace Qt::StringLiterals;

Q_LOGGING_CATEGORY(translatorLog, "korvel.translator")

static Translator::Table readTables(const QString &languageCode)
{
    Translator::Table all;
    const QDir modules(u":/qt/qml/Korvel"_s);
    for (const QString &module : modules.entryList(QDir::Dirs)) {
        QFile file(modules.filePath(u"%1/translations/%2.json"_s.arg(module, languageCode)));
        if (!file.open(QIODevice::ReadOnly))
            continue;
        const QJsonObject texts = QJsonDocument::fromJson(file.readAll()).object();
        // Where two modules use the same key, the module listed later wins.
        for (auto text = texts.begin(); text != texts.end(); ++text)
            all.insert(text.key(), text->toString());
    }
    return all;
}

const Translator::Table &Translator::table(const QString &languageCode)
{
    static std::mutex mutex;
    static std::map<QString, Table> tables;
    const std::lock_guard lock(mutex); // whoever comes second waits for the one that is being read
    // The nodes of a std::map do not move, so references handed out stay valid when other
    // languages are added.
    const auto [table, isNew] = tables.try_emplace(languageCode);
    if (isNew)
        table->second = readTables(languageCode);
    return table->second;
}

Translator::Translator(const SettingsNotifier &settings, QObject *parent)
    : QObject(parent)
    , m_languageCode(settings.language())
{
    // The signal also comes for other settings, so the code is compared. It is stored before
    // languageChanged, so that listeners who translate at once get the new language.
    connect(&settings, &SettingsNotifier::changed, this, [this, &settings] {
        if (m_languageCode == settings.language())
            return;
        m_languageCode = settings.language();
        Q_EMIT languageChanged();
    });
}

// One pass: a value that itself looks like a placeholder stays as it is.
static QString filled(const QString &text, const QVariantMap &values)
{
    QString result;
    qsizetype done = 0;
    for (qsizetype open = text.indexOf(u'{'); open >= 0; open = text.indexOf(u'{', open + 1)) {
        const qsizetype close = text.indexOf(u'}', open);
        const auto value = values.constFind(text.mid(open + 1, close - open - 1));
        // An unknown name is left standing and the search goes on one character later: "{{n}" with
        // n = 2 gives "{2".
        if (close < 0 || value == values.cend())
            continue;
        result += QStringView(text).mid(done, open - done);
        result += value->toString();
        done = close + 1;
        open = close;
    }
    result += QStringView(text).mid(done);
    return result;
}

QString Translator::translate(const QString &key, const QVariantMap &values) const
{
    const bool isOne = values.value(u"count"_s).toLongLong() == 1;
    for (const QString &language : {m_languageCode, u"en"_s}) {
        const Table &texts = table(language);
        // The singular comes first, but within one language: the plain text of the active language
        // goes before an English singular.
        auto text = isOne ? texts.constFind(key + u"_one"_s) : texts.cend();
        if (text == texts.cend())
            text = texts.constFind(key);
        if (text != texts.cend())
            return filled(*text, values);
    }
    if (!m_reported.contains(key)) {
        m_reported.insert(key);
        qCWarning(translatorLog, "No text for %ls", qUtf16Printable(key));
    }
    return filled(key, values);
}
