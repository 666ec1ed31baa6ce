#pragma once

#include <QString>

#include <exception>

// What went wrong between the user's statement and the server. Code that must know an error reads
// kind, sqlState or number, never the words.
struct EngineError : std::exception
{
    enum Kind {
        Server, // the server refused the statement, or the client refused to send it
        NotConnected,
        ConnectFailed,
        LinkLost,
        TimedOut,
        Cancelled,
        RolledBack, // a COMMIT that the server turned into a rollback
        TransactionOpen,
        NotSupported
    };

    EngineError() = default;
    explicit EngineError(Kind kind, QString message = {})
        : kind(kind)
        , message(std::move(message))
    { }

    // Ends up in logs, where the server's words may not go: they can hold values of the user's
    // rows.
    const char *what() const noexcept override { return "the database session reported an error"; }

    Kind kind = Server;
    QString message; // what the user reads
    QString detail;
    QString hint;
    QString sqlState; // of the two the engine has one or both
    int number = 0;
    qsizetype position = -1; // in the statement, of a run's outcome in the script; -1: unknown
    qint64 row = -1; // of insertRows(): the one that the server refused
    QString column; // likewise; empty: unknown
    bool mayHaveRun = false; // it was sent, but no answer came
};

inline EngineError notConnectedError()
{
    return EngineError(EngineError::NotConnected,
                       QStringLiteral("Database not connected. Please connect first."));
}

inline QString marksLostNote()
{
    return QStringLiteral("The settings, temporary tables and locks of the session are gone.");
}

inline EngineError marksLostError()
{
    EngineError error(EngineError::Server, QStringLiteral("Connection lost. Nothing was sent."));
    error.hint = marksLostNote() + QStringLiteral(" Run again to go on without them.");
    return error;
}

inline EngineError transactionLostError()
{
    return EngineError(EngineError::LinkLost,
                       QStringLiteral("Connection lost. The open transaction was rolled back."));
}

// For a statement in a transaction whose link is gone: without it the server takes both back.
inline void noteLostTransaction(EngineError &error)
{
    if (error.kind == EngineError::LinkLost) {
        error.message = transactionLostError().message;
    } else {
        error.detail = QStringLiteral("The server did not confirm the end of the statement, so the "
                                      "connection was closed and the open transaction was rolled "
                                      "back.");
    }
    error.mayHaveRun = false;
}
