// How fast a large script is cut into statements, and in how much memory.
#include "figure.h"

#include "sql/script.h"

#include <QElapsedTimer>
#include <QFile>
#include <QTemporaryFile>

#include <algorithm>
#include <array>
#include <stdexcept>
#include <vector>

// Checked only between statements, so the file ends with a whole statement and is longer than this
// by less than one statement.
static constexpr qsizetype fileSize = 100'000'000;
static constexpr qsizetype chunkSize = 256 * 1024;
static constexpr double megabyte = 1024 * 1024;

struct Script
{
    QTemporaryFile file;
    qsizetype longest = 0; // statement
};

static void write(Script &script, int rowsPerStatement)
{
    if (!script.file.open())
        throw std::runtime_error("no temporary file");
    qsizetype size = 0;
    // The id has no step in this header because it runs on across statements: with 1000 rows each,
    // the second statement starts at id 1001.
    for (qint64 id = 1; size < fileSize;) {
        QByteArray statement = "INSERT INTO orders (id, customer, note, total, made_at) VALUES\n";
        for (int row = 0; row < rowsPerStatement; ++row, ++id) {
            const QByteArray number = QByteArray::number(id);
            // The doubled quote and the semicolon lie inside string literals, so a cut at each
            // semicolon would find too many statements.
            statement += "(" + number + ", 'Customer O''Neill " + number
                + "', 'Left at the door; call first', " + number + ".25, '2024-03-01 12:30:00'),\n";
        }
        // Each row ends in a comma and a line break, and the last two bytes become the end of the
        // statement. This needs at least one row, or the end of the word VALUES would be
        // overwritten.
        statement.replace(statement.size() - 2, 2, ";\n");
        script.file.write(statement);
        size += statement.size();
        script.longest = std::max(script.longest, statement.size());
    }
    script.file.flush();
}

// Hands over each chunk with false and then, once, an empty view with true. The views point into
// one reused buffer, so they hold only during the call. A read error gives -1 and counts as the
// end.
template <class Take> static void readChunks(QFile &file, Take take)
{
    file.seek(0);
    std::vector<char> chunk(chunkSize);
    for (;;) {
        const qint64 length = file.read(chunk.data(), chunkSize);
        take(QByteArrayView(chunk.data(), std::max(length, qint64(0))), length <= 0);
        if (length <= 0)
            return;
    }
}

// Reads the file, looks at each byte and counts the line breaks.
static qint64 countLines(QFile &file)
{
    std::array<quint8, 256> breaks = {};
    breaks['\n'] = 1;
    qint64 lines = 0;
    readChunks(file, [&](QByteArrayView chunk, bool) {
        // Adding 0 or 1 from the table needs no branch. The cast matters where char is signed:
        // bytes from 0x80 on would be negative places.
        for (const char byte : chunk)
            lines += breaks[uchar(byte)];
    });
    return lines;
}

static qint64 countStatements(QFile &file, const Dialect &dialect)
{
    // One splitter lives through all chunks, since a statement may begin in one chunk and end in a
    // later one.
    SqlScriptSplitter splitter(dialect);
    qint64 statements = 0;
    readChunks(file, [&](QByteArrayView chunk, bool last) {
        statements += splitter.split(chunk, last).size();
    });
    return statements;
}

template <class Work> static qint64 nanoseconds(Work work)
{
    QElapsedTimer timer;
    timer.start();
    if (work() == 0)
        throw std::runtime_error("nothing was read");
    return timer.nsecsElapsed();
}

// Each ratio comes from two runs in direct succession, so a slow moment of the machine tends to
// hit both. Of 2.1, 2.0, 5.0, 2.2 and 1.9 the result is 2.1.
static double medianRatio(QFile &file, const Dialect &dialect)
{
    std::array<double, 5> ratios;
    for (double &ratio : ratios) {
        const qint64 peer = nanoseconds([&] { return countLines(file); });
        ratio = double(nanoseconds([&] { return countStatements(file, dialect); })) / peer;
    }
    std::sort(ratios.begin(), ratios.end());
    return ratios[2];
}

// The field must include its colon. A line with 20480 kB gives 20480 as its second word and 20 as
// the result.
static double residentMegabytes(const char *field)
{
    QFile status("/proc/self/status");
    if (status.open(QIODevice::ReadOnly)) {
        for (const QByteArray &line : status.readAll().split('\n')) {
            if (line.startsWith(field))
                return line.simplified().split(' ').value(1).toDouble() / 1024;
        }
    }
    throw std::runtime_error("the system tells no memory figures");
}

// How far the process grows at most while it splits.
static double growth(QFile &file, const Dialect &dialect)
{
    // Writing 5 here makes Linux set the peak, VmHWM, back to the present resident size.
    // Unbuffered, the write reaches the kernel at once and a refusal shows in its result.
    QFile reset("/proc/self/clear_refs");
    if (!reset.open(QIODevice::WriteOnly | QIODevice::Unbuffered) || reset.write("5") != 1)
        throw std::runtime_error("the peak of the memory cannot be reset");
    const double before = residentMegabytes("VmRSS:");
    countStatements(file, dialect);
    return residentMegabytes("VmHWM:") - before;
}

static QList<Figure> measureSplit()
{
    QList<Figure> figures;
    for (const int rows : {1, 1000}) {
        Script script;
        write(script, rows);
        // With a longest statement of 1 MiB the splitter may grow by 6 MB, however long the file
        // is.
        const double memoryBound = 4 + 2 * script.longest / megabyte;
        for (const char *engine : {"postgres", "mysql", "mssql"}) {
            const Dialect dialect = *dialectFor(QString(engine));
            const QString name = QString("split %1, rows a statement: %2").arg(engine).arg(rows);
            figures << Figure{name + ", memory", growth(script.file, dialect), "MB", memoryBound};
            figures << Figure{name, medianRatio(script.file, dialect), "x", 3};
        }
    }
    return figures;
}

static const FigureSource source("split", measureSplit);
