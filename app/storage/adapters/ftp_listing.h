#pragma once

#include <QByteArray>
#include <QDateTime>
#include <QList>

#include <optional>

// One line of a folder as an FTP server lists it.
struct FtpItem
{
    enum Kind { File, Folder, Link, Unknown };

    QByteArray name;
    Kind kind = Unknown;
    qint64 size = 0;
    QDateTime modified; // invalid when the server does not say it
    std::optional<int> permissions; // only where they stand as "rwxr-xr-x"
    QByteArray target; // of a link, in the same listings
};

// What a listing says of a folder.
struct FtpListing
{
    QList<FtpItem> items;
    bool isWhole = true; // no line was passed over
    QByteArray gap; // what the server says of entries that it left out
};

// Each reads one form of listing, line by line, and passes over lines of another kind. None: the
// text has lines, but none in this form. Names may begin and end with blanks, and hold "; " or
// " -> ".
std::optional<FtpListing> readMlsd(const QByteArray &text);
// As "ls -l" writes it, or DOS. `today` tells the year of dates without one.
std::optional<FtpListing> readList(const QByteArray &text, const QDate &today);
// Names alone.
QList<FtpItem> readNlst(const QByteArray &text, const QByteArray &folder);
