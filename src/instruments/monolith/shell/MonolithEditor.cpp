// Properties for editors: graphs, and whether recordings are armed and wait
#include "instruments/monolith/shell/MonolithShell.h"

// Answers property requests from editors and tells them which properties to fetch again.
// OnGetProperty turns a property's ID into a call of a GetProperty function; those for graphs let
// the synth fill a local buffer through GetGraphData and pack as many points as it returns.
// UserIdle covers the other direction: it polls the synth for graphs that have changed and
// broadcasts their properties. Both directions rely on the same numbering of segments and the same
// order of property IDs.
inline namespace vxdsp {

namespace {
// Which data an envelope's times and levels come from (CMonolith::EDataMode)
class CMonolithUserData_OrigTimeStruct : public VXPlugInUserDataCpp
{
public:
    CMonolithUserData_OrigTimeStruct(long lShown, long lCompared, bool bCompares)
        : VXPlugInUserDataCpp("origTimeStruct")
    {
        Put("shown", KolxNumberWithLong(lShown));
        Put("compared", KolxNumberWithLong(lCompared));
        PutBool("compares", bCompares);
    }
};
} // namespace

using enum CMonolith::EGraph;
// Segments take consecutive property IDs, counted from 0 there but from 1 in the synth: segment 0
// of the morph envelope has the ID kMorphGraph and is requested as 1. Graphs without segments are
// requested with -1.
static constexpr long kMorphSegments = 8, kSegments = 4;

// The size is in bytes, 4 for a float, so 50 points make 200 bytes. lPoints must not exceed the
// size of the vector.
static void const* Data(std::vector<float> const& v, long lPoints)
{
    return VXPlugInUserDataCpp_Data(v.data(), unsigned(4 * lPoints));
}
static void const* Pair(std::vector<float> const& vFirst, std::vector<float> const& vSecond, long lPoints)
{
    VXPlugInUserDataCpp_Dictionary pair;
    pair.SetValueForKey(Data(vFirst, lPoints), 0L);
    pair.SetValueForKey(Data(vSecond, lPoints), 1L);
    return pair;
}

void const* CMonolithShell::GetProperty_StringGraphData()
{
    constexpr long kPoints = 1004;
    std::vector<float> vLow(kPoints), vHigh(kPoints);
    // Pair takes the vectors by reference, and GetGraphData runs as one of its arguments, so both
    // are filled before Pair reads them.
    return Pair(vLow, vHigh, m_pSynth->GetGraphData(kString, vLow.data(), vHigh.data(), kPoints, -1));
}

void const* CMonolithShell::GetProperty_GraphMorphXYSegment(unsigned uSegment)
{
    constexpr long kPoints = 30;
    std::vector<float> vX(kPoints), vY(kPoints);
    // A negative segment has become a huge unsigned number by now, so this one comparison rejects
    // both ends of the range.
    return uSegment < kMorphSegments
               ? Pair(vX, vY, m_pSynth->GetGraphData(kMorphEnvGraph, vX.data(), vY.data(), kPoints, uSegment + 1))
               : nullptr;
}

void const* CMonolithShell::GetProperty_GraphEnvelopeSegment(unsigned uEnvelope, unsigned uSegment)
{
    constexpr long kPoints = 50;
    std::vector<float> v(kPoints);
    // The envelope's number, 0 or 1, also serves as the graph's number, which relies on kEnvGraph1
    // and kEnvGraph2 having these values.
    return uEnvelope < 2 && uSegment < kSegments
               ? Data(v, m_pSynth->GetGraphData(uEnvelope, v.data(), nullptr, kPoints, uSegment + 1))
               : nullptr;
}

// True while a recording is armed but has not begun: the record switch is on and the recorder is
// idle. The morph envelope has the number -1; a number that is not in kEnvelopes gives null.
void const* CMonolithShell::GetProperty_GraphEnvelopeRecordEnabled(int iEnvelope)
{
    for (TEnvelope const& env : kEnvelopes)
        if (env.m_lEnv == iEnvelope)
            return KolxNumberWithBool(CtrlValue(env.m_lRecord) != 0.0f &&
                                      !m_pSynth->Backplane().GetRecorder(iEnvelope)->IsRecording());
    return nullptr;
}

void const* CMonolithShell::GetProperty_GraphLFO(unsigned uGraph)
{
    constexpr long kPoints = 100;
    constexpr float kHeight = 0.45f; // amplitude as a share of the graph's height
    // Needs the numbers of the LFO graphs to lie together, with kVibratoLfo the lowest and kLfo2
    // the highest.
    if (uGraph < kVibratoLfo || uGraph > kLfo2)
        return nullptr;
    std::vector<float> v(kPoints);
    const long lPoints = m_pSynth->GetGraphData(uGraph, v.data(), nullptr, kPoints, -1);
    // A swing from -1 to 1 becomes -0.45 to 0.45 and so fills 90 percent of the height, leaving a
    // margin at both edges.
    for (float& f : v)
        f *= kHeight;
    return Data(v, lPoints);
}

void const* CMonolithShell::GetProperty_GraphBodyEQ()
{
    constexpr float kRange = 48.0f; // decibels
    std::vector<float> v(CBodyEQ::kGraphPoints);
    const long lPoints = m_pSynth->GetGraphData(kBody, v.data(), nullptr, CBodyEQ::kGraphPoints, -1);
    // Scales decibels so that 48 dB becomes 1 and -12 dB becomes -0.25.
    for (float& f : v)
        f /= kRange;
    return Data(v, lPoints);
}

void const* CMonolithShell::GetProperty_EnvelopeOrigTimeStruct(unsigned uEnvelope)
{
    // In the modes kEdited and kOrigAgain, a recording and its edited version both exist. The
    // answer is the same for the two, so it tells what can be compared, not which of them is
    // playing.
    switch (m_pSynth->GetFreeEnvDataMode(uEnvelope != 0)) {
    case CMonolith::kEdited:
    case CMonolith::kOrigAgain:
        return CMonolithUserData_OrigTimeStruct(CMonolith::kEdited, CMonolith::kOrigAgain, true);
    case CMonolith::kOrig: return CMonolithUserData_OrigTimeStruct(CMonolith::kOrig, CMonolith::kOrig, false);
    default: return CMonolithUserData_OrigTimeStruct(CMonolith::kEmpty, CMonolith::kEmpty, false);
    }
}

void const* CMonolithShell::OnGetProperty(void const* pID)
{
    const long lID = VXPropertyIDCpp(pID).GetMainID();
    // The range check needs kObject1Types to be the lowest and kBodyGraph the highest ID handled
    // here. GetPropertyInfo tests the same range, so a new ID outside it must be added in both
    // places.
    if (!m_pSynth || lID < kObject1Types || lID > kBodyGraph)
        return CPlugInShell::OnGetProperty(pID);
    switch (lID) {
    case kObject1Types:
    case kObject2Types: return KolxLend(KolxNumberWithLong(Monolith::kExciterTypes));
    case kObject3Types: return KolxLend(KolxNumberWithLong(Monolith::kDisturberTypes));
    case kHasMorph: return KolxNumberWithBool(true);
    case kStringGraph: return GetProperty_StringGraphData();
    case kEnv1Waits: return GetProperty_GraphEnvelopeRecordEnabled(0);
    case kEnv2Waits: return GetProperty_GraphEnvelopeRecordEnabled(1);
    case kMorphWaits: return GetProperty_GraphEnvelopeRecordEnabled(-1);
    case kLfo1Graph: return GetProperty_GraphLFO(kLfo1);
    case kLfo2Graph: return GetProperty_GraphLFO(kLfo2);
    case kVibratoGraph: return GetProperty_GraphLFO(kVibratoLfo);
    case kBodyGraph: return GetProperty_GraphBodyEQ();
    default: break;
    }
    // What is left are the segments, which needs the order kMorphGraph, kEnv1Graph, kEnv2Graph.
    // For example, kEnv1Graph + 2 is segment 2 of the first envelope. IDs in a gap between the
    // ranges get null from the checks in the functions called.
    if (lID < kEnv1Graph)
        return GetProperty_GraphMorphXYSegment(unsigned(lID - kMorphGraph));
    return lID < kEnv2Graph ? GetProperty_GraphEnvelopeSegment(0, unsigned(lID - kEnv1Graph))
                            : GetProperty_GraphEnvelopeSegment(1, unsigned(lID - kEnv2Graph));
}

void const* CMonolithShell::GetPropertyInfo(void const* pID)
{
    const long lID = VXPropertyIDCpp(pID).GetMainID();
    if (lID < kObject1Types || lID > kBodyGraph)
        return CPlugInShell::GetPropertyInfo(pID);
    return VXPlugInUserDataCpp_PropertyInfo(false, true);
}

void CMonolithShell::Notify(long lCode, void const* pData)
{
    enum { kUserComes = 5, kUserGoes }; // NumPlugInUsers still counts the one that goes
    // When one of two editors goes, the count is still 2 and the synth continues to regard the GUI
    // as open; when the last one goes, the count is 1 and it is closed. These two codes are not
    // passed on to the base class.
    if (lCode != kUserComes && lCode != kUserGoes)
        CPlugInShell::Notify(lCode, pData);
    else if (m_pSynth)
        m_pSynth->Backplane().SetGUIOpen(lCode == kUserComes || NumPlugInUsers() > 1);
}

// Graphs are announced until they have been fetched
void CMonolithShell::UserIdle()
{
    // Returning before anything is polled leaves the flags for new graphs pending until there is
    // an editor to tell.
    if (!m_pSynth || NumPlugInUsers() == 0)
        return;
    static constexpr struct TGraph
    {
        long m_lGraph, m_lProperty, m_lSegments;
    } kGraphs[] = {
        { kString, kStringGraph, 0 },
        { kMorphEnvGraph, kMorphGraph, kMorphSegments },
        { kEnvGraph1, kEnv1Graph, kSegments },
        { kEnvGraph2, kEnv2Graph, kSegments },
        { kLfo1, kLfo1Graph, 0 },
        { kLfo2, kLfo2Graph, 0 },
        { kVibratoLfo, kVibratoGraph, 0 },
        { kBody, kBodyGraph, 0 },
    };
    const auto tell = [this](long lProperty) { BroadcastPropertyChange(MakePropertyID(lProperty), nullptr, false); };
    // Taken once before the loops, because one new morph view has to announce all eight segments.
    const bool bNewString = m_bNewString.Take(), bNewMorphView = m_bNewMorphView.Take();
    for (TGraph const& graph : kGraphs) {
        const bool bAgain =
            (graph.m_lGraph == kString && bNewString) || (graph.m_lGraph == kMorphEnvGraph && bNewMorphView);
        // A graph without segments still gets one pass, with s = 0, which announces its property
        // itself.
        for (long s = 0; s < std::max(graph.m_lSegments, 1L); ++s)
            if (m_pSynth->GetGraphDirty(graph.m_lGraph, graph.m_lSegments > 0 ? s + 1 : -1) || bAgain)
                tell(graph.m_lProperty + s);
    }
    for (auto [lEnv, lProperty] : { std::pair(0, kEnv1Waits), { 1, kEnv2Waits }, { -1, kMorphWaits } })
        if (KolxBoolIsTrue(GetProperty_GraphEnvelopeRecordEnabled(lEnv)))
            tell(lProperty);

    // The place in the morph envelope
    const long lMode = long(CtrlValue(kMorphRunMode));
    float fPosition, fTime, fNotes, afXY[2];
    // The order of the conditions matters: the synth is asked for a position only in modes that
    // run the envelope, and afXY is read only if it returned one.
    const bool bShown = lMode >= Monolith::kEnvOnly && lMode <= Monolith::kPointSet &&
                        m_pSynth->Backplane().GetMorphEnvActPos(fPosition, fTime, fNotes, afXY) != 0;
    // The position is set before it is shown, so that the marker does not appear at its previous
    // place first. While hidden, it keeps its last coordinates.
    if (bShown) {
        SetParam(kPositionX, afXY[0]);
        SetParam(kPositionY, afXY[1]);
    }
    SetParam(kPositionShown, bShown);
}
}
