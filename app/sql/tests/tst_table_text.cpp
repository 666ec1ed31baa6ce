#include "sql/tabletext.h"

#include <QTest>

static constexpr Dialect sqlite{EngineId::Sqlite};
static constexpr Dialect mySql{EngineId::MySql, true};

static const QString sqliteText = uR"(CREATE TABLE "o d"( -- the orders
  id INTEGER CONSTRAINT k PRIMARY KEY AUTOINCREMENT /* counted */,
  key TEXT NOT NULL DEFAULT 'a,b)' COLLATE NOCASE, "q""x" numeric(10, 2) default (1+(2)),
  [of] INT REFERENCES "o d" (id) ON DELETE SET NULL ON UPDATE CASCADE DEFERRABLE INITIALLY DEFERRED,
  `twice` AS (id * 2) STORED, bare, n INT DEFAULT -1 CHECK (n < 5) CHECK (n <> 0)
  ,CONSTRAINT "u" UNIQUE (key COLLATE BINARY, bare) ON CONFLICT IGNORE,
  FOREIGN KEY (key, bare) REFERENCES other, CHECK (id > 0) -- last
) STRICT)"_qs;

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
) ENGINE=InnoDB AUTO_INCREMENT=7 DEFAULT CHARSET=utf8mb4 COMMENT='a\nb')"_qs;

// Each column with its clauses, by number of kind.
static QStringList clausesOf(const TableText &table)
{
    QStringList lines;
    for (const TableTextColumn &column : table.columns) {
        QStringList parts{column.name};
        for (const ColumnClause &clause : column.clauses.mid(1))
            parts << QString::number(int(clause.kind)) + u':' + clause.text;
        lines << parts.join(u'|');
    }
    return lines;
}

class TestTableText : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void cutsColumnsIntoClauses()
    {
        QCOMPARE(clausesOf(TableText(sqlite, sqliteText)),
                 (QStringList{
                     u"id|1:INTEGER|9:CONSTRAINT k PRIMARY KEY AUTOINCREMENT"_qs,
                     u"key|1:TEXT|5:NOT NULL|6:DEFAULT 'a,b)'|3:COLLATE NOCASE"_qs,
                     u"q\"x|1:numeric(10, 2)|6:default (1+(2))"_qs,
                     u"of|1:INT|14:REFERENCES \"o d\" (id) ON DELETE SET NULL ON UPDATE CASCADE "
                     "DEFERRABLE INITIALLY DEFERRED"_qs,
                     u"twice|4:AS (id * 2) STORED"_qs,
                     u"bare"_qs,
                     u"n|1:INT|6:DEFAULT -1|13:CHECK (n < 5)|13:CHECK (n <> 0)"_qs,
                 }));
        QCOMPARE(clausesOf(TableText(mySql, mySqlText)),
                 (QStringList{
                     u"id|1:int(10) unsigned|5:NOT NULL|8:AUTO_INCREMENT|"
                     "11:COMMENT 'it''s \\\\ \\'DEFAULT\\''"_qs,
                     u"at|1:timestamp|5:NULL|6:DEFAULT current_timestamp()|"
                     "7:ON UPDATE current_timestamp()"_qs,
                     u"e|1:enum('a,','NOT NULL')|2:CHARACTER SET latin1|3:COLLATE latin1_bin|"
                     "6:DEFAULT NULL"_qs,
                     u"g|1:varchar(9)|4:GENERATED ALWAYS AS (concat(`e`,'x')) VIRTUAL"_qs,
                     u"c|1:int(11)|12:/*!80023 INVISIBLE */|6:DEFAULT 5|13:CHECK (`c` > 0)"_qs,
                 }));
    }

    void readsConstraintsAndReferences()
    {
        const TableText lite(sqlite, sqliteText);
        QCOMPARE(lite.constraints.size(), 3);
        QCOMPARE(lite.constraints[0].name, u"u"_qs);
        QCOMPARE(lite.constraints[0].columns, (QStringList{u"key"_qs, u"bare"_qs}));
        QCOMPARE(lite.constraints[1].reference()->toTable, u"other"_qs);
        const ForeignKey own = lite.column(u"OF"_qs)->reference().value();
        QCOMPARE(own.toTable, u"o d"_qs);
        QCOMPARE(own.onDelete, u"SET NULL"_qs);
        QCOMPARE(own.onUpdate, u"CASCADE"_qs);
        QCOMPARE(own.rest, u"DEFERRABLE INITIALLY DEFERRED"_qs);

        const TableText my(mySql, mySqlText);
        QCOMPARE(my.constraints[1].name, u"u"_qs);
        QCOMPARE(my.constraints[2].columns, QStringList());
        QCOMPARE(my.constraints[3].reference()->toSchema, u"shop"_qs);
        QCOMPARE(my.comment(), u"a\nb"_qs);
        QCOMPARE(my.columns[0].isNotNull(), true);
        QCOMPARE(my.columns[1].isNotNull(), false);
        QCOMPARE(my.columns[2].defaultValue(), QString());
        QCOMPARE(my.columns[3].generatedAs(), u"concat(`e`,'x')"_qs);
    }

    void keepsEveryOtherByte()
    {
        for (const auto &[dialect, text] :
             {std::pair(sqlite, sqliteText), std::pair(mySql, mySqlText)}) {
            TableText table(dialect, text);
            QVERIFY(table.isUnderstood());
            QCOMPARE(table.text(), text);
        }
        TableText table(sqlite, sqliteText);
        table.column(u"key"_qs)->setClause(ClauseKind::Type, u"VARCHAR(9)"_qs);
        table.column(u"key"_qs)->setClause(ClauseKind::Nullability, {});
        table.column(u"bare"_qs)->setClause(ClauseKind::Default, u"DEFAULT 3"_qs);
        table.column(u"n"_qs)->setClause(ClauseKind::Unique, u"UNIQUE"_qs);
        table.removeConstraint(0);
        table.addConstraint(u"UNIQUE (n)"_qs);
        table.addColumn(u"new"_qs, u"\"new\" INT"_qs);
        QString expected = sqliteText;
        expected.replace(u"key TEXT NOT NULL"_qs, u"key VARCHAR(9)"_qs)
            .replace(u" bare,"_qs, u" bare DEFAULT 3,"_qs)
            .replace(u"-1 CHECK"_qs, u"-1 UNIQUE CHECK"_qs)
            .replace(u"CONSTRAINT \"u\" UNIQUE (key COLLATE BINARY, bare) ON CONFLICT IGNORE,"_qs,
                     u" \"new\" INT,"_qs)
            .replace(u") -- last\n"_qs, u") -- last\n, UNIQUE (n)\n"_qs);
        QCOMPARE(table.text(), expected);
    }

    void refusesWhatItDoesNotUnderstand()
    {
        for (const char16_t *text :
             {u"CREATE VIRTUAL TABLE t USING fts5(a, b)", u"CREATE VIEW v AS SELECT (1)",
              u"CREATE TABLE t (a, UNIQUE (a) CHECK (a > 0))", u"CREATE TABLE t (a,, b)", u""})
            QVERIFY(!TableText(sqlite, QString::fromUtf16(text)).isUnderstood());
    }
};

QTEST_GUILESS_MAIN(TestTableText)
#include "tst_table_text.moc"
