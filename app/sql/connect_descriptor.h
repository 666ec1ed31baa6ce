#pragma once

#include <QString>

#include <optional>

// What Oracle's own tools connect by in place of a service's name: "(DESCRIPTION=(ADDRESS=...".
// Of all its parts these are read; each is empty when the text does not hold it.
struct ConnectDescriptor
{
    QString host;
    QString port;
    QString service;
    QString sid;
    bool usesTls = false;

    // None for the plain name of a service.
    static std::optional<ConnectDescriptor> fromText(QStringView text);
    // Reads whatever parts a text holds.
    static ConnectDescriptor partsOf(QStringView text);

    QString portOrUsual() const { return port.isEmpty() ? QStringLiteral("1521") : port; }
    // As the server is told.
    QString text() const;
};

// The short form of what may be a descriptor, for tabs and subtitles: the service, else the server.
QString connectionTarget(const QString &database);
// The same where the server stands beside it: its port is left out.
QString databaseLabel(const QString &database);
