#include "quasar/preset/parameters/ParameterAccess.h"
#include "quasar/ShellInterface.h"
#include "quasar/audio/samples/FileIO.h"
#include <algorithm>

// Undo of a single edit: the old value of the edited parameter, and of those that chose the object that it belongs to.
// The host keeps the history, and asks for a small chunk with these values instead of the whole setting.
namespace QuasarSharedLib2 {

static ChunkParamEntry CurrentValue(QuasarPreset& preset, QuasarParamID id)
{
    ChunkParamEntry entry;
    entry.m_uID = uint32_t(id);
    switch (getParameterType(id)) {
    case kParamInt:
    case kParamBool: entry.m_i = preset.getParamInt(id, true); break;
    case kParamFloat:
    case kParamModulated:
        entry.m_eKind = ChunkParamEntry::kFloat;
        entry.m_f = preset.getParamFloat(id, true);
        break;
    case kParamText:
        entry.m_eKind = ChunkParamEntry::kText;
        entry.m_sText = preset.getParamString(id, -1, true);
        break;
    default: break;
    }
    return entry;
}

void QuasarPreset::addUndoParam(QuasarParamID id)
{
    const auto isIt = [id](ChunkParamEntry const& entry) { return entry.m_uID == uint32_t(id); };
    if (getParameterInfoRecord(id) && std::none_of(m_vUndo.begin(), m_vUndo.end(), isIt))
        m_vUndo.push_back(CurrentValue(*this, id));
}

void QuasarPreset::createUndoParam(QuasarParamID id)
{
    static constexpr struct
    {
        QuasarParamID m_eFirst, m_eLast, m_eCurrent;
    } kBanks[] = {
        { kLfoTrig, kLegLfRGS, kLfoCur },
        { kAhdTrig, kAhdRelsS, kAhdCur },
        { kMsgTrig, kMsgLoopE, kMsgCur },
        { kArpTrig, kArpSync, kArpCur },
        { kArpCycleReset, kArpCycleReset, kArpCur },
        { kSeqTrig, kSeqRelse, kSeqCur },
        { kEfType, kEfRelse, kEfCur },
        { kMmpSnapX, kMmpMode, kMmpCur },
    };
    m_eUndoParam = id;
    for (QuasarParamID eChooser : { kSCur, kZnCur, kCSCur, kCSCurDep, kCSCurDp2 })
        addUndoParam(eChooser);
    for (const auto& bank : kBanks)
        if (id >= bank.m_eFirst && id <= bank.m_eLast)
            addUndoParam(bank.m_eCurrent);
    addUndoParam(id);
    if (id >= kMr1Type && id <= kM10Type && (id - kMr1Type) % 5 == 0)
        addUndoParam(QuasarModSlotParam(kMr1On, (id - kMr1Type) / 5)); // the new type may have switched the slot
}

// Called when an edit has ended, or the edited object is gone
void QuasarPreset::forgetUndo()
{
    m_eUndoParam = QuasarParamID(0);
    m_vUndo.clear();
}

bool QuasarPreset::hasUndoParamChanged()
{
    for (ChunkParamEntry const& entry : m_vUndo)
        if (entry.m_uID == uint32_t(m_eUndoParam)) {
            const ChunkParamEntry now = CurrentValue(*this, m_eUndoParam);
            return now.m_i != entry.m_i || now.m_f != entry.m_f || now.m_sText != entry.m_sText;
        }
    return false;
}

// Ends an edit: menus and texts are told to the host as touched controls; others make an undo step if they have changed
void QuasarPreset::saveUndoStep()
{
    if (!m_eUndoParam)
        return;
    const QuasarParameterInfo info = parameterInfo(*this, m_eUndoParam);
    const bool bMenu = info.type() == kParamInt && !(info.flags() & kParamNumber);
    if (info.record && (bMenu || info.type() == kParamText))
        getShellInterface()->notifyControlTouched(m_eUndoParam);
    else if (hasUndoParamChanged())
        getShellInterface()->triggerFullSettingUndoStep();
    forgetUndo();
}

static bool IsHostParam(int id) { return kModulatedParams.Has(id) || kSynthModeParams.Has(id); }

bool QuasarPreset::beginEdit(int id)
{
    saveUndoStep();
    QuasarShellInterface& shell = *getShellInterface();
    int iIndexParam = 0;
    const QuasarParamID idEdited = id == -1 ? kNoParam : checkModulationIndex(QuasarParamID(id), iIndexParam);
    if (id != -1 && !iIndexParam) {
        shell.notifyControlTouched(idEdited);
        if (!IsHostParam(idEdited))
            shell.triggerFullSettingUndoStep();
        return true;
    }
    // No parameter, or the editor shows another modulator than the one that is set
    const bool bShown = getParameterInfoRecord(idEdited) && idEdited < kGuiPageCur && !isParamHidden(idEdited);
    if (!bShown)
        shell.triggerFullSettingUndoStep();
    return false;
}

bool QuasarPreset::endEdit(int id)
{
    saveUndoStep();
    int iIndexParam = 0;
    const QuasarParamID idEdited = id == -1 ? kNoParam : checkModulationIndex(QuasarParamID(id), iIndexParam);
    if (id == -1 || iIndexParam)
        return false;
    getShellInterface()->notifyControlReleased(idEdited);
    return true;
}

void QuasarPreset::saveUndoParamChunk(QuasarAudioLib2::FileIO& io)
{
    io.writeBytes("qvr", 3);
    io.writeValue(uint32_t(166)); // version
    io.writeValue(uint8_t(2));    // parameters, no preset
    for (ChunkParamEntry const& entry : m_vUndo) {
        io.writeValue(entry.m_uID);
        io.writeValue(uint8_t(entry.m_eKind));
        switch (entry.m_eKind) {
        case ChunkParamEntry::kInt: io.writeValue(int32_t(entry.m_i)); break;
        case ChunkParamEntry::kFloat: io.writeValue(entry.m_f); break;
        case ChunkParamEntry::kText: io.writeBytes(entry.m_sText.c_str(), int(entry.m_sText.size()) + 1); break;
        }
    }
    io.writeValue(uint32_t(0));
}

bool QuasarPreset::restoreUndoParams(std::vector<ChunkParamEntry> const& vEntries)
{
    for (ChunkParamEntry const& entry : vEntries)
        if (!getParameterInfoRecord(int(entry.m_uID)))
            return false;
    for (ChunkParamEntry const& entry : vEntries) {
        const int id = int(entry.m_uID);
        if (isParamCommand(id)) // would open a dialog, or empty the sound
            continue;
        switch (entry.m_eKind) {
        case ChunkParamEntry::kInt: setParamInt(id, entry.m_i, true, kSourceLibrary); break;
        case ChunkParamEntry::kFloat: setParamFloat(id, entry.m_f, true, kSourceLibrary); break;
        case ChunkParamEntry::kText: setParamString(QuasarParamID(id), entry.m_sText, true, kSourceLibrary); break;
        default: return false;
        }
    }
    return true;
}
}
