// Properties for the editor, as dictionaries. Levels are shares of the graph's height.
#include "effects/eq/match/MatchEQShell.h"
#include "platform/Host.h"
#include "platform/MainLoop.h"
#include <algorithm>
#include <cmath>

// Answers the editor's requests for grids, curves and progress, and tells it when to ask again.
// OnGetProperty() builds a new dictionary for each request from the controls and the engine's
// graph data. UserIdle() and UpdateMatchEQPoints() send only the numbers of properties, and the
// editor's request then fetches the content. In the other direction, SetProperty() takes files
// from which a spectrum is to be made.
inline namespace vxdsp {

using M = CMatchEQFX;
using TDictionary = KolxRef<__KolxDictionary>;

static TDictionary NewDictionary() { return KolxAdopt(__KolxDictionary::CreateMutable()); }
static void Put(TDictionary const& dictionary, std::string const& sKey, std::string const& sText)
{
    dictionary->Put(sKey.c_str(), KolxStringCreate(sText));
}
static void PutCurve(TDictionary const& graph, long lKey, float const* pCurve, long lPoints)
{
    // The length is in bytes, 4 for each float. Zero points give an empty entry, so the channel's
    // key still exists.
    graph->Set(KolxAdopt(KolxNumberWithLong(lKey)).Get(), KolxAdopt(__KolxData::Create(pCurve, 4 * lPoints)).Get());
}

namespace {
// Builds a grid from lines with positions, and labels that refer to a line by its name
class CGridBuilder
{
public:
    void AddLine(std::string const& sLine, float fPosition)
    {
        TDictionary line = NewDictionary();
        line->Put("coPosition", KolxNumberWithFloat(fPosition));
        m_Lines->Set(sLine.c_str(), line.Get());
    }
    void AddLabel(std::string const& sLine, std::string const& sText, char const* pGroup = nullptr)
    {
        TDictionary label = NewDictionary();
        Put(label, "lineID", sLine);
        if (pGroup)
            Put(label, "labelGroupID", pGroup);
        Put(label, "text", sText);
        // The group is part of the key, so a line can have one label per group without the second
        // replacing the first.
        m_Labels->Set((sLine + (pGroup ? pGroup : "")).c_str(), label.Get());
    }
    TDictionary Grid() const
    {
        TDictionary grid = NewDictionary();
        grid->Set("lines", m_Lines.Get());
        grid->Set("labels", m_Labels.Get());
        return grid;
    }

private:
    TDictionary m_Lines = NewDictionary(), m_Labels = NewDictionary();
};
} // namespace

TDictionary CMatchEQShell::MakeFreqGrid() const
{
    CGridBuilder grid;
    // Gives 20, 50, 100, 200 and so on. 10 Hz is dropped as below the graph's start, and so is
    // everything from Nyquist on.
    for (long lDecade = 10; lDecade <= 100000; lDecade *= 10)
        for (long lStep : { 1, 2, 5 }) {
            const long lHz = lDecade * lStep;
            if (lHz < 20 || float(lHz) >= 0.5f * m_fSampleRate)
                continue;
            const std::string sText = lHz < 1000 ? std::to_string(lHz) : std::to_string(lHz / 1000) + "k";
            // 20 Hz is at 0 and each decade takes 1 / m_fDecades: 200 Hz lies at that position, 2
            // kHz at twice that.
            grid.AddLine(sText, std::log10(float(lHz) / 20.0f) / m_fDecades);
            grid.AddLabel(sText, sText);
        }
    return grid.Grid();
}

TDictionary CMatchEQShell::MakeLevelGrid() const
{
    constexpr long kRangedB = long(kRange);
    const long lAnalyzerTop = long(CtrlValue(kMatchAnalyzerTop));
    // The EQ curve is shown around 0 dB, so its top is half the range; spectra hang from the
    // analyzer's top.
    const long lTop = CtrlValue(kMatchView) == float(kViewCurve) ? kRangedB / 2 : lAnalyzerTop;
    // The same lines get a second set of labels, which differs from the first only if the EQ curve
    // is shown with the analyzer on.
    const long lOther = CtrlValue(kMatchAnalyzer) != 0.0f ? lAnalyzerTop : lTop;
    CGridBuilder grid;
    for (long i = 0; i <= kRangedB; i += 5) {
        const std::string sLine = std::to_string(lTop - kRangedB + i);
        grid.AddLine(sLine, float(i) / kRange);
        grid.AddLabel(sLine, sLine, "gain");
        grid.AddLabel(sLine, std::to_string(lOther - kRangedB + i), "analyzer");
    }
    return grid.Grid();
}

TDictionary CMatchEQShell::MakeGraph(long lProperty)
{
    TDictionary graph = NewDictionary();
    const long lChannels = NumOutputChannels(), lPoints = m_pFX->GetNumGraphPoints();
    std::vector<float> vCurve(static_cast<size_t>(lPoints));
    // Fills vCurve and returns how many points are valid. Levels become shares: with a range of 60
    // and a bottom of -60, -15 dB turns into 0.75.
    const auto Read = [&](long lGraph, long lChannel, float fBottom) {
        const long n = m_pFX->GetGraphData(lGraph, lChannel, vCurve.data(), lPoints);
        for (long i = 0; i < n; ++i)
            vCurve[i] = (vCurve[i] - fBottom) / kRange;
        return n;
    };
    switch (lProperty) {
    case kAnalyzerGraph:
    case kReferenceGraph:
    case kCurrentGraph:
        // The property's distance from kAnalyzerGraph serves as the graph's number, so these three
        // must be in the engine's order. Read() has filled the buffer by the time PutCurve() uses
        // it.
        for (long c = 0; c < lChannels; ++c)
            PutCurve(graph, c, vCurve.data(),
                     Read(lProperty - kAnalyzerGraph, c, CtrlValue(kMatchAnalyzerTop) - kRange));
        break;
    // With a bottom of 0 the bell is a signed share, 0 meaning no change.
    case kModificationGraph: PutCurve(graph, 0, vCurve.data(), Read(M::kGraphBell, 0, 0.0f)); break;
    case kFilterGraph: {
        // The common curve is asked for as channel -1 and stored under channel 0. The others get
        // empty entries, so m_vShownFilters needs only one element then.
        const bool bOne = CtrlValue(kMatchLink) == 1.0f; // all channels have the same
        m_vShownFilters.assign(size_t(bOne ? 1 : lChannels), {});
        for (long c = 0; c < lChannels; ++c) {
            const long n = bOne && c > 0 ? 0 : Read(M::kGraphFilter, bOne ? -1 : c, 0.0f);
            PutCurve(graph, c, vCurve.data(), n);
            if (n > 0)
                m_vShownFilters[c] = vCurve;
        }
        break;
    }
    }
    return graph;
}

TDictionary CMatchEQShell::MakeProgress(long lSpectrum)
{
    // -1 means that nothing is in progress. It is set beforehand, so it also stands if the engine
    // writes no value.
    float fProgress = -1.0f;
    m_pFX->GetGraphData(M::kProgressReference + lSpectrum, 0, &fProgress, 1);
    TDictionary progress = NewDictionary();
    progress->Put("value", KolxNumberWithFloat(fProgress));
    progress->Set("active", fProgress != -1.0f ? kKolxTrue : kKolxFalse);
    Put(progress, "name", m_sFileName);
    return progress;
}

// The engine's graph for each property from kAnalyzerGraph on
static constexpr M::EGraph kGraphs[] = { M::kGraphLive, M::kGraphReference, M::kGraphCurrent, M::kGraphBell,
                                         M::kGraphFilter };

void const* CMatchEQShell::OnGetProperty(void const* pID)
{
    const long lMain = VXPropertyIDCpp(pID).GetMainID();
    switch (lMain) {
    case kGridX: return KolxLendRef(MakeFreqGrid());
    case kGridY: return KolxLendRef(MakeLevelGrid());
    case kAnalyzerGraph:
    case kReferenceGraph:
    case kCurrentGraph:
    case kModificationGraph:
    case kFilterGraph: return KolxLendRef(MakeGraph(lMain));
    // Saves the editor from asking for each graph: it gets only those that changed, keyed by
    // property number. The loop needs the five properties to be consecutive and in the order of
    // kGraphs.
    case kAllGraphs: {
        TDictionary all = NewDictionary();
        for (long l = kAnalyzerGraph; l <= kFilterGraph; ++l)
            if (m_pFX->IsGraphChanged(kGraphs[l - kAnalyzerGraph]))
                all->Set(KolxAdopt(KolxNumberWithLong(l)).Get(), MakeGraph(l).Get());
        return KolxLendRef(all);
    }
    case kReferenceProgress: return KolxLendRef(MakeProgress(M::kReference));
    case kCurrentProgress: return KolxLendRef(MakeProgress(M::kCurrent));
    case kHostState: return KolxLend(KolxNumberWithInt(m_bHostState));
    default: return CPlugInShell::OnGetProperty(pID);
    }
}

void const* CMatchEQShell::GetPropertyInfo(void const* pID)
{
    const long lMain = VXPropertyIDCpp(pID).GetMainID();
    // The range of the file properties is the one that SetProperty() accepts; the two must stay in
    // step.
    return lMain >= kGridX && lMain <= kHostState ? static_cast<void const*>(VXPlugInUserDataCpp_PropertyInfo(
                                                        lMain >= kReferenceFile && lMain <= kCurrentFileToDelete, true))
                                                  : CPlugInShell::GetPropertyInfo(pID);
}

void CMatchEQShell::SetProperty(void const* pID, void const* pValue)
{
    const long lMain = VXPropertyIDCpp(pID).GetMainID();
    // Without an engine there is nothing to load into, so the base class gets the call.
    if (lMain < kReferenceFile || lMain > kCurrentFileToDelete || !m_pFX)
        return CPlugInShell::SetProperty(pID, pValue);
    __KolxString const* const pText = KolxCast<__KolxString>(pValue);
    // Anything but a string that parses as a file URL is ignored. The comparison with kCurrentFile
    // relies on both reference properties being numbered before it.
    if (CFileRef file; pText && file.SetFromURLString(pText->Text()))
        SpectrumFromSound(lMain < kCurrentFile ? M::kReference : M::kCurrent, file,
                          lMain == kReferenceFileToDelete || lMain == kCurrentFileToDelete);
}

void CMatchEQShell::UpdateMatchEQPoints()
{
    // Reading and clearing in one step keeps a change that comes in afterwards for the next call.
    const bool bLink = m_bLinkChanged.Exchange(false), bTop = m_bTopChanged.Exchange(false);
    // In the order of the properties. A new top shifts the shares of the three spectra even if
    // their data is the same; the bell and the filters don't depend on it. The link decides
    // whether the filters are sent as one curve.
    const bool abAlso[] = { bTop, bTop || bLink, bTop || bLink, false, bLink };
    for (long l = kAnalyzerGraph; l <= kFilterGraph; ++l)
        if (m_pFX->IsGraphChanged(kGraphs[l - kAnalyzerGraph]) || abAlso[l - kAnalyzerGraph])
            TellProperty(l);
}

void CMatchEQShell::UserIdle()
{
    const double dNow = MainLoop::Now();
    // Runs at most about 20 times a second, however often the host calls.
    if (!m_pFX || dNow - m_dLastUserIdle <= 0.05)
        return;
    m_dLastUserIdle = dNow;
    // The engine switches the modification itself, for example when a bell is moved or the match
    // is turned off, so the control has to follow. Comparing first avoids setting it at each
    // round.
    if (const float fUsed = m_pFX->UsesModification(); CtrlValue(kMatchUseModify) != fUsed)
        CtrlSetValue(kMatchUseModify, fUsed);
    if (std::exchange(m_bModifyDone, false)) {
        for (int i : { kMatchModifyOffset, kMatchModifyQ, kMatchModifyGain })
            SetParam(i, 0.0f);
        // Only moves the position: it isn't a click
        GetController(kMatchMouseStart)->SetValue(0.0f, CCTRLController::kSnap | CCTRLController::kFilter);
    }
    // Sent at each round; what has changed is found out when the editor asks.
    TellProperty(kAllGraphs);
    // One progress per round; if both changed, the reference goes first.
    if (m_pFX->IsGraphChanged(M::kProgressReference))
        TellProperty(kReferenceProgress);
    else if (m_pFX->IsGraphChanged(M::kProgressCurrent))
        TellProperty(kCurrentProgress);
    // Without a host the state counts as false. The editor is told only when it changes.
    if (const bool bState = GetHost() && GetHost()->GetHostState(); bState != m_bHostState) {
        m_bHostState = bState;
        TellProperty(kHostState);
    }
}
}
