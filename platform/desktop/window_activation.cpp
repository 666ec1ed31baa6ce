/*
 * Brings a window to the front with the token that a launcher passed on in the environment. On X11
 * it sends client messages to the root window: one asks for activation, others tell the launcher
 * that the start is over. Elsewhere the token goes back into the environment, from which Qt takes
 * it when activation is requested.
 */
#include "platform/desktop/window_activation.h"

#include <QGuiApplication>
#include <QWindow>

#if QT_CONFIG(xcb)
#include <xcb/xcb.h>

#include <cstring>
#include <memory>
#endif

static constexpr auto waylandActivation = "XDG_ACTIVATION_TOKEN";

QByteArray ownActivation()
{
    // The Wayland token wins when both variables are set; without either the result is empty.
    const QByteArray activation = qgetenv(waylandActivation);
    return activation.isEmpty() ? qgetenv("DESKTOP_STARTUP_ID") : activation;
}

#if QT_CONFIG(xcb)
// Replies of xcb are allocated with malloc and belong to the caller, so free() has to release
// them. A null reply is fine here too.
template <typename Reply> static std::unique_ptr<Reply, decltype(&free)> owned(Reply *reply)
{
    return {reply, &free};
}

// Speaks to the window manager and the launchers of an X11 desktop.
class X11Desktop
{
public:
    X11Desktop(xcb_connection_t *connection, WId window)
        : m_connection(connection)
        , m_window(xcb_window_t(window))
    { }

    // Window managers keep back what comes forward by itself. This asks in the user's name, as a
    // task bar does.
    void activate() const
    {
        static constexpr uint32_t byUser[5] = {2};
        send("_NET_ACTIVE_WINDOW", 32, byUser, sizeof byUser);
    }

    // Else the launcher shows for many seconds that the program starts.
    void endStart(const QByteArray &startupId) const
    {
        // The closing zero byte is part of the text and marks its end for the receiver. A client
        // message holds 20 bytes, so an ID of 30 characters makes 11 + 30 + 1 = 42 bytes, sent as
        // 20, 20 and 2. Only the first piece carries the BEGIN type.
        const QByteArray text = "remove: ID=" + startupId + '\0';
        constexpr qsizetype room = 20;
        for (qsizetype at = 0; at < text.size(); at += room) {
            const QByteArray piece = text.mid(at, room);
            send(at == 0 ? "_NET_STARTUP_INFO_BEGIN" : "_NET_STARTUP_INFO", 8, piece.data(),
                 size_t(piece.size()));
        }
    }

private:
    void send(const char *message, uint8_t format, const void *data, size_t size) const
    {
        // Asked only for the root window of the screen that the window is on, to which the event
        // is sent.
        const auto place = owned(xcb_get_geometry_reply(
            m_connection, xcb_get_geometry(m_connection, m_window), nullptr));
        const auto atom = owned(xcb_intern_atom_reply(
            m_connection,
            xcb_intern_atom(m_connection, false, uint16_t(std::strlen(message)), message),
            nullptr));
        if (!place || !atom)
            return;
        // Zeroed first, so that a piece shorter than 20 bytes is padded with zeros. The size must
        // not exceed those 20 bytes.
        xcb_client_message_event_t event{};
        event.response_type = XCB_CLIENT_MESSAGE;
        event.format = format;
        event.window = m_window;
        event.type = atom->atom;
        std::memcpy(&event.data, data, size);
        constexpr uint32_t listeners = XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY
            | XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT | XCB_EVENT_MASK_PROPERTY_CHANGE;
        xcb_send_event(m_connection, false, place->root, listeners,
                       reinterpret_cast<const char *>(&event));
        // xcb buffers requests; without the flush the event could wait there.
        xcb_flush(m_connection);
    }

    xcb_connection_t *m_connection;
    xcb_window_t m_window;
};
#endif

void bringToFront(QWindow &window, const QByteArray &activation)
{
    // Clears only the minimised bit, so a maximised window comes back maximised.
    window.setWindowStates(window.windowStates() & ~Qt::WindowMinimized);
    window.raise();
#if QT_CONFIG(xcb)
    // Null when Qt runs on another platform than X11, even in a build that has xcb.
    if (const auto *x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>()) {
        const X11Desktop desktop(x11->connection(), window.winId());
        desktop.activate();
        if (!activation.isEmpty())
            desktop.endStart(activation);
        return;
    }
#endif
    if (!activation.isEmpty())
        qputenv(waylandActivation, activation); // where Qt looks for it
    window.requestActivate();
}
