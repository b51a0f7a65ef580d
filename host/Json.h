/*
 * Turns text into a quoted JSON string, escaping quotes, backslashes and control codes and passing
 * other UTF-8 bytes through.
 */
#pragma once
#include <cstdio>
#include <string>

inline std::string JsonText(const std::string& sText)
{
    std::string s = "\"";
    for (char c : sText) {
        const bool bHighCode = (c & 0xE0) == 0x80 && s.back() == '\xC2'; // U+0080 to U+009F: terminals obey them, too
        if (bHighCode)
            s.pop_back();
        if (c == '"' || c == '\\') {
            (s += '\\') += c;
        } else if ((unsigned char)c < 32 || bHighCode) {
            char aCode[8];
            std::snprintf(aCode, sizeof aCode, "\\u%04x", (unsigned char)c);
            s += aCode;
        } else {
            s += c;
        }
    }
    return s + "\"";
}
