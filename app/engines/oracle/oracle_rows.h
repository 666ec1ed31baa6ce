#pragma once

#include "engines/engine_session.h"

// Some rows of an import as one block of PL/SQL: a statement for each row, so that each draws its
// own numbers. No value is bound.
struct OracleRowBlock
{
    QString sql;
    qint64 rows = 0;
    QList<int> lines; // of the text, on which each row begins; from 1

    // The row that an error of the block speaks of, by the server's "ORA-06512: at line 7"; -1:
    // none.
    qint64 refusedRow(const QString &message) const;
    // The line of the block says nothing to whoever reads the error.
    static QString withoutLine(QString message);
};

// From the given row on. `types` are those of the target's columns. Throws an EngineError with row
// and column for a value that no statement can write.
OracleRowBlock oracleRowBlock(const InsertTarget &target, const QStringList &types,
                              const ResultTable &rows, qint64 first);

// Asks how many rows the last block has written.
inline constexpr char writtenRowsQuestion[]
    = "SELECT SYS_CONTEXT('USERENV', 'CLIENT_INFO') FROM dual";
