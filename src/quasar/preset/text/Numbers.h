#pragma once
#include <charconv>
#include <cmath>
#include <string>
#include <string_view>
#include <type_traits>

// Numbers in texts, with a point in every country
namespace QuasarSharedLib2 {

inline std::string_view skipBlanks(std::string_view s)
{
    const size_t u = s.find_first_not_of(" \t");
    return u == s.npos ? std::string_view() : s.substr(u);
}

// Takes the number that the text begins with off it; blanks before it and a "+" don't matter. False, and the value as
// it was, when there is none, or none that is finite
template <class T> bool takeNumber(std::string_view& sText, T& value)
{
    std::string_view s = skipBlanks(sText);
    if (s.size() > 1 && s[0] == '+' && s[1] != '-')
        s.remove_prefix(1);
    T parsed{};
    const auto result = std::from_chars(s.data(), s.data() + s.size(), parsed);
    if (result.ec != std::errc())
        return false;
    if constexpr (std::is_floating_point_v<T>)
        if (!std::isfinite(parsed))
            return false;
    value = parsed;
    sText = s.substr(size_t(result.ptr - s.data()));
    return true;
}

inline void appendNumber(std::string& s, double d, int iDecimals)
{
    char a[400]; // the largest double has 309 digits
    s.append(a, std::to_chars(a, a + sizeof a, d, std::chars_format::fixed, iDecimals).ptr);
}
}
