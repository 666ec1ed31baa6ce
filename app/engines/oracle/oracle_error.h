#pragma once

#include "engines/engine_error.h"

// Errors that the client finds itself, by the numbers that Oracle's own clients use.
namespace OracleCode {
enum {
    LoginFailed = 1017,
    ServerTooOld = 3134,
    ConnectionFailed = 12150,
    BadDescriptor = 12154,
    TimedOut = 12170,
    UnknownService = 12514,
    NoListener = 12541,
    LostContact = 12547, // also for whatever is not the protocol
    TlsFailed = 28860,
    CertificateRefused = 28862
};
}

EngineError oracleError(EngineError::Kind kind, int number, const QString &text);

// The answer cannot be read on, so that its session is of no more use.
EngineError brokenAnswer(const QString &text);
