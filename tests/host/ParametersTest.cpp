#include "framework/PlugInShell.h"
#include "../../host/Errors.h"
#include "../../host/HostedPlugIn.h"
#include "../../host/Parameters.h"
#include "../../host/PlugInCatalogue.h"
#include <doctest/doctest.h>

TEST_CASE("What a parameter shows can be set")
{
    for (const TPlugInEntry& entry : ListPlugIns(EHostKind::All)) {
        if (!entry.m_bBuilt)
            continue;
        CAPTURE(entry.m_sName);
        CHostedPlugIn hosted(entry, {});
        for (const TParameter& p : ListParameters(hosted.PlugIn())) {
            if (p.m_lFlags & (CCTRLController::kFlagPlaceholder | CCTRLController::kFlagMomentary) ||
                p.m_sDefaultText.empty() || p.IsReadOut() || hosted.PlugIn().GetParameterPositionValue(p.m_lIndex) < 0)
                continue;
            CAPTURE(p.m_lIndex);
            CAPTURE(p.m_sName);
            CAPTURE(p.m_sDefaultText);
            CHECK_NOTHROW(SetParameter(hosted, p.m_lIndex, p.m_sDefaultText, kSourceUser));
        }
    }
}

TEST_CASE("Values are read as people write them")
{
    const struct
    {
        char m_aPlugIn[24], m_aKey[20], m_aValue[24], m_aShown[12]; // shows nothing: refused
    } aCases[] = {
        { "Compressor", "Ratio", "30:1", "30.0:1" },
        { "Compressor", "Ratio", "4:1,Threshold=-40", "" },
        { "Compressor", "Ratio", "1000", "" },
        { "Compressor", "Attack", "0.02 s", "20.0 ms" },
        { "Compressor", "Attack", "2 kHz", "" },
        { "Channel EQ", "Low Cut Slope", "24 dB/Oct", "24 dB/Oct" },
        { "Channel EQ", "Peak  1 Frequency", "2k", "2000 Hz" },
        { "Quantec Room Simulator", "Room Size", "10^3 m³", "10^3 m³" },
        { "Transposer", "Transpose", "2 semitones", "2 semi" },
        { "Vela M", "Glide", "5000 ms", "5.0 s" },
        { "Space Jigsaw", "Length", "800 ms", "800 ms" },
        { "Tremolo", "Rate", "1/8 triplet", "1/8t" },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_aKey);
        CAPTURE(c.m_aValue);
        CHostedPlugIn hosted(FindPlugIn(c.m_aPlugIn), {});
        const long lIndex = FindParameter(hosted.PlugIn(), c.m_aKey, c.m_aValue);
        if (!*c.m_aShown) {
            CHECK_THROWS_AS(SetParameter(hosted, lIndex, c.m_aValue, kSourceUser), TUsageError);
            continue;
        }
        CHECK_NOTHROW(SetParameter(hosted, lIndex, c.m_aValue, kSourceUser));
        for (const TParameter& p : ListParameters(hosted.PlugIn()))
            if (p.m_lIndex == lIndex)
                CHECK(p.m_sDefaultText == c.m_aShown);
    }
}
