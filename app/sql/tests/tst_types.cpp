/*
 * Checks the handling of type names: the choices offered per engine, reading and replacing the
 * part in brackets, comparing and normalizing names, and writing types for Oracle. Cases that
 * differ only in their data stand in _data functions, whose rows Qt Test feeds one by one to the
 * test function of the same name. The rest compare results directly, mostly with dialects made by
 * one small helper.
 */
#include "sql/types.h"

#include <QTest>

using namespace Qt::StringLiterals;

// If dialectFor finds nothing, value() throws, so a misspelt engine name cannot pass unnoticed.
static Dialect dialect(const char16_t *engine)
{
    return dialectFor(engine).value();
}

class TestTypes : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void offersEachBaseNameOnce()
    {
        // MySQL lists char and varchar twice, with 255 and with 36. The later pair stands behind
        // enum and set and has to vanish, so each name keeps its first place and the list ends
        // with set.
        const QStringList choices = columnTypeChoices(dialect(u"mysql"));
        QCOMPARE(choices.count(u"varchar"_s), 1);
        QCOMPARE(choices.indexOf(u"varchar"_s), choices.indexOf(u"char"_s) + 1);
        QCOMPARE(choices.mid(choices.indexOf(u"enum"_s)), (QStringList{u"enum"_s, u"set"_s}));
    }

    void knowsParameters()
    {
        // The default comes from the first listed type with brackets, whatever the case of the
        // name. Oracle lists a bare NUMBER first, but its default is the 10 of NUMBER(10).
        QCOMPARE(defaultTypeParameter(dialect(u"mysql"), u"VARCHAR"), u"255"_s);
        QCOMPARE(defaultTypeParameter(dialect(u"oracle"), u"NUMBER"), u"10"_s);
        QCOMPARE(defaultTypeParameter(dialect(u"mssql"), u"decimal"), u"18,2"_s);
        QVERIFY(!typeTakesParameter(dialect(u"sqlite"), u"text"));
        // The parameter runs to the last closing bracket, so the one inside 'a)' does not end it.
        QCOMPARE(typeParameterOf(u"enum('a)','b') x"), u"'a)','b'"_s);
        // A closing bracket before the opening one counts as no parameter.
        QCOMPARE(typeParameterOf(u")a("), QString());
        QCOMPARE(typeParameterLabel(u" DateTime2 "), u"Precision"_s);
        QCOMPARE(typeParameterLabel(u"set"), u"Values"_s);
        QCOMPARE(typeParameterLabel(u"raw"), u"Size"_s);
        QCOMPARE(typeParameterLabel(u"text"), u"Length"_s);
    }

    void keepsWhatFollowsTheParameter()
    {
        QCOMPARE(withTypeParameter(u"decimal(10,2) unsigned", u"12,4"),
                 u"decimal(12,4) unsigned"_s);
        // A blank parameter takes the brackets away and leaves the words behind them.
        QCOMPARE(withTypeParameter(u"TIMESTAMP(6) WITH TIME ZONE", u" "),
                 u"TIMESTAMP WITH TIME ZONE"_s);
        // Without brackets to replace, the new ones go before " with time zone" and not to the
        // end.
        QCOMPARE(withTypeParameter(u"timestamp with time zone", u"3"),
                 u"timestamp(3) with time zone"_s);
        QCOMPARE(withTypeParameter(u"character varying", u"9"), u"character varying(9)"_s);
    }

    void comparesTypes_data()
    {
        QTest::addColumn<QString>("one");
        QTest::addColumn<QString>("other");
        QTest::addColumn<bool>("equivalent");
        // Qt Test stores a streamed const char * as a QString, which is what the first two columns
        // are declared to hold.
        const auto row = [](const char *one, const char *other, bool equivalent) {
            QTest::addRow("%s, %s", one, other) << one << other << equivalent;
        };
        row("INTEGER", "int", true);
        row("character varying(255)", "varchar( 255 )", true);
        row("double precision", "float8", true);
        row("NUMBER(10)", "numeric(10)", true);
        row("varchar(100)", "varchar(255)", false);
        // Case is ignored in the word enum, but case and blanks inside the quotes belong to the
        // values.
        row("enum('in progress')", "ENUM('in progress')", true);
        row("enum('in progress')", "enum('inprogress')", false);
        row("enum('A')", "enum('a')", false);
    }

    void comparesTypes()
    {
        QFETCH(QString, one);
        QFETCH(QString, other);
        QFETCH(bool, equivalent);
        QCOMPARE(typesEquivalent(one, other), equivalent);
    }

    void marksTheChoiceOfALiveType_data()
    {
        QTest::addColumn<QString>("engine");
        QTest::addColumn<QString>("type");
        QTest::addColumn<QString>("choice");
        // The rows go from near to far: the same name without its length or sign, then a synonym,
        // then a type of the same family, and last a type with no choice at all, for which an
        // empty string is expected.
        QTest::newRow("length") << u"mysql"_s << u"int(11)"_s << u"int"_s;
        QTest::newRow("sign") << u"mysql"_s << u"int unsigned"_s << u"int"_s;
        QTest::newRow("scale") << u"postgres"_s << u"numeric(12,4)"_s << u"numeric"_s;
        QTest::newRow("synonym") << u"postgres"_s << u"int4"_s << u"integer"_s;
        QTest::newRow("family") << u"sqlite"_s << u"DOUBLE PRECISION"_s << u"real"_s;
        QTest::newRow("unknown") << u"postgres"_s << u"hstore"_s << QString();
        QTest::newRow("zone") << u"oracle"_s << u"TIMESTAMP(6) WITH TIME ZONE"_s
                              << u"TIMESTAMP WITH TIME ZONE"_s;
        // Both numbers have to go before the name matches its choice.
        QTest::newRow("interval") << u"oracle"_s << u"INTERVAL DAY(2) TO SECOND(6)"_s
                                  << u"INTERVAL DAY TO SECOND"_s;
    }

    void marksTheChoiceOfALiveType()
    {
        QFETCH(QString, engine);
        QFETCH(QString, type);
        QFETCH(QString, choice);
        QCOMPARE(columnTypeChoiceFor(dialectFor(engine).value(), type), choice);
    }

    void normalizesNames()
    {
        QCOMPARE(normalizeTypeName(dialect(u"postgres"), u"INT4"), u"int"_s);
        QCOMPARE(normalizeTypeName(dialect(u"sqlite"), u"INT4"), u"integer"_s);
        // The length 9 is lost on purpose of the comparison: each varchar is given the same fixed
        // text.
        QCOMPARE(normalizeTypeName(dialect(u"postgres"), u"character varying(9)"),
                 u"varchar(255)"_s);
        QCOMPARE(normalizeTypeName(dialect(u"postgres"), u" Bigint "), u"bigint"_s);
    }

    void writesOracleTypes_data()
    {
        QTest::addColumn<OracleColumnType>("column");
        QTest::addColumn<QString>("text");
        const auto row = [](const OracleColumnType &column, const char *text) {
            QTest::newRow(text) << column << QString::fromLatin1(text);
        };
        // 80 bytes for 20 characters: the characters are written, with the word CHAR, since the
        // column counts in them.
        row({.name = "VARCHAR2", .bytes = 80, .characters = 20, .countsCharacters = true},
            "VARCHAR2(20 CHAR)");
        row({.name = "CHAR", .bytes = 3, .characters = 3}, "CHAR(3)");
        row({.name = "NVARCHAR2", .bytes = 40, .characters = 20, .countsCharacters = true},
            "NVARCHAR2(20)");
        row({.name = "NUMBER", .bytes = 22}, "NUMBER");
        row({.name = "NUMBER", .bytes = 22, .scale = 0}, "NUMBER(*,0)"); // INTEGER
        row({.name = "NUMBER", .bytes = 22, .precision = 10, .scale = 0}, "NUMBER(10)");
        row({.name = "NUMBER", .bytes = 22, .precision = 5, .scale = -2}, "NUMBER(5,-2)");
        row({.name = "FLOAT", .bytes = 22, .precision = 126}, "FLOAT(126)");
        row({.name = "RAW", .bytes = 16}, "RAW(16)");
        row({.name = "TIMESTAMP WITH TIME ZONE", .bytes = 13, .scale = 6},
            "TIMESTAMP(6) WITH TIME ZONE");
        // The name brings its own brackets here, so the scale must not add a second pair.
        row({.name = "TIMESTAMP(3)", .bytes = 11, .scale = 3}, "TIMESTAMP(3)");
        // The 4000 bytes are not part of the type's text.
        row({.name = "CLOB", .bytes = 4000}, "CLOB");
    }
    void writesOracleTypes()
    {
        QFETCH(OracleColumnType, column);
        QTEST(oracleTypeText(column), "text");
    }
    void translatesTypesForOracle()
    {
        // The length survives the change of name.
        QCOMPARE(oracleTypeFor(u"Varchar(50)"), u"VARCHAR2(50)"_s);
        QCOMPARE(oracleTypeFor(u"jsonb"), u"CLOB"_s);
        QCOMPARE(oracleTypeFor(u"INTEGER"), u"NUMBER(*,0)"_s);
        QCOMPARE(oracleTypeFor(u"NUMBER(10,2)"), u"NUMBER(10,2)"_s);
    }
};

// No application object is created, as the tests only compare strings and lists.
QTEST_APPLESS_MAIN(TestTypes)
#include "tst_types.moc"
