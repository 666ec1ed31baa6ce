/*
 * Feeds a shell's output to the shared emulator in pieces of 4 KiB, taking the lock anew for each
 * and yielding while the UI waits for it.
 */
#include "ssh/terminal/shared_terminal.h"

#include <thread>

// Takes the emulator less than a tenth of a millisecond.
static constexpr size_t pieceSize = 4 * 1024;

std::string SharedTerminal::feed(std::string_view bytes, const std::atomic_bool &isCut)
{
    std::string answers;
    while (!bytes.empty()) {
        const std::string_view piece = bytes.substr(0, pieceSize);
        while (m_uiWaits > 0)
            std::this_thread::yield();
        const std::lock_guard lock(m_mutex);
        if (isCut)
            return {};
        m_emulator.feed(piece);
        answers += m_emulator.takeAnswers();
        bytes.remove_prefix(piece.size());
    }
    // Only the call that turns the flag from false to true announces the change.
    if (!m_isAnnounced.exchange(true))
        m_changed();
    return answers;
}
