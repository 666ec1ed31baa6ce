#pragma once

#include "oracle_answers.h"

#include <memory>

struct sqlite3;

// Answers an OraclePeer from tables in SQLite that are called like those of the catalogue, so that
// our questions to it really run. What stands for objects of PL/SQL are functions of the test.
class OracleTables
{
public:
    // The tables are empty but for "dual".
    explicit OracleTables(const char *rows);

    QByteArray operator()(const QByteArray &sql, quint32 rows) const;

private:
    std::shared_ptr<sqlite3> m_handle;
};
