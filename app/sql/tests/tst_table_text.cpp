/*
 * Checks that TableText cuts the text of a CREATE TABLE statement into columns, clauses and
 * constraints, and that edits leave the rest of the text as it was. Two fixed statements, one for
 * SQLite and one for MySQL, feed the tests. Expected values are literals tied to those statements,
 * so a change to either text has to be carried through to the clause lists, the constraint indexes
 * and the replacements in the edit test.
 */
#include "sql/table_text.h"

#include <QTest>

using namespace Qt::StringLiterals;

static constexpr Dialect sqlite{EngineId::Sqlite};
static constexpr Dialect mySql{EngineId::MySql, true};

// Commas and brackets stand where they must not split anything: in the default 'a,b)', in
// numeric(10, 2) and in nested expressions. Names use four styles of quoting, and one comma opens
// a line instead of closing the one before.
static const QString sqliteText = uR"(CREATE TABLE "o d"( -- the orders
  id INTEGER CONSTRAINT k PRIMARY KEY AUTOINCREMENT /* counted */,
  key TEXT NOT NULL DEFAULT 'a,b)' COLLATE NOCASE, "q""x" numeric(10, 2) default (1+(2)),
  [of] INT REFERENCES "o d" (id) ON DELETE SET NULL ON UPDATE CASCADE DEFERRABLE INITIALLY DEFERRED,
  `twice` AS (id * 2) STORED, bare, n INT DEFAULT -1 CHECK (n < 5) CHECK (n <> 0)
  ,CONSTRAINT "u" UNIQUE (key COLLATE BINARY, bare) ON CONFLICT IGNORE,
  FOREIGN KEY (key, bare) REFERENCES other, CHECK (id > 0) -- last
) STRICT)"_s;

// In this raw literal the backslashes reach the parser as written, so the first comment mixes a
// doubled quote with backslash escapes, and the words DEFAULT and NOT NULL inside quotes must not
// start a clause.
static const QString mySqlText = uR"(CREATE TABLE `t` (
  `id` int(10) unsigned NOT NULL AUTO_INCREMENT COMMENT 'it''s \\ \'DEFAULT\'',
  `at` timestamp NULL DEFAULT current_timestamp() ON UPDATE current_timestamp(),
  `e` enum('a,','NOT NULL') CHARACTER SET latin1 COLLATE latin1_bin DEFAULT NULL,
  `g` varchar(9) GENERATED ALWAYS AS (concat(`e`,'x')) VIRTUAL,
  `c` int(11) /*!80023 INVISIBLE */ DEFAULT 5 CHECK (`c` > 0),
  PRIMARY KEY (`id`),
  UNIQUE KEY `u` (`at`,`e`),
  UNIQUE KEY `part` (`e`(1)),
  CONSTRAINT `f` FOREIGN KEY (`c`) REFERENCES `shop`.`x` (`y`) ON DELETE CASCADE
) ENGINE=InnoDB AUTO_INCREMENT=7 DEFAULT CHARSET=utf8mb4 COMMENT='a\nb')"_s;

// Each column with its clauses, by number of kind.
static QStringList clausesOf(const TableText &table)
{
    QStringList lines;
    for (const TableTextColumn &column : table.columns) {
        QStringList parts{column.name};
        // The first clause is skipped because the line already opens with the unquoted name; a
        // column with nothing else, such as bare, gives just its name.
        for (const ColumnClause &clause : column.clauses.mid(1))
            parts << QString::number(int(clause.kind)) + u':' + clause.text;
        lines << parts.join(u'|');
    }
    return lines;
}

// Qt Test runs each private slot as a test of its own. They share only constant texts, and each
// builds its own tables, so their order does not matter.
class TestTableText : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void cutsColumnsIntoClauses()
    {
        // Clauses keep their source spelling and order, while the ordinary comment after
        // AUTOINCREMENT is left out. Two CHECKs on n stay two clauses.
        QCOMPARE(clausesOf(TableText(sqlite, sqliteText)),
                 (QStringList{
                     u"id|1:INTEGER|9:CONSTRAINT k PRIMARY KEY AUTOINCREMENT"_s,
                     u"key|1:TEXT|5:NOT NULL|6:DEFAULT 'a,b)'|3:COLLATE NOCASE"_s,
                     u"q\"x|1:numeric(10, 2)|6:default (1+(2))"_s,
                     u"of|1:INT|14:REFERENCES \"o d\" (id) ON DELETE SET NULL ON UPDATE CASCADE "
                     "DEFERRABLE INITIALLY DEFERRED"_s,
                     u"twice|4:AS (id * 2) STORED"_s,
                     u"bare"_s,
                     u"n|1:INT|6:DEFAULT -1|13:CHECK (n < 5)|13:CHECK (n <> 0)"_s,
                 }));
        // Unlike an ordinary comment, the versioned one on c counts as a clause, kind 12.
        QCOMPARE(clausesOf(TableText(mySql, mySqlText)),
                 (QStringList{
                     u"id|1:int(10) unsigned|5:NOT NULL|8:AUTO_INCREMENT|"
                     "11:COMMENT 'it''s \\\\ \\'DEFAULT\\''"_s,
                     u"at|1:timestamp|5:NULL|6:DEFAULT current_timestamp()|"
                     "7:ON UPDATE current_timestamp()"_s,
                     u"e|1:enum('a,','NOT NULL')|2:CHARACTER SET latin1|3:COLLATE latin1_bin|"
                     "6:DEFAULT NULL"_s,
                     u"g|1:varchar(9)|4:GENERATED ALWAYS AS (concat(`e`,'x')) VIRTUAL"_s,
                     u"c|1:int(11)|12:/*!80023 INVISIBLE */|6:DEFAULT 5|13:CHECK (`c` > 0)"_s,
                 }));
    }

    void readsConstraintsAndReferences()
    {
        const TableText lite(sqlite, sqliteText);
        // Only table-level entries count: UNIQUE, FOREIGN KEY and the last CHECK, not the two
        // CHECKs on n.
        QCOMPARE(lite.constraints.size(), 3);
        QCOMPARE(lite.constraints[0].name, u"u"_s);
        QCOMPARE(lite.constraints[0].columns, (QStringList{u"key"_s, u"bare"_s}));
        QCOMPARE(lite.constraints[1].reference()->toTable, u"other"_s);
        // The lookup ignores case, so OF finds the column written as [of].
        const ForeignKey own = lite.column(u"OF"_s)->reference().value();
        QCOMPARE(own.toTable, u"o d"_s);
        QCOMPARE(own.onDelete, u"SET NULL"_s);
        QCOMPARE(own.onUpdate, u"CASCADE"_s);
        QCOMPARE(own.rest, u"DEFERRABLE INITIALLY DEFERRED"_s);

        const TableText my(mySql, mySqlText);
        QCOMPARE(my.constraints[1].name, u"u"_s);
        // An index on a prefix, e(1), reports no columns, so it can't be taken for uniqueness of
        // the whole column.
        QCOMPARE(my.constraints[2].columns, QStringList());
        QCOMPARE(my.constraints[3].reference()->toSchema, u"shop"_s);
        // The statement holds a backslash and an n, whereas the expected value holds a real line
        // break, so comment() has to decode escapes.
        QCOMPARE(my.comment(), u"a\nb"_s);
        QCOMPARE(my.columns[0].isNotNull(), true);
        QCOMPARE(my.columns[1].isNotNull(), false);
        QCOMPARE(my.columns[2].defaultValue(), QString());
        QCOMPARE(my.columns[3].generatedAs(), u"concat(`e`,'x')"_s);
    }

    void keepsEveryOtherByte()
    {
        for (const auto &[dialect, text] :
             {std::pair(sqlite, sqliteText), std::pair(mySql, mySqlText)}) {
            // Without edits, text() must give back the input exactly, comments and spacing
            // included.
            TableText table(dialect, text);
            QVERIFY(table.isUnderstood());
            QCOMPARE(table.text(), text);
        }
        TableText table(sqlite, sqliteText);
        table.column(u"key"_s)->setClause(ClauseKind::Type, u"VARCHAR(9)"_s);
        // An empty text removes the clause, here NOT NULL together with the space before it.
        table.column(u"key"_s)->setClause(ClauseKind::Nullability, {});
        table.column(u"bare"_s)->setClause(ClauseKind::Default, u"DEFAULT 3"_s);
        table.column(u"n"_s)->setClause(ClauseKind::Unique, u"UNIQUE"_s);
        // Later constraints move down by one index after this.
        table.removeConstraint(0);
        table.addConstraint(u"UNIQUE (n)"_s);
        table.addColumn(u"new"_s, u"\"new\" INT"_s);
        QString expected = sqliteText;
        expected.replace(u"key TEXT NOT NULL"_s, u"key VARCHAR(9)"_s)
            .replace(u" bare,"_s, u" bare DEFAULT 3,"_s)
            .replace(u"-1 CHECK"_s, u"-1 UNIQUE CHECK"_s)
            .replace(u"CONSTRAINT \"u\" UNIQUE (key COLLATE BINARY, bare) ON CONFLICT IGNORE,"_s,
                     u" \"new\" INT,"_s)
            .replace(u") -- last\n"_s, u") -- last\n, UNIQUE (n)\n"_s);
        QCOMPARE(table.text(), expected);
    }

    void refusesWhatItDoesNotUnderstand()
    {
        // In turn: a virtual table, a view, two constraints with no comma between them, an empty
        // column entry and an empty text.
        for (const char16_t *text :
             {u"CREATE VIRTUAL TABLE t USING fts5(a, b)", u"CREATE VIEW v AS SELECT (1)",
              u"CREATE TABLE t (a, UNIQUE (a) CHECK (a > 0))", u"CREATE TABLE t (a,, b)", u""})
            QVERIFY(!TableText(sqlite, QString::fromUtf16(text)).isUnderstood());
    }
};

// The guiless main needs no display. As the Q_OBJECT class is declared in a source file, its moc
// output has to be included after it.
QTEST_GUILESS_MAIN(TestTableText)
#include "tst_table_text.moc"
