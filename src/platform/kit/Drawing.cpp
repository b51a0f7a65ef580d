/*
 * Looks up the fixed colour that belongs to a text category name, ignoring the bundle argument.
 */
#include "platform/kit/Drawing.h"
#include <string_view>

inline namespace vxdsp {

std::optional<KitColor> KitColor::Named(__KolxBundle const*, char const* pName)
{
    static constexpr struct { std::string_view m_sName; KitColor m_Color; } kColors[] = {
        { "string",              { 0.77f, 0.10f, 0.09f } },
        { "comment",             { 0.36f, 0.42f, 0.47f } },
        { "number",              { 0.11f, 0.00f, 0.81f } },
        { "preprocessor",        { 0.39f, 0.22f, 0.13f } },
        { "error",               { 1.00f, 0.78f, 0.78f } },
        { "highlight",           { 0.91f, 0.95f, 1.00f } },
        { "keyword",             { 0.61f, 0.14f, 0.58f } },
        { "midiAPI",             { 0.04f, 0.31f, 0.47f } },
        { "nativeAPI",           { 0.22f, 0.00f, 0.63f } },
        { "parameterDefinition", { 0.20f, 0.43f, 0.17f } },
    };
    // Names are compared by content and case, so "Keyword" finds nothing. A null name matches no
    // entry and ends up as no colour, like an unknown one.
    for (auto const& c : kColors)
        if (pName && c.m_sName == pName)
            return c.m_Color;
    return std::nullopt;
}
}
