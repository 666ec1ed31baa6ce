/*
 * Measures reading 500,000 rows from an OracleServer inside this program and compares them with a
 * bare socket loop. One OracleReadyRows object feeds both sides: the server gets it as a ready
 * answer, and packetsOf cuts its messages into packets that sendAll writes to whoever connects to
 * bareServer. On that second port there is no login and no statement; readBare just connects,
 * unpacks the packets and lets BareValues split them into values until the peer closes.
 */
#include "row_figures.h"
#include "testing/oracle/oracle_server.h"

#include <QtEndian>

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

using namespace Qt::StringLiterals;

static constexpr int rowCount = 500'000;
static constexpr int columnCount = 10;
static constexpr char statement[] = "SELECT * FROM mixed";

static std::shared_ptr<const OracleReadyRows> mixedRows(const QList<OracleColumn> &columns)
{
    const QDate start(2000, 1, 1);
    // Rows are asked for from 0, while the values count from 1, so the first row has ID 1. LARGE
    // is computed in 64 bits because it passes the range of int from row 2148 on.
    return std::make_shared<OracleReadyRows>(columns, rowCount, [start](int row) {
        const int i = row + 1;
        const QString time = u"%1:%2:%3"_s.arg(i / 3600 % 24, 2, 10, QLatin1Char('0'))
                                 .arg(i / 60 % 60, 2, 10, QLatin1Char('0'))
                                 .arg(i % 60, 2, 10, QLatin1Char('0'));
        return QVariantList{i,
                            qlonglong(i) * 1'000'003,
                            i / 7.0,
                            QString::number(i / 100.0, 'f', 2),
                            i % 2,
                            u"customer %1"_s.arg(i),
                            u"note "_s.repeated(i % 20),
                            start.addDays(i % 9000).toString(Qt::ISODate) + u" 00:00:00"_s,
                            u"2000-01-01 "_s + time + u".5"_s,
                            i % 3 ? QVariant(u"comment on %1"_s.arg(i)) : QVariant()};
    });
}

static constexpr size_t headerSize = 10;

// The rows as the stand-in sends them.
static QByteArray packetsOf(const QByteArray &messages)
{
    // Leaves room for the header in a packet of 8192 bytes. 10,000 bytes of messages become two
    // packets with 8182 and 1818 bytes of content, whose headers say 8192 and 1828.
    constexpr auto most = qsizetype(8192 - headerSize);
    QByteArray packets;
    // Ten bytes of header for each 8182 of content is a little under 1/800, and the last 10 cover
    // a packet that is not full, so the appends never reallocate.
    packets.reserve(messages.size() + messages.size() / 800 + 10);
    for (qsizetype start = 0; start < messages.size(); start += most) {
        const qsizetype size = std::min(most, messages.size() - start);
        char header[headerSize] = {0, 0, 0, 0, 6};
        // The length takes the first four bytes and counts the header too; readBare relies on
        // both.
        qToBigEndian(quint32(headerSize) + quint32(size), header);
        packets.append(header, headerSize).append(messages.constData() + start, size);
    }
    return packets;
}

static void sendAll(int socket, const QByteArray &packets)
{
    for (qsizetype sent = 0; sent < packets.size();) {
        // send may take only a part, hence the loop. MSG_NOSIGNAL turns a reader that has gone
        // away into an error here instead of a SIGPIPE that ends the program.
        const ssize_t now = ::send(socket, packets.constData() + sent,
                                   size_t(packets.size() - sent), MSG_NOSIGNAL);
        if (now <= 0)
            return;
        sent += now;
    }
}

// Keeps each value as it comes.
struct BareValues
{
    std::string bytes;
    // Where each value ends in bytes; it starts where the one before ends. The values "ab", "" and
    // "c" give 2, 2, 3. The offsets have 32 bits, so bytes must stay below 4 GiB.
    std::vector<quint32> ends;

    // Reads whole rows and returns where the rest begins.
    size_t take(std::string_view part)
    {
        for (size_t row = 0;;) {
            size_t place = row + 1; // behind the type of the message
            const size_t before = bytes.size();
            for (int column = 0; column < columnCount; ++column) {
                // Each value is one length byte and then its content. If even the length byte is
                // missing, part.size() is taken as the size, which makes the next check fail for
                // sure.
                const size_t size = place < part.size() ? quint8(part[place]) : part.size();
                if (place + 1 + size > part.size()) {
                    // Takes back the values of the unfinished row, since the caller passes that
                    // row again from its first byte once more has arrived.
                    bytes.resize(before);
                    ends.resize(ends.size() - size_t(column));
                    return row;
                }
                bytes.append(part.data() + place + 1, size);
                ends.push_back(quint32(bytes.size()));
                place += 1 + size;
            }
            row = place;
        }
    }
};

static void readBare(quint16 port)
{
    const int link = ::socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    if (::connect(link, reinterpret_cast<const sockaddr *>(&address), sizeof address) != 0)
        throw std::runtime_error("the bare loop finds nobody");
    BareValues values;
    std::string packets;
    std::string rows;
    std::vector<char> part(1 << 18);
    for (ssize_t size = 0; (size = ::recv(link, part.data(), part.size(), 0)) > 0;) {
        packets.append(part.data(), size_t(size));
        size_t place = 0;
        // A packet may arrive in pieces, and a row may cross from one packet to the next. So
        // packets keeps the unfinished packet and rows the unfinished row until the next recv.
        while (packets.size() - place > headerSize) {
            const size_t length = qFromBigEndian<quint32>(packets.data() + place);
            if (packets.size() - place < length)
                break;
            rows.append(packets, place + headerSize, length - headerSize);
            place += length;
        }
        packets.erase(0, place);
        rows.erase(0, values.take(rows));
    }
    ::close(link);
    if (values.ends.size() != size_t(rowCount) * columnCount)
        throw std::runtime_error("the bare loop got no rows");
}

static const RowFigures figures("rows-oracle", [] {
    OracleServer &server = OracleServer::instance();
    QList<OracleColumn> columns;
    for (const char *column :
         {"NUMBER(9) ID", "NUMBER(19) LARGE", "BINARY_DOUBLE RATIO", "NUMBER(12,2) PRICE",
          "NUMBER(1) FLAG", "VARCHAR2(40) NAME", "VARCHAR2(400) NOTE", "DATE DAY",
          "TIMESTAMP(3) MOMENT", "VARCHAR2(80) COMMENTS"}) {
        // Splits at the space into type and name, so a type in this list must be written without
        // one, as in NUMBER(12,2).
        const QStringList parts = QString::fromLatin1(column).split(QLatin1Char(' '));
        columns.append({parts[0], parts[1]});
    }
    // Ready packets, else the stand-in is what gets measured.
    const auto rows = mixedRows(columns);
    server.answer(QString::fromLatin1(statement),
                  OracleAnswer{.columns = columns, .readyRows = rows});
    server.answer(u"endless"_s, {OracleServer::Step{.kind = OracleServer::Step::Silence}});
    // Static, because the lambda of bareServer uses it without a capture after this setup has
    // returned. Declared before bareServer, it is also destroyed after it.
    static const QByteArray packets = packetsOf(rows->messages(0, rows->size()));
    static const ClientThreads bareServer([](int socket) { sendAll(socket, packets); });
    ServerLogin login;
    login.host = u"127.0.0.1"_s;
    login.port = server.port();
    login.username = server.user();
    login.password = server.password();
    login.database = u"orcl"_s;
    return RowSource{.engine = u"oracle"_s,
                     .login = login,
                     .statement = QString::fromLatin1(statement),
                     .readBare = [port = bareServer.port()] { readBare(port); },
                     .endlessStatement = u"SELECT endless FROM dual"_s};
});
