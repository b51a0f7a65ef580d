#pragma once
#include <cstdint>

inline namespace vxdsp {

// Numbers that the engine, the preset and preset files share. All of them are stored: never renumber.

namespace QuasarParams {
enum QuasarParamID : int; // ParamIDs.h
}
using QuasarParams::QuasarParamID;
enum QuasarParamCategory : int;

constexpr int kQuasarSources = 4;     // A to D
constexpr int kQuasarModulators = 16; // of each kind
constexpr int kQuasarModMaps = 32;
constexpr int kQuasarArps = 5; // of all sources, and of each source
constexpr int kQuasarArpPatterns = 16;
constexpr int kQuasarSteps = 128; // of a sequencer or an arpeggiator's pattern
constexpr int kQuasarRacks = 5;   // "FX Main", "FX A" to "FX D"
constexpr int kQuasarRackSlots = 16;
constexpr int kQuasarBlock = 64;      // frames
constexpr int kQuasarBlockPoints = 5; // of each control in a block, at frames 0, 16, 32, 48 and 64

// Kinds of modulators
enum ModType : int {
    kModNone,
    kModLfo,
    kModAhdsr,
    kModMseg,
    kModSequencer,
    kModNoteProperty,
    kModPerform,
    kModEnvFollower,
    kModArpSequencer,
    kModMidi,
    kNumModTypes
};

// Note properties, instances of kModNoteProperty
enum NoteProperty : int {
    kNoteVelocity,
    kNoteKeyFollowFixed,
    kNoteKeyFollow,
    kNoteAftertouch,
    kNoteSpeed,
    kNoteHeld,
    kNoteFlipFlop,
    kNoteFlipFlop2,
    kNoteStepped4,
    kNoteStepped8,
    kNoteStepped16,
    kNoteRandom1, // to 4
    kNotePitchBend = 15,
    kNoteMax,
    kNotePolyphony,
    kNoteArpModA1, // two for each source
    kNoteKeyFollowPitchFixed = 26,
    kNoteKeyFollowPitch,
    kNoteSteppedA2,
    kNoteSteppedA3,
    kNoteSteppedA4,
    kNotePlayheadA, // one for each source
    kNumNoteProperties = 35
};

enum LfoShapeMode : int {
    kLfoTable,
    kLfoRandomGlide,
    kLfoRandomHold,
    kLfoRandomGlideFree, // this and the next one: only in old presets
    kLfoRandomGlideRestart
};

enum AhdsrShape : int { kShapeLinear, kShapeFourthRoot, kShapeSquareRoot, kShapeSquare, kShapeCube };

enum SeqMode : int { kSeqValues, kSeqLengths, kSeqSwings };

enum LoopMode : int {
    kLoopNone,
    kLoopContinuous,
    kLoopSustain,
    kLoopForwardBack,
    kLoopAll,
    kLoopStartEnd,
    kLoopStartLength
};

// To which pitch an import brings the notes of a sound
enum PitchLockImportMode : int { kPitchLockOff, kPitchLockAll, kPitchLockOctave, kPitchLockOctaveAndFifth };

// What an import makes of a sound
enum TImportAnalysisType : int {
    kImportAdditive,
    kImportSpectral,
    kImportAdditiveSpectral, // partials, and the noise as spectra
    kImportGranular,
    kImportSampler,
    kNoImport
};

// Effects of the racks. 14 to 19: second instances of 1, 3, 4, 6, 12 and 13, only in old presets
enum EffectType : int {
    kEffectNone,
    kEffectDelay,
    kEffectReverb,
    kEffectFlanger,
    kEffectDistortion,
    kEffectFilter,
    kEffectBandPass,
    kEffectCompressor,
    kEffectBassEnhancer,
    kEffectPanner,
    kEffectAmplifier,
    kEffectAmbience,
    kEffectThreeBandEQ,
    kEffectBandReject,
    kEffectOldDelay,
    kEffectOldFlanger,
    kEffectOldDistortion,
    kEffectOldBandPass,
    kEffectOldThreeBandEQ,
    kEffectOldBandReject,
    kEffectPhaser = 20,
    kEffectConvolution,
    kEffectPowerCompressor,
    kEffectWaveshaper
};

// Effects on the partials of the additive element. Amp: their levels, Diss: their pitches, Eff: levels and positions
// between left and right
enum AdditiveEffectType : int {
    kAdditiveNone,
    kAdditiveAmpHarmonic,
    kAdditiveAmpVA,
    kAdditiveAmpBright,
    kAdditiveAmp5Mul,
    kAdditiveDissBeating,
    kAdditiveDissStretch,
    kAdditiveDissShift,
    kAdditiveDissCentroid,
    kAdditiveDissHarm,
    kAdditiveDissDblOdd,
    kAdditiveDissUnison,
    kAdditiveDiss1245,
    kAdditiveEffSpread,
    kAdditiveEffAutopan,
    kAdditiveEffBright,
    kAdditiveEffOddEven,
    kAdditiveEffUnison,
    kAdditiveAmpNoise,
    kAdditiveAmpSimplify,
    kAdditiveDissNoise,
    kAdditiveEffStrum,
    kAdditiveEffEq,
    kAdditiveEffComb,
    kAdditiveEffFilter,
    kAdditiveEffReverb,
    kNumAdditiveEffects
};

// Effects on the frames of the spectral element
enum SpectralEffectType : int {
    kSpectralNone,
    kSpectralSmear,
    kSpectralFreqShift,
    kSpectralBlur,
    kSpectralBloom,
    kSpectralCloud,
    kSpectralGate,
    kSpectralGlide,
    kSpectralMetallize,
    kSpectralShimmer,
    kSpectralShuffle,
    kSpectralFreqStretch,
    kNumSpectralEffects
};

// Kinds of files in the library, each with a folder of its own
enum ResourceType : int {
    // Sounds and tables
    kResourceWaveOsc,
    kResourceWindow,
    kResourceWaveNoise,
    kResourceFormant,
    kResourceWaveLfo,
    kResourceOscillatorAmp,
    kResourceOscillatorPitch,
    kResourceOscillatorPan,
    // Presets of single modules
    kResourceLfo,
    kResourceAhdsr,
    kResourceMseg,
    kResourceSequencer,
    kResourceEnvFollow,
    kResourceArp,
    kResourceModMap,
    kResourceEffects,
    kResourceCompressor,
    kResourceDelay,
    kResourceModFx,
    kResourcePhaser,
    kResourceAcousticReverb,
    kResourceClassicReverb,
    kResourceConvolutionReverb,
    kResourceWaveshaper,
    kNumResourceTypes
};

enum QuasarProjDirType : int { kProjectFolder, kProjectFolder14, kProjectFolder19, kProjectImportCache };

enum MidiTriggerEventMode : int { kTriggerReset = -1, kTriggerNoteOff, kTriggerNoteOn };

// How automation of the older synthesizer is read; any value but -1 and 0 acts as 1
enum AutomationMapping : int { kAutomationUnknown = -1, kAutomationPlain, kAutomationMapped };

// An event for the engine, with its frame in the block
struct QuasarMidiEvent
{
    int64_t sampleOffset = 0;
    float pitchOffset = 0.0f; // semitones, added to a note-on's key
    uint8_t status = 0;       // without the channel; 0x00 and 0xF0: the shell's own
    uint8_t channel = 0;      // 0 to 15
    uint8_t data1 = 0, data2 = 0;
};
}

// A step of an arpeggiator's pattern. Fields are named as presets write them
namespace QuasarAudioLib2 {
struct ArpStep
{
    bool Tie = false;
    float Length = 1.0f, Swing = 0.5f, Amp = 1.0f;
    float Tune = 0.5f, Pan = 0.5f;
    float ArpMod1 = 0.0f, ArpMod2 = 0.0f;
    float StrmRat = 0.0f;
};
} // namespace QuasarAudioLib2

inline namespace vxdsp {

// Takes messages from the audio thread; they are delivered with the shell's idle work
template <class T> class QuasarMessageReceiver
{
public:
    virtual ~QuasarMessageReceiver() = default;
    virtual void sendMessage(T message) = 0; // any thread; never waits
};
}
