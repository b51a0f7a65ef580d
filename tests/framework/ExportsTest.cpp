#include "framework/PlugInShell.h"
#include <cstdio>
#include <dlfcn.h>
#include <doctest/doctest.h>
#include <set>
#include <string>
#include <vector>

CPlugInShell* NewInstanceCPedalBoardShell();

TEST_CASE("What hosts and editors call by name is in the library's symbol table")
{
    Dl_info info{};
    REQUIRE(dladdr(reinterpret_cast<void*>(&NewInstanceCPedalBoardShell), &info) != 0);
    FILE* const pNames = popen(("nm -DC --defined-only '" + std::string(info.dli_fname) + "'").c_str(), "r");
    REQUIRE(pNames != nullptr);
    std::set<std::string> names;
    char aLine[4096];
    while (std::fgets(aLine, sizeof aLine, pNames)) { // an address, a letter and the name with its arguments
        const std::string s = aLine;
        if (s.size() > 19)
            names.insert(s.substr(19, s.find_first_of("(\n", 19) - 19));
    }
    pclose(pNames);

    const std::pair<char const*, std::vector<char const*>> kCalled[] = {
        { "CDaroVazudoShell::",
          { "SetBypassMode", "SetRecordMode", "SetAnalyzeMode", "SetApplyMode", "ApplyMode", "UndefinedMode",
            "BypassMode", "RecordingMode", "AnalyzeMode", "InitiateBounce", "AbortBounce", "ClearCompAndLCStatus",
            "ActivateReAnalysisButton", "DeactivateReAnalysisButton", "ReAnalysisButtonActive",
            "DeactivateLoudnessMeterButtons", "GetAndReportNewProcessDelay", "ResetPeakMeters", "Polyglot",
            "DefineAllUISMMeters", "UndefineAllUISMMeters" } },
        { "CPedalBoardShell::",
          { "CloseEditorsOfStompBoxShell", "IdleAllStompBoxes", "CreatePedalBoardStompBoxTypeSelectionMenu",
            "CreateStompBoxPositionMenu" } },
        { "VXDSPPedalBoardDataSource",
          { "SlotsChangedNotification", "::bypass", "::editorForStompBoxAtIndex", "::plugIn",
            "::plugInOfStompBoxAtIndex", "::stompBoxTypes", "::typeOfStompBoxAtIndex",
            "::firstFaderIDOfStompBoxAtIndex", "::stompBoxIndexForFaderID", "::maxFaderIDsPerStompbox" } },
        { "VXDSPGuitarAmp2DataSource::", { "bypass", "editorWithPage", "plugIn" } },
        { "VXDSPBassAmp2DataSource::", { "bypass", "editorWithPage", "plugIn" } },
        { "NewInstanceCPedalBoardShelleSBBaseType", { "Overdrive", "Rat", "DEzor", "Template" } },
        { "CBassAmp2Shell::", { "SetGraphParEQActive", "MapCabinetFader2Speaker", "MapAmpPara2Fader" } },
        { "CGuitarAmpShell::", { "MapOld2NewFaderID", "MapPara2Fader", "MapFader2Para" } },
        { "CDithering::", { "DoPowr1", "DoPowr2_3" } },
        { "VXDSPDitheringService::", { "Create", "Supported" } },
    };
    for (const auto& [pOwner, called] : kCalled)
        for (char const* const p : called) {
            const std::string sName = std::string(pOwner) + p;
            CAPTURE(sName);
            CHECK(names.count(sName) == 1);
        }
}
