#pragma once
#include <cstdio>
#include <string>

inline std::string JsonText(const std::string& sText)
{
    std::string s = "\"";
    for (char c : sText) {
        if (c == '"' || c == '\\') {
            (s += '\\') += c;
        } else if ((unsigned char)c < 32) {
            char aCode[8];
            std::snprintf(aCode, sizeof aCode, "\\u%04x", c);
            s += aCode;
        } else {
            s += c;
        }
    }
    return s + "\"";
}
