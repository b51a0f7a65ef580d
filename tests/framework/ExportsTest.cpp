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
            names.insert(s.substr(19, s.find('\n') - 19));
    }
    pclose(pNames);

    const std::pair<char const*, std::vector<char const*>> kCalled[] = {
        { "CDaroVazudoShell::",
          { "SetBypassMode()", "SetRecordMode()", "SetAnalyzeMode()", "SetApplyMode()", "ApplyMode()",
            "UndefinedMode()", "BypassMode()", "RecordingMode()", "AnalyzeMode()", "InitiateBounce()", "AbortBounce()",
            "ClearCompAndLCStatus()", "ActivateReAnalysisButton()", "DeactivateReAnalysisButton()",
            "ReAnalysisButtonActive()", "DeactivateLoudnessMeterButtons()", "ClearGraphData()", "BuildModelMenu(long)",
            "GetAndReportNewProcessDelay()", "InitCookBookFeatures()", "ResetPeakMeters()", "Polyglot()",
            "DefineAllUISMMeters()", "UndefineAllUISMMeters()" } },
        { "CPedalBoardShell::",
          { "CloseEditorsOfStompBoxShell(CStompBoxBaseShell*) const", "IdleAllStompBoxes()",
            "CreatePedalBoardStompBoxTypeSelectionMenu(long, char const*, long)",
            "CreateStompBoxPositionMenu(long, char const*, long, long, bool, char const*, float, long)" } },
        { "VXDSPPedalBoardDataSource",
          { "SlotsChangedNotification", "::bypass(bool)", "::editorForStompBoxAtIndex(unsigned int)", "::plugIn()",
            "::plugInOfStompBoxAtIndex(unsigned int)", "::stompBoxTypes()", "::typeOfStompBoxAtIndex(unsigned int)",
            "::firstFaderIDOfStompBoxAtIndex(unsigned int)", "::stompBoxIndexForFaderID(long)",
            "::maxFaderIDsPerStompbox() const" } },
        { "VXDSPGuitarAmp2DataSource::", { "bypass(int)", "editorWithPage(long)", "plugIn()" } },
        { "VXDSPBassAmp2DataSource::", { "bypass(int)", "editorWithPage(long)", "plugIn()" } },
        { "NewInstanceCPedalBoardShelleSBBaseType",
          { "Overdrive()",     "Distortion()",    "Fuzz()",         "Chorus()",        "Flanger()",
            "Vibrato()",       "Autofilter()",    "Echo()",         "Compressor()",    "Splitter()",
            "Mixer()",         "DovuZaru()",      "FaceFuzz()",     "MonsterFuzz()",   "CandyFuzz()",
            "DragonOverdrive()", "RawkDistortion()", "TrebleDriver()", "Rotary()",     "WhirlPhase()",
            "LumenChorus()",   "Tremolo()",       "DuoSweep()",     "RingModulator()", "GrandTremolo()",
            "ClassicWah()",    "ModernWah()",     "TapeDelay()",    "SpringBox()",     "Phaser()",
            "FlangeMill()",    "TubeBurner()",    "ReverseDelay()", "Octave()",        "GraphicEQ()",
            "Whammy()",        "Rat()",           "DEzor()",        "Octaver2()",      "NoiseSuppressor()",
            "AutoSwell()",     "DummyDelay()",    "TestBox()",      "Freezer()",       "Diduduz()",
            "Template()" } },
        { "CBassAmp2Shell::",
          { "SetAmpParameter(long, float)", "SetCabinetParameter(long, float)", "SetDIParameter(long, float)",
            "SetGraphParEQActive(float)", "MapCabinetFader2Speaker(float)", "MapFader2AmpPara(long)",
            "MapAmpPara2Fader(long)" } },
        { "CGuitarAmpShell::", { "MapOld2NewFaderID(long)", "MapPara2Fader(long)", "MapFader2Para(long)" } },
        { "CDithering::",
          { "CDithering(int)", "Mode(int, int, int)", "Reset()", "Process(int*, int*, int, int)",
            "LoadPOW1(CDithering::POWr1_Struct*)", "LoadPOW2_3(CDithering::POWr2_3_Struct*)",
            "DoPowr1(CDithering::POWr1_Struct*, CDithering::POWr1_State_Struct*, double, double&)",
            "DoPowr2_3(CDithering::POWr2_3_Struct*, CDithering::POWr2_3_State_Struct*, double, double&)" } },
        { "VXDSPDitheringService::", { "Create(int)", "Supported(int, int, int)" } },
    };
    for (const auto& [pOwner, called] : kCalled)
        for (char const* const p : called) {
            const std::string sName = std::string(pOwner) + p;
            CAPTURE(sName);
            CHECK(names.count(sName) == 1);
        }
}
