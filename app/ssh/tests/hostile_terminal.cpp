// Feeds the terminal what a broken or hostile server may send. Built with the compiler's checks for
// memory and arithmetic, which end the program at the first fault.
#include "ssh/terminal/terminal_text.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>
#include <random>

// Mutates recorded terminal output and feeds it to fresh emulators in random pieces, with resizes
// and restarts in between, then takes text from them as a user would. Results are dropped: the
// test passes if the program gets to its last line. Recordings come from the folder given as the
// first argument and are sorted, so that the fixed seed picks the same ones each time. After the
// random rounds a few handmade inputs follow.
static std::string read(const std::filesystem::path &path)
{
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

static std::string repeated(const std::string &text, int times)
{
    std::string all;
    for (int i = 0; i < times; ++i)
        all += text;
    return all;
}

class Attack
{
public:
    explicit Attack(std::vector<std::string> recordings)
        : m_recordings(std::move(recordings))
    { }

    void run(int times)
    {
        for (int i = 0; i < times; ++i)
            feedAndUse(mutated());
        // Too many parameters, an accent with no character before it, a number too large for any
        // integer, colours with missing or surplus parts, a title of 500,000 bytes without an end,
        // and cells with 100 accents each.
        const std::string known[] = {
            "\033[" + repeated("1;", 16) + "1m",
            "\xcc\x81\033[2b",
            "\033[" + repeated("9", 100'000) + "C" + repeated("x", 500),
            "\033[" + repeated(";", 100'000) + "m",
            "\033[38:" + repeated("2:", 40) + "m\033[38;2m\033[48;5m\033[58;2;1m.",
            "\033]0;" + repeated("title", 100'000),
            repeated("e" + repeated("\xcc\x81", 100), 300),
        };
        for (const std::string &bytes : known)
            feedAndUse(bytes);
    }

private:
    // Includes both ends. Callers pass size() - 1, so there must be at least one recording and
    // none may be empty: for a size of 0 the sum wraps to 0 and the remainder is undefined.
    size_t upTo(size_t most) { return m_random() % (most + 1); }

    std::string mutated()
    {
        // Escape stands here twice and is drawn twice as often as the others.
        static constexpr std::string_view marks = "\033\033[;?0123456789hlmHJKLMPrbS";
        std::string bytes = m_recordings[upTo(m_recordings.size() - 1)];
        bytes = bytes.substr(upTo(bytes.size() - 1), 1 + upTo(12'000));
        for (size_t change = upTo(200); change > 0; --change) {
            const size_t at = upTo(bytes.size() - 1);
            switch (upTo(4)) {
            case 0:
                bytes[at] = char(m_random());
                break;
            case 1:
                bytes.insert(at, 1, marks[upTo(marks.size() - 1)]);
                break;
            case 2:
                // Starts after the chosen byte, so that at least one always remains and size() - 1
                // stays valid.
                bytes.erase(at + 1, upTo(5));
                break;
            case 3:
                bytes.insert(at, "\033[");
                break;
            case 4:
                bytes.insert(at, bytes.substr(upTo(bytes.size() - 1), upTo(40)));
                break;
            }
        }
        return bytes;
    }

    void feedAndUse(std::string_view bytes)
    {
        TerminalEmulator terminal(int(upTo(130)), int(upTo(40)), int(upTo(200)));
        while (!bytes.empty()) {
            // Pieces of 1 to 501 bytes cut sequences and characters apart, as a network does.
            const size_t piece = std::min(1 + upTo(500), bytes.size());
            terminal.feed(bytes.substr(0, piece));
            bytes.remove_prefix(piece);
            if (upTo(10) == 0)
                terminal.resize(int(upTo(130)), int(upTo(50)));
            if (upTo(100) == 0)
                terminal.startAnew();
            if (upTo(100) == 0)
                terminal.keepScreen();
            if (upTo(20) == 0)
                use(terminal);
        }
        use(terminal);
    }

    void use(TerminalEmulator &terminal)
    {
        const TerminalPlace place{terminal.firstLine() + int(upTo(60)), int(upTo(130))};
        // Reaches past both ends on purpose, in lines and in columns.
        textIn(terminal, {{terminal.firstLine() - 1, -1}, {terminal.endLine() + 1, 2000}});
        textIn(terminal, wordAt(terminal, place));
        textIn(terminal, lineAt(terminal, place));
        terminal.takeAnswers();
    }

    const std::vector<std::string> m_recordings;
    // A fixed seed, so that a failure can be repeated.
    std::mt19937 m_random{7};
};

int main(int, char **arguments)
{
    std::vector<std::string> recordings;
    for (const auto &file : std::filesystem::directory_iterator(arguments[1]))
        recordings.push_back(read(file.path()));
    // In every order the folder may have.
    std::sort(recordings.begin(), recordings.end());
    Attack(recordings).run(2000);
    std::cout << "The terminal is whole\n";
}
