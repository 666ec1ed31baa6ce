#pragma once

#include <QCoroTask>
#include <QString>

class AppEnvironment;
class ConnectionFormState;
class SessionOpeners;
class SshTunnelService;
struct StoreHolders;
struct UiHolders;

// What the buttons of the form work with; alive until the program ends.
struct ConnectionFormServices
{
    StoreHolders &store;
    SshTunnelService &tunnels;
    SessionOpeners &openers;
    const AppEnvironment &environment;
    UiHolders &ui;
};

// Stores what stands in a form without mistakes, after the questions and the file work that belong
// to it. Answers the id of the stored connection; an empty text when nothing was stored, which the
// user knows then.
QCoro::Task<QString> saveConnectionForm(ConnectionFormState *form, ConnectionFormServices services);
