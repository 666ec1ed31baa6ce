#pragma once

#include <QByteArray>

// The bytes of that name in data/oracle_bytes.txt. Ends the test when there are none.
QByteArray oracleBytes(const char *name);
