#pragma once
#include "quasar/audio/engine/EngineBlock.h"
#include "quasar/audio/engine/LinearRamp.h"
#include "quasar/audio/signals/PresetModulators.h"
#include "quasar/audio/sources/additive/AdditiveVoice.h"
#include "quasar/audio/sources/formant/FormantVoice.h"
#include "quasar/audio/sources/granular/GranularVoice.h"
#include "quasar/audio/sources/spectral/LegacySpectralVoice.h"
#include "quasar/audio/sources/spectral/SpectralVoice.h"
#include "quasar/audio/voice/MorphWeights.h"
#include "quasar/audio/voice/SourceTime.h"
#include "quasar/audio/zones/ZoneStart.h"
#include <deque>

inline namespace vxdsp {
class KAZoneGroup;
class KAZoneInterface;
}

namespace QuasarAudioLib2 {
struct VoiceShared;

// One note. The voice manager makes all voices with the engine, and they are played again and again. Audio thread only,
// except for the constructor and operations that say otherwise.
class QuasarVoice
{
public:
    QuasarVoice(VoiceShared& shared, float fSampleRate);
    ~QuasarVoice();
    QuasarVoice(const QuasarVoice&) = delete;

    // Silent at once. Any thread, with the preset's mutex held
    void reset(QuasarAudio* pAudio, float fSampleRate, QuasarPresetInterface* pPreset);
    // Any thread but the audio thread, which then finds the memory there
    void prepareSpectra() const;
    void preparePartials(int iSource) const { m_aAdditive[0].prepare(iSource); }

    // Notes. A voice for which no zone answers isn't playing afterwards
    void noteOn(const EngineBlock& block, const VoiceNote& note, const VoiceStart& start);
    // The note's modulators start again, and zones are chosen for the new velocity
    void retrigger(const EngineBlock& block, int iVelocity, int iOffset, const NoteSteps& steps, bool bLegato,
                   bool bKeepLevels);
    void noteOff(const EngineBlock& block, int iOffset); // without effect when it was released before
    void kill();                                         // fades within 5 ms
    // Counts anew, but not from 0, which means that nothing was heard yet
    void restartTime() { m_dTime = double(kQuasarBlock) / double(m_fSampleRate); }
    // Takes over the sources that a note is for, and its pan: before the voice starts, or starts again for another note
    void takeSources(const EngineBlock& block, const VoiceNote& note);
    // Changes to another note without a new start; false: it has no zone, and nothing has changed
    bool setGlide(const EngineBlock& block, int iNote, float fPitchOffset, int iOriginalKey, float fGlideTime,
                  int iChannel);

    // A block in three steps, each for all voices before the next, so that main filters can share lanes.
    // pScratch: kVoiceScratch floats for each, which it keeps until the last step
    static void processSources(const EngineBlock& block, QuasarVoice* const* ppVoices, int iVoices, float* pScratch);
    static void processMainFilters(const EngineBlock& block, QuasarVoice* const* ppVoices, int iVoices);
    void processOutput(const EngineBlock& block); // adds to the block's buses; a voice that has faded ends here

    bool isPlaying() const { return m_eStage != kIdle; }
    bool isKilled() const { return m_eStage == kKilled; }
    bool isGateOpen() const { return m_eStage >= kPedal; } // also while only the pedal holds the note
    bool isKeyDown() const { return m_eStage == kKeyDown; }
    void setKeyDown(bool b) { m_eStage = b ? kKeyDown : kPedal; } // of an open gate
    bool givesWay() const { return m_bGivesWay; }                 // to any new note: its step is tied to the next
    void giveWay() { m_bGivesWay = true; }
    void setDisplayed(bool b) // the editor shows what this voice plays
    {
        if (b && !m_bDisplayed)
            reportControls();
        m_bDisplayed = b;
    }
    int getSource() const { return m_iSource; }   // -1: all
    int getContext() const { return m_iContext; } // 0: played; else its arpeggiator + 1
    int getChannel() const { return m_iChannel; }
    int getNote() const { return m_iNote; }
    float getPitchOffset() const { return m_fPitchOffset; }
    int getOriginalKey() const { return m_iOriginalKey; }
    int getVelocity() const { return m_iVelocity; }
    float getTime() const { return float(m_dTime); } // seconds since it started
    bool isGliding() const { return m_Pitch.m_dToTime > m_dTime; }
    float getPitch() const { return m_Pitch.At(m_dTime); }              // the current one, also during a glide
    float getSignalLevel(int iMeter) const { return m_aPeaks[iMeter]; } // squared; 0, 1: main filters, 2 to 5: sources

    float* getModValues(ModType eType) { return m_aModValues + ModValueOffset(eType); }
    void letFollowerGo(int i) // the sound that the follower heard isn't played any more
    {
        m_Followers[size_t(i)].letGo(m_fSampleRate, getModValues(kModEnvFollower) + i * kQuasarBlockPoints);
    }

    // Zones
    static constexpr int kMaxActiveZones = 8;
    static bool HasZone(const EngineBlock& block, int iSource, int iNote, float fPitchOffset); // -1: any source
    // The key is a key switch, and nothing sounds with it
    static bool OnlySwitches(const EngineBlock& block, int iSource, int iNote, float fPitchOffset);
    int getActiveGroupsWithPoly(const KAZoneGroup** ppGroups) const; // one for each zone whose group is limited
    bool hasLiveZone() const;                                        // false: its groups have taken them
    bool hasActiveZoneWithinGroup(const KAZoneGroup* pGroup) const;
    void killVoiceZoneWithinGroup(const KAZoneGroup* pGroup);

    int getFirstActiveZoneWithinSource(int iSource) const; // -1: none

    // For the editor
    float getZoneTime(int iSource, int iZone, QuasarPresetInterface* pPreset) const; // 0 to 1; -1: doesn't play
    const float* getSpectralDisplayData(int iSource, int& iBins); // first frame after the last call; iBins 0: none
    int getAdditiveDisplayData(int iSource, float* pFirst, float* pSecond) const; // 600 of each
    // iIndex below 0: the level of an audio input, -1 being source A
    void getModulatorDisplayData(ModType eType, int iIndex, float* pValues, bool bBipolar) const;
    // Times of the voice's own modulators; for the first, see Ahdsr::getDisplayTime
    float getAhdsrTime(int i) const;
    float getMsegTime(int i) const;
    float getSequencerPhase(int i) const;

    // Controllers. iRow: 0 for all channels, else the channel + 1
    void setModMidiValue(int iController, int iRow, float fValue);
    void setAftertouch(int iRow, float fValue);
    void setPitchbendMod(int iRow, float fValue);
    void setModWheel(int iRow, float fValue);
    float getAftertouch(int iRow) const;
    void setPolyMod(int iMod, int iSource, float fValue);

private:
    // Data for all steps of a block
    struct Context
    {
        Context(const EngineBlock& block, QuasarVoice& voice);
        const EngineBlock& m_Block;
        const VoiceSound& m_Sound;
        ModSources m_Mods; // the voice's own modulators
    };

    // A value on its way to another, over the time of the note
    struct Glide
    {
        float At(double dTime) const
        {
            if (dTime >= m_dToTime)
                return m_fTo;
            return dTime <= m_dFromTime
                       ? m_fFrom
                       : m_fFrom + (m_fTo - m_fFrom) * float((dTime - m_dFromTime) / (m_dToTime - m_dFromTime));
        }
        double m_dFromTime = 0.0;
        float m_fFrom = 0.0f;
        double m_dToTime = 0.0;
        float m_fTo = 0.0f;
    };

    // A zone that a source plays. A note plays two zones of each source at most, each in a layer of its own
    struct ActiveZone
    {
        bool IsOn() const { return m_iZone != -1; }
        bool IsLive() const { return IsOn() && !m_bKilled; }
        // The pitch of its recording. The hint is the zone's own, since other voices read the curve, too
        float PitchAt(const Envelope& curve, float fSeconds) const
        {
            float fSlope;
            return curve.getValueAt(fSeconds, m_iPitchHint, fSlope);
        }

        std::shared_ptr<KAZoneInterface> m_pZone;
        int m_iZone = -1;       // in the source's list; -1: none
        bool m_bKilled = false; // taken by its group, or deleted: it fades out
        float m_fKillGain = 1.0f;
        int m_iRootKey = 60, m_iAnalysisPitch = 60;
        float m_fTune = 0.0f, m_fFineTune = 0.0f; // semitones, of both knobs and of the fine one
        float m_fBeside = 0.0f;                   // semitones from the root key to the recording's own pitch
        float m_fXFade = 1.0f;                    // at the edges of the zone
        int m_iFadeBlocks = 0;                    // of the group; 0: it doesn't fade
        float m_fFade = 1.0f, m_fFadeStep = 0.0f; // at the start of a block, and until its end
        bool m_bWaits = true, m_bStarted = false; // the source's "Wait" holds for it; it has begun to play
        // In the recording
        SourcePlace m_Place;
        double m_dLastPlayed = -1.0; // the note's time in its last block; -1: it hasn't begun
        LoopMode m_eLoop = kLoopNone;
        float m_fStartTime = 0.0f, m_fEndTime = 0.0f; // seconds, of this block
        ValuePair m_Loop;           // seconds: from its end the place jumps back to its start; empty: it doesn't
        float m_fCorrection = 0.0f; // of the pitch, semitones
        mutable int m_iPitchHint = 0;
    };
    static constexpr int kLayers = 2;

    struct SourceSet
    {
        void Add(int iSource)
        {
            m_aIn[iSource] = true;
            if (!m_iCount++)
                m_iFirst = iSource;
        }
        bool m_aIn[kQuasarSources] = {};
        int m_iCount = 0;
        int m_iFirst = -1; // its settings are used where there can be only one
    };
    struct GroupFade // of some sources; a bit for each
    {
        ValuePair Of(int iSource, ValuePair level) const { return m_uSources >> iSource & 1 ? level * m_Level : level; }
        unsigned m_uSources = 0;
        ValuePair m_Level = { 1.0f, 1.0f };
    };
    struct MorphPlace
    {
        ValuePair m_X, m_Y;
    };
    // Sources that are rendered together: one alone, or all that are morphed into each other
    struct SourceGroup
    {
        SourceSet m_Members;
        bool m_bMorphed = false;
        bool m_bBegins = false;  // its sound begins with this block
        bool m_bStereo = false;  // both sides of their sum are there; false: only the left
        bool m_bReverse = false; // recordings are played backwards
        ValuePair m_Level = { 1.0f, 1.0f };
        WeightPair m_Envelope, m_Pitch; // for combining settings
        MorphPlace m_Additive, m_Spectral, m_Formant;
    };

    enum Bus {
        kBusSum, // of the current source; later what goes to "FX Main"
        kBusFilter1,
        kBusFilter2,
        kBusScratch1,
        kBusScratch2,
        kBusFxA, // to D
        kNumBuses = kBusFxA + 4
    };

    // QuasarVoice.cpp
    void stopPlaying();
    // How far a fade to nothing gets in a block
    float killStep() const { return float(kQuasarBlock) / (0.005f * m_fSampleRate); }
    void resetRenderers();
    void leaveCentre();
    void reportControls(); // the next block reports all controls, also those that stand still
    void render(const Context& c, ControlSignalRenderer& renderer, const VoiceSound::Control& control, float* pPoints,
                bool bMultiply) const
    {
        if (renderer.isSettledAt(control.m_fStill))
            FillPoints(pPoints, control.m_fStill);
        else
            renderer.getValues(c.m_Mods, *control.m_pSignal, pPoints, m_bDisplayed, bMultiply);
    }
    void render(const Context& c, int iSource, SourceControl eControl, float* pPoints, bool bMultiply = false)
    {
        render(c, m_aSourceRenderers[iSource][eControl], c.m_Sound.m_aSources[iSource].m_aControls[eControl], pPoints,
               bMultiply);
    }
    void render(const Context& c, VoiceControl eControl, float* pPoints, bool bMultiply = false)
    {
        render(c, m_aRenderers[eControl], c.m_Sound.m_aControls[eControl], pPoints, bMultiply);
    }
    ValuePair render(const Context& c, VoiceControl eControl)
    {
        const float fStill = c.m_Sound.m_aControls[eControl].m_fStill;
        if (m_aRenderers[eControl].isSettledAt(fStill))
            return { fStill, fStill };
        float aPoints[kQuasarBlockPoints];
        render(c, eControl, aPoints);
        return { aPoints[0], aPoints[4] };
    }
    // The weighted mean of a control of all members
    void renderMean(const Context& c, const SourceSet& members, const WeightPair& weights, SourceControl eControl,
                    float* pPoints)
    {
        if (members.m_iCount == 1)
            render(c, members.m_iFirst, eControl, pPoints);
        else
            renderMany(c, members, weights, eControl, pPoints);
    }
    ValuePair renderMean(const Context& c, const SourceSet& members, const WeightPair& weights, SourceControl eControl)
    {
        const int s = members.m_iFirst;
        const float fStill = c.m_Sound.m_aSources[s].m_aControls[eControl].m_fStill;
        if (members.m_iCount == 1 && m_aSourceRenderers[s][eControl].isSettledAt(fStill))
            return { fStill, fStill };
        float aPoints[kQuasarBlockPoints];
        renderMany(c, members, weights, eControl, aPoints);
        return { aPoints[0], aPoints[4] };
    }
    void renderMany(const Context& c, const SourceSet& members, WeightPair weights, SourceControl eControl,
                    float* pPoints);
    float* notePoints(int eProperty) { return m_apModValues[kModNoteProperty] + eProperty * kQuasarBlockPoints; }

    // VoiceNotes.cpp
    void sendNoteOn(const EngineBlock& block);
    void startModulators(const EngineBlock& block, bool bKeepLevels);
    void takeModulators(const EngineBlock& block, bool bKeepLevels);
    void setNoteProperties(const EngineBlock& block);
    bool needsStereo(QuasarPresetInterface& preset) const;

    // VoiceZones.cpp
    void activateZones(const EngineBlock& block, bool bRelease);
    void fillZone(const EngineBlock& block, ActiveZone& active, int iSource, int iZone,
                  std::shared_ptr<KAZoneInterface> pZone, int iKey, bool bRelease);
    void clearZone(ActiveZone& zone);
    void followZones(QuasarPresetInterface& preset);
    void advanceZoneFades(int iSource);
    template <class F> void forLiveZones(F&& call) const;

    // VoiceModulation.cpp
    void stepControllers(const Context& c);
    void advanceModulators(const Context& c);
    void computePitch(const Context& c);
    void followModulators(const Context& c);
    void followBus(const Context& c, int iTap, int iBus) // iTap: sources A to D, then the main filters
    {
        if (c.m_Sound.m_aFollowers[iTap])
            runFollowers(c, iTap, iBus);
    }
    void runFollowers(const Context& c, int iTap, int iBus);

    // VoiceSources.cpp
    void processSources(const EngineBlock& block, float* pScratch);
    void processAlone(const Context& c, int iSource, ValuePair level);
    bool isAtRest(const Context& c, int iSource); // a plain source whose controls have arrived
    void processPlain(const Context& c, int iSource, float fLevel);
    void processMorphed(const Context& c, const SourceSet& members, ValuePair level);
    GroupFade followMorph(const Context& c);
    bool isMorphHeard(const Context& c, unsigned uMorphed) const;
    WeightPair morphWeights(const Context& c, const MorphPlace& place, bool bCurved) const;
    void processGroup(const Context& c, SourceGroup& group);
    bool prepareSources(const Context& c, SourceGroup& group); // false: they wait
    void finishSources(const Context& c, const SourceGroup& group);
    void routeSum(const VoiceSound::Source& source, ValuePair send); // send: share for the second place
    void routeSum(int iRouting, ValuePair first, ValuePair second);

    // AnalogElement.cpp
    void processAnalog(const Context& c, const SourceGroup& group);
    float sourceNote(const ActiveZone& zone, int iKeyTrack, int iPoint, float fTune) const;
    ValuePair killGain(int iSource) const;
    ValuePair switchGain(const Context& c, int iSource, SourceElement eElement) const;
    void mixElement(const SourceSet& members, WeightPair weights, ValuePair gain, bool bStereo);

    // Adds kBusScratch1, which an element has filled, with the volume, pan and fades of a source's zone. level: of the
    // element. bAlone: no other source has the element. fade: besides the others
    void mixZone(const Context& c, const SourceGroup& group, SourceElement eElement, const ActiveZone& zone,
                 bool bAlone, const SourceSet& members, const WeightPair& weights, ValuePair level,
                 ValuePair fade = { 1.0f, 1.0f });

    // FormantElement.cpp
    void processFormants(const Context& c, const SourceGroup& group);
    // The formant filters for the sources of a layer. Null: there are none in this block
    FormantVoice* formants(int iLayer) { return m_aHasFormants[iLayer] ? &m_aFormants[iLayer] : nullptr; }

    // AdditiveElement.cpp
    void processAdditive(const Context& c, const SourceGroup& group);
    SourceSet additiveMembers(const Context& c, const SourceGroup& group) const; // a recording leads, if there is one
    int readPartials(const Context& c, const SourceSet& members, int iLayer, AdditiveSettings& settings) const;
    float additivePitch(const Context& c, const SourceGroup& group, const SourceSet& members, int iMaster,
                        int iLayer) const;

    // SpectralElement.cpp
    void processSpectral(const Context& c, const SourceGroup& group);
    void spectralPitches(const Context& c, const SourceGroup& group, const SourceSet& members, int iMaster, int iLayer,
                         SpectralSettings& settings) const;
    void startSpectral(const Context& c, int iLayer);
    void stopSpectral(int iFirstLayer = 0);

    // GranularElement.cpp
    void processGranular(const Context& c, const SourceGroup& group);
    void playGranular(const Context& c, const SourceGroup& group, const SourceSet& members, bool bSampler,
                      ValuePair fade);
    void playSample(const Context& c, const SourceGroup& group, int iLayer, int iSource, ValuePair level,
                    const float* pVolume, const AudioFile& file, float* pLeft, float* pRight);

    // VoiceRecordings.cpp
    int firstWithZone(const SourceSet& members) const;
    // Answers the level of an element. With a single source, pVolume gets its volume. With several, pVolume is 1, and
    // volume and level of each source go into its weight
    ValuePair weighByVolume(const Context& c, const SourceSet& members, SourceControl eVolume, WeightPair& weights,
                            float* pVolume);
    bool isOver(const Context& c, int iLayer, int iSource, float fSeconds) const; // the recording has ended
    SourceMotion readMotion(const Context& c, const SourceGroup& group);
    void advanceRecordings(const Context& c, const SourceGroup& group, SourceMotion motion, int iLayer);
    float playPlace(int iLayer, int iSource) const; // 0 to 1, of the recording
    void stepPlayheads(const SourceGroup& group);
    void computeRecordingPitch(const Context& c, const SourceGroup& group);
    float ownTune(int iLayer, const ActiveZone& zone) const { return zone.m_fFineTune - m_aLayerFineTune[iLayer]; }
    void recordingHz(int iLayer, const ActiveZone& zone, float* pHz) const;

    // VoiceFilters.cpp
    void resetFilters();
    void filterSources(const Context& c, const SourceGroup& group);
    static void runMainFilter(const EngineBlock& block, QuasarVoice* const* ppVoices, int iVoices, int iFilter);

    // VoiceOutput.cpp
    void beforeFilter1(const Context& c);
    void beforeFilter2(const Context& c);
    void sendFilters(const Context& c);
    void addOutput(const EngineBlock& block, const float* pLeftPoints, const float* pRightPoints);
    void meter(const Context& c, int iMeter, int iBus); // for the editor
    float* Left(int iBus) { return m_pScratch + 2 * m_aPlaces[iBus] * kQuasarBlock; }
    float* Right(int iBus) { return Left(iBus) + kQuasarBlock; }
    void clear(int iBus);
    void mix(int iFrom, int iTo, ValuePair gain) // iFrom is gone if it is taken whole
    {
        if (gain == ValuePair{ 0.0f, 0.0f })
            return;
        const bool bFirst = !isFilled(iTo);
        m_uFilled |= 1u << iTo;
        if (bFirst && gain == ValuePair{ 1.0f, 1.0f })
            std::swap(m_aPlaces[iFrom], m_aPlaces[iTo]);
        else
            mixFrames(iFrom, iTo, gain, bFirst);
    }
    void mixFrames(int iFrom, int iTo, ValuePair gain, bool bFirst);
    bool isFilled(int iBus) const { return m_uFilled >> iBus & 1; } // false: it may hold anything

    VoiceShared& m_Shared;
    QuasarAudio* m_pAudio = nullptr;
    float m_fSampleRate;

    // The note
    enum Stage { kIdle, kKilled, kReleased, kPedal, kKeyDown }; // killed: fading; pedal: only that holds it
    Stage m_eStage = kIdle;
    bool m_bDisplayed = false, m_bLegato = false, m_bGivesWay = false;
    bool m_aTriggered[kQuasarSources] = {}; // the sources that it is for
    int m_iSource = -1, m_iContext = 0, m_iChannel = 0;
    int m_iNote = 0, m_iOriginalKey = 0, m_iVelocity = 0;
    float m_fPitchOffset = 0.0f, m_fPanOffset = 0.0f;
    double m_dTime = 0.0;    // seconds; notes may last for hours
    Glide m_Pitch;           // notes
    Glide m_Fade;            // of a voice that was killed
    float m_fKeyBend = 0.0f; // of this key alone; semitones
    int m_iMasterAdditiveSource = 0;

    ActiveZone m_aZones[kLayers][kQuasarSources];
    int m_iLayers = 0;                            // in use
    KAKeyswitches m_aKeyswitches[kQuasarSources]; // with which zones were chosen, and those for the release will be

    // Modulators
    float m_aModValues[kNumModValues] = {};
    float* m_apModValues[kNumModTypes];      // into m_aModValues
    LinearRamp m_aControllers[7][kBendRows]; // "Ctrl A" to "D", pressure, bend, wheel
    PresetLfo m_aLfos[kQuasarModulators];
    PresetAhdsr m_aAhdsrs[kQuasarModulators];
    PresetMseg m_aMsegs[kQuasarModulators];
    PresetSequencer m_aSequencers[kQuasarModulators];
    std::deque<PresetFollower> m_Followers; // kQuasarModulators; they can't be moved
    float m_aTapLevels[6][kQuasarBlockPoints] = {};
    ControlSignalRenderer m_aSourceRenderers[kQuasarSources][kNumSourceControls], m_aRenderers[kNumVoiceControls];
    unsigned m_aAtRest[kQuasarSources] = {}; // the sound's number when all controls of a plain source had arrived
    LinearRamp m_aPlayheads[kQuasarSources];

    // The players of the elements, each for all four sources. Elements that play zones need one for each layer
    VAVoice m_Analog;
    bool m_aSpectralPlays[kLayers] = {}; // has begun with this note
    SpectralVoice m_aSpectral[kLayers];
    LegacySpectralVoice m_aLegacySpectral[kLayers];
    GranularVoice m_aGranular[kLayers];
    AdditiveVoice m_aAdditive[kLayers];
    FormantVoice m_aFormants[kLayers];
    bool m_aHasFormants[kLayers] = {}; // for the current sources

    SourceFilters m_aSourceFilters[kQuasarSources];
    MMFilter m_aMainFilters[2];
    bool m_aFilterRings[2] = {}; // it still sounds when nothing comes in

    // This block
    float* m_pScratch = nullptr;
    uint8_t m_aPlaces[kNumBuses];                                             // of the buses in m_pScratch
    unsigned m_uFilled = 0;                                                   // a bit for each bus with sound in it
    float m_aTune[kQuasarBlockPoints];                                        // of all sources, semitones
    float m_aKey[kQuasarBlockPoints], m_aBentKey[kQuasarBlockPoints];         // notes, without and with bends
    float m_aSourceLevels[kQuasarSources][kQuasarBlockPoints];                // volume controls
    float m_aSourcePan[kQuasarBlockPoints];                                   // of the current source
    float m_aFineTune[kQuasarBlockPoints], m_aCoarseTune[kQuasarBlockPoints]; // 0 to 1, of the current source
    ValuePair m_SerialMix;
    // For elements that play recordings
    float m_aLayerNotes[kLayers][kQuasarBlockPoints], m_aLayerHz[kLayers][kQuasarBlockPoints];
    float m_aLayerFineTune[kLayers] = {}; // the fine tuning in m_aLayerHz; other sources of a morph have their own
    float m_fHarmonicsTune = 0.0f;        // semitones: undoes the first recording's tuning, for harmonics
    float m_aPitchOffsets[kLayers][kQuasarBlockPoints];               // semitones, as the recording's own pitch moves
    float m_aPitchVariation[kQuasarSources][kQuasarBlockPoints] = {}; // how much of that there is
    bool m_bCorrectsPitch = false;
    int m_iFormantSource = -1; // the source whose switches hold; -1: there are no formants in the current source

    // Output. Notes may begin within a block: all their output is then delayed by m_iDelay
    bool m_bMono = false;              // only the left side is there
    bool m_bCentred = false;           // because the right one has been the same since the note began
    int m_iDelay = 0;                  // frames
    float m_aLate[6][2][kQuasarBlock]; // delayed sound for the next block, for each way out
    unsigned m_uLate = 0;              // a bit for each of them that isn't silent
    float m_aPeaks[6] = {};            // squares of the louder channel: main filters, then sources

    // A bit for each source. A source that comes back has to begin anew, and one that is switched off fades out
    static void SetBit(unsigned& uBits, int i, bool b) { uBits = (uBits & ~(1u << i)) | unsigned(b) << i; }
    unsigned m_uSounds = 0, m_uSounded = 0; // in this block and in the last one
    unsigned m_uMorphed = 0;                // in this block
    MorphWay m_Morph;                       // the way in which they are
    unsigned m_uMorphReturns = 0;           // sources that fade in with the next block
    unsigned m_uFiltered = 0;               // filters were on when the source last played
};
}
