/*
 * Opens one connection with libpq and runs statements over it, so that a measurement can tell how
 * much time the server and the client library need by themselves. The constructor either leaves a
 * working link or throws. After that, readAll sends its statements one after another over the same
 * link and touches the values that come back.
 */
#pragma once

#include "engines/engine_session.h"

#include <libpq-fe.h>

// The peer of what we do with PostgreSQL: the client library alone.
class BarePostgres
{
public:
    explicit BarePostgres(const ServerLogin &login)
    {
        // Owns the UTF-8 texts: the pointers below must stay valid until PQconnectdbParams
        // returns. Entries of names and texts belong together by index, and both arrays end with a
        // null pointer.
        const QByteArray values[]
            = {login.host.toUtf8(), QByteArray::number(login.port), login.database.toUtf8(),
               login.username.toUtf8(), login.password.toUtf8()};
        const char *const names[]
            = {"host", "port", "dbname", "user", "password", "sslmode", nullptr};
        const char *const texts[] = {values[0].constData(),
                                     values[1].constData(),
                                     values[2].constData(),
                                     values[3].constData(),
                                     values[4].constData(),
                                     "disable",
                                     nullptr};
        m_link.reset(PQconnectdbParams(names, texts, 0));
        // A failed attempt also yields an object that must be finished. m_link owns it already, so
        // throwing here still releases it.
        if (PQstatus(m_link.get()) != CONNECTION_OK)
            throw std::runtime_error(PQerrorMessage(m_link.get()));
    }

    PGconn *link() const { return m_link.get(); }

    // Every value of every row, looked at once.
    void readAll(const QStringList &statements) const
    {
        for (const QString &statement : statements) {
            const std::unique_ptr<PGresult, void (*)(PGresult *)> rows(
                PQexec(m_link.get(), statement.toUtf8().constData()), PQclear);
            // PQresultStatus reports this for a null result too.
            if (PQresultStatus(rows.get()) == PGRES_FATAL_ERROR)
                throw std::runtime_error(PQerrorMessage(m_link.get()));
            // Volatile, so that the compiler cannot drop reads whose sum nobody uses.
            volatile quint64 seen = 0;
            for (int row = 0; row < PQntuples(rows.get()); ++row) {
                // For an SQL null, PQgetvalue points to an empty string, so its first byte can be
                // read without a check.
                for (int column = 0; column < PQnfields(rows.get()); ++column)
                    seen = seen + quint64(PQgetlength(rows.get(), row, column))
                        + quint64(*PQgetvalue(rows.get(), row, column));
            }
        }
    }

private:
    std::unique_ptr<PGconn, void (*)(PGconn *)> m_link{nullptr, PQfinish};
};
