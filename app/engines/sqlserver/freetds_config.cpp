/*
 * Keeps one configuration file in a temporary folder and gives a server's host a section in it
 * while connects to that host are under way. A Section builds its text, waits until no different
 * text stands under the same name, counts itself in and, as the first user, writes the whole file.
 * Its destructor counts itself out and wakes those that wait. The process shares one object, and a
 * Section holds the mutex while it calls textOf() and write(), which take no lock themselves.
 */
#include "engines/sqlserver/freetds_config.h"

#include "platform/whole_file.h"

#include <QDir>

#include <stdexcept>

using namespace Qt::StringLiterals;

// DB-Library cuts lines at 255 bytes.
static constexpr qsizetype longestValue = 200;

// A "#" or ";" would end the value, "]" the section's name, and two blanks would become one.
static bool fitsIntoLine(const QByteArray &value)
{
    return !value.isEmpty() && value.size() <= longestValue
        && std::none_of(value.begin(), value.end(), [](char letter) {
               // The cast lets UTF-8 bytes above 127 pass, which a signed char would put below the
               // blank.
               return quint8(letter) <= ' ' || letter == 127 || strchr("#;[]=", letter);
           });
}

void FreeTdsConfig::check(const Server &server)
{
    for (const QString &host : {server.host, server.address.host}) {
        if (!fitsIntoLine(host.toUtf8())) {
            throw std::runtime_error("The host name \"" + host.simplified().toStdString()
                                     + "\" is not valid.");
        }
    }
}

// The folder of the system may have a name that the file cannot hold.
static QString folderTemplate()
{
    const QString usual = QDir::tempPath();
    return (fitsIntoLine(QFile::encodeName(usual)) ? usual : u"/tmp"_s) + u"/korvel-XXXXXX"_s;
}

FreeTdsConfig::FreeTdsConfig()
    : m_folder(folderTemplate())
{ }

FreeTdsConfig &FreeTdsConfig::instance()
{
    // Made on first use, which C++ guards against two threads at once.
    static FreeTdsConfig config;
    return config;
}

QByteArray FreeTdsConfig::path()
{
    return QFile::encodeName(instance().m_folder.filePath(u"freetds.conf"_s));
}

static void writeOrThrow(const QString &path, const QByteArray &content)
{
    if (const QString error = writePrivateFile(path, content); !error.isEmpty())
        throw std::runtime_error("Cannot write " + path.toStdString() + ": " + error.toStdString());
}

QByteArray FreeTdsConfig::textOf(const Server &server)
{
    // Without a language the login's own holds.
    QByteArray text = "\ttds version = 7.4\n\tclient charset = UTF-8\n\tlanguage =\n\thost = "
        + server.address.host.toUtf8() + "\n\tport = " + QByteArray::number(server.address.port)
        + "\n\tencryption = " + server.encryption + '\n';
    if (server.authorities.isEmpty())
        return text;
    // The same authorities need one file only, and a path of the user's may be too long.
    const QString path
        = m_folder.filePath(QString::number(qHash(server.authorities), 16) + u".pem"_s);
    writeOrThrow(path, server.authorities);
    return text + "\tca file = " + QFile::encodeName(path)
        + "\n\tcheck certificate hostname = " + (server.checksName ? "yes" : "no") + '\n';
}

void FreeTdsConfig::write() const
{
    QByteArray text;
    for (const auto &[name, entry] : m_entries)
        text += '[' + name + "]\n" + entry.text;
    writeOrThrow(m_folder.filePath(u"freetds.conf"_s), text);
}

FreeTdsConfig::Section::Section(const Server &server)
    : m_name(server.host.toLower().toUtf8())
{
    FreeTdsConfig &config = instance();
    std::unique_lock lock(config.m_mutex);
    const QByteArray text = config.textOf(server);
    // The wait lets go of the mutex. With "db" in use for port 1433, another Section for 1433 goes
    // on at once, while one for 1434 waits until the entry is gone.
    config.m_changed.wait(lock, [&] {
        const auto found = config.m_entries.find(m_name);
        return found == config.m_entries.end() || found->second.text == text;
    });
    Entry &entry = config.m_entries[m_name];
    entry.text = text;
    // A later user has the same text, which the file already holds.
    if (++entry.users > 1)
        return;
    try {
        config.write();
    } catch (...) {
        // No destructor runs after a constructor that throws, so the entry must go here, or its
        // count would never reach zero.
        config.m_entries.erase(m_name);
        throw;
    }
}

FreeTdsConfig::Section::~Section()
{
    FreeTdsConfig &config = instance();
    const std::lock_guard lock(config.m_mutex);
    const auto found = config.m_entries.find(m_name);
    if (--found->second.users == 0)
        config.m_entries.erase(found);
    config.m_changed.notify_all();
}
