// What editors ask for and are told: graphs, steps, drums and files that are dragged about
#include "framework/FileError.h"
#include "instruments/drumlin/DS1DataSource.h"
#include "instruments/drumlin/DS1Places.h"
#include "instruments/drumlin/DS1Shell.h"
#include "instruments/drumlin/VoiceDragData.h"
#include "params/CTRLMenu.h"
#include <algorithm>
#include <bit>

// Answers editors' property requests with numbers, names and graph points, takes their changes,
// and sends them news. Graphs run through the table kGraphs: TellGraph announces that a property
// has changed, and GetGraphData works out the points when an editor asks for them. Dragging is
// carried on in properties: the editor sets the phase, then the dragged item, and after a test
// reads whether the drop is accepted; Notify ends it. UserIdle compares the engine's news with
// what was last shown, so that only differences go out. Without m_pEngine the properties handled
// here read as 0 and can't be set.
inline namespace vxdsp {

using B = CDS1Backplane;
using C = CCTRLController;
using V = CDS1Voice;

namespace {
// Editors send these numbers in kPropDragPhase, so a new order would change what their drags do.
enum EDragPhase : long { kTest, kDrop, kEnter };
static constexpr unsigned long kLeavesEditMode = 24; // modifier keys, as long as they are held

// Graphs of a drum. m_bSteps: in edit mode the graph is that of the selected step, and editors are told of the next
// property instead of this one.
struct TGraph
{
    // The part tells apart graphs of one kind, such as 0, 1 and 2 of the EQ. TellGraph looks rows
    // up by graph and part together and tells every row that matches.
    long m_lProperty, m_lGraph, m_lPart;
    bool m_bSteps;
};
} // namespace
static constexpr TGraph kGraphs[] = {
    { CDS1Shell::kPropOsc1Graph, V::kGraphOsc1, 0, true },
    { CDS1Shell::kPropFMGraph, V::kGraphFM, 0, true },
    { CDS1Shell::kPropOsc2Graph, V::kGraphOsc2, 0, true },
    { CDS1Shell::kPropSampleHighest, V::kGraphSample, 0, false },
    { CDS1Shell::kPropSampleLowest, V::kGraphSample, 1, false },
    { CDS1Shell::kPropLfo1Graph, V::kGraphLfo1, 0, true },
    { CDS1Shell::kPropLfo2Graph, V::kGraphLfo2, 0, true },
    { CDS1Shell::kPropEQ1Graph, V::kGraphEQ, 0, true },
    { CDS1Shell::kPropEQ2Graph, V::kGraphEQ, 1, true },
    { CDS1Shell::kPropEQGraph, V::kGraphEQ, 2, true },
};
// Points by kind of graph. GetGraphData collects them in an array of 200 floats, so no entry may
// exceed 200 unless that array grows too.
static constexpr long kPoints[V::kNumGraphs] = { 60, 60, 60, 60, 200, 60, 60, 60, 50 };

// News

void CDS1Shell::TellProperty(long lProperty, void const* pValue)
{
    BroadcastPropertyChange(MakePropertyID(lProperty), pValue, false);
}
// The drum goes into the ID beside the property; OnGetProperty takes it out again as the sub-ID.
void CDS1Shell::TellDrumProperty(long lProperty, long lDrum, void const* pValue)
{
    BroadcastPropertyChange(MakeCompletePropertyID(lProperty, lDrum), pValue, false);
}

// Sends the property without a value, so editors have to ask for the points themselves. In edit
// mode a row with m_bSteps is told as its property plus 1, and GetGraphData accepts both numbers;
// the number after such a property must therefore stay free for it.
void CDS1Shell::TellGraph(long lGraph, long lPart)
{
    for (TGraph const& graph : kGraphs)
        if (graph.m_lGraph == lGraph && graph.m_lPart == lPart && HasPlugInUser())
            TellProperty(graph.m_lProperty + (graph.m_bSteps && IsOn(B::kSeqEditMode)));
}

void CDS1Shell::GetDS1GraphData()
{
    for (TGraph const& graph : kGraphs)
        TellGraph(graph.m_lGraph, graph.m_lPart);
}

// Maps a changed parameter of the selected drum to the graphs it alters. lParam counts from
// CDS1Voice::kFirstParam, and lValue matters just for the two type parameters, where it is the new
// type.
void CDS1Shell::GraphUpdateFromIndex(long lParam, long lValue, bool bSteps)
{
    // Type of the first oscillator, which decides whether a change of its shape or of its pitch
    // shows in graph 0, in graph 1 or in neither.
    const long lType = long(CtrlValue(DrumParam(m_lDrum, Place::kType1)));
    const auto tell = [this](long lGraph, std::initializer_list<long> parts) {
        for (const long lPart : parts)
            TellGraph(lGraph, lPart);
    };
    // Changes of step values show in graphs only while these are drawn from the selected step.
    if (bSteps && !IsOn(B::kSeqEditMode))
        return;
    switch (lParam - CDS1Voice::kFirstParam) {
    case Place::kType1:
        // For types 0 and 1 the type is also the number of the graph. Other types have no graph to
        // tell.
        if (lValue == 0 || lValue == 1)
            tell(lValue, { 0 });
        break;
    case Place::kAsym1:
    case Place::kSat1:
    case Place::kSlope1:
        if (lType == 0)
            tell(0, { 0 });
        break;
    case Place::kPitch1:
    case Place::kFM1:
    case Place::kPitch2:
        if (lType == 1)
            tell(1, { 0 });
        break;
    case Place::kType2:
        if (lValue == 1)
            tell(4, { 0, 1 });
        else if (lValue == 0)
            tell(2, { 0 });
        break;
    case Place::kAsym2:
    case Place::kSat2:
    case Place::kSlope2: tell(2, { 0 }); break;
    case Place::kReverse: tell(4, { 0, 1 }); break;
    case Place::kLfo1On:
    case Place::kWave1: tell(6, { 0 }); break;
    case Place::kLfo2On:
    case Place::kWave2: tell(7, { 0 }); break;
    default:
        // The places from an EQ's first parameter to its Q are taken as one unbroken range. Part 2
        // is told along with either EQ's own part, because it changes with both.
        if (lParam >= CDS1Voice::kFirstParam + Place::kEQ1 && lParam <= CDS1Voice::kFirstParam + Place::kQ1)
            tell(8, { 0, 2 });
        else if (lParam >= CDS1Voice::kFirstParam + Place::kEQ2 && lParam <= CDS1Voice::kFirstParam + Place::kQ2)
            tell(8, { 1, 2 });
    }
}

void CDS1Shell::UserIdle()
{
    if (!IsSetUp())
        return;
    TDS1News const& news = Drums().m_News;
    // Read once, so that the comparison and the values told below come from the same state.
    const uint32_t uSounding = news.m_uSounding;
    // XOR leaves the drums whose state has changed, and u &= u - 1 drops the lowest of them each
    // round. With 0101 shown and 0110 now, u is 0011: drum 0 is told false, drum 1 true, and drum
    // 2, which still sounds, isn't told.
    for (uint32_t u = uSounding ^ std::exchange(m_uShownSounding, uSounding); u != 0; u &= u - 1) {
        const long d = std::countr_zero(u);
        TellDrumProperty(kPropSounds, d, uSounding >> d & 1 ? kKolxTrue : kKolxFalse);
    }
    if (m_bRowsChanged.Take())
        TellDrumProperty(m_bShowsSecondKit ? kPropSecondKitRowFlag : kPropRowFlag, m_lDrum);
    // The exchange stores the new step whether or not it differs, so each step is told once,
    // however often idle time comes round.
    if (const long lStep = news.m_lStep; std::exchange(m_lShownStep, lStep) != lStep)
        TellProperty(kPropStepLight, KolxLend(KolxNumberWithLong(lStep)));
}

// This and the four methods after it drop news of parameters that IsBroadcast refuses, and pass
// nullptr on in place of the caller's second argument.
void CDS1Shell::BroadcastParameterInfoChange(long l, void const*, bool b)
{
    if (IsBroadcast(l))
        VXProxyPlugIn::BroadcastParameterInfoChange(l, nullptr, b);
}
void CDS1Shell::BroadcastParameterMenuItemsChange(long l, void const*, bool b)
{
    if (IsBroadcast(l))
        VXProxyPlugIn::BroadcastParameterMenuItemsChange(l, nullptr, b);
}
void CDS1Shell::BroadcastParameterStateChange(long l, void const*, bool b)
{
    if (IsBroadcast(l))
        VXProxyPlugIn::BroadcastParameterStateChange(l, nullptr, b);
}
void CDS1Shell::BroadcastParameterValueChange(long l, void const*, bool b)
{
    if (IsBroadcast(l))
        VXProxyPlugIn::BroadcastParameterValueChange(l, nullptr, b);
}
void CDS1Shell::BroadcastParameterValueStringsChange(long l, void const*, bool b)
{
    if (IsBroadcast(l))
        VXProxyPlugIn::BroadcastParameterValueStringsChange(l, nullptr, b);
}

// Properties

void const* CDS1Shell::GetPropertyInfo(void const* pID)
{
    // IDs outside the range from kPropFirstGraph to kPropKitBanks belong to the base class. The
    // comparisons here rely on the order of the property numbers, so a new property has to be put
    // in with care.
    const long l = VXPropertyIDCpp(pID).GetMainID();
    if (l < kPropFirstGraph || l > kPropKitBanks)
        return CPlugInShell::GetPropertyInfo(pID);
    // Has to agree with the cases of SetProperty: a property that is handled there but not listed
    // here is reported as not settable.
    const bool bSettable = (l >= kPropFlagsOfSecondKit && l <= kPropCopySource) ||
                           (l >= kPropDragPhase && l <= kPropDragSecondKit) || l == kPropDragDrum ||
                           l == kPropDragKit || l == kPropClipboardName || l == kPropModifiers;
    return VXPlugInUserDataCpp_PropertyInfo(bSettable, l != kPropModifiers);
}

// Gives the points of a graph as floats, or nullptr for a property that isn't in the table. Edit
// mode alone decides between the drum's graph and the step's; which of the two property numbers
// was asked for makes no difference.
void const* CDS1Shell::GetGraphData(long lProperty)
{
    const auto* const pGraph = std::find_if(std::begin(kGraphs), std::end(kGraphs), [=](TGraph const& graph) {
        return lProperty == graph.m_lProperty || (graph.m_bSteps && lProperty == graph.m_lProperty + 1);
    });
    if (pGraph == std::end(kGraphs))
        return nullptr;
    const bool bSteps = pGraph->m_bSteps && IsOn(B::kSeqEditMode);
    // Puts the step's values into the graph voice before the points are drawn from it. Parameters
    // without a step controller are skipped, and outside edit mode the loop doesn't run at all.
    for (long k = 0; k < CDS1Voice::kNumParams && bSteps; ++k) // as the selected step plays it
        if (GetController(int(kStepOffsets + k)))
            Drums().GraphVoice().SetParam(CDS1Voice::kFirstParam + k, CtrlValue(kStepOffsets + k));
    float afPoints[200] = {};
    const long lPoints = kPoints[pGraph->m_lGraph];
    Drums().GetDS1VoiceGraphData(m_lDrum, pGraph->m_lGraph, pGraph->m_lPart, afPoints, lPoints, bSteps);
    // The size is in bytes, 4 for each float: 60 points make 240.
    return VXPlugInUserDataCpp_Data(afPoints, unsigned(4 * lPoints));
}

void const* CDS1Shell::OnGetProperty(void const* pID)
{
    const VXPropertyIDCpp id(pID);
    const long l = id.GetMainID(), lSub = id.GetSubID();
    // Guards the shift and the array index below, as the sub-ID comes from the caller and may be
    // no drum at all.
    const bool bDrum = lSub >= 0 && lSub < kDrums;
    const auto number = [](long lValue) { return KolxLend(KolxNumberWithLong(lValue)); };
    const auto truth = [](bool b) -> void const* { return b ? kKolxTrue : kKolxFalse; };
    // Comes before anything that uses Drums() or Seq(). Even properties that otherwise give text
    // or data answer with the number 0 here.
    if (!m_pEngine && l >= kPropFirstGraph && l <= kPropKitBanks)
        return number(0);
    if (l >= kPropFirstGraph && l <= kPropLastGraph)
        return GetGraphData(l);
    switch (l) {
    case kPropStepLight: return number(0);
    case kPropFlagsOfSecondKit: return truth(m_bShowsSecondKit);
    case kPropShownDrum: return number(m_lDrum);
    case kPropCopySource: return number(m_lCopySource);
    case kPropDropAccepted: return truth(m_bDropAccepted);
    case kPropDragPhase: return number(m_lDragPhase);
    case kPropDragDrum:
    case kPropSecondKitDrum: {
        // The drag data carry the address of this object, by which OnDropTest later refuses drums
        // dragged over from another instance. A sub-ID that is no drum gives drum 0.
        const bool bSecondKit = l == kPropSecondKitDrum;
        return CDrumlinUserData_VoiceDragData(long(this), bDrum ? lSub : 0, bSecondKit, bSecondKit, false);
    }
    case kPropSounds: return truth(bDrum && Drums().m_News.m_uSounding >> lSub & 1);
    case kPropRowFlag:
    case kPropSecondKitRowFlag:
        return number(bDrum ? Seq().GetSeqFlag(Seq().GetSelectedPattern(), lSub, l == kPropSecondKitRowFlag) : 0);
    case kPropPatternEvents: {
        const std::vector<int32_t> v = Drums().GetAllDS1SeqMidiEvents();
        return VXPlugInUserDataCpp_Data(v.data(), unsigned(4 * v.size()));
    }
    case kPropStepMuted: return truth(Drums().DS1SeqOffsetHasMultiMuteSolo(tDS1SeqOffset::kMute));
    case kPropStepSoloed: return truth(Drums().DS1SeqOffsetHasMultiMuteSolo(tDS1SeqOffset::kSolo));
    case kPropNumOffsets: return number(long(Drums().GetDS1SeqOffsetIndexList().size()));
    case kPropOffsetsSet: return truth(Seq().GetSeqOffsetsSet());
    case kPropReserved: return number(255);
    case kPropKitBanks: return number(m_lKitBanks);
    case kPropSecondKitName: return bDrum ? KolxLend(KolxStringCreate(m_asSecondNames[lSub])) : nullptr;
    // Numbers of this class that have no case, such as kPropModifiers, give nullptr and don't
    // reach the base class.
    default: return l > kPropLastGraph && l <= kPropKitBanks ? nullptr : CPlugInShell::OnGetProperty(pID);
    }
}

void CDS1Shell::SetProperty(void const* pID, void const* pValue)
{
    const VXPropertyIDCpp id(pID);
    const long l = id.GetMainID(), lValue = LongFromKolxNumber(pValue);
    if (!pValue || !m_pEngine)
        return;
    switch (l) {
    case kPropFlagsOfSecondKit: m_bShowsSecondKit = BoolFromKolxNumber(pValue); break;
    // Moves the control that selects the drum instead of writing m_lDrum. Numbers out of range are
    // clamped to the first or last drum.
    case kPropShownDrum: Set(B::kVoiceSelect, float(std::clamp(lValue, 0L, kDrums - 1)), kIfMoved); break;
    case kPropCopySource: m_lCopySource = std::clamp(lValue, 0L, kDrums - 1); break;
    case kPropDragPhase: m_lDragPhase = lValue; break;
    case kPropDragSample:
    case kPropDragSecondKit:
    case kPropDragDrum:
    case kPropDragKit:
        // The phase must have been set before the dragged item arrives. A test leaves its answer
        // in m_bDropAccepted, to be read as kPropDropAccepted; entering has an effect for a kit on
        // the playing drums only.
        if (m_lDragPhase == kTest)
            m_bDropAccepted = OnDropTest(l, id.GetSubID(), pValue);
        else if (m_lDragPhase == kEnter && l == kPropDragKit)
            OnDropEnter(pValue);
        else if (m_lDragPhase == kDrop)
            OnDrop(l, id.GetSubID(), pValue);
        break;
    case kPropClipboardName:
        if (__KolxString const* const pName = KolxCast<__KolxString>(pValue))
            SetClipboardVoiceName(pName->Text());
        break;
    case kPropModifiers: OnModifierFlagsChanged((unsigned long)lValue); break;
    default: CPlugInShell::SetProperty(pID, pValue);
    }
}

// Holding exactly these modifiers leaves edit mode for as long as they are down. From 0 to 24 with
// edit mode on, it goes off and m_bLeftEditMode remembers that; from 24 to anything else, even
// with one more key, it comes back. If edit mode was off to begin with, releasing the keys changes
// nothing.
void CDS1Shell::OnModifierFlagsChanged(unsigned long uFlags)
{
    C* const pEditMode = GetController(B::kSeqEditMode);
    const auto show = [&](bool bSteps) { Set(B::kSeqEditMode, bSteps, kIfMoved); };
    if (uFlags == kLeavesEditMode && m_uModifiers != kLeavesEditMode && pEditMode->GetPosition() >= 1) {
        m_bLeftEditMode = true;
        show(false);
    } else if (uFlags != kLeavesEditMode && std::exchange(m_bLeftEditMode, false)) {
        show(true);
    }
    // Stored last, because the test above needs the earlier flags to tell a new press from a
    // repeated message.
    m_uModifiers = uFlags;
}

// Dragging

static CFileRef DraggedFile(void const* pValue)
{
    CFileRef file;
    if (__KolxString const* const pText = KolxCast<__KolxString>(pValue))
        file.SetFromURLString(pText->Text());
    return file;
}

// Decides without changing anything, so it can be asked repeatedly during a drag. Samples need a
// playable file, kits a kit file, and drums valid drag data from this very instance.
bool CDS1Shell::OnDropTest(long lProperty, long lDrum, void const* pValue)
{
    if (lProperty == kPropDragSample)
        return CDrumFiles::CanPlay(DraggedFile(pValue));
    if (lProperty != kPropDragDrum)
        return CDrumFiles::IsKit(DraggedFile(pValue));
    const CDrumlinUserData_VoiceDragData drag(pValue);
    // Setting 1 is the second kit, whose drum may go to the same number in the playing kit. Within
    // the playing kit a drum can't be dropped onto itself.
    return drag.IsValid() && drag.GetPlugIn() == long(this) && drag.GetSourceVoice() >= 0 &&
           drag.GetSourceVoice() < kDrums && lDrum >= 0 && lDrum < kDrums &&
           (drag.GetSetting() == 1 || (drag.GetSetting() == 0 && drag.GetSourceVoice() != lDrum));
}

void CDS1Shell::OnDropEnter(void const* pValue)
{
    CFileRef file = DraggedFile(pValue);
    // Finding the covered drums means reading the kit, so the mask is kept for as long as the same
    // file is dragged.
    if (!(file == m_DraggedKit)) {
        m_DraggedKit = file;
        m_uDraggedDrums = CoveredDrums(file);
    }
    // Told even if the kit is the same as before, since OnDropEnd has set the display to 0 when
    // the drag left.
    TellProperty(kPropCoveredDrums, KolxLend(KolxNumberWithLong(m_uDraggedDrums)));
}

void CDS1Shell::OnDrop(long lProperty, long lDrum, void const* pValue)
{
    // Tests once more, so a drop does nothing unless its data pass, whatever an earlier test said.
    if (!OnDropTest(lProperty, lDrum, pValue))
        return;
    CFileRef file = DraggedFile(pValue);
    if (lProperty == kPropDragSample) {
        // A sample goes to the selected drum; lDrum isn't used for it. The drum is turned into its
        // key because the method expects notes.
        LoadSampleForMidiNote(m_lDrum + CDS1::kFirstKey, file);
        CtrlSetFaderPosition(kMirror + Place::kType2, 1, kSourceLibrary); // the oscillator plays samples
        return;
    }
    if (lProperty != kPropDragDrum) {
        const bool bSecondKit = lProperty == kPropDragSecondKit;
        if (!DistributeCorvexKit(file, bSecondKit, 0))
            FileError(*this, file);
        else if (bSecondKit)
            Set(kKit2Show, 1.0f);
        return;
    }
    const CDrumlinUserData_VoiceDragData drag(pValue);
    const long lFrom = drag.GetSourceVoice(), lPatterns = drag.ShouldCopySequences() ? kAllPatterns : kNoPattern;
    // Within the playing kit a plain drag swaps the two drums. With copying asked for, or from the
    // second kit, the drum is copied and pasted, and the source stays as it is.
    if (drag.GetSetting() == 0 && !drag.ShouldCopy())
        return SwapDS1Voices(lFrom, lDrum, lPatterns);
    CopyDS1Voice(lFrom, drag.GetSetting() == 1);
    PasteDS1Voice(lDrum, lPatterns, drag.GetSetting() == 0);
}

void CDS1Shell::OnDropEnd(long lProperty)
{
    if (lProperty == kPropDragKit)
        TellProperty(kPropCoveredDrums, KolxLend(KolxNumberWithLong(0)));
    // Each drum's flag is told anew after a drag to the second kit, so editors ask for the rows
    // again.
    for (long d = 0; d < kDrums && lProperty == kPropDragSecondKit; ++d)
        TellDrumProperty(kPropSecondKitRowFlag, d);
}

void CDS1Shell::Notify(long lCode, void const* pData)
{
    if (!m_pEngine)
        return CPlugInShell::Notify(lCode, pData);
    switch (lCode) {
    case kNewsUserConnected:
    case kNewsUserLeaves: // the user that leaves is still counted
        // With two users of which one leaves, the count is still 2, so the shell stays connected;
        // with one it is 1, and it doesn't.
        m_bConnected = lCode == kNewsUserConnected || NumPlugInUsers() > 1;
        // Processing has to go on without pause while an editor is there or the sequencer is on,
        // and may rest otherwise.
        SetNeedPermanentProcess(m_bConnected || IsOn(B::kSequencer));
        break;
    case kPad:
    case kSecondKitPad: {
        const VXPlugInUserDataCpp_Dictionary pad(pData);
        const long d = pad.GetLong("voiceID");
        if (pad.IsValid() && d >= 0 && d < kDrums)
            m_pEngine->PrepareDS1VoiceMousePlay(pad.GetBool("pressed"), d, lCode == kSecondKitPad);
        break;
    }
    case kOffersPaste:
    case kHidesPaste: SetPasteItem(lCode == kOffersPaste); break;
    case kDropEnded: OnDropEnd(LongFromKolxNumber(pData)); break;
    case kDropLeft:
        if (LongFromKolxNumber(pData) == kPropDragKit)
            OnDropEnd(kPropDragKit);
        break;
    case kNamed: // the editor has written into the name
        if (const long d = LongFromKolxNumber(pData); d >= 0 && d < kDrums) {
            // The text is already in place, so the name is handed to its own setter, and then the
            // setting is marked as changed and the host told.
            SetVoiceName(d, GetVoiceName(d));
            SetSettingDirty(true);
            TellHostOfAll();
        }
        break;
    default: CPlugInShell::Notify(lCode, pData);
    }
}

// The way in which hosts hand over files

void VXDSPDS1DataSource::loadSample_forNote(__KolxURL const* pURL, long lNote)
{
    // Taken before the plug-in is asked for and held until the sample is loaded, so whoever wants
    // the lock exclusively waits until then. A missing URL or a plug-in of another class makes
    // pShell null, and nothing happens.
    const std::shared_lock<std::shared_mutex> lock(m_rwPlugInLock);
    if (auto* const pShell = pURL ? dynamic_cast<CDS1Shell*>(providingPlugIn()) : nullptr)
        pShell->LoadSampleForMidiNote(lNote, CFileRef(pURL));
}

// The new object isn't kept here, so it belongs to the caller. Other kinds of view get nullptr.
void* CDS1Shell::MakeViewDataSource(VXDSPViewDataSourceType eType)
{
    return eType == kViewDrumSynth ? new VXDSPDS1DataSource(this) : nullptr;
}
}
