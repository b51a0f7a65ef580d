#pragma once
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/parameters/ValueTexts.h"

// What the files of the preset's parameters share
namespace QuasarSharedLib2 {

// The parameter whose storage holds the value of one that stands for the current modulator or arpeggiator
QuasarParamID storedParamID(QuasarPreset& preset, QuasarParamID id, bool bWrite);

// The signal whose slots are being edited: of the current target, or of a depth below it. Null: none
QuasarAudioLib2::ControlSignal* editedSignal(QuasarPreset& preset);

// The depth of a slot as a signal; null: it has no such slot. Slots take memory with their first use, and the engine
// must not look at them at that moment
QuasarAudioLib2::ControlSignal* slotSignal(QuasarPreset& preset, QuasarAudioLib2::ControlSignal* pSignal, int iSlot);
// As hosts see it: an empty slot has the one that its next modulator begins with
float getSlotDepth(QuasarPreset const& preset, QuasarAudioLib2::ControlSignal const& signal, int iSlot);
void setSlotDepth(QuasarPreset const& preset, QuasarAudioLib2::ControlSignal& signal, int iSlot, float fDepth);

// Menus and numbers count from 0, what is stored of some of them doesn't
int positionOfParamValue(int id, int iValue);
int paramValueAtPosition(int id, int iPosition);
bool isBendDown(int id);
int limitParamInt(QuasarPreset& preset, ParameterInfoRecord const& record, int iValue); // to those it may have
bool isShownFromOne(ParameterInfoRecord const& record);                                 // numbers of lists

// How the value of a parameter outside the racks reads at the moment
TValueForm paramValueForm(QuasarPreset& preset, int id);

// How a parameter of an effect reads, and its unit. Both follow the slot's filter and its sync switch
TValueForm effectValueForm(QuasarPreset& preset, TQuasarEffectPlace const& place, char const*& pUnit);

constexpr int kSampleInstrument = 366; // as plug-in

// What follows every change: the parameter's rule, and news for the host
void afterParamSet(QuasarPreset& preset, QuasarParamID id, bool bChanged, EventSource eSource);

// Its filter has another type. A resonance that nobody has turned rests at 0, but where it has two sides a filter is
// silent or howls there. So it rests in the middle if the type was chosen by hand; songs were made for 0
void restResonance(QuasarPreset& preset, ControlSignalCSD& resonance);

// Files that parameters name: where they are in the library, and their extension with its dot; empty for other
// parameters
std::string resourceFolder(ResourceType eType);
std::string resourceExtension(ResourceType eType);
std::string userLibraryFolder(QuasarPreset& preset, std::string const& sKind); // "Source", "Lfo" …

// Menus that do something when an item is chosen: PresetCommands.cpp
bool isParamCommand(int id);
void runParamCommand(QuasarPreset& preset, QuasarParamID id, int iItem);
// Effect rack, modulator or pattern: the one that is edited. Loading tells the user why it failed
int currentModule(QuasarPreset& preset, ResourceType eType);
bool loadModule(QuasarPreset& preset, ResourceType eType, std::string const& sPath);
std::string* moduleName(QuasarPreset& preset, ResourceType eType); // in the library; null: the kind has no modules

inline QuasarParameterInfo parameterInfo(QuasarSettings const& settings, int id)
{
    const TQuasarEffectPlace place = QuasarEffectPlaceOf(id);
    return { id, place.m_iRack < 0 ? 0 : settings.SltType[place.m_iRack][place.m_iSlot].Get() };
}
}
