#pragma once

#include <charconv>
#include <cstdlib>
#include <iterator>
#include <string>
#include <string_view>

// A number as servers write it.
inline double doubleOf(std::string_view digits)
{
#ifdef __cpp_lib_to_chars
    double number = 0;
    std::from_chars(digits.data(), digits.data() + digits.size(), number);
    return number;
#else // the standard library of macOS reads whole numbers only
    return std::strtod(std::string(digits).c_str(), nullptr);
#endif
}

// The double of the same digits: 0.1 stays 0.1.
inline double widened(float number)
{
    char digits[32];
    const auto end = std::to_chars(std::begin(digits), std::end(digits), number).ptr;
    return doubleOf({digits, size_t(end - digits)});
}
