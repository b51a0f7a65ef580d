/*
 * Holds a value for each entry of the parameter table and answers from it the questions an engine
 * asks. The constructor loads the table; tests then change single entries with Set. Getters for a
 * numbered source, filter or modulator add its index to the id of the first one's parameter, and
 * Find turns that id into a slot of m_vParams. Zones, the arpeggio and the envelopes aren't in the
 * table and are members instead. Most results are pointers into the preset, so it has to outlive
 * whatever uses them.
 */
#pragma once
#include "quasar/EmptyPreset.h"
#include "quasar/audio/signals/ControlSignal.h"
#include "quasar/audio/signals/Envelope.h"
#include "quasar/audio/sources/SynthWaveform.h"
#include "quasar/audio/zones/KAZoneGroup.h"
#include "quasar/audio/zones/KAZoneInterface.h"
#include "quasar/preset/parameters/ParameterTable.h"
#include <cmath>

using namespace QuasarParams;

// A zone for all keys
struct StandInZone : KAZoneInterface
{
    int getRootKey() const override { return 60; }
    int getLoKey() const override { return m_iLoKey; }
    int getHiKey() const override { return m_iHiKey; }
    int getLoVel() const override { return 0; }
    int getHiVel() const override { return 127; }
    int getFadeLeft() const override { return 0; }
    int getFadeRight() const override { return 0; }
    int getFadeTop() const override { return 0; }
    int getFadeBottom() const override { return 0; }
    int getFadeMode() const override { return 0; }
    float getVolume() const override { return 0.63f; }
    float getFineTune() const override { return 0.5f; }
    float getCoarseTune() const override { return 0.5f; }
    float getPan() const override { return 0.5f; }
    int getLoopMode() const override { return m_eLoop; }
    // Returns a reference, so the group has to be a member: a temporary would be gone before the
    // caller used it. The fallback is the same group.
    std::shared_ptr<KAZoneGroup> const& getGroup() const override { return m_pGroup; }
    std::shared_ptr<KAZoneGroup> const& getFallbackGroup() const override { return m_pGroup; }
    // Both bounds belong to the range and the velocity is ignored. With 0 and 127 all MIDI notes
    // match, with 60 and 60 only note 60, and with the low key above the high one none.
    bool isInKeyAndVelocityRange(int iKey, int) const override { return iKey >= m_iLoKey && iKey <= m_iHiKey; }

    int m_iLoKey = 0, m_iHiKey = 127;
    LoopMode m_eLoop = kLoopContinuous;
    std::shared_ptr<KAZoneGroup> m_pGroup = std::make_shared<KAZoneGroup>(0);
};

// The sound that a new preset has, without what else a preset does: all parameters at their defaults, a level that
// follows the first envelope, a zone for each source. Set changes a parameter; what a test needs besides, it answers in
// a class derived from this.
class StandInPreset : public EmptyPreset
{
public:
    StandInPreset()
    {
        using namespace QuasarAudioLib2;
        using namespace QuasarSharedLib2;
        // Fills one of two places per parameter, depending on its type: the signal for float and
        // modulated ones, m_iValue for the others, nothing for text. Asking a float parameter for
        // its int value therefore gives 0, not its default.
        for (const ParameterInfoRecord& record : g_parameterInfo.m_aRecords) {
            Param& param = *Find(record.id);
            param.m_Signal.m_iParamID = record.id;
            if (record.type == kParamFloat || record.type == kParamModulated)
                param.m_Signal.m_fValue = record.defaultValue.m_f;
            else if (record.type != kParamText)
                param.m_iValue = record.defaultValue.m_i;
        }
        // Starts at 1, so the first source keeps its default.
        for (int s = 1; s < kQuasarSources; ++s)
            Set(kAOn + s, 0);
        // In a constructor, this virtual call reaches the version in this class, even if a derived
        // test class overrides it.
        ControlSignal& level = *getCSParamValue(kAmp);
        level.setSlotActive(0, true);
        level.setSlotSelector(0, kModAhdsr);
        level.resizeNumModulators();
        // The arpeggio's signals are members outside the table, so the loop above doesn't reach
        // them, and neither does Set.
        m_ArpRate.m_fValue = 21.0f / 31; // sixteenths
        m_ArpLength.m_fValue = 0.5f;
        // Equal temperament around note 69: 57 gives 220 Hz, 69 gives 440 and 81 gives 880. The
        // 129th entry gives note 127 a successor.
        for (int i = 0; i < 129; ++i)
            m_aHz[i] = 440.0f * std::exp2(float(i - 69) / 12.0f);
    }

    // The type of the value picks the place: Set(id, 1) writes the integer, Set(id, 1.0f) the
    // signal, and the getters for the other type don't notice. A double such as 1.0 is ambiguous
    // and doesn't compile.
    void Set(QuasarParamID id, int iValue) { Find(id)->m_iValue = iValue; }
    void Set(QuasarParamID id, float fValue) { Find(id)->m_Signal.m_fValue = fValue; }

    // Points into m_vParams, which nothing here resizes, so the pointer stays valid and shows
    // later calls of Set.
    QuasarAudioLib2::ControlSignal* getCSParamValue(QuasarParamID id) override { return &Find(id)->m_Signal; }
    float getFloatParamValue(QuasarParamID id) override { return Find(id)->m_Signal.m_fValue; }
    int getIntParamValue(QuasarParamID id) override { return Find(id)->m_iValue; }
    int getParamInt(int id, bool) override { return Find(id)->m_iValue; }
    bool getBoolParamValue(QuasarParamID id) override { return Find(id)->m_iValue != 0; }
    float* getNoteFrequencyTable() override { return m_aHz; }
    QuasarAudioLib2::Envelope* getMmpEnvelopes() override { return m_aMaps; }
    bool isPerSourceVoiceMode() override { return getBoolParamValue(kPerSrcVc); }
    bool isSourceOn(int iSource) override { return getBoolParamValue(kAOn + iSource); }
    bool isSourceFilterOn(int iSource, int iFilter) override
    {
        // The ids run through the four sources of one filter before those of the next: source 2 of
        // filter 1 is kAF1On + 2 + 4, six after the first.
        return getBoolParamValue(kAF1On + iSource + 4 * iFilter);
    }
    int getSourceFilterType(int iSource, int iFilter) override
    {
        return getIntParamValue(kAF1Type + iSource + 4 * iFilter);
    }
    int getSourceFilterVersion(int, int) override { return 1; }
    float getPolyPitchBend(int iNote) override { return getFloatParamValue(kPolPB000 + iNote); }
    // Recorded apart from the parameter's own value, which the getters above go on returning.
    void setParamModulatedDisplayValue(int id, float fValue) override { Find(id)->m_fShown = fValue; }

    // The analog element: saws, without tables for unison
    bool isSourceStereo(int iSource) override { return getBoolParamValue(kAStereo + iSource); }
    int getSourceKeyTrack(int iSource) override { return getIntParamValue(kAKeyTrk + iSource); }
    int getSourceEffectRouting(int iSource) override { return getIntParamValue(kSAEfxRot + iSource); }
    int getFilterEffectRouting(int iFilter) override { return getIntParamValue(kF1EfxRot + iFilter); }
    bool isVAOn(int iSource) override { return getBoolParamValue(kAVAOn + iSource); }
    bool isNoiseOn(int iSource) override { return getBoolParamValue(kANsOn + iSource); }
    QuasarAudioLib2::SynthWaveform* getVAWaveform(int) override
    {
        // Built at the first call and shared by all sources and presets, so the pointer stays
        // valid after the preset is gone.
        static QuasarAudioLib2::SynthWaveform saw = [] {
            float aCycle[QuasarAudioLib2::SynthWaveform::kFrameSize];
            // Takes the middle of each step so that the cycle is symmetric and sums to 0. With
            // four samples it would be 0.75, 0.25, -0.25, -0.75.
            for (size_t i = 0; i < std::size(aCycle); ++i)
                aCycle[i] = 1.0f - (2.0f * float(i) + 1.0f) / float(std::size(aCycle));
            QuasarAudioLib2::SynthWaveform wave;
            wave.generate(aCycle);
            return wave;
        }();
        return &saw;
    }

    // Zones
    int getNumZones(int) override { return 1; }
    // Ignores the zone index, as each source has one zone. The source index isn't checked and has
    // to be below kQuasarSources.
    std::shared_ptr<KAZoneInterface> getZone(int iSource, int) override { return m_apZones[iSource]; }
    bool hasMatchingZone(int iSource, int iNote) const override
    {
        // The 100 has no influence, since StandInZone looks only at the key.
        return m_apZones[iSource]->isInKeyAndVelocityRange(iNote, 100);
    }
    // One initializer per source. With more sources than these four, the rest would be null, and
    // hasMatchingZone would dereference them. Tests can narrow a zone's keys through these
    // pointers.
    std::shared_ptr<StandInZone> m_apZones[kQuasarSources] = { std::make_shared<StandInZone>(),
                                                               std::make_shared<StandInZone>(),
                                                               std::make_shared<StandInZone>(),
                                                               std::make_shared<StandInZone>() };

    // Modulators
    QuasarAudioLib2::ControlSignal* getLfoRate(int i) override { return getCSParamValue(kLfo1Rate + i); }
    QuasarAudioLib2::ControlSignal* getLfoDelay(int i) override { return getCSParamValue(kLfo1Delay + i); }
    QuasarAudioLib2::ControlSignal* getLfoAttack(int i) override { return getCSParamValue(kLfo1Attck + i); }
    QuasarAudioLib2::ControlSignal* getLfoPhase(int i) override { return getCSParamValue(kLfo1Phase + i); }
    QuasarAudioLib2::ControlSignal* getAhdsrAttack(int i) override { return getCSParamValue(kAhd1Attck + i); }
    QuasarAudioLib2::ControlSignal* getAhdsrHold(int i) override { return getCSParamValue(kAhd1Hold + i); }
    QuasarAudioLib2::ControlSignal* getAhdsrDecay(int i) override { return getCSParamValue(kAhd1Decay + i); }
    QuasarAudioLib2::ControlSignal* getAhdsrSustain(int i) override { return getCSParamValue(kAhd1Sustn + i); }
    QuasarAudioLib2::ControlSignal* getAhdsrRelease(int i) override { return getCSParamValue(kAhd1Relse + i); }
    // One envelope for all indices, so a change made through one shows in the others.
    QuasarAudioLib2::Envelope* getMsegEnvelope(int) override { return &m_Mseg; }
    QuasarAudioLib2::ControlSignal* getSeqSwing(int i) override { return getCSParamValue(kSeq1Shuff + i); }
    QuasarAudioLib2::ControlSignal* getSeqAttack(int i) override { return getCSParamValue(kSeq1Attck + i); }
    QuasarAudioLib2::ControlSignal* getSeqHold(int i) override { return getCSParamValue(kSeq1Sustn + i); }
    QuasarAudioLib2::ControlSignal* getSeqRelease(int i) override { return getCSParamValue(kSeq1Relse + i); }
    QuasarAudioLib2::ControlSignal* getEnvFollowerGain(int i) override { return getCSParamValue(kEf1Gain + i); }
    QuasarAudioLib2::ControlSignal* getEnvFollowerAttack(int i) override { return getCSParamValue(kEf1Attck + i); }
    QuasarAudioLib2::ControlSignal* getEnvFollowerRelease(int i) override { return getCSParamValue(kEf1Relse + i); }

    // Arpeggiators, all with the settings and the pattern of the first
    QuasarAudioLib2::ControlSignal* getArpPattern(int) override { return getCSParamValue(kArpCur); }
    QuasarAudioLib2::ControlSignal* getArpOctave(int) override { return getCSParamValue(kArpOct); }
    QuasarAudioLib2::ControlSignal* getArpMode(int) override { return getCSParamValue(kArpMode); }
    QuasarAudioLib2::ControlSignal* getArpNoteVelocity(int) override { return getCSParamValue(kArpKVel); }
    QuasarAudioLib2::ControlSignal* getArpSplit(int) override { return getCSParamValue(kArpSplit); }
    QuasarAudioLib2::ControlSignal* getArpLatch(int) override { return getCSParamValue(kArpLatch); }
    bool isArpSynced(int) override { return true; }
    int getArpTrigger(int, int) override { return 1; } // with the note
    int getArpNumSteps(int, int) override { return m_iArpSteps; }
    QuasarAudioLib2::ControlSignal* getArpRate(int, int) override { return &m_ArpRate; }
    QuasarAudioLib2::ControlSignal* getArpSwing(int, int) override { return &m_ArpSwing; }
    QuasarAudioLib2::ControlSignal* getArpLength(int, int) override { return &m_ArpLength; }
    QuasarAudioLib2::ArpStep* getArpStepData(int, int) override { return m_aArpSteps; }
    // May be changed by a test, but not beyond kQuasarSteps, the size of the array below.
    int m_iArpSteps = 4;
    QuasarAudioLib2::ArpStep m_aArpSteps[kQuasarSteps];
    QuasarAudioLib2::ControlSignalCSD m_ArpRate, m_ArpSwing, m_ArpLength;

protected:
    struct Param
    {
        QuasarAudioLib2::ControlSignalCSD m_Signal;
        int m_iValue = 0;
        // Starts at -1, which lets a derived test tell a parameter that was not shown from one
        // shown as 0.
        float m_fShown = -1.0f;
    };
    Param* Find(int id)
    {
        // A negative index means that the table doesn't have the id. All such ids share the spare
        // entry at the end, so a value set for one of them is also read back for the others.
        const int i = QuasarSharedLib2::ParameterIndex(id);
        return &m_vParams[i < 0 ? QuasarSharedLib2::kNumQuasarParams : size_t(i)];
    }

    // The last one stands for those there aren't
    std::vector<Param> m_vParams = std::vector<Param>(QuasarSharedLib2::kNumQuasarParams + 1);
    float m_aHz[129];
    QuasarAudioLib2::Envelope m_aMaps[kQuasarModMaps];
    QuasarAudioLib2::Envelope m_Mseg{ 2 };
};
