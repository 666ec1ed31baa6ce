/*
 * Reads KEY=VALUE lines into a hash and answers lookups from it. load() drops the old content
 * before it opens the file, so that after a failure nothing counts as loaded and value() throws.
 * hasBackend() therefore asks isLoaded() before it looks anything up.
 */
#include "platform/app_environment.h"

#include <QFile>

#include <stdexcept>

using namespace Qt::StringLiterals;

static QString withoutQuotes(const QString &text)
{
    const bool quoted = text.size() >= 2 && text.front() == text.back()
        && (text.front() == u'"' || text.front() == u'\'');
    return quoted ? text.mid(1, text.size() - 2) : text;
}

QString AppEnvironment::load(const QString &file)
{
    m_values.reset();
    QFile source(file);
    if (!source.open(QIODevice::ReadOnly))
        return source.errorString();
    QHash<QString, QString> values;
    for (const QString &line : QString::fromUtf8(source.readAll()).split(u'\n')) {
        // Only the first sign splits: A=b=c gives A the value b=c. A line without one gives -1
        // here and is dropped below.
        const qsizetype equals = line.indexOf(u'=');
        const QString key = line.left(equals).trimmed();
        if (equals > 0 && !key.isEmpty() && !key.startsWith(u'#'))
            values.insert(key, withoutQuotes(line.mid(equals + 1).trimmed()));
    }
    if (values.isEmpty())
        return u"it holds no values"_s;
    m_values = std::move(values);
    return {};
}

std::optional<QString> AppEnvironment::value(const QString &key) const
{
    if (!m_values)
        throw std::logic_error("The environment file is not loaded");
    const QByteArray variable = "KORVEL_" + key.toLatin1();
    // A variable that is set but empty still hides the value of the file; for BACKEND_URL that
    // makes hasBackend() false.
    if (qEnvironmentVariableIsSet(variable.constData()))
        return qEnvironmentVariable(variable.constData());
    const auto place = m_values->constFind(key);
    return place == m_values->cend() ? std::nullopt : std::optional(*place);
}

bool AppEnvironment::hasBackend() const
{
    const auto isSet = [this](const char *key) {
        return !value(QString::fromLatin1(key)).value_or(QString()).isEmpty();
    };
    return isLoaded() && isSet("BACKEND_URL") && isSet("BACKEND_KEY");
}
