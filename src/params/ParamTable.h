#pragma once
#include "params/SyncEntry.h"
#include <cstdint>
#include <initializer_list>
#include <limits>
#include <memory>
#include <span>

inline namespace vxdsp {

class CCTRLController;
class CCTRLDelegate;

enum class EParamKind {
    Linear, TwoLinear, Log, Poly, Poly2, Square, Volume, Points, Renard,    // numbers; Points is a CCTRLInterpol
    PolySync, SyncLfo,                                  // in ms or Hz, or in note values
    Menu, OnOff, Sync, Note, RootNote, MIDICtrl,        // choices
    Fix, Plain                                          // a hidden constant, its preset; a heading
};

struct TParamEntry
{
    char const* name;
    float value = std::numeric_limits<float>::quiet_NaN(); // left out: the entry's number
    char const *shortName = nullptr, *path = nullptr;
};
struct TParamPoint
{
    float position, value;
};

// Fields that only some parameters need. Their names are short because the tables spell them out:
// { .plus = true, .path = "Limiter" }
struct TParamMore
{
    // All kinds
    bool plus = false;          // positive values with their sign
    long digits = 0;            // significant digits of the values; negative: see CCTRLController
    int flags = 0;              // CCTRLController::EFlags
    char const* path = nullptr; // the group it belongs to
    char const *prefix = nullptr, *shortPrefix = nullptr; // before the names, as "Band 1" and "B1"
    char const* special = nullptr;                        // text for one value, as "Off" for 0
    float specialValue = 0.0f;
    float neutral = std::numeric_limits<float>::quiet_NaN(); // value at which the parameter does nothing
    bool softMute = false;                                   // changes are heard after a short fade
    uint64_t restriction = 0;                                // CCTRLController::ERestriction; 0: kPartOfSound
    // Menu: the entries, or a table of them that several parameters share
    std::initializer_list<TParamEntry> menu = {};
    std::span<TParamEntry const> sharedMenu = {};
    // Poly, PolySync, Poly2. Only Poly2 takes exponents that aren't whole numbers.
    float exponent = 1.0f, linearShare = 0.0f;
    bool reversePositive = false, reverseNegative = false;
    // TwoLinear
    float breakValue = 0.0f;
    long breakPosition = 0;
    // Volume: its seven decibel values. Renard: number of the series and step, from CCTRLRenard::type
    std::initializer_list<float> scale = {};
    int series = 0, seriesStep = 1;
    std::initializer_list<TParamPoint> points = {};
    // PolySync: 0 and null for all default note values
    long notes = 0;
    tSyncEntryData const* noteTable = nullptr;
    float barValue = 1.0f;
    bool notesBackwards = false, synced = false;
    bool scaledNotes = false; // SyncLfo
    // MIDICtrl: CCTRLMIDICtrlSelect::EGroup
    long midiSet = 0;
    bool shortTexts = false, volumeAndPan = false;
    void (*finish)(CCTRLController&) = nullptr; // sets anything else, such as a formatter
};

// One parameter of a plug-in; CPlugInShell::AddControllers makes a controller of it. Menus leave the range at 0.
struct TParamRow
{
    int m_iIndex;
    EParamKind m_eKind;
    char const *m_pName, *m_pShortName, *m_pUnit;
    float m_fMin, m_fMax; // at position 0 and at the last one; Poly2: in each half; SyncLfo: of the free rates
    long m_lPositions;    // the last position; SyncLfo: number of the free rates alone
    float m_fPreset;
    char const* m_pFormat = "%f"; // see CCTRLController; with "%f", Volume chooses its own
    TParamMore m_More = {};
};

std::unique_ptr<CCTRLController> MakeController(TParamRow const& row, CCTRLDelegate* pDelegate);
}
