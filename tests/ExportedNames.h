#pragma once
#include <cxxabi.h>
#include <dlfcn.h>
#include <elf.h>
#include <cstdlib>
#include <cstring>
#include <doctest/doctest.h>
#include <fstream>
#include <iterator>
#include <set>
#include <string>

class CPlugInShell* NewInstanceCPedalBoardShell();

// What the library exports, as it is written in C++
inline std::set<std::string> ExportedNames()
{
    Dl_info info;
    REQUIRE(dladdr(reinterpret_cast<void*>(&NewInstanceCPedalBoardShell), &info));
    std::ifstream file(info.dli_fname, std::ios::binary);
    const std::string s(std::istreambuf_iterator<char>(file), {});
    const auto At = [&](auto& to, size_t uOffset) { std::memcpy(&to, s.data() + uOffset, sizeof to); };
    const auto Section = [&](size_t u) {
        Elf64_Ehdr header;
        Elf64_Shdr section;
        At(header, 0);
        At(section, header.e_shoff + u * sizeof section);
        return section;
    };
    std::set<std::string> names;
    Elf64_Ehdr header;
    At(header, 0);
    for (size_t u = 0; u < header.e_shnum; ++u) {
        const Elf64_Shdr section = Section(u);
        if (section.sh_type != SHT_DYNSYM)
            continue;
        const char* const pTexts = s.data() + Section(section.sh_link).sh_offset;
        for (size_t i = 0; i < section.sh_size; i += sizeof(Elf64_Sym)) {
            Elf64_Sym symbol;
            At(symbol, section.sh_offset + i);
            int iStatus = 1;
            char* const p =
                symbol.st_shndx ? abi::__cxa_demangle(pTexts + symbol.st_name, nullptr, nullptr, &iStatus) : nullptr;
            if (symbol.st_shndx)
                names.insert(p ? p : pTexts + symbol.st_name);
            std::free(p);
        }
    }
    return names;
}
