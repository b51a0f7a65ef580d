/*
 * Turns a filter type and its controls into a concrete model and runs blocks of 64 frames through
 * it, for one filter or many. Jobs enter through processTogether: a new filter is set up first, a
 * changed type is cross-faded by Switch, and other models run alone through Run. Circuit models
 * are held back and computed in groups that can share one call. m_type below 0 means that the
 * models must be built before the next sound, and m_fadeIn that its input has to fade in. Both
 * model slots share the delay memory, which decides how two combs can follow each other.
 */
#include "quasar/audio/filters/MMFilter.h"
#include "quasar/ControlScales.h"
#include "quasar/FilterInfo.h"
#include "quasar/audio/filters/CircuitFilters.h"
#include "quasar/audio/filters/CombFilters.h"
#include "quasar/audio/filters/FreqModFilter.h"
#include "quasar/audio/filters/KACompressorFilter.h"
#include "quasar/audio/filters/KAFilterBiquad.h"
#include "quasar/audio/filters/ShaperFilters.h"
#include <algorithm>
#include <cmath>
#include <cstring>
#include <variant>

namespace QuasarAudioLib2 {

static constexpr int kFrames = 64;

// The models of one type. Two slots take turns, so that the old ones can fade out while the new ones set in.
struct MMFilter::TModels
{
    // Separate objects for left and right, so each channel keeps its own state. The second
    // constructor hands each comb the delay memory of its side.
    template <class T> struct TPair
    {
        TPair() = default;
        explicit TPair(CDelayMemory* memories) : m_left(memories[0]), m_right(memories[1]) {}
        T m_left, m_right;
    };
    struct TSlot
    {
        // emplace destroys the models that were in the slot, so both pointers have to be set anew.
        // They point into the slot itself, which therefore must not be copied or moved.
        template <class T, class... TArgs> void MakePair(TArgs... args)
        {
            auto& pair = m_models.emplace<TPair<T>>(args...);
            m_left = &pair.m_left;
            m_right = &pair.m_right;
        }
        // Both pointers name one object. process2 then gets the model itself as partner, and
        // ForEach has to call it just once.
        template <class T> void MakeOne() // for both channels
        {
            m_left = m_right = &m_models.emplace<T>();
        }
        template <class T> void MakeCircuit()
        {
            MakeOne<T>();
            m_circuit = static_cast<CCircuitFilter*>(m_left);
        }
        template <class F> void ForEach(F&& f)
        {
            f(*m_left);
            if (m_right != m_left)
                f(*m_right);
        }
        void Make(int model, CDelayMemory* memories);
        void Process(float* left, float* right, int n);

        std::variant<TPair<KAFilterBiquad>, TPair<KAFilterBiquadBP>, TPair<KAFilterComb>, TPair<KAFilterCombNeg>,
                     TPair<KAFilterCombDamp>, TPair<KAFilterRingMod>, TPair<KAFilterTube>, TPair<KAFilterMech>,
                     TPair<KAFilterBitRed>, TPair<KAFilterDownsample>, TPair<FreqModFilter>, KACompressorFilter,
                     SVFTFilter, MS20TFilter, OTATFilter, MoogTFilter, SteepFilter, BeeFilter>
            m_models;
        KAFilter *m_left = nullptr, *m_right = nullptr;
        CCircuitFilter* m_circuit = nullptr; // the model, if it can run beside those of other filters
        int m_factor = 1;                    // 2: at twice the sample rate
        bool m_usesMemory = false;
    };
    TSlot& Current() { return m_slots[m_current]; }

    TSlot m_slots[2];
    int m_current = 0;
    CDelayMemory m_memories[2]; // of the combs, left and right
};

void MMFilter::TModels::TSlot::Make(int model, CDelayMemory* memories)
{
    // Only MakeCircuit sets this pointer. Left over from an earlier circuit, it would point to a
    // destroyed model and send Process the wrong way.
    m_circuit = nullptr;
    m_usesMemory = model == kModelComb || model == kModelCombNeg || model == kModelCombDamp;
    switch (model) {
    case kModelBandPass: MakePair<KAFilterBiquadBP>(); break;
    case kModelComb: MakePair<KAFilterComb>(memories); break;
    case kModelCombNeg: MakePair<KAFilterCombNeg>(memories); break;
    case kModelCombDamp: MakePair<KAFilterCombDamp>(memories); break;
    case kModelRingMod: MakePair<KAFilterRingMod>(); break;
    case kModelTube: MakePair<KAFilterTube>(); break;
    case kModelMech: MakePair<KAFilterMech>(); break;
    case kModelBitRed: MakePair<KAFilterBitRed>(); break;
    case kModelDownsample: MakePair<KAFilterDownsample>(); break;
    case kModelFM: MakePair<FreqModFilter>(); break;
    case kModelCompressor: MakeOne<KACompressorFilter>(); break;
    // Old and new numbers of a circuit build the same class; the difference survives only in
    // m_model.
    case kModelStateVarOld:
    case kModelStateVar: MakeCircuit<SVFTFilter>(); break;
    case kModelMS20Old:
    case kModelMS20: MakeCircuit<MS20TFilter>(); break;
    case kModelOTAOld:
    case kModelOTA: MakeCircuit<OTATFilter>(); break;
    case kModelLadderOld:
    case kModelLadder: MakeCircuit<MoogTFilter>(); break;
    case kModelSteep: MakeCircuit<SteepFilter>(); break;
    case kModelBee: MakeCircuit<BeeFilter>(); break;
    default: MakePair<KAFilterBiquad>(); break;
    }
    // A fresh model starts with number 0. SetControls picks the drive scale by this number, so
    // Make has to come before it.
    m_left->m_model = m_right->m_model = model;
}

void MMFilter::TModels::TSlot::Process(float* left, float* right, int n)
{
    if (m_circuit) {
        // A group of one, with the present settings for the whole block. The circuit gets the
        // factor and the plain buffers, so the frames are not doubled here.
        const CCircuitFilter::TJob job = { m_circuit, left, right, &m_circuit->Settings() };
        CCircuitFilter::processTogether(&job, 1, 1, n, m_factor);
        return;
    }
    if (m_factor == 1) {
        if (right)
            m_left->process2(left, right, n, m_right);
        else
            m_left->process(left, n);
        return;
    }
    // Each frame is fed in twice, and each pair of results is averaged: 0.6 goes in as 0.6, 0.6,
    // and results of 0.5 and 0.7 come back as 0.6. The array limits n to kFrames. A null right
    // buffer ends the loops after the left one.
    float aaTwice[2][2 * kFrames];
    float* const apBuffers[2] = { left, right };
    for (int c = 0; c < 2 && apBuffers[c]; ++c)
        for (int i = 0; i < n; ++i)
            aaTwice[c][2 * i] = aaTwice[c][2 * i + 1] = apBuffers[c][i];
    if (right)
        m_left->process2(aaTwice[0], aaTwice[1], 2 * n, m_right);
    else
        m_left->process(aaTwice[0], 2 * n);
    for (int c = 0; c < 2 && apBuffers[c]; ++c)
        for (int i = 0; i < n; ++i)
            apBuffers[c][i] = 0.5f * (aaTwice[c][2 * i] + aaTwice[c][2 * i + 1]);
}

// Older presets have other comb filters
static int ModelOf(int type, int version)
{
    const TFilterInfo& info = getFilterInfo(type);
    // Only modes 0 and 1 of the damped comb are replaced, by the positive-numbered and negative
    // comb models in that order; higher modes keep the damped model.
    if (version <= 0 && info.m_model == kModelCombDamp && info.m_mode < 2)
        return info.m_mode == 0 ? kModelComb : kModelCombNeg;
    return info.m_model;
}

// Works from the settings alone, so it can be asked before any model exists. The list has to agree
// with the models that Make builds through MakeCircuit.
bool MMFilter::canJoinSides(const TMMFilterSettings& settings)
{
    switch (ModelOf(settings.m_type, settings.m_version)) {
    case kModelStateVarOld:
    case kModelMS20Old:
    case kModelOTAOld:
    case kModelLadderOld:
    case kModelLadder:
    case kModelMS20:
    case kModelStateVar:
    case kModelOTA:
    case kModelSteep:
    case kModelBee: return true;
    default: return false;
    }
}

void MMFilter::joinSides()
{
    if (m_type < 0)
        return; // it has heard nothing
    // The compiler picks the way for each kind of model: its own CopyLeftState if there is one,
    // else an assignment within the pair. A single object that offers neither is left as it is.
    std::visit(
        [](auto& models) {
            if constexpr (requires { models.CopyLeftState(); })
                models.CopyLeftState();
            else if constexpr (requires { models.m_right = models.m_left; })
                models.m_right = models.m_left;
        },
        m_models->Current().m_models);
}

// Maps the control of 0 to 1 to what the model expects. At 0.5 the circuits get 2^2 = 4, kModelBee
// about 2.83 and the default group 4.5; at 1 these are 16, 8 and 8. The first group takes the
// control as it is; the biquad, for one, scales it in its own design.
static float DriveOfModel(int model, float drive)
{
    switch (model) {
    case kModelBiquad:
    case kModelRingMod:
    case kModelFM:
    case kModelCombDamp:
    case kModelCompressor: return drive;
    case kModelStateVarOld:
    case kModelMS20Old:
    case kModelOTAOld:
    case kModelLadderOld:
    case kModelLadder:
    case kModelMS20:
    case kModelStateVar:
    case kModelOTA:
    case kModelSteep: return std::exp2(4.0f * drive);
    case kModelBee: return std::exp2(3.0f * drive);
    default: return 7.0f * drive + 1.0f;
    }
}

MMFilter::MMFilter(float fs) : m_models(std::make_unique<TModels>()) { reset(fs); }
MMFilter::~MMFilter() = default;

// The models themselves stay until the next block, where the negative type makes SetType replace
// them. Memory is reserved for twice the rate, because a model may run oversampled.
void MMFilter::reset(float fs)
{
    m_sampleRate = fs;
    m_type = -1;
    m_fadeIn = false;
    for (CDelayMemory& memory : m_models->m_memories)
        memory.Reserve(CDelayMemory::LengthFor(2.0f * fs));
}

// The two flags together make processTogether pass the filter to Run, which applies the fade,
// instead of setting it up for a group at once.
void MMFilter::startWithin()
{
    m_type = -1;
    m_fadeIn = true;
}

void MMFilter::SetType(const TMMFilterSettings& settings, const TControls& controls)
{
    const TFilterInfo& info = getFilterInfo(settings.m_type);
    TModels::TSlot& slot = m_models->Current();
    const int iModel = ModelOf(settings.m_type, settings.m_version);
    // The order matters: the models must exist before anything is set, the rate must be known
    // before the cutoff, and clearHistory comes last so that the sound starts at these controls
    // instead of gliding from the defaults.
    slot.Make(iModel, m_models->m_memories);
    slot.m_factor = settings.m_oversample ? info.m_oversampling : 1;
    m_type = settings.m_type;
    m_oversample = settings.m_oversample;

    // The limit follows the plain rate even when the models run at twice that rate, so
    // oversampling does not shift the highest cutoff.
    m_maxNote = std::max(NoteOfHz(0.5f * m_sampleRate), 0.0f) - 0.01f;
    unsigned uMode = unsigned(info.m_mode);
    // Older presets get the plain notch and peak in place of the matched ones. Their notch also
    // stops at note 132, about 16744 Hz.
    if (iModel == kModelBiquad && settings.m_version <= 0) {
        if (uMode == KAFilterBiquad::kMatchedNotch) {
            uMode = KAFilterBiquad::kNotch;
            m_maxNote = std::min(m_maxNote, 132.0f);
        } else if (uMode == KAFilterBiquad::kMatchedPeak) {
            uMode = KAFilterBiquad::kPeak;
        }
    }
    const float fRate = m_sampleRate * float(slot.m_factor);
    slot.ForEach([&](KAFilter& model) {
        model.setSampleRate(fRate);
        model.setMode(uMode);
    });
    // Controls lie between 0 and 1, so -1 differs from each of them and SetControls sends all
    // three to the new models.
    m_controls = { -1.0f, -1.0f, -1.0f };
    SetControls(controls);
    slot.ForEach([](KAFilter& model) { model.clearHistory(); });
}

void MMFilter::SetControls(TControls controls)
{
    TModels::TSlot& slot = m_models->Current();
    // The limited value is also the one remembered: going from 0.9 to 1 gives 0.8 both times and
    // sends nothing.
    if (!m_oversample && isResonanceLimited(m_type))
        controls.m_resonance = std::min(controls.m_resonance, 0.8f);
    // Setters are called only on a change, because even an equal value can cost a new design; the
    // biquad marks one as pending in each setter.
    if (controls.m_cutoff != m_controls.m_cutoff) {
        const float fNote = std::min(NoteOfControl(controls.m_cutoff), m_maxNote);
        slot.ForEach([=](KAFilter& model) { model.setCutoff(fNote); });
    }
    if (controls.m_resonance != m_controls.m_resonance)
        slot.ForEach([=](KAFilter& model) { model.setResonance(controls.m_resonance); });
    if (controls.m_drive != m_controls.m_drive) {
        const float fDrive = DriveOfModel(slot.m_left->m_model, controls.m_drive);
        slot.ForEach([=](KAFilter& model) { model.setDrive(fDrive); });
    }
    m_controls = controls;
}

// The parts into which a block is divided: one, if the controls stand still
int MMFilter::PartsOf(const TJob& job)
{
    // Point 0 is left out, since a part heads for its end point. Five points of 0.2, 0.5, 0.5,
    // 0.5, 0.5 thus make one part, and the model glides to 0.5 over the block; if the last were
    // 0.6, there would be four parts of 16 frames.
    for (int p = 1; p + 1 < job.m_points; ++p)
        if (job.m_cutoff[p] != job.m_cutoff[p + 1] || job.m_resonance[p] != job.m_resonance[p + 1] ||
            job.m_drive[p] != job.m_drive[p + 1])
            return job.m_points - 1;
    return 1;
}

void MMFilter::Run(const TJob& job)
{
    float* const apBuffers[2] = { job.m_left, job.m_right };
    if (m_type < 0)
        SetType(job.m_settings, Point(job, 0));
    if (m_fadeIn) // the input, so that no echo begins with a click either
        for (int c = 0; c < 2 && apBuffers[c]; ++c)
            for (int i = 0; i < kFrames; ++i)
                apBuffers[c][i] *= float(i) / float(kFrames);
    m_fadeIn = false;

    TModels::TSlot& slot = m_models->Current();
    // IsNew does not look at this flag, so a change of it builds no new models and it has to be
    // passed on in each block.
    if (auto* pPair = std::get_if<TModels::TPair<KAFilterBitRed>>(&slot.m_models))
        pPair->m_left.m_truncate = pPair->m_right.m_truncate = job.m_settings.m_truncate;
    // The 17 points allowed at most give 16 parts of 4 frames, which is the shortest block the
    // biquad accepts.
    const int iParts = PartsOf(job), n = kFrames / iParts;
    for (int p = 0; p < iParts; ++p) {
        SetControls(Point(job, p + 1));
        slot.Process(job.m_left + p * n, job.m_right ? job.m_right + p * n : nullptr, n);
    }
    Guard(job.m_left, job.m_right);
}

// Changes to another type while something sounds: the old models fade out over a block, and the new ones fade in at the
// same time or, where both need the delay memory, in the next block.
void MMFilter::Switch(const TJob& job)
{
    float aaOld[2][kFrames];
    float* const apBuffers[2] = { job.m_left, job.m_right };
    // The old models need the untouched input, because Run overwrites the buffers of the job. They
    // keep their last controls, as those of the job are meant for the new type.
    for (int c = 0; c < 2 && apBuffers[c]; ++c)
        std::copy_n(apBuffers[c], kFrames, aaOld[c]);
    m_models->Current().Process(aaOld[0], job.m_right ? aaOld[1] : nullptr, kFrames);
    Guard(aaOld[0], job.m_right ? aaOld[1] : nullptr);

    // Has to be read before the slots change places, and Guard above has to run before that too,
    // since both act on the current slot.
    const bool bUsesMemory = m_models->Current().m_usesMemory;
    m_type = -1;
    m_fadeIn = true;
    const int iModel = ModelOf(job.m_settings.m_type, job.m_settings.m_version);
    // New combs would write into the delay lines that the old ones have just read. So this block
    // holds only the fading old sound, and the next one builds the combs in the same slot.
    if (bUsesMemory && (iModel == kModelComb || iModel == kModelCombNeg || iModel == kModelCombDamp)) {
        for (int c = 0; c < 2 && apBuffers[c]; ++c)
            std::fill_n(apBuffers[c], kFrames, 0.0f);
    } else {
        // The old models stay in the other slot until a later switch builds over them. With m_type
        // at -1, Run sets up the new ones here.
        m_models->m_current ^= 1;
        Run(job);
    }
    // At frame 16 the old sound still has 0.75 of its level, while the input of the new models has
    // reached 0.25.
    for (int c = 0; c < 2 && apBuffers[c]; ++c)
        for (int i = 0; i < kFrames; ++i)
            apBuffers[c][i] += (1.0f - float(i) / float(kFrames)) * aaOld[c][i];
}

// Clears a filter that has run away or got to NaN, because it would stay there
void MMFilter::Guard(float* left, float* right)
{
    float* const apBuffers[2] = { left, right };
    int iBad = 0;
    // NaN fails each comparison, so the test asks for a good sample and negates the answer. One
    // bad sample silences the whole block on both sides.
    for (int c = 0; c < 2 && apBuffers[c]; ++c)
        for (int i = 0; i < kFrames; ++i)
            iBad |= !(std::abs(apBuffers[c][i]) <= 1000.0f);
    if (!iBad)
        return;
    m_models->Current().ForEach([](KAFilter& model) { model.clearHistory(); });
    for (int c = 0; c < 2 && apBuffers[c]; ++c)
        std::fill_n(apBuffers[c], kFrames, 0.0f);
}

void MMFilter::processTogether(std::span<const TJob> jobs)
{
    constexpr size_t kMost = 64;
    constexpr int kMostParts = 16;
    // The arrays below hold 64 jobs. With 150 jobs the loop handles 64 and 64, and the remaining
    // 22 go on below.
    for (; jobs.size() > kMost; jobs = jobs.subspan(kMost))
        processTogether(jobs.first(kMost));

    // Circuits wait until all that can run together are known
    const TJob* apWaiting[kMost];
    int iWaiting = 0;
    for (const TJob& job : jobs) {
        MMFilter& filter = *job.m_filter;
        // A job with too few or too many points is passed over: its buffers and its filter stay as
        // they were.
        if (job.m_points < 2 || job.m_points > kMostParts + 1)
            continue;
        // Set up here, a new circuit can join a group in its very first block. One that has to
        // fade in is left to Run.
        if (filter.m_type < 0 && !filter.m_fadeIn)
            filter.SetType(job.m_settings, Point(job, 0));
        if (filter.m_type >= 0 && filter.IsNew(job.m_settings))
            filter.Switch(job);
        else if (filter.m_type < 0 || !filter.m_models->Current().m_circuit)
            filter.Run(job);
        else
            apWaiting[iWaiting++] = &job;
    }
    // Each round takes the first waiting job with all that fit it and moves the rest to the front.
    // CanRunWith must hold for a circuit and itself, or the list would never shrink.
    while (iWaiting > 0) {
        CCircuitFilter::TJob aCircuits[kMost];
        CCircuitFilter::TSettings aaParts[kMost][kMostParts];
        const TJob* apRun[kMost];
        bool abCopy[kMost]; // the right side is the same as the left one: most notes play in the centre
        int iRun = 0, iRest = 0, iParts = 1;
        const TModels::TSlot& first = apWaiting[0]->m_filter->m_models->Current();
        for (int i = 0; i < iWaiting; ++i) {
            const TJob* const pJob = apWaiting[i];
            const TModels::TSlot& slot = pJob->m_filter->m_models->Current();
            if (slot.m_factor == first.m_factor && slot.m_circuit->CanRunWith(*first.m_circuit)) {
                // Equal input alone is not enough: the states of both sides must match as well, or
                // the right side would lose its own decay.
                abCopy[iRun] = pJob->m_right && slot.m_circuit->AreSidesAlike() &&
                               std::memcmp(pJob->m_left, pJob->m_right, kFrames * sizeof(float)) == 0;
                aCircuits[iRun] = { slot.m_circuit, pJob->m_left, abCopy[iRun] ? nullptr : pJob->m_right,
                                    aaParts[iRun] };
                apRun[iRun++] = pJob;
                iParts = std::max(iParts, PartsOf(*pJob));
            } else {
                apWaiting[iRest++] = pJob;
            }
        }
        // Settings are stored for each part before anything runs, since SetControls overwrites
        // those in the model.
        for (int i = 0; i < iRun; ++i)
            for (int p = 0; p < iParts; ++p) {
                MMFilter& filter = *apRun[i]->m_filter;
                // The group runs in as many parts as its most divided job needs, and others repeat
                // points. With 3 points in 8 parts, parts 0 to 2 use point 0, parts 3 to 6 point 1
                // and part 7 point 2. The last part thus reaches the last point.
                filter.SetControls(Point(*apRun[i], (p + 1) * (apRun[i]->m_points - 1) / iParts));
                aaParts[i][p] = aCircuits[i].m_filter->Settings();
            }
        CCircuitFilter::processTogether(aCircuits, iRun, iParts, kFrames, first.m_factor);
        for (int i = 0; i < iRun; ++i) {
            // For a copied side the right pointer is null here, so only the left one is checked.
            // The copy comes afterwards and takes over a cleared state and silence too.
            apRun[i]->m_filter->Guard(apRun[i]->m_left, aCircuits[i].m_right);
            if (!abCopy[i])
                continue;
            // Brings the state of the right side up to date; it was not computed and would be a
            // block behind once the sides differ.
            aCircuits[i].m_filter->CopyLeftState();
            std::copy_n(apRun[i]->m_left, kFrames, apRun[i]->m_right);
        }
        iWaiting = iRest;
    }
}

void MMFilter::process(const TMMFilterSettings& settings, float cutoff, float resonance, float drive, float* left,
                       float* right)
{
    // Two equal points make a single part, so a change since the last block is left to the glide
    // of the model.
    const float aCutoff[2] = { cutoff, cutoff }, aResonance[2] = { resonance, resonance }, aDrive[2] = { drive, drive };
    const TJob job = { this, settings, 2, aCutoff, aResonance, aDrive, left, right };
    processTogether({ &job, 1 });
}

void MMFilter::processA(int type, int points, float* cutoff, float* resonance, float* drive, float*, float* left,
                        float* right, bool truncate, bool, bool, int version, bool oversample,
                        MMFilterSaturationType saturation)
{
    // The arrays are used in place and must hold as many values as points says.
    const TJob job = {
        this, { type, truncate, version, oversample, saturation }, points, cutoff, resonance, drive, left, right
    };
    processTogether({ &job, 1 });
}

void MMFilter::processMonoA(int type, int points, float* cutoff, float* resonance, float* drive, float*, float* left,
                            bool truncate, bool, bool, int version, bool oversample, MMFilterSaturationType saturation)
{
    processA(type, points, cutoff, resonance, drive, nullptr, left, nullptr, truncate, false, false, version,
             oversample, saturation);
}

} // namespace QuasarAudioLib2
