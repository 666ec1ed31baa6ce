#pragma once

#include "oracle_requests.h"

// The statement with bound values in the places of their names, as literals. Throws an OracleFault
// for a value that the stand-in cannot read.
QString withOracleValues(const QString &sql, const QList<OracleVariable> &variables,
                         const QByteArrayList &values);
