/*
 * Guards the library's symbols from two sides. The first test joins owner prefixes with member
 * signatures and looks up each result among the exported names, so a renamed function or a changed
 * parameter type shows up as a missing entry. The second reads the compiled names in their mangled
 * form and rejects those that begin with an identifier outside the permitted namespaces, unless it
 * starts with New.
 */
#include "ExportedNames.h"
#include <doctest/doctest.h>
#include <set>
#include <string>
#include <utility>
#include <vector>

TEST_CASE("What hosts and editors call by name is in the library's symbol table")
{
    const std::set<std::string> names = ExportedNames();

    // Each prefix is glued to its endings exactly as written, so it must carry its own "::" where
    // one is needed. Some prefixes stop in the middle of a name, as with the NewInstance
    // factories, and the empty one serves free functions. Spelling counts down to spaces,
    // parameter types and a trailing const.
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
        { "", { "VXDSPFrameworkBundleRef()", "VXDSPSetOverrideBundle(void*)", "PlatformID(int)" } },
        { "VXDSPDitheringService::", { "Create(int)", "Supported(int, int, int)" } },
    };
    for (const auto& [pOwner, called] : kCalled)
        for (char const* const p : called) {
            const std::string sName = std::string(pOwner) + p;
            CAPTURE(sName);
            // A set holds a name at most once, so this asks only whether it is present. CHECK lets
            // the loop go on, and one run lists every missing name.
            CHECK(names.count(sName) == 1);
        }
}

TEST_CASE("Only factories are outside the library's namespaces, so that programs may use the same names")
{
    // After _Z the pattern skips markers for type information, vtables, guards, const, nested and
    // local names, then reads the length of the first identifier and looks at how it begins. The
    // \\d in the lookahead stops backtracking: in _ZN15QuasarAudioLib2 the digits could otherwise
    // shrink to 1, leaving "5Quasar", which matches no permitted prefix, and a good name would be
    // reported. Names from std start with St instead of a length, so they do not match.
    const std::regex outside("^_Z(T[ISV]|GV|[KNZ])*\\d+(?!\\d|vxdsp|QuasarAudioLib2|QuasarSharedLib2|New|__gnu_cxx)");
    for (const std::string& s : CompiledNames()) {
        CAPTURE(s);
        // A match means failure here. A global class Foo, for instance, gives _ZN3Foo and is
        // caught, while a global function whose name starts with New passes.
        CHECK(!std::regex_search(s, outside));
    }
}
