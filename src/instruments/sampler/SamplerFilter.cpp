/*
 * Filters a sampler voice in place, either with a synth filter that follows a ramp of cutoff
 * values or, for guitars, with a filter that also hears about the note. A note is only stored when
 * it arrives, and the next Process hands it on together with that block's settings. All filters of
 * a voice share one CProcData and one of them runs per block, chosen by the mode and by whether
 * there is a right channel. The first functions let a filter hear about changes that other
 * programs announce.
 */
#include "instruments/sampler/SamplerFilter.h"
#include "dsp/synthfilters/MMFilter.h"
#include "instruments/sampler/GuitarSamplerFilter.h"
#include "platform/Notifications.h"
#include "platform/Preferences.h"
#include <algorithm>
#include <stdexcept>
#include <utility>

inline namespace vxdsp {

void ContentControlledFilter::CreatePrefWrapper()
{
    // Both callbacks hold a bare this, so the registration must not outlast the object; the
    // destructor ends it through DeletePrefWrapper.
    KolxNotificationCenter& center = KolxNotificationCenter::Distributed();
    center.AddObserver(this, "BrambleFilterModelUpdated", nullptr,
                       [this](Notification const&) { NotifyModelChanged(); });
    center.AddObserver(this, "BrambleFilterParameterUpdated", nullptr,
                       [this](Notification const&) { NotifyFilterParamChanged(); });
    m_bListens = true;
}
void ContentControlledFilter::DeletePrefWrapper()
{
    // The destructor comes here for every filter, also for those that never registered; the flag
    // keeps them away from the center and makes a second call do nothing.
    if (m_bListens)
        KolxNotificationCenter::Distributed().RemoveObserver(this);
    m_bListens = false;
}

// The synth filter behind each mode; 0: there is none
static constexpr long kTypes[ISamplerFilter::kGuitar] = { 0,  48, 52, 49, 53, 58, 3,  6,  50, 54, 51, 55, 7,  0, 0,
                                                          56, 13, 15, 16, 0,  0,  21, 57, 24, 25, 0,  0,  60, 59 };

namespace {
class CSamplerFilter2 final : public ISamplerFilter
{
public:
    CSamplerFilter2(long lMaxFrames, double dFs);

    void Reset() override;
    void SetFilterMode(Mode eMode) override;
    void SetNoteInfo(unsigned char a, unsigned char b, unsigned char c, unsigned char d) const override
    {
        // A note that comes in another mode is dropped, so the mode has to be chosen first. Of two
        // notes before the same block only the second counts. The interface makes this method
        // const, hence the mutable m_Note.
        if (m_eMode == kGuitar)
            m_Note = { true, a, b, c, d };
    }
    void SelectBrambleModel(char*) override {} // the sampler has no such filter
    void Process(float* pLeft, long lFrames, float* pRight, double dCutoff, double dSlope, double dResonance,
                 double dDrive, unsigned) override;

private:
    // Declared before the filters because their constructors take it by reference, and so
    // destroyed after them.
    CProcData m_ProcData;
    // A value for each control block; every filter has its own, so that any thread may run it
    std::vector<float> m_vCutoff;
    CMMFilter m_Mono, m_Stereo;
    std::unique_ptr<GuitarSamplerFilter> m_pGuitar;
    struct TNote
    {
        bool m_bNew = false;
        unsigned char a = 0, b = 0, c = 0, d = 0;
    };
    mutable TNote m_Note; // waits for the block that brings its settings
    Mode m_eMode = kFirstMode;
};
} // namespace

static constexpr long kFirstType = 49;

CSamplerFilter2::CSamplerFilter2(long lMaxFrames, double dFs)
    : m_ProcData(lMaxFrames, float(dFs), 1, true), m_vCutoff(size_t(lMaxFrames) + 1),
      m_Mono(m_ProcData, 1, TypeAndMode(kFirstType)), m_Stereo(m_ProcData, 2, TypeAndMode(kFirstType))
{
    // Read once, when the process makes its first filter: a later change of the preference counts
    // only after a restart. A missing key counts as off.
    static const bool s_bExtra = [] {
        bool bExists = false;
        return PrefsGetBool("ExtraFilters", bExists) && bExists;
    }();
    if (s_bExtra)
        m_pGuitar = std::make_unique<GuitarSamplerFilter>(2, m_ProcData);
    // The address is handed over once, for all blocks, so m_vCutoff must never be resized.
    for (CMMFilter* p : { &m_Mono, &m_Stereo })
        p->SetModulation(0, m_vCutoff.data());
    Reset();
}

void CSamplerFilter2::SetFilterMode(Mode eMode)
{
    // Modes 29 and 30 change only m_eMode, which is how kBramble, and kGuitar without m_pGuitar,
    // go on with the previous synth filter. They are sorted out before the lookup because kTypes
    // ends at index 28.
    if (eMode != kGuitar && eMode != kBramble) {
        // Mode 13, for example, has a 0 in the table and leaves everything as it was, m_eMode
        // included.
        if (eMode < kFirstMode || eMode > kGuitar || kTypes[eMode] == 0)
            return;
        m_Mono.SetTypeAndMode(kTypes[eMode]);
        m_Stereo.SetTypeAndMode(kTypes[eMode]);
    }
    m_eMode = eMode;
}

void CSamplerFilter2::Reset()
{
    if (m_eMode == kGuitar && m_pGuitar)
        m_pGuitar->Reset();
    // Both are cleared, as the next block may come with or without a right channel.
    for (CMMFilter* p : { &m_Mono, &m_Stereo }) {
        p->UpdateCurrentFilter();
        p->Reset();
    }
}

void CSamplerFilter2::Process(float* pLeft, long lFrames, float* pRight, double dCutoff, double dSlope,
                              double dResonance, double dDrive, unsigned)
{
    if (lFrames < 1)
        return;
    if (m_eMode == kGuitar && m_pGuitar) {
        float* const apChannels[] = { pLeft, pRight };
        for (unsigned c = 0; c < 2; ++c) {
            m_pGuitar->SetInput(c, apChannels[c]);
            m_pGuitar->SetOutput(c, apChannels[c]);
        }
        m_pGuitar->SetParameter(0, float(dCutoff));
        m_pGuitar->SetParameter(1, float(dDrive));
        m_pGuitar->SetParameter(2, float(dResonance));
        // The note follows the parameters, so that it meets the settings of its own block and not
        // those of the note before. The exchange makes it count once.
        if (std::exchange(m_Note.m_bNew, false))
            m_pGuitar->SetNoteInfo(m_Note.a, m_Note.b, m_Note.c, m_Note.d);
        m_pGuitar->Process(dCutoff, lFrames);
        return;
    }
    // A steady cutoff needs one value for the whole block. A moving one gets the coarsest step
    // that divides the block evenly: 64 frames give 4 values 16 apart, 20 frames give 5 values 4
    // apart, and 30 frames give one value per frame. In that last case lFrames values are written,
    // so lFrames must stay within the lMaxFrames of the constructor.
    const long lStep = dSlope == 0.0 ? lFrames : lFrames % 16 == 0 ? 16 : lFrames % 4 == 0 ? 4 : 1;
    m_ProcData.SetControlRate(lStep);
    m_ProcData.BeginBlock(lFrames);
    for (long i = 0; i * lStep < lFrames; ++i)
        m_vCutoff[i] = float(dCutoff + double(i * lStep) * dSlope);

    CMMFilter& filter = pRight ? m_Stereo : m_Mono;
    filter.SetResonance(float(dResonance));
    filter.SetDrive(float(dDrive));
    float* const apChannels[] = { pLeft, pRight };
    for (long c = 0; c < (pRight ? 2 : 1); ++c) {
        filter.SetInput(c, apChannels[c]);
        filter.SetOutput(c, apChannels[c]);
    }
    filter.Process();
}

ISamplerFilter* ISamplerFilter::CreateSamplerFilter(long lMaxFrames, double dFs, bool& bDone, unsigned uLevels)
{
    if (uLevels == 0)
        throw std::invalid_argument("numProcessLevel == 0?");
    // The caller gets a filter in either case and has to delete it. With bDone false it is made
    // for a single frame.
    bDone = lMaxFrames > 0 && lMaxFrames <= CGen::kMaxFrames;
    return new CSamplerFilter2(bDone ? lMaxFrames : 1, dFs);
}
}
