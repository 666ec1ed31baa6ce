#pragma once

#include <QByteArrayView>
#include <QString>

#include <string_view>

// A line of a script that is meant for the server's own client: \connect shop.
struct ClientCommand
{
    enum Kind {
        Nothing, // it may be passed over
        Connect, // goes on in another database
        Encoding, // the texts that follow are in another one
        StopOnError,
        GoOnAfterError,
        Unknown // it would change what runs
    };

    Kind kind = Unknown;
    QString name; // of the database or the encoding
};

ClientCommand clientCommand(QByteArrayView line);

// Whether the client of MySQL takes a statement that begins with this word for itself.
bool isMySqlCommand(std::string_view word);
