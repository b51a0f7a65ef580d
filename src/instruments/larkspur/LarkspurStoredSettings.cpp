/*
 * Turns the instrument's state into a stored setting and back: the parameters' values, followed by
 * tagged records for the playing wavetable and the reversed order. Loading first checks that the
 * setting fits this instrument, then restores the table, loads the values and adapts older ones on
 * top of them. The flag for the engine is raised after that, when the values are in place.
 */
#include "instruments/larkspur/LarkspurShell.h"
#include "platform/PropertyLists.h"
#include <algorithm>

inline namespace vxdsp {

using namespace Larkspur;

using C = CCTRLController;

// Records behind the parameters' values
static constexpr uint32_t kMarker = 0x58585846, kLegacyMarker = 0x56313161, kTable = 0x57545031, kOrder = 0x574D5031;
// Marks of other synthesizers' settings
static constexpr uint32_t kOthers[] = { 0x58585858, 0x58585859, 0x5858585A, 0x58585841, 0x58585842,
                                        0x58585843, 0x48535831, 0x58585844, 0x58585845 };

CStoredSetting CLarkspurShell::MakeSetting()
{
    CStoredSetting setting = PlainSetting(CStoredSetting::kMissing);
    setting.AddRecord(kMarker);
    if (m_bSimplifyPlugInsForSXMobix)
        return setting;
    if (m_pPlayed) // also while another one is being chosen: so undo brings it back
        if (const auto pList = KolxAdopt(KolxPListCreateData(m_pPlayed.Get(), kPListBinary)))
            setting.AddRecord(kTable, pList->Bytes(), size_t(pList->Length()));
    // The record is written just for a value of 1. Without it, RestoreTable sets the parameter to
    // 0.
    if (CtrlValue(kReversed) == 1.0f) {
        setting.AddRecord(kOrder);
        setting.AddInt32(-1);
    }
    return setting;
}

void CLarkspurShell::RestoreTable(CStoredSetting const& setting)
{
    if (m_pFinder) // what it finds was meant for the sound before
        m_pFinder->Cancel();
    float fSelected = kDefaultTable;
    const auto list = setting.Record(kTable);
    const auto pTree = ReadPList(list.data(), long(list.size()));
    const TTable pTable(KolxCast<__KolxDictionary>(pTree.Get()));
    // Without a readable table pTable is null, which selects and plays the default one. A table
    // equal to one in the library selects that entry and leaves the custom one as it was.
    if (pTable) {
        fSelected = FindSameTable(pTable.Get());
        if (fSelected == float(kCustomTable))
            SetCustomTable(pTable);
    }
    PlayTable(pTable);
    SetParam(kWavetables, fSelected, C::kReport); // it plays already
    UpdateTableActions();
    m_bFromFile = false;
    CChunkReader records = setting.Records();
    SetParam(kReversed, records.FindChunk(kOrder) && records.ReadInt32() == -1, C::kModeLoad);
}

bool CLarkspurShell::OnSetSettings(void const* pBlob, long lSize, long lFlags)
{
    const CStoredSetting setting(pBlob, lSize);
    const auto has = [&](uint32_t uTag) { return setting.HasRecord(uTag); };
    const bool bLegacy = has(kLegacyMarker);
    // A legacy marker is enough by itself. Without it, the setting needs kMarker and none of the
    // marks in kOthers.
    if (!CheckCompatibility(setting.Header()) || (!bLegacy && (!has(kMarker) || std::ranges::any_of(kOthers, has))))
        return false;

    if (!(lFlags & kLoadPlayersPart) && !m_bSimplifyPlugInsForSXMobix)
        RestoreTable(setting);
    // A parameter with these flags is skipped if the setting reaches up to its index. Beyond the
    // setting's end, flagged ones go through LoadValue too.
    for (long i = 1; i < GetNumSavedControllers(); ++i)
        if (C const* const p = GetController(int(i));
            p && !(i < setting.Count() && p->CheckFlag(C::kFlagFixed | C::kFlagNotSaved)))
            LoadValue(i, setting.Get(i));
    if (bLegacy)
        ConvertLegacy(setting.Get(213), setting.Get(kUnison) != 0.0f);
    // Relies on each amount having the index after its source. It comes after the loop, which
    // would otherwise load the old amount over the 0.
    for (int i : { kLfoVia, kVibVia }) // "off" is no longer a source: the amount is 0 instead
        if (setting.Get(i) == 0.0f)
            SetParam(i + 1, 0.0f, C::kModeLoad);
    ShowAutobend();
    ShowOscillator();
    m_bLoaded = true;
    ControllerChanged();
    return true;
}

// Older settings had one LFO, another glide, and no knobs for the spread
void CLarkspurShell::ConvertLegacy(float fOldGlideTime, bool bUnison)
{
    // CtrlValue gives what the loop in OnSetSettings has just loaded, so the conversion can't come
    // before it.
    if (CtrlValue(kGlideOn) == 1.0f && CtrlValue(kGlideType) == 0.0f) {
        SetParam(kGlideMode, 2.0f);
        if (fOldGlideTime != CStoredSetting::kMissing)
            SetParam(kGlideTime, fOldGlideTime);
    }
    // The vibrato's parameters must be in the same order as the LFO's, because one distance is
    // added to all five indices.
    for (int i : { kLfoWave, kLfoSync, kLfoRate, kLfoVia, kLfoViaAmount })
        SetParam(i + kVibWave - kLfoWave, CtrlValue(i));
    SetParam(kSpread, bUnison ? 1.0f : 0.0f);
    SetParam(kVoiceDetune, bUnison ? 0.22f : 0.05f);
    // An attack of 0.1 becomes 0.4, while 0.7 stays.
    if (CtrlValue(kAmpAttack) < 0.4f)
        SetParam(kAmpAttack, 0.4f, C::kModeLoad);
}
}
