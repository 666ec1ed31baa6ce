#pragma once

#include "flow/descriptor.h"
#include "ssh/route/ssh_route.h"
#include "ssh/terminal/shared_terminal.h"

#include <QString>

#include <optional>

struct TerminalSize
{
    int columns = 80;
    int rows = 24;

    bool operator==(const TerminalSize &) const = default;
};

// What lies between a terminal and the shell of one connection. Thread-safe.
class ShellLink
{
public:
    ShellLink(std::shared_ptr<SharedTerminal> terminal, TerminalSize size)
        : m_terminal(std::move(terminal))
        , m_size(size)
    { }

    // For the terminal.
    void type(std::string_view bytes);
    void resize(TerminalSize size);
    // Nothing of this connection reaches the terminal any more.
    void cut() { m_isCut = true; }

    // For the connection.
    void show(std::string_view bytes);
    int takeTyped(char *to, int count);
    TerminalSize size() const;
    const WakePipe &wakePipe() const { return m_wake; } // readable after each call of the terminal

private:
    const std::shared_ptr<SharedTerminal> m_terminal;
    const WakePipe m_wake;
    std::atomic_bool m_isCut = false;
    mutable std::mutex m_mutex;
    std::string m_typed;
    TerminalSize m_size;
};

// How a shell that had begun came to its end.
struct ShellEnd
{
    bool isLost = false; // the link broke; else the shell itself ended
    QString reason; // of the loss, in the words of the system or the server
};

// Runs a shell in a terminal of the server.
class ShellJob : public HopJob
{
public:
    // Called on the route's thread.
    struct Reports
    {
        std::function<void()> started;
        std::function<void(ShellEnd)> ended; // not after a cancel
    };

    ShellJob(std::shared_ptr<ShellLink> link, Reports reports)
        : m_link(std::move(link))
        , m_reports(std::move(reports))
    { }

    void run(ssh_session_struct *session, const CancelToken &cancel) override;

private:
    const std::shared_ptr<ShellLink> m_link;
    const Reports m_reports;
};
