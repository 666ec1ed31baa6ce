#pragma once

#include <QByteArray>
#include <QStringList>
#include <QVariant>

// What a server that speaks TDS 7.4 answers, written token by token.
class TdsTokens
{
public:
    enum DoneStatus { More = 0x01, Failed = 0x02, Counted = 0x10, Cancelled = 0x20 };

    // Each is a type as a statement declares it, a blank, and the column's name: "nvarchar(50)
    // name". NOT NULL may stand at the end of the type.
    TdsTokens &columns(const QStringList &columns);
    // A value for each column: null, a number, bytes, or a text in the form in which SQL Server
    // writes the type. Of a sql_variant the type comes first: "int 5".
    TdsTokens &row(const QVariantList &values);
    TdsTokens &done(int status = 0, qint64 rows = 0);
    TdsTokens &doneInProcedure(int status, qint64 rows = 0);
    TdsTokens &procedureEnd(int status = 0); // with its return value 0
    TdsTokens &error(int number, const QString &text, int severity = 16, int line = 1,
                     const QString &procedure = {});
    TdsTokens &info(int number, const QString &text);
    TdsTokens &environment(int kind, const QByteArray &now, const QByteArray &before); // as bytes
    TdsTokens &environment(int kind, const QString &now, const QString &before);
    TdsTokens &loginAccepted();
    TdsTokens &raw(const QByteArray &bytes);

    // Clears the flag of the last done() that more follows, or adds an end where there is none.
    TdsTokens &close();

    const QByteArray &bytes() const { return m_bytes; }
    // The first place from there on where a row begins, or the end.
    qsizetype nextRow(qsizetype from) const;

private:
    void end(quint8 token, int status, qint64 rows);
    void message(quint8 token, int number, const QString &text, int severity, int line,
                 const QString &procedure);

    QByteArray m_bytes;
    QStringList m_types; // of the present columns
    QList<qsizetype> m_rows; // where they begin
    qsizetype m_lastDone = -1;
};

// Writes numbers with their lowest byte first.
void appendNumber(QByteArray &bytes, quint64 number, int size);
QByteArray utf16(const QString &text);
