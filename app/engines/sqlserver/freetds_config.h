#pragma once

#include "platform/dial_address.h"

#include <QByteArray>
#include <QTemporaryDir>

#include <condition_variable>
#include <map>
#include <mutex>

// The settings of a connect that DB-Library takes from a file only. There is one private file for
// the process, with a section for each connect under way.
class FreeTdsConfig
{
public:
    struct Server
    {
        QString host; // the server's own name, which it is told
        DialAddress address;
        const char *encryption = "require";
        QByteArray authorities; // in PEM; empty: its certificate is not checked
        bool checksName = false;
    };

    // Named after the server's host, since cloud gateways find the server by that name. So two
    // connects to one name that differ in anything else take turns.
    class Section
    {
    public:
        // Throws a std::runtime_error when the file cannot be written.
        explicit Section(const Server &server);
        ~Section();
        Q_DISABLE_COPY_MOVE(Section)

    private:
        const QByteArray m_name;
    };

    // Throws a std::runtime_error when the file cannot hold the hosts: before any Section.
    static void check(const Server &server);
    static QByteArray path(); // fixed for the life of the process

private:
    struct Entry
    {
        QByteArray text;
        int users = 0;
    };

    FreeTdsConfig();
    static FreeTdsConfig &instance();
    QByteArray textOf(const Server &server);
    void write() const;

    QTemporaryDir m_folder;
    std::mutex m_mutex; // guards the rest
    std::condition_variable m_changed;
    std::map<QByteArray, Entry> m_entries;
};
