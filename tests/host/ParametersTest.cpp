/*
 * Checks that text and parameter values lead to each other in the plug-ins of the catalogue. The
 * first test takes what each parameter shows at several places, moves it away, and sets it again
 * from that text. The other two go through tables: texts as a user may type them, with what must
 * be shown then, and the range, value and unit by which a scale is described. A table case gets a
 * plug-in of its own, while the first test keeps one for all parameters of an entry.
 */
#include "framework/PlugInShell.h"
#include "../../host/Errors.h"
#include "../../host/HostedPlugIn.h"
#include "../../host/ParameterPlaces.h"
#include "../../host/Parameters.h"
#include "../../host/PlugInCatalogue.h"
#include <doctest/doctest.h>
#include <set>

using C = CCTRLController;

// Goes through the controller where there is one, else through the plug-in by index, and in both
// cases as if the user had done it.
static void Move(CPlugInShell& plugIn, long lIndex, long lPosition)
{
    if (C* const p = plugIn.GetController(int(lIndex)))
        p->SetFaderPosition(lPosition, C::kModeHost, nullptr, -1, kSourceUser, false);
    else
        plugIn.CtrlSetFaderPosition(lIndex, lPosition, kSourceUser);
}

// The first word behind a number, as "%" of "50 % (-6 dB)"; none behind "30 | 70"
static std::string FirstUnit(const std::string& sShown)
{
    // Text of digits and signs alone has no such character, and then u is its length.
    const size_t u = std::min(sShown.find_first_not_of("+-.0123456789"), sShown.size());
    // The space in front stays in the result: "50 % (-6 dB)" gives " %". Without a second space,
    // the count is larger than the rest, and substr stops at the end. Text that ends behind its
    // number fails the test for a space, so nothing past the end is read.
    return u > 0 && sShown[u] == ' ' && sShown[u + 1] != '|' ? sShown.substr(u, sShown.find(' ', u + 1) - u) : "";
}

TEST_CASE("What a parameter shows can be set, wherever it stands")
{
    constexpr long kPlaces = 10;
    std::set<std::pair<long, long>> seen; // some are in the table twice
    for (const TPlugInEntry& entry : ListPlugIns(EHostKind::All)) {
        // An entry that is not built is left out before it gets into the set.
        if (!entry.m_bBuilt || !seen.emplace(entry.m_lID, entry.m_lSubID).second)
            continue;
        CAPTURE(entry.m_sName);
        CHostedPlugIn hosted(entry, {});
        CPlugInShell& plugIn = hosted.PlugIn();
        // Asks the plug-in anew at each call, so it tells where the parameter stands now.
        const auto Shown = [&](long l) { return ShownAt(plugIn, l, plugIn.GetParameterPositionValue(l)).All(); };
        for (const TParameter& p : ListParameters(plugIn)) {
            // Leaves out what has no lasting value that could be set.
            if (p.m_lFlags & (C::kFlagPlaceholder | C::kFlagMomentary) || p.IsReadOut() || p.m_lPositions == 0)
                continue;
            const long l = p.m_lIndex, lLast = p.m_lPositions;
            CAPTURE(l);
            CAPTURE(p.m_sName);
            // Entries that may act as commands are not run through: these menus are tried once,
            // where they stand.
            const bool bCommands = !p.m_vEntries.empty() &&
                                   (!plugIn.GetController(int(l)) || p.m_lFlags & (C::kFlagCommand | C::kFlagNotSaved));
            for (long n = 0; n < (bCommands ? 1 : kPlaces); ++n) {
                // Ten places from end to end: with 100 positions 0, 11, 22 and so on up to 100.
                // lAway is the end that is farther off, so the way back is at least half of the
                // scale.
                const long lPlace = bCommands ? plugIn.GetParameterPositionValue(l) : n * lLast / (kPlaces - 1),
                           lAway = bCommands            ? lPlace
                                   : lPlace > lLast / 2 ? 0
                                                        : lLast;
                for (const long lTo : { lPlace, lAway, lPlace }) // rules may keep it from coming back
                    Move(plugIn, l, lTo);
                // Read after the way there, away and back, so it is a state that the parameter can
                // return to.
                const std::string sShown = Shown(l);
                if (sShown.find_first_not_of(' ') == std::string::npos)
                    continue;
                CAPTURE(sShown);
                // Otherwise a SetParameter that did nothing would pass.
                Move(plugIn, l, lAway);
                CHECK_FALSE(FindPlace(plugIn, p, sShown).m_bOther);
                CHECK_NOTHROW(SetParameter(hosted, l, sShown, kSourceUser));
                // Compares texts and not positions, as neighbouring positions may show the same.
                CHECK(Shown(l) == sShown);

                const std::string sUnit = FirstUnit(sShown);
                // The unit has to be the same here and at both ends. On a scale from Hz to kHz, a
                // bare number could mean either.
                if (sUnit.empty() || !p.m_vEntries.empty() || sUnit != FirstUnit(ShownAt(plugIn, l, 0).All()) ||
                    sUnit != FirstUnit(ShownAt(plugIn, l, lLast).All()))
                    continue;
                Move(plugIn, l, lAway); // where the whole scale has one unit, the number alone does, too
                // What stands before the first space: "50" of "50 % (-6 dB)".
                CHECK_NOTHROW(SetParameter(hosted, l, sShown.substr(0, sShown.find(' ')), kSourceUser));
                CHECK(Shown(l) == sShown);
            }
        }
    }
}

TEST_CASE("Values are read as people write them")
{
    // Units are converted, as 0.02 s to 20.0 ms, and a unit of another kind is refused, as 2 kHz
    // for a time. A value between two positions shows the one that it lands on: 2 Hz becomes 2.02
    // Hz.
    const struct
    {
        char m_aPlugIn[24], m_aKey[28], m_aValue[24], m_aShown[12]; // shows nothing: refused
    } aCases[] = {
        { "Compressor", "Ratio", "30:1", "30.0:1" },
        { "Compressor", "Ratio", "4:1,Threshold=-40", "" },
        { "Compressor", "Ratio", "1000", "" },
        { "Compressor", "Attack", "0.02 s", "20.0 ms" },
        { "Compressor", "Attack", "2 kHz", "" },
        { "Channel EQ", "Low Cut Slope", "24 dB/Oct", "24 dB/Oct" },
        { "Channel EQ", "Peak  1 Frequency", "2k", "2000 Hz" },
        { "Quantec Room Simulator", "Room Size", "10^3 m³", "10^3 m³" },
        { "Quantec Room Simulator", "Room Size", "1000", "10^3 m³" },
        { "VelvetVerb", "Early/Late Mix", "100", "0 | 100" },
        { "Transposer", "Transpose", "2 semitones", "2 semi" },
        { "Glint1", "Transpose", "-1", "-1 s" }, // not the octave
        { "Vela M", "Glide", "5000 ms", "5.0 s" },
        { "Space Jigsaw", "Length", "800 ms", "800 ms" },
        { "Tremolo", "Rate", "1/8 triplet", "1/8t" },
        { "Tremolo", "Rate", "2 Hz", "2.02 Hz" }, // after a note value, too
        { "Zest FX", "Master Output", "-12", "-12.0 dB" },
        { "Zest FX", "LFO 1 Rate", "2 Hz", "" }, // in time with the song
        { "Larkspur", "LFO Rate", "2", "" },
        { "Sample Delay", "Left Delay", "30 ms", "" }, // in samples
        { "Sample Delay", "Left Delay", "30", "30 samples" },
        { "VelvetVerb", "Predelay", "20 ms", "20 ms" },
        { "Match EQ", "Channel Link", "50 %", "50 %" },
        { "DJ EQ", "Frequency", "1 kHz", "920 Hz" },
        { "Heirloom Clav", "Wah Env Depth", "0", "Off" },
        { "Dudidava", "File Information/Length", "8.0", "  8.0" },
        { "Tuner", "Note", "C", "" },
        { "Parameter Test", "Significant", "20000", "20.0 k Hz" },
        { "Input EQ", "Input EQ Model", "Generic", "Generic" },
        { "Mothwing", "Stages", "5", "" },                       // kept as it is
        { "Pedalboard", "Slot 1 Stompbox Type", "Grinder", "" }, // tells what lies there
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_aKey);
        CAPTURE(c.m_aValue);
        // A new one for each case, so that no value is left from the case before.
        CHostedPlugIn hosted(FindPlugIn(c.m_aPlugIn), {});
        const long lIndex = FindParameter(hosted, c.m_aKey, c.m_aValue);
        if (!*c.m_aShown) {
            CHECK_THROWS_AS(SetParameter(hosted, lIndex, c.m_aValue, kSourceUser), TUsageError);
            continue;
        }
        CHECK_NOTHROW(SetParameter(hosted, lIndex, c.m_aValue, kSourceUser));
        // Listed again after the change, as the entries carry the text that is shown.
        for (const TParameter& p : ListParameters(hosted.PlugIn()))
            if (p.m_lIndex == lIndex)
                CHECK(p.m_sText == c.m_aShown);
    }
}

TEST_CASE("A scale is described by the numbers that it shows, or else by the values behind them")
{
    // Where one unit does not fit the whole scale, the numbers are the values behind it and the
    // unit is empty.
    const struct
    {
        char m_aPlugIn[16], m_aKey[16];
        float m_fMin, m_fMax, m_fValue;
        char m_aUnit[4]; // of these; empty: in none
    } aCases[] = {
        { "Compressor", "Threshold", -50.0f, 0.0f, -20.0f, "dB" },
        { "Delay Jigsaw", "Tap Level A", -100.0f, 6.0f, 0.0f, "dB" }, // begins with "Mute"
        { "Quasar", "Volume A", 0.0f, 1.0f, 0.7943f, "" },            // "-∞ dB", and a gain behind it
        { "Quasar", "VA Phase A", 0.0f, 1.0f, 1.0f, "" },             // "0.0 %" to "Random %"
        { "Vela1", "Rate", -35.0f, 24.5f, 6.6f, "" },                 // "32 Bars" to "24.50 Hz"
        { "Vela2", "LFO1 EG", -10000.0f, 10000.0f, 0.0f, "ms" },      // ends in its middle
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_aKey);
        CHostedPlugIn hosted(FindPlugIn(c.m_aPlugIn), {});
        // Nothing is set here, so m_fValue below is the value that the plug-in starts with.
        const long lIndex = FindParameter(hosted, c.m_aKey, "");
        for (const TParameter& p : ListParameters(hosted.PlugIn()))
            if (p.m_lIndex == lIndex) {
                CHECK(p.m_fMin == doctest::Approx(c.m_fMin));
                CHECK(p.m_fMax == doctest::Approx(c.m_fMax));
                CHECK(p.m_fValue == doctest::Approx(c.m_fValue));
                // The unit counts only where the numbers are in it; a scale that shows dB but is
                // described by gains has to give an empty one.
                CHECK((p.m_bInUnit ? p.m_sUnit : "") == c.m_aUnit);
            }
    }
}
