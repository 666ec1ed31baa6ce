"""Speaks to the stand-in for an Oracle server with the driver that the server's maker publishes.

Arguments: which part to run, the port, the user and the password. What the driver does not
understand is a fault of the stand-in.
"""

import datetime
import sys
import threading

import oracledb

part, port, user, password = sys.argv[1:]


def connect(dsn=f"localhost:{port}/orcl", password=password):
    return oracledb.connect(user=user, password=password, dsn=dsn)


def refusal(work, *arguments, **options):
    """The number and the words of the error that the work must end with, and its place."""
    try:
        work(*arguments, **options)
    except oracledb.Error as error:
        return error.args[0].code, error.args[0].message, error.args[0].offset
    raise AssertionError("nothing was refused")


def same(found, expected):
    assert found == expected, f"{found!r} in place of {expected!r}"


def rows_of(connection, sql, *values):
    cursor = connection.cursor()
    cursor.execute(sql, values)
    return cursor.fetchall()


def login():
    for dsn in (f"localhost:{port}/orcl", f"tcps://localhost:{port}/orcl"):
        with connect(dsn) as connection:
            same(rows_of(connection, "SELECT 1 FROM dual"), [(1,)])
            connection.ping()
        code, message, _ = refusal(connect, dsn, password="wrong")
        same((code, message[:10]), (1017, "ORA-01017:"))
    # More than the first packet has room for.
    service = "(SERVICE_NAME=orcl)(CID=(PROGRAM=" + "p" * 300 + "))"
    address = f"(ADDRESS=(PROTOCOL=TCP)(HOST=localhost)(PORT={port}))"
    connect(f"(DESCRIPTION={address}(CONNECT_DATA={service}))").close()
    assert "DPY-6001" in refusal(connect, f"localhost:{port}/nothing")[1]


def types():
    moment = datetime.datetime(2022, 12, 31, 23, 59, 59)
    values = {
        "NUMBER(9,2)": ("-12.5", -12.5),
        "NUMBER": ("12345678901234", 12345678901234),
        "VARCHAR2(20)": ("'Zürich'", "Zürich"),
        "NVARCHAR2(20)": ("'Zürich'", "Zürich"),
        "CHAR(2)": ("'no'", "no"),
        "DATE": ("'2022-12-31 23:59:59'", moment),
        "TIMESTAMP(6)": ("'2022-12-31 23:59:59.5'", moment.replace(microsecond=500000)),
        "TIMESTAMP(6) WITH TIME ZONE": ("'2022-12-31 23:59:59 +02:00'", moment),
        "TIMESTAMP(6) WITH LOCAL TIME ZONE": ("'2022-12-31 23:59:59'", moment),
        "INTERVAL DAY TO SECOND": ("'3 04:05:06.5'",
                                   datetime.timedelta(3, 4 * 3600 + 5 * 60 + 6.5)),
        "RAW(4)": ("x'00FF'", b"\x00\xff"),
        "BINARY_FLOAT": ("1.5", 1.5),
        "BINARY_DOUBLE": ("-0.1", -0.1),
        "LONG": ("'a long text'", "a long text"),
        "LONG RAW": ("x'00FF'", b"\x00\xff"),
        "CLOB": ("'Zürich'", "Zürich"),
        "NCLOB": ("'Zürich'", "Zürich"),
        "BLOB": ("x'00FF'", b"\x00\xff"),
        "ROWID": ("'any'", "AAAR0oAAEAAAAEsAAM"),
        "UROWID": ("'any'", "AAAR0oAAEAAAAEsAAM"),
        "XMLTYPE": ("'<a>ü</a>'", "<a>ü</a>"),
    }
    connection = connect()
    columns = ", ".join(f"c{i} {name}" for i, name in enumerate(values))
    connection.cursor().execute(f"CREATE TABLE everything ({columns}, last NUMBER)")
    literals = ", ".join(literal for literal, _ in values.values())
    nulls = "NULL, " * len(values)
    for line in (f"{literals}, 1", f"{nulls} 2", f"{nulls} 3", f"{literals}, 4"):
        connection.cursor().execute(f"INSERT INTO everything VALUES ({line})")

    def read(names):
        cursor = connection.cursor()
        cursor.arraysize = 2  # so that rows come in several answers
        cursor.execute(f"SELECT {names}, NULL AS note, last FROM everything ORDER BY last")
        return [[value.read() if isinstance(value, oracledb.LOB) else value for value in row]
                for row in cursor]

    expected = [value for _, value in values.values()]
    none = [None] * len(expected)
    rows = read(", ".join(f"c{i}" for i in range(len(values))))
    for row, last in zip(rows, (expected, none, none, expected)):
        for name, found, value in zip(values, row, last):
            assert found == value, f"{name}: {found!r} in place of {value!r}"
    same([row[-2:] for row in rows], [[None, 1], [None, 2], [None, 3], [None, 4]])
    for i, value in enumerate(expected):  # also without the others, whose forms come first
        same(read(f"c{i}"), [[value, None, 1], [None, None, 2], [None, None, 3], [value, None, 4]])


def lobs():
    connection = connect()
    connection.cursor().execute("CREATE TABLE papers (text CLOB, image BLOB, data JSON)")
    connection.cursor().execute("""INSERT INTO papers VALUES ('Grüße aus Köln', x'00010203', '{"a": 1}')""")
    connection.cursor().execute("INSERT INTO papers VALUES (NULL, NULL, NULL)")
    text, image = rows_of(connection, "SELECT text, image FROM papers")[0]
    same((text.size(), text.read(), text.read(4, 3), text.read(15)),
         (14, "Grüße aus Köln", "ße ", ""))
    same((image.size(), image.read(2, 2)), (4, b"\x01\x02"))

    # As texts and bytes: the statement is sent again, and says so.
    def as_value(cursor, name, type, *_):
        wanted = {oracledb.DB_TYPE_CLOB: oracledb.DB_TYPE_LONG,
                  oracledb.DB_TYPE_BLOB: oracledb.DB_TYPE_LONG_RAW,
                  oracledb.DB_TYPE_JSON: oracledb.DB_TYPE_VARCHAR}[type]
        return cursor.var(wanted, arraysize=cursor.arraysize)

    connection.outputtypehandler = as_value
    same(rows_of(connection, "SELECT text, image, data FROM papers"),
         [("Grüße aus Köln", b"\x00\x01\x02\x03", '{"a": 1}'), (None, None, None)])


def binds():
    connection = connect()
    cursor = connection.cursor()
    cursor.execute("CREATE TABLE bound (n NUMBER, t VARCHAR2(4000), d DATE, r RAW(9), l LONG)")
    moment = datetime.datetime(1999, 12, 31, 1, 2, 3)
    rows = [(1, "it's ':1'", moment, b"\x00\x01", "l" * 40000),
            (-20.25, None, None, None, None),
            (10 ** 14, "ü" * 900, moment, b"\xff", "last")]
    cursor.execute("INSERT INTO bound VALUES (:1, :2, :3, :4, :5)", rows[0])
    cursor.executemany("INSERT INTO bound VALUES (:1, :2, :3, :4, :5)", rows[1:])
    same(cursor.rowcount, 2)
    same(rows_of(connection, "SELECT * FROM bound"), rows)
    for n, text, *_ in rows:  # the same cursor with another value
        same(rows_of(connection, "SELECT t FROM bound WHERE n = :1 AND ':2' <> 'x'", n), [(text,)])


def errors():
    connection = connect()
    sql = "SELECT 1,\n       wrong\nFROM dual"
    same(refusal(connection.cursor().execute, sql),
         (904, 'ORA-00904: "WRONG": invalid identifier', sql.index("wrong")))
    code, message, _ = refusal(connection.cursor().execute,
                               "BEGIN\n  NULL;\n  INSERT INTO nowhere VALUES (1);\nEND;")
    same((code, message.endswith("ORA-06512: at line 3")), (942, True))
    same(rows_of(connection, "SELECT 'on' FROM dual"), [("on",)])


def results():
    cursor = connect().cursor()
    cursor.execute("BEGIN report; END;")
    same([list(rows) for rows in cursor.getimplicitresults()], [[(7,)] * 60, [("a",), ("b",)]])


def cancel():
    connection = connect()
    endless = ("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) "
               "SELECT count(*) FROM n")
    for _ in range(2):
        timer = threading.Timer(0.3, connection.cancel)
        timer.start()
        same(refusal(connection.cursor().execute, endless)[0], 1013)
        timer.join()
        same(rows_of(connection, "SELECT 'on' FROM dual"), [("on",)])
    connection.call_timeout = 300
    assert "DPY-4024" in refusal(connection.cursor().execute, endless)[1]
    connection.call_timeout = 0
    same(rows_of(connection, "SELECT 'on' FROM dual"), [("on",)])


def transactions():
    one, other = connect(), connect()
    one.cursor().execute("CREATE TABLE shared (n NUMBER)")
    count = "SELECT count(*) FROM shared"
    one.cursor().execute("INSERT INTO shared VALUES (1)")
    same((rows_of(one, count), rows_of(other, count)), ([(1,)], [(0,)]))
    one.rollback()
    same(rows_of(one, count), [(0,)])
    one.cursor().execute("INSERT INTO shared VALUES (1)")
    one.commit()
    same(rows_of(other, count), [(1,)])
    one.autocommit = True
    one.cursor().execute("INSERT INTO shared VALUES (2)")
    same(rows_of(other, count), [(2,)])
    one.autocommit = False
    one.cursor().execute("DELETE FROM shared")
    one.close()  # takes back what was not committed
    same(rows_of(other, count), [(2,)])


locals()[part]()
