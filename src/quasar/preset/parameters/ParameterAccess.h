#pragma once
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/parameters/ValueTexts.h"

// Functions that the files of the preset's parameters share
namespace QuasarSharedLib2 {

// The parameter that stores the value of `id`: another one if `id` stands for the current modulator or arpeggiator
QuasarParamID storedParamID(QuasarPreset& preset, QuasarParamID id, bool bWrite);

// The signal whose slots are being edited: of the current target, or of a depth below it. Null: none
QuasarAudioLib2::ControlSignal* editedSignal(QuasarPreset& preset);

// The depth of a slot as a signal; null: there is no such slot, or its depth can't be modulated. Slots are allocated at
// their first use, with the mutex held because the engine reads them.
QuasarAudioLib2::ControlSignal* slotSignal(QuasarPreset& preset, QuasarAudioLib2::ControlSignal* pSignal, int iSlot);
// A slot's depth as hosts see it: an empty slot has the depth that its next modulator begins with
float getSlotDepth(QuasarPreset const& preset, QuasarAudioLib2::ControlSignal const& signal, int iSlot);
void setSlotDepth(QuasarPreset const& preset, QuasarAudioLib2::ControlSignal& signal, int iSlot, float fDepth);

// Menus and hosts count values from 0; some parameters store them differently
int positionOfParamValue(int id, int iValue);
int paramValueAtPosition(int id, int iPosition);
bool isBendDown(int id);
// Answers the nearest value that the parameter may have
int limitParamInt(QuasarPreset& preset, ParameterInfoRecord const& record, int iValue);
bool isShownFromOne(ParameterInfoRecord const& record); // whether a list shows numbers from 1 on

// How the value of a parameter outside the racks is shown at the moment
TValueForm paramValueForm(QuasarPreset& preset, int id);

// How a parameter of an effect is shown, and its unit. Both depend on the slot's filter type and its sync switch.
TValueForm effectValueForm(QuasarPreset& preset, TQuasarEffectPlace const& place, char const*& pUnit);

constexpr int kSampleInstrument = 366; // plug-in number of the sample instrument

// Call it after every change: applies the parameter's rule, and marks the setting as changed
void afterParamSet(QuasarPreset& preset, QuasarParamID id, bool bChanged, EventSource eSource);

// Called when a filter gets another type. A resonance that nobody has turned rests at 0; but with types whose resonance
// has two sides, the filter is silent or howls there. So it moves to the middle if a user chose the type. Automated
// types keep 0, for which songs were made.
void restResonance(QuasarPreset& preset, ControlSignalCSD& resonance);

// Files that parameters name: where they are in the library, and their extension with its dot; empty for other
// parameters
std::string resourceFolder(ResourceType eType);
std::string resourceExtension(ResourceType eType);
std::string userLibraryFolder(QuasarPreset& preset, std::string const& sKind); // "Source", "Lfo" …

// Menus that do something when an item is chosen: PresetCommands.cpp
bool isParamCommand(int id);
void runParamCommand(QuasarPreset& preset, QuasarParamID id, int iItem);
// The effect rack, modulator or pattern that is being edited. loadModule tells the user why loading failed.
int currentModule(QuasarPreset& preset, ResourceType eType);
bool loadModule(QuasarPreset& preset, ResourceType eType, std::string const& sPath);
std::string* moduleName(QuasarPreset& preset, ResourceType eType); // name in the library; null: no modules of this kind

inline QuasarParameterInfo parameterInfo(QuasarSettings const& settings, int id)
{
    const TQuasarEffectPlace place = QuasarEffectPlaceOf(id);
    return { id, place.m_iRack < 0 ? 0 : settings.SltType[place.m_iRack][place.m_iSlot].Get() };
}
}
