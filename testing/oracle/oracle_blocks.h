#pragma once

#include "oracle_statements.h"

// Runs blocks of Oracle's own language for the stand-in: as much of it as scripts of this program
// hold. Conditions and values are worked out by SQLite.
class OracleBlock
{
public:
    // Runs one statement of the block.
    using Run = std::function<OracleAnswer(const QString &sql)>;

    OracleBlock(const QString &text, Run run);

    // Whether all of it is known here, without running any of it.
    static bool isKnown(const QString &text);
    OracleAnswer run();

private:
    struct Failure
    {
        int number;
        QString message;
        qsizetype place;
    };
    struct Unknown
    { };

    void skipBlanks();
    bool take(const char *words); // they stand next; blanks between them do not count
    void expect(const char *words);
    QString takeUntil(const char *words); // the text before them, which are taken too
    QString name();

    void declarations();
    void block();
    void statements();
    bool isAtEnd();
    void statement();
    void loop();
    void condition();
    void handlers(const std::optional<Failure> &failure);

    QString withValues(const QString &expression) const;
    QVariant value(const QString &expression, qsizetype place);
    OracleAnswer send(const QString &sql, qsizetype place);

    const QString m_text;
    QString m_code; // the text in capitals, with another letter in the place of quoted ones
    const Run m_run;
    qsizetype m_place = 0;
    bool m_isLive = true; // false: read past it
    QVariantMap m_values; // of variables, by name
    std::optional<Failure> m_handled;
    qint64 m_changed = 0; // by the last statement
};
