#pragma once

#include <QStringView>

#include <algorithm>
#include <array>
#include <initializer_list>
#include <string_view>

// A word in upper case, to be compared with keywords; empty when it can be none, because it is too
// long or goes beyond ASCII.
class Keyword
{
public:
    template <class Unit> explicit Keyword(std::basic_string_view<Unit> word)
    {
        if (word.size() > m_letters.size())
            return;
        for (const Unit unit : word) {
            if (unit < 0 || unit > 0x7f) {
                m_size = 0;
                return;
            }
            const char letter = char(unit);
            m_letters[m_size++] = letter >= 'a' && letter <= 'z' ? char(letter - 32) : letter;
        }
    }

    bool operator==(std::string_view keyword) const { return std::string_view(*this) == keyword; }
    operator std::string_view() const { return {m_letters.data(), m_size}; }

private:
    std::array<char, 32> m_letters;
    size_t m_size = 0;
};

inline bool isOneOf(std::string_view word, std::initializer_list<std::string_view> words)
{
    return std::find(words.begin(), words.end(), word) != words.end();
}

// The same for a word in any letter case.
inline bool isOneOf(QStringView word, std::initializer_list<const char *> words)
{
    return std::any_of(words.begin(), words.end(), [word](const char *one) {
        return word.compare(QLatin1String(one), Qt::CaseInsensitive) == 0;
    });
}
