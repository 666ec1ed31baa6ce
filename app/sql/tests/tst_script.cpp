#include "sql/lexer.h"
#include "sql/script.h"

#include <QTest>

static const Dialect postgres{EngineId::Postgres, false};
static const Dialect mySql{EngineId::MySql, true};
static const Dialect sqlite{EngineId::Sqlite, false};
static const Dialect sqlServer{EngineId::SqlServer, false};
static const Dialect oracle{EngineId::Oracle, false};

template <class Unit> static QString tokensOf(const Dialect &dialect, const QString &sql)
{
    std::basic_string<Unit> text;
    if constexpr (sizeof(Unit) == 1)
        text = sql.toStdString();
    else
        text = sql.toStdU16String();
    SqlLexer<Unit> lexer(dialect, text);
    QStringList tokens;
    SqlToken token;
    qsizetype end = 0;
    while (lexer.next(token)) {
        if (token.start != end || token.length == 0)
            return "a gap at " + QString::number(end);
        end += token.length;
        if (token.kind == TokenKind::Space)
            continue;
        const auto part = text.substr(token.start, token.length);
        const QString content = sizeof(Unit) == 1
            ? QString::fromUtf8(reinterpret_cast<const char *>(part.data()), part.size())
            : QString::fromUtf16(reinterpret_cast<const char16_t *>(part.data()), part.size());
        tokens << QString("WNTQMC L").at(int(token.kind)) + content;
    }
    return end == qsizetype(text.size()) ? tokens.join(" | ") : "an early end";
}

// One piece of a script: what it is, and its text.
struct Expected
{
    const char *what;
    const char *text;
};

struct ScriptRow
{
    const char *name;
    Dialect dialect;
    const char *script;
    QList<Expected> pieces;
};

static const ScriptRow scripts[] = {
#include "scripts.inc"
};

static QString described(const Dialect &, PieceKind kind, QByteArrayView text)
{
    static constexpr const char *kinds[] = {"", "Comment", "ClientCommand", "CopyFromStdin"};
    return QString("%1: %2").arg(kinds[int(kind)], QString::fromUtf8(text));
}

class TestScript : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void tokens_data();
    void tokens();
    void pieces_data();
    void pieces();
};

void TestScript::tokens_data()
{
    QTest::addColumn<Dialect>("dialect");
    QTest::addColumn<QString>("sql");
    QTest::addColumn<QString>("expected");

    const auto row
        = [](const char *name, const Dialect &dialect, const char *sql, const char *expected) {
              QTest::newRow(name) << dialect << QString(sql) << QString(expected);
          };
    row("an E of its own opens escapes", postgres, "x LIKE'C:\\' OR E'it\\'s'",
        "Wx | WLIKE | T'C:\\' | WOR | TE'it\\'s'");
    row("dollar texts and parameters", postgres, "a$b$ $1 $é$;$b$$é$ $$",
        "Wa$b$ | M$ | N1 | T$é$;$b$$é$ | T$$");
    row("comments nest", postgres, "/* a /* b */; */ 1 -- c\r2",
        "C/* a /* b */; */ | N1 | C-- c | N2");
    row("numbers", postgres, "1.5e-3 1..2 0x1e-3", "N1.5e-3 | N1 | M. | M. | N2 | N0x1e | M- | N3");
    row("executable comments are code", mySql, "/*!50003 DROP '*/;' /* x */ */ -- y\r\n--1 # z",
        "M/*!50003 | WDROP | T'*/;' | C/* x */ | M*/ | C-- y | M- | M- | N1 | C# z");
    row("delimiter lines", mySql, "DELIMITER $$ \nEND$$\ndelimiter ;\na;",
        "LDELIMITER $$  | WEND | M$$ | Ldelimiter ; | Wa | M;");
    row("names of SQLite", sqlite, "[a]]b] `c``d` \"e\"\"f\"",
        "Q[a] | M] | Wb | M] | Q`c``d` | Q\"e\"\"f\"");
    row("names of SQL Server", sqlServer, "[a]]b] @x N'é'\n go \r\nGO 5",
        "Q[a]]b] | M@ | Wx | TN'é' | Lgo | WGO | N5");
    row("texts of Oracle", oracle, "q'[it's]' nq'éaé' 'a\\' / 2\n/",
        "Tq'[it's]' | Tnq'éaé' | T'a\\' | M/ | N2 | L/");
    row("data behind a COPY", postgres, "COPY t FROM stdin;\n1\t'\n\\.\n",
        "WCOPY | Wt | WFROM | Wstdin | M; | L1\t'\n\\.\n");
}

void TestScript::tokens()
{
    QFETCH(Dialect, dialect);
    QFETCH(QString, sql);
    QFETCH(QString, expected);
    QCOMPARE(tokensOf<char16_t>(dialect, sql), expected);
    QCOMPARE(tokensOf<char>(dialect, sql), expected);
}

void TestScript::pieces_data()
{
    QTest::addColumn<const ScriptRow *>("row");
    for (const ScriptRow &row : scripts)
        QTest::newRow(row.name) << &row;
}

void TestScript::pieces()
{
    QFETCH(const ScriptRow *, row);
    QStringList expected;
    for (const Expected &piece : row->pieces) {
        const bool isKind = QByteArray("Comment ClientCommand CopyFromStdin").contains(piece.what);
        expected << QString("%1: %2").arg(isKind ? piece.what : "", piece.text);
    }

    const QString script(row->script);
    QStringList pieces;
    for (const SqlPiece &piece : splitScript(row->dialect, script)) {
        const QStringView text = QStringView(script).sliced(piece.start, piece.length);
        pieces << described(row->dialect, piece.kind, text.toUtf8());
    }
    QCOMPARE(pieces, expected);

    const QByteArray bytes(row->script);
    QStringList streamed;
    SqlScriptSplitter splitter(row->dialect);
    for (qsizetype i = 0; i <= bytes.size(); ++i) {
        const bool last = i == bytes.size();
        const QByteArrayView chunk = QByteArrayView(bytes).sliced(i, last ? 0 : 1);
        for (const SqlPiece &piece : splitter.split(chunk, last)) {
            streamed << described(row->dialect, piece.kind, splitter.text(piece));
            QCOMPARE(splitter.text(piece), QByteArrayView(bytes).sliced(piece.start, piece.length));
        }
    }
    QCOMPARE(streamed, expected);
}

QTEST_APPLESS_MAIN(TestScript)
#include "tst_script.moc"
