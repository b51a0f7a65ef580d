// Properties for the editor: curves, grid lines and labels as dictionaries
#include "effects/eq/channel/VariEQBaseShell.h"
#include <cmath>
#include <cstdio>
#include <functional>
#include <string>

// Answers the editor's requests for properties with dictionaries that are built anew each time
// from the current parameters. OnGetProperty hands its own range of identifiers to
// MakeGraphProperty, which returns a single item or collects several. UserIdle works the other
// way: it polls the marks for changes and announces curves without their data, which the editor
// then has to fetch. Fetching an analyzer curve clears the analyzer's mark, so the two directions
// depend on each other.
inline namespace vxdsp {

using namespace ChannelEQ;

using TDictionary = KolxRef<__KolxDictionary>;
static TDictionary NewDictionary() { return KolxAdopt(__KolxDictionary::CreateMutable()); }
static void PutAt(TDictionary const& dictionary, long lKey, void const* pNew) // takes the reference
{
    // Set keeps a reference of its own, so the one handed over with pNew is released afterwards.
    dictionary->Set(KolxAdopt(KolxNumberWithLong(lKey)).Get(), pNew);
    KolxRelease(pNew);
}

namespace {
// How important a line is when there is no room for all: 0 most
struct TFreqLine
{
    long m_lHz;
    double m_dPriority;
};
} // namespace
static constexpr TFreqLine kFreqLines[] = {
    { 20, 0 },     { 30, 1.9 },   { 40, 1.5 },   { 50, 1.1 },   { 60, 1.5 },   { 70, 1.9 },   { 80, 1.5 },   { 90, 1.9 },
    { 100, 0 },    { 200, 1.5 },  { 300, 1.9 },  { 400, 1.5 },  { 500, 1.1 },  { 600, 1.5 },  { 700, 1.9 },  { 800, 1.5 },
    { 900, 1.9 },  { 1000, 0 },   { 2000, 1.5 }, { 3000, 1 },   { 4000, 1.5 }, { 5000, 1.1 }, { 6000, 1.5 }, { 7000, 1.9 },
    { 8000, 1.5 }, { 9000, 1.9 }, { 10000, 0 },  { 20000, 0 },
};
// Each of these also stands in kFreqLines, because "lineTag" names a line by its Hz.
static constexpr long kLabelledFreqs[] = { 20,  30,  40,   50,   60,   80,   100,  200,  300,   400,
                                           500, 800, 1000, 2000, 3000, 4000, 6000, 8000, 10000, 20000 };

static TDictionary MakeFreqGridLines()
{
    TDictionary lines = NewDictionary();
    for (TFreqLine const& line : kFreqLines) {
        TDictionary entry = NewDictionary();
        entry->Put("position", KolxNumberWithFloat(CVariEQBaseShell::Freq2RelX(float(line.m_lHz))));
        // Whole priorities are stored as integers and the others as doubles: 0 as a long, 1.5 as a
        // double.
        const bool bWhole = line.m_dPriority == std::floor(line.m_dPriority);
        entry->Put("priority",
                   bWhole ? KolxNumberWithLong(long(line.m_dPriority)) : KolxNumberWithDouble(line.m_dPriority));
        PutAt(lines, line.m_lHz, entry.Detach());
    }
    return lines;
}

static TDictionary MakeFreqLabels()
{
    TDictionary labels = NewDictionary();
    for (long lHz : kLabelledFreqs) {
        // The text is also the key. The division cuts off the rest, so from 1000 on only whole
        // thousands fit: 4000 gives "4k".
        const std::string sText = lHz < 1000 ? std::to_string(lHz) : std::to_string(lHz / 1000) + "k";
        TDictionary entry = NewDictionary();
        entry->Put("lineTag", KolxNumberWithLong(lHz));
        entry->Put("text", KolxStringCreate(sText));
        labels->Put(sText.c_str(), entry.Detach());
    }
    return labels;
}

// The levels that have a line: those below 0 dB downwards, then 0 dB and those above
static void ForEachLevel(CVariEQBaseShell const& eq, long lStep, std::function<void(long lLevel, float fY)> const& f)
{
    // The way down starts at step 1, so that 0 dB is reported once. With a scale of 60, a top of
    // 30 and steps of 5, the levels from -30 to 30 are reported: -35 lies below 0 and is passed
    // over, 35 lies above 1 and ends the way up.
    for (long lSign : { -1, 1 })
        for (long i = lSign < 0 ? 1 : 0; i <= 14; ++i) {
            const long lLevel = lSign * i * lStep;
            const float fY = eq.dB2RelY(float(lLevel));
            if (fY > 1.0f)
                break;
            if (fY >= 0.0f)
                f(lLevel, fY);
        }
}
static bool IsWideScale(CVariEQBaseShell const& eq) // above 25 dB
{
    // The absolute value counts because a warped scale is negative: -50 is wide. Without the
    // parameter the scale is 60, as in dB2RelY, and so wide too.
    return !eq.GetController(kEQScaleMode) || std::abs(eq.CtrlValue(kEQScaleMode)) > 25.0f;
}

TDictionary CVariEQBaseShell::MakeLevelGridLines() const
{
    const long lStep = IsWideScale(*this) ? 5 : 1, lMajor = IsWideScale(*this) ? 10 : 3;
    TDictionary lines = NewDictionary();
    ForEachLevel(*this, lStep, [&](long lLevel, float fY) {
        TDictionary entry = NewDictionary();
        entry->Put("position", KolxNumberWithFloat(fY));
        // On a wide scale 20 gets priority 2 and weight 1, and 15 gets 3 and 0. On a narrow one 6
        // gets priority 3 but weight 1, as a multiple of 3, and 5 gets 2 and 0.
        entry->Put("priority", KolxNumberWithLong(lLevel == 0 ? 0 : std::abs(lLevel) == 5 || lLevel % 10 == 0 ? 2 : 3));
        entry->Put("weight", KolxNumberWithLong(lLevel == 0 ? 2 : lLevel % lMajor == 0));
        PutAt(lines, lLevel, entry.Detach());
    });
    return lines;
}

static KolxRef<__KolxString> LevelText(long lLevel) { return KolxAdopt(KolxStringFormat("%3ld", std::abs(lLevel))); }

TDictionary CVariEQBaseShell::MakeGainLabels() const
{
    TDictionary labels = NewDictionary();
    // The steps must be those of MakeLevelGridLines, so that each "lineTag" finds its line. The
    // key keeps the sign, which tells -5 from 5 although both show the same text.
    ForEachLevel(*this, IsWideScale(*this) ? 5 : 1, [&](long lLevel, float) {
        TDictionary entry = NewDictionary();
        entry->Set("text", LevelText(lLevel).Get());
        entry->Put("lineTag", KolxNumberWithLong(lLevel));
        labels->Put(std::to_string(lLevel).c_str(), entry.Detach());
    });
    return labels;
}

TDictionary CVariEQBaseShell::MakeAnalyzerLabels() const
{
    const float fRange = CtrlValue(kEQAnalyzerRange);
    // A range of 60 gives steps of 5, one of 120 steps of 10. With the latter, the top that
    // AnalyzerTop has rounded keeps the labels on tens.
    const long lStep = long(fRange / 12.0f + 0.5f);
    long lLevel = long(AnalyzerTop()) - long(fRange);
    TDictionary labels = NewDictionary();
    for (long i = 0; i <= 12; ++i, lLevel += lStep) {
        TDictionary entry = NewDictionary();
        entry->Set("text", LevelText(lLevel).Get());
        entry->Put("labelIndex", KolxNumberWithLong(i));
        labels->Put(std::to_string(i).c_str(), entry.Detach());
    }
    return labels;
}

TDictionary CVariEQBaseShell::MakeCurve(long lPath)
{
    std::vector<float> vX, vY;
    // Only a curve of the analyzer that was really made clears the mark; success also implies that
    // m_pAnalyzer exists. After a failure the vectors are empty and the data below have no bytes.
    if (GetXYPath(lPath, vX, vY) && lPath <= kPathAnalyzer)
        m_pAnalyzer->ClearDirty();
    TDictionary curve = NewDictionary();
    curve->Put("curveX", __KolxData::Create(vX.data(), long(vX.size() * sizeof(float))));
    curve->Put("curveY", __KolxData::Create(vY.data(), long(vY.size() * sizeof(float))));
    return curve;
}

KolxRef<KolxObject const> CVariEQBaseShell::MakeGraphProperty(long lProperty, long lSub)
{
    TDictionary all = NewDictionary();
    const auto Include = [&](std::initializer_list<long> properties) {
        // Calls this method again for each part and files the result under the part's full
        // identifier. The parts are single items, so it goes no deeper.
        for (long l : properties)
            all->Set(MakePropertyID(l), MakeGraphProperty(l, 0).Get());
    };
    switch (lProperty) {
    case kEQPropAllCurves:
        // Starts at -3, so both analyzer curves and the sum come before the bands.
        for (long l = kPathOtherChannel; l < kNumEQBands; ++l)
            PutAt(all, l, MakeCurve(l).Detach());
        break;
    case kEQPropCurve: return MakeCurve(lSub);
    case kEQPropFreqGrid: Include({ kEQPropFreqGridLines, kEQPropFreqLabels }); break;
    case kEQPropLevelGrid: Include({ kEQPropLevelGridLines, kEQPropGainLabels, kEQPropAnalyzerLabels }); break;
    case kEQPropFreqGridLines: return MakeFreqGridLines();
    case kEQPropLevelGridLines: return MakeLevelGridLines();
    case kEQPropFreqLabels: return MakeFreqLabels();
    case kEQPropGainLabels: return MakeGainLabels();
    case kEQPropAnalyzerLabels: return MakeAnalyzerLabels();
    case kEQPropZeroDBRelY: return KolxAdopt<KolxObject const>(KolxNumberWithFloat(dB2RelY(0.0f)));
    case kEQPropFreqRange: {
        // The low cut's frequency parameter stands for the range of the whole graph: its lowest
        // and highest fader positions are converted to Hz.
        const long lFreq = EQParam(kEQLowCut, kEQFreq);
        float fMin = 0.0f, fMax = 0.0f; // stay 0 for a parameter that the host doesn't see
        CtrlMapFaderPosToValue(lFreq, 0, fMin);
        CtrlMapFaderPosToValue(lFreq, CtrlGetRange(lFreq), fMax);
        all->Put("min", KolxNumberWithFloat(fMin));
        all->Put("max", KolxNumberWithFloat(fMax));
        break;
    }
    case kEQPropBandDefaultFreqs:
        for (long b = 0; b < kNumEQBands; ++b)
            PutAt(all, EQParam(b, kEQFreq), KolxNumberWithFloat(CtrlGetPresetValue(EQParam(b, kEQFreq))));
        break;
    }
    return all;
}

void const* CVariEQBaseShell::OnGetProperty(void const* pID)
{
    const VXPropertyIDCpp id(pID);
    const long lMain = id.GetMainID();
    // The test relies on the identifiers being consecutive. Until the grid exists, the base class
    // answers.
    return m_pGrid && lMain >= kEQPropAllCurves && lMain <= kEQPropBandDefaultFreqs
               ? KolxLendRef(MakeGraphProperty(lMain, id.GetSubID()))
               : CPlugInShell::OnGetProperty(pID);
}

void const* CVariEQBaseShell::GetPropertyInfo(void const* pID)
{
    const long lMain = VXPropertyIDCpp(pID).GetMainID();
    return lMain >= kEQPropAllCurves && lMain <= kEQPropBandDefaultFreqs && lMain != kEQPropFreqGridLines
               ? static_cast<void const*>(VXPlugInUserDataCpp_PropertyInfo(false, true))
               : CPlugInShell::GetPropertyInfo(pID);
}

void CVariEQBaseShell::UserIdle()
{
    const auto Tell = [this](long lPath) {
        BroadcastPropertyChange(MakeCompletePropertyID(kEQPropCurve, lPath), nullptr, false);
    };
    // Reads and clears in one step, so a mark set later is kept for the next call.
    bool bChanged = m_bGraphDirty.Exchange(false);
    if (m_pAnalyzer) {
        // When the sound has ended its curve would stay: after a while it is cleared once
        constexpr long kQuiet = 50;
        // The 50th call in a row without new data resets the analyzer and marks it, so that the
        // emptied curve is announced below. The counter then stops at 51 until new data set it
        // back to 0.
        if (m_pAnalyzer->GetDirty())
            m_lQuietTicks = 0;
        else if (m_lQuietTicks <= kQuiet && ++m_lQuietTicks == kQuiet) {
            m_pAnalyzer->Reset();
            m_pAnalyzer->SetDirty();
        }
        // A change of the graph is announced even while the analyzer is off, so that the editor
        // fetches the empty curve. At this point bChanged doesn't yet include the bands.
        if (bChanged || (CtrlValue(kEQAnalyzer) != 0.0f && m_pAnalyzer->GetDirty())) {
            Tell(kPathAnalyzer);
            if (NumOutputChannels() > 1)
                Tell(kPathOtherChannel);
        }
    }
    for (long b = 0; b < kNumEQBands; ++b)
        if (m_abBandDirty[b].Take()) {
            Tell(b);
            bChanged = true;
        }
    // Sent once, however many bands have changed.
    if (bChanged)
        Tell(kPathAll);
}
}
