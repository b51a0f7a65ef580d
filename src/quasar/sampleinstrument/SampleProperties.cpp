/*
 * Answers questions from the host and the editors about parameters and properties, and turns their
 * input into changes of the preset. Parameter calls treat the instrument's own cases first and
 * leave the rest to QuasarBaseShell; for menus with their own order they translate between the
 * position on display and the stored value. Automation takes a separate path that remembers knobs
 * sent at the current moment, so that a menu sent along with them does not decide their values.
 * Properties and editor messages are told apart by number and mostly end in calls to the preset,
 * which may be absent. Some larger edits are held together by a history step.
 */
#include "platform/Bundles.h"
#include "platform/Paths.h"
#include "quasar/preset/parameters/ParameterAccess.h"
#include "quasar/sampleinstrument/QuickParams.h"
#include "quasar/sampleinstrument/SampleQuasarShell.h"
#include <algorithm>

inline namespace vxdsp {

// Parameters, properties and messages for host and editor
using namespace QuasarSharedLib2;

// Menus with an order of their own
static bool IsReordered(long id) { return In(id, kQAS1SynthModeAdd, kQAS4SynthModeSpec) || id == kQAPlayMode; }

// Parameters

long SampleQuasarShell::CtrlGetRange(long id)
{
    // The range is the highest index, not the count: 12 values give 11. An empty list would give
    // -1, so the result is held at 0, the same answer as without a preset.
    if (id != kQACurrentSample)
        return QuasarBaseShell::CtrlGetRange(id);
    return m_pPreset ? std::max(m_pPreset->getValueCount(kQACurrentSample) - 1, 0) : 0;
}

long SampleQuasarShell::CtrlGetFlags(long id)
{
    using C = CCTRLController;
    // For these knobs the answer is either the hidden flag or nothing at all; the base class is
    // not asked, so its flags for them do not appear.
    if (In(id, kQAS1SynthModeParam1, kQAS4SynthModeParam4))
        return m_pPreset && m_pPreset->isParamHidden(QuasarParamID(id)) ? long(C::kFlagHidden) : 0;
    // The unrestricted flag is taken out of whatever the base class reports, and its other flags
    // pass through unchanged.
    return QuasarBaseShell::CtrlGetFlags(id) & ~long(C::kFlagUnrestricted);
}

void SampleQuasarShell::CtrlGetPath(long id, char* pBuffer, unsigned long uSize)
{
    char const* const pPath = In(id, kEnvAtt, kEnvRel)         ? "AHDSR:Amp Envelope"
                              : In(id, kAhd2Attck, kAhd2Relse) ? "AHDSR:Mod Envelope"
                                                               : nullptr;
    // A path found above is written only if there is a buffer with room in it. Otherwise the call
    // does nothing, and it does not fall back to the base class.
    if (!pPath)
        QuasarBaseShell::CtrlGetPath(id, pBuffer, uSize);
    else if (pBuffer && uSize)
        utf8_strlcpy(pBuffer, pPath, uSize);
}

long SampleQuasarShell::CtrlGetFaderPosition(long id)
{
    // Position and value differ only for the reordered menus. CtrlSetFaderPosition does the
    // opposite mapping, so both have to use the same test or a menu would not read back the entry
    // that was chosen.
    if (!IsReordered(id) || !m_pPreset)
        return QuasarBaseShell::CtrlGetFaderPosition(id);
    const QuasarParamID eID = QuasarParamID(id);
    return m_pPreset->mapParamValToPos(eID, m_pPreset->getParamInt(eID, true));
}

void SampleQuasarShell::CtrlSetFaderPosition(long id, long lPosition, EventSource eSource)
{
    // Only a user's move or its mirror counts as moving a loop handle, and only in loop mode.
    // Automation of the same controls sends no such message. The message goes out before the new
    // position is stored.
    if (m_pPreset && In(id, kContrl1, kContrl8) && (eSource == kSourceMirror || eSource == kSourceUser) &&
        Preset()->quick.PlayMode == kQuickLoop)
        broadcastNotification(kLoopHandleMoved);
    // From here on lPosition holds a value for these menus, no longer a position. This has to come
    // before the automation branch, because Automate hands the number on without mapping it.
    if (IsReordered(id) && m_pPreset)
        lPosition = m_pPreset->mapParamPosToVal(QuasarParamID(id), int(lPosition));
    // Automation leaves before Change() is called, so it does not run under the object that the
    // other sources hold until the end of the method.
    if (eSource == kSourceAutomation)
        return Automate(id, lPosition);
    const auto change = Change();
    QuasarBaseShell::CtrlSetFaderPosition(id, lPosition, eSource);
}

// Some menus bring new values for knobs. If a song sends such a menu and a knob at the same moment, the knob's value is
// meant for the new choice, whichever comes first
void SampleQuasarShell::Automate(long id, long lPosition)
{
    const auto set = [this](long idAny, long lTo) {
        // This calls the base class directly. Going through the shell's own method would map a
        // menu's value a second time and lead back into Automate.
        QuasarBaseShell::CtrlSetFaderPosition(idAny, lTo, kSourceAutomation);
    };
    const bool bSynth = In(id, kQAS1SynthMode, kQAS4SynthModeGran), bRow = In(id, kQAModSource1, kQAModSource4);
    // Anything but the two kinds of menu is set at once. Knobs that a menu can affect are also
    // noted, in case such a menu follows at the same moment.
    if (!m_pPreset || !(bSynth || bRow)) {
        if (TSentKnob* const p = SentKnob(id)) {
            // The position before is taken only at the first event of a moment. If a knob stands
            // at 20 and receives 50 and then 70 at once, m_lBefore stays 20 while m_lPosition ends
            // at 70. Without the test, the second event would record 50 as the old position.
            if (!p->m_Sent.IsNow(*this))
                p->m_lBefore = CtrlGetFaderPosition(id);
            p->m_lPosition = lPosition;
            // The mark is set last, since the test above must still see whether an earlier event
            // of this moment was noted.
            p->m_Sent.Set(*this);
        }
        return set(id, lPosition);
    }
    const auto forEachSent = [&](auto&& f) { // f(identifier, knob)
        // A synth menu concerns the knobs of its own source only. The remainder gives the source,
        // and a source's knobs lie four identifiers apart: for the third source it is 2, so the
        // knobs at offsets 2, 6, 10 and 14 are visited. A modulation source menu visits the depths
        // of all rows, which lie five apart, whichever menu it was.
        const long idFirst = bSynth ? kQAS1SynthModeParam1 + int(id - kQAS1SynthMode) % kQuasarSources : kMr1Depth,
                   idLast = bSynth ? kQAS4SynthModeParam4 : kM10Depth;
        // Knobs that were not sent at this moment are passed over, so they keep whatever the menu
        // brings.
        for (long idKnob = idFirst; idKnob <= idLast; idKnob += bSynth ? 4 : 5)
            if (TSentKnob const* const p = SentKnob(idKnob); p && p->m_Sent.IsNow(*this))
                f(idKnob, *p);
    };
    // Knobs that came first are put back, then the menu changes, then their sent positions are
    // applied again. With 20 before and 50 sent, the knob goes to 20, the menu acts, and the knob
    // ends at 50. If the menu comes first, both passes find nothing and the knob simply lands on
    // the new choice later.
    forEachSent([&](long idKnob, TSentKnob const& knob) { set(idKnob, knob.m_lBefore); });
    set(id, lPosition);
    forEachSent([&](long idKnob, TSentKnob const& knob) { set(idKnob, knob.m_lPosition); });
}

SampleQuasarShell::TSentKnob* SampleQuasarShell::SentKnob(long id)
{
    // Synth knobs use the first 16 places of the array and slot depths follow, one for every five
    // identifiers. A depth 10 above kMr1Depth goes to place 18. Null means that the parameter is
    // not remembered.
    return IsSynthParam(int(id))  ? &m_aSentKnobs[id - kQAS1SynthModeParam1]
           : IsSlotDepth(int(id)) ? &m_aSentKnobs[16 + (id - kMr1Depth) / 5]
                                  : nullptr;
}

bool SampleQuasarShell::CtrlSetValue(long id, float fValue)
{
    // The object lives until the method returns, so the base class sets the value while it is
    // held.
    const auto change = Change();
    return QuasarBaseShell::CtrlSetValue(id, fValue);
}

// Motion is recorded by itself, not as the host's automation
bool SampleQuasarShell::IsRecordedMotion(int id) const
{
    // m_pPreset is tested first because the last call needs a preset. The three notifications
    // below use this one test, so touch, change and release of a recorded control are all withheld
    // from the base class.
    return m_pPreset && SampleQuasarPreset::isMotionControl(id) && Preset()->isRecordingMotion();
}
void SampleQuasarShell::notifyControlTouched(int id)
{
    if (!IsRecordedMotion(id))
        QuasarBaseShell::notifyControlTouched(id);
}
void SampleQuasarShell::notifyControlReleased(int id)
{
    if (!IsRecordedMotion(id))
        QuasarBaseShell::notifyControlReleased(id);
}
void SampleQuasarShell::notifyControlChanged(int id, EventSource eSource, int iValue)
{
    if (!IsRecordedMotion(id))
        QuasarBaseShell::notifyControlChanged(id, eSource, iValue);
}

void SampleQuasarShell::GetAllQuickHelpIDs(std::vector<std::string>& vIDs, std::vector<std::string>& vNames)
{
    // Both lists are emptied even if there is no preset, so a caller never keeps entries from an
    // earlier call.
    vIDs.clear();
    vNames.clear();
    if (!m_pPreset)
        return;
    const std::string sPlugIn = std::to_string(uint16_t(GetPlugInID()));
    const auto add = [&](int iGroup, int iItem, std::string const& sName) {
        // An item without a name goes into neither list. The lists are read side by side, so entry
        // n of one must belong to entry n of the other.
        if (sName.empty())
            return;
        // An identifier is made of plug-in, group and item, such as a plug-in number followed by
        // _367_1. The plug-in and item numbers are cut to 16 bits without sign.
        vIDs.push_back(sPlugIn + "_" + std::to_string(iGroup) + "_" + std::to_string(uint16_t(iItem)));
        vNames.push_back(sName);
    };
    for (ParameterInfoRecord const& record : g_parameterInfo.m_aRecords) {
        const int id = record.id, iHelp = int(record.quickHelpID);
        // Parameters from kGuiPageCur upward, those without help and those not flagged for this
        // instrument are left out.
        if (id >= kGuiPageCur || iHelp == 0 || !(record.flags & kParamSampleInstrument))
            continue;
        if (iHelp != id) { // it shares another parameter's help
            ParameterInfoRecord const* const pOther = getParameterInfoRecord(iHelp);
            // Where help is shared, the repeats in these ranges and those whose help belongs to a
            // per-source parameter are dropped. Other sharers are still added under the common
            // number.
            if (In(id, kSAArpCur, kS4ArpLat) || In(id, kMr2On, kM10Depth) || (pOther && pOther->currentSourceBaseID))
                continue;
        }
        // Editor parameters get a group of their own and are counted from 1, so kGuiPageCur itself
        // becomes item 1. The others keep the help number as their item.
        const bool bEditor = In(iHelp, kGuiPageCur, kGuiParamEntry);
        add(bEditor ? 1 : 366, bEditor ? iHelp - kGuiPageCur + 1 : iHelp,
            id >= kQAS1SynthModeParam1 ? record.name : m_pPreset->getParamCSDisplayName(id, -1));
    }
    for (int k = 0; k < 4; ++k)
        add(367, k + 1, m_pPreset->getAdditiveEffectParamName(kAdditiveAmpHarmonic, k, 0, true, false));
    // Each type takes four numbers in a row. A type with the value 2 gives 4 * 2 - 3 = 5, so its
    // items are 5 to 8 and do not run into those of its neighbours.
    for (int iType : { kSpectralBlur, kSpectralCloud, kSpectralMetallize })
        for (int k = 0; k < 4; ++k)
            add(368, 4 * iType - 3 + k,
                m_pPreset->getSpectralEffectParamName(SpectralEffectType(iType), k, 0, true, false));
    // The place in this list is the help number, counted from 1: "Trim Start" is item 4. Putting a
    // name in the middle would shift the help of all names after it.
    static constexpr char const* kItems[] = {
        "Sample Menu",     "AmpMod Button",       "More Menu",    "Trim Start",    "Trim End",
        "Record Clear",    "Record Timeline",     "Derive Tempo", "Mod Target",    "Dudidava Speed",
        "Loop Speed",      "Scrub Jitter",        "Bow Rate",     "Arp Rate",      "Show in Trovel",
        "Load Audio File", "Create Quasar Track", "Edit Mode",    "Touch Display", "Source Menu"
    };
    for (int i = 0; i < int(std::size(kItems)); ++i)
        add(369, i + 1, kItems[i]);
}

// Properties

static KolxRef<__KolxArray> Array(std::vector<std::string> const& vTexts)
{
    auto pArray = KolxAdopt(__KolxArray::CreateMutable());
    for (std::string const& s : vTexts)
        pArray->Append(KolxAdopt(KolxStringCreate(s)).Get());
    return pArray;
}
static KolxRef<__KolxArray> Numbers(std::initializer_list<double> values)
{
    auto pArray = KolxAdopt(__KolxArray::CreateMutable());
    for (double d : values)
        pArray->Append(KolxAdopt(KolxNumberWithDouble(d)).Get());
    return pArray;
}

static KolxRef<__KolxArray> DescribeSample(SampleQuasarPreset& preset)
{
    auto pArray = KolxAdopt(__KolxArray::CreateMutable());
    // The first source that has a sample with a path speaks for the whole sound. The result is its
    // location, its file name and a nested list of positions, in that order, or an empty array if
    // no source has one.
    for (int s = 0; s < kQuasarSources; ++s) {
        std::string sPath;
        std::vector<long long> vPositions;
        if (!preset.getZoneSampleDetails(s, 0, sPath, vPositions) || sPath.empty())
            continue;
        pArray->Append(KolxAdopt(__KolxURL::CreateFromPath(sPath.c_str(), false)).Get());
        pArray->Append(
            KolxAdopt(KolxStringCreate(VXPathUtils::lastPathComponent(preset.getZoneSourceSampleFilename(s, 0))))
                .Get());
        const auto pPositions = KolxAdopt(__KolxArray::CreateMutable());
        for (long long ll : vPositions)
            pPositions->Append(KolxAdopt(KolxNumberWithLong(long(ll))).Get());
        pArray->Append(pPositions.Get());
        break;
    }
    return pArray;
}

void const* SampleQuasarShell::OnGetProperty(void const* pID)
{
    const auto change = Change();
    const VXPropertyIDCpp id(pID);
    const long lMain = id.GetMainID();
    SampleQuasarPreset* const pPreset = Preset();
    if (lMain == kPropConfirmImport) {
        // Reading this property uses it up: the name of the waiting file is moved out, so a second
        // request finds it empty. It is answered before the preset is looked at and so works
        // without one.
        const std::string sFile = std::exchange(m_sWaitingFile, {});
        return KolxLend(ImportQuestion(sFile).Detach());
    }
    // The two import properties lie within the range but are handled here only when set, so
    // reading them goes to the base class.
    if (!In(lMain, kPropSample, kPropFilterHelp) || lMain == kPropImport || lMain == kPropImportNow)
        return QuasarBaseShell::OnGetProperty(pID);
    // Without a preset the caller still gets an object of the kind it expects: an empty
    // dictionary, the range 0 to 1, or an empty array.
    if (!pPreset)
        return KolxLend(lMain == kPropPositions  ? static_cast<KolxObject const*>(__KolxDictionary::CreateMutable())
                        : lMain == kPropModRange ? Numbers({ 0.0, 1.0 }).Detach()
                                                 : Array({}).Detach());
    switch (lMain) {
    case kPropSample: return KolxLend(DescribeSample(*pPreset).Detach());
    case kPropPositions: {
        __KolxDictionary* const p = __KolxDictionary::CreateMutable();
        // The first zone of the first source stands for all of them, since SetProperty writes the
        // same positions to every source. If it has none, the dictionary stays empty.
        if (long lStart, lEnd, lFrames; pPreset->getZoneSamplePositions(0, 0, lStart, lEnd, lFrames)) {
            p->Put("startSamplePos", KolxNumberWithLong(lStart));
            p->Put("endSamplePos", KolxNumberWithLong(lEnd));
            p->Put("numSamples", KolxNumberWithLong(lFrames));
        }
        return KolxLend(p);
    }
    case kPropModRange: {
        const long i = id.GetSubID();
        // The sub-identifier comes from the caller, so it is checked before it is used as an
        // index. A bad index and a place without a parameter both give the range 0 to 1.
        const int idParam = In(i, 0, SampleQuasarPreset::kNumModulatedParams - 1) ? pPreset->getModulatedParamID(int(i))
                                                                                  : int(kNoParam);
        float fMin = 0.0f, fMax = 1.0f;
        if (idParam != kNoParam)
            pPreset->getParamMinMax(idParam, fMin, fMax, false);
        return KolxLend(Numbers({ double(fMin), double(fMax) }).Detach());
    }
    case kPropSynthHelp: return KolxLend(Array(pPreset->getSynthParamQuickHelpIDs()).Detach());
    case kPropHandles:
        return KolxLend(Numbers({ pPreset->getHandlePosition(0), pPreset->getHandlePosition(1),
                                  pPreset->getHandlePosition(2), pPreset->getHandlePosition(3) })
                            .Detach());
    default: return KolxLend(Array(pPreset->getFilterParamQuickHelpIDs()).Detach());
    }
}

static std::string PathOf(void const* p)
{
    // A path may come as a URL or as plain text; any other object gives an empty path.
    if (auto const* const pURL = KolxCast<__KolxURL>(p))
        return pURL->Path();
    auto const* const pText = KolxCast<__KolxString>(p);
    return pText ? pText->Text() : "";
}

void SampleQuasarShell::SetProperty(void const* pID, void const* pValue)
{
    if (!pValue)
        return;
    const auto change = Change();
    switch (VXPropertyIDCpp(pID).GetMainID()) {
    case kPropPositions: {
        auto const* const p = KolxCast<__KolxDictionary>(pValue);
        SampleQuasarPreset* const pPreset = Preset();
        if (!p || !pPreset)
            break;
        const long lStart = LongFromKolxNumber(p->Get("startSamplePos")),
                   lEnd = LongFromKolxNumber(p->Get("endSamplePos"));
        // The range is checked before the history step begins, so a refused range neither changes
        // anything nor leaves an empty step.
        if (!pPreset->isPartOfSample(lStart, lEnd))
            break;
        // The step lasts until the break, so the changes to all sources and the recalculation
        // after them form one edit.
        const SampleQuasarPreset::HistoryStep step(*pPreset);
        for (int s = 0; s < kQuasarSources; ++s)
            pPreset->setZoneSamplePositions(s, 0, lStart, lEnd);
        pPreset->recalculateHandlePositions();
        pPreset->followTempo(); // the way of a bow depends on the length
        break;
    }
    case kPropImport:
        if (auto const* const p = KolxCast<__KolxArray>(pValue); p && p->Count() > 0)
            Import(PathOf(p->At(0)), BoolFromKolxNumber(p->At(1)));
        break;
    case kPropImportNow: ImportNow(PathOf(pValue)); break;
    default: break;
    }
}

void const* SampleQuasarShell::GetSyncValueInfo(void const* pID)
{
    // The caller's index is the row in this table and its channel counts within the row, so the
    // order of rows must not change. Row 4, for example, is ModValue with channels 0 to 13.
    static constexpr struct
    {
        char const* m_pName;
        unsigned m_uFirst;
        long m_lCount;
        double m_dMin;
    } kValues[] = { { "PlayPos", kPlayPosition, 4, -1.0 }, { "MotionX", kMotionX, 4, -1.0 },
                    { "MotionY", kMotionY, 4, -1.0 },      { "MotionVolume", kMotionVolume, 4, -1.0 },
                    { "ModValue", kModValue, 14, 0.0 },    { "MotionPlayheadPos", kPlayhead, 1, 0.0 } };
    const VXSyncValueIDCpp id(pID);
    const long lIndex = id.GetIndex(), lChannel = id.GetChannel();
    // The index has to be checked before the channel, because the channel's limit is read from the
    // row that the index selects.
    if (!In(lIndex, 0, int(std::size(kValues)) - 1) || !m_pDisplay || lChannel < 0 ||
        lChannel >= kValues[lIndex].m_lCount)
        return nullptr;
    auto const& value = kValues[lIndex];
    return VXPlugInUserDataCpp_SyncValueInfo(KolxAdopt(KolxStringCreate(value.m_pName)).Get(), value.m_dMin, 1.0,
                                             m_pDisplay->ID(value.m_uFirst + unsigned(lChannel)));
}

// Messages from editors

void SampleQuasarShell::SelectParameter(int id)
{
    // A preset must be present here; Touch makes sure of that before it calls.
    Preset()->set(kQASelectedParamID, id);
    BroadcastParameterValueChange(kQASelectedParamID, nullptr, false);
}

void SampleQuasarShell::Touch(int id, bool bBegins)
{
    SampleQuasarPreset* const pPreset = Preset();
    if (!pPreset)
        return;
    bBegins ? pPreset->beginEdit(id) : pPreset->endEdit(id);
    const bool bVolume = In(id, kAAmp, kDAmp);
    // Only the start of a touch selects a parameter, so letting go of one knob does not take the
    // selection from another touched meanwhile.
    if (bBegins &&
        (bVolume || In(id, kQAS1SynthModeParam1, kQAS4SynthModeParam4) || pPreset->getIndexForModulatedParam(id) >= 0))
        SelectParameter(id);
    if (bVolume)
        pPreset->notifyTouchedAmp(bBegins, id - kAAmp);
}

void SampleQuasarShell::OpenChangeGroup(char const* pName)
{
    // The old group is closed before a new one is opened, so two are never open at once. Calling
    // with no name only closes.
    if (m_pOpenChangeGroup)
        m_pOpenChangeGroup->Close();
    m_pOpenChangeGroup.reset(m_pChangeGroups && pName ? m_pChangeGroups->Open(pName) : nullptr);
}

void SampleQuasarShell::Notify(long lCode, void const* pData)
{
    const auto change = Change();
    SampleQuasarPreset* const pPreset = Preset();
    // This announces all properties together, for commands that change too much to name each one.
    const auto tellAll = [this] { BroadcastPropertyChange(MakePropertyID(kPropAll), nullptr, false); };
    const int iValue = IntFromKolxNumber(pData);
    switch (lCode) {
    case kNewsTouchBegins:
    case kNewsTouchEnds:
        // Without data there is no parameter to touch, so the message is dropped.
        if (pData)
            Touch(iValue, lCode == kNewsTouchBegins);
        break;
    case kNewsUserConnected: SetNeedPermanentProcess(true); break;
    case kNewsUserLeaves: SetNeedPermanentProcess(NumPlugInUsers() == 1); break;
    case kNoteOnDisplay:
        if (auto const* const p = KolxCast<__KolxDictionary>(pData))
            HoldNote(IntFromKolxNumber(p->Get("sourceIndex")), IntFromKolxNumber(p->Get("onPosition")) == 1);
        break;
    case kClear:
        if (pPreset) {
            // The step ends with this block, before tellAll, so editors are told only after the
            // edit is closed. Notes are cleared before the sound under them is reset.
            const SampleQuasarPreset::HistoryStep step(*pPreset);
            clearNotes();
            pPreset->clearToInitialState();
        }
        tellAll();
        break;
    case kClearSources:
        if (pPreset)
            pPreset->clearSourcesAndModulation();
        tellAll();
        break;
    case kSourceCommand: {
        // The number in the message is the index into this table, so its order is part of what
        // editors send.
        static constexpr void (QuasarPresetInterface::*kCommands[])() = {
            &QuasarPresetInterface::clearCurrentSource, &QuasarPresetInterface::setDefaultSynthParamsForCurrentSource,
            &QuasarPresetInterface::copyCurrentSource, &QuasarPresetInterface::pasteCurrentSource,
            &QuasarPresetInterface::copyCurrentSourceToAll
        };
        if (!pPreset || !pData || !In(iValue, 0, int(std::size(kCommands)) - 1))
            break;
        (pPreset->*kCommands[iValue])();
        // Number 4 copies to all sources, so everything is announced; the other commands deal with
        // the current source only.
        if (iValue == 4)
            tellAll();
        break;
    }
    case kClearMotion:
    case kClearMotionToo:
        if (pPreset)
            pPreset->set(kQARecordingPresent, 0);
        // The notification goes out even without a preset.
        notifyControlChanged(kQARecordingPresent, kSourceLibrary, -1);
        break;
    case kClearPartOfMotion:
        if (pPreset)
            pPreset->clearMotionRecordingPartial(iValue);
        break;
    case kDeriveTempo:
        // The inferred tempo is counted in thousandths: 120000 becomes 120.0.
        if (pPreset)
            pPreset->setFloat(kSSTempo, pPreset->inferSampleTempo(0) / 1000.0f);
        BroadcastParameterValueChange(kSSTempo, nullptr, false);
        break;
    // The code is accepted and ends here, so it does not reach the base class.
    case kNothing: break;
    case kOpenGroup: OpenChangeGroup(BoolFromKolxNumber(pData) ? "Add Sample" : "Replace Sample"); break;
    case kCloseGroup: OpenChangeGroup(nullptr); break;
    case kHostCommand:
        if (m_pHost)
            m_pHost->RunSampleInstrumentCommand();
        break;
    default: QuasarBaseShell::Notify(lCode, pData);
    }
}
}
