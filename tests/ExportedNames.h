/*
 * Reads the dynamic symbol table of the built library from its ELF file, so that tests can compare
 * what it exports with what they expect. CompiledNames finds the file and collects the mangled
 * names; ExportedNames makes them readable.
 */
#pragma once
#include "framework/DSPLibLoader.h"
#include <cxxabi.h>
#include <dlfcn.h>
#include <elf.h>
#include <cstdlib>
#include <cstring>
#include <doctest/doctest.h>
#include <fstream>
#include <iterator>
#include <regex>
#include <set>
#include <string>

CPlugInShell* NewInstanceCPedalBoardShell();

// What the library exports, as the compiler writes it
inline std::set<std::string> CompiledNames()
{
    Dl_info info;
    // The address of a function in the library is enough to learn the path of the file it was
    // loaded from.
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
        // For a symbol table, sh_link is the number of the section with its names; st_name counts
        // bytes from the start of that.
        const char* const pTexts = s.data() + Section(section.sh_link).sh_offset;
        for (size_t i = 0; i < section.sh_size; i += sizeof(Elf64_Sym)) {
            Elf64_Sym symbol;
            At(symbol, section.sh_offset + i);
            // Section 0 marks a symbol that the library imports, not one it defines.
            if (symbol.st_shndx)
                names.insert(pTexts + symbol.st_name);
        }
    }
    return names;
}

// The same as it is written in C++, without the library's namespace
inline std::set<std::string> ExportedNames()
{
    const std::regex space("vxdsp::");
    std::set<std::string> names;
    for (const std::string& s : CompiledNames()) {
        int iStatus;
        char* const p = abi::__cxa_demangle(s.c_str(), nullptr, nullptr, &iStatus);
        // A name that can't be demangled, such as a plain C one, gives null and stays as it is.
        names.insert(std::regex_replace(p ? p : s.c_str(), space, ""));
        std::free(p);
    }
    return names;
}
