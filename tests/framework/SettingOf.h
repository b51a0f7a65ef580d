#pragma once
#include "framework/PlugInShell.h"
#include <vector>

// What a host keeps of a plug-in
template <class T = char> std::vector<T> SettingOf(CPlugInShell& plugIn)
{
    std::vector<T> v(size_t(plugIn.GetSettings(nullptr, nullptr)));
    plugIn.GetSettings(v.data(), nullptr);
    return v;
}
