#include "analysis/noteedit/PliantPitch.h"
#include "analysis/notes/NoteManipulator.h"
#include "analysis/stretch/AudioDataProvider.h"
#include "analysis/stretch/PliantData.h"
#include "analysis/stretch/SourceReading.h"
#include "dsp/CubicInterpolation.h"
#include "dsp/oscillators/SineShape.h"
#include "params/CTRLMenu.h"
#include "params/ScaleControllers.h"
#include "platform/Convert.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr unsigned kMaxGrain = 24000; // an eighth of a second at 192 kHz
static constexpr size_t kOwnMarks = 4096;

CEAPliantPitch::TVoice::TVoice(unsigned uChannels) : m_Sums(uChannels, kMaxGrain + kPiece)
{
    m_vMarks.reserve(kOwnMarks);
}

CEAPliantPitch::CEAPliantPitch(eElasticAudioType eType, unsigned uChannels, unsigned)
    : CEAPropertyCtrl(eType), m_uChannels(uChannels), m_Song(uChannels), m_Held(uChannels), m_vpGrain(uChannels),
      m_vpPlayed(uChannels), m_vpOut(uChannels)
{
    for (unsigned c = 0; c < uChannels; ++c) {
        m_vGrain.emplace_back(kMaxGrain + 8);
        m_vPlayed.emplace_back(kMaxGrain + 8);
        m_vpGrain[c] = m_vGrain[c].data();
        m_vpPlayed[c] = m_vPlayed[c].data();
    }
    m_RealTime.Reset(0);
    m_Song.m_Source.SetMap(&m_RealTime);
    const auto linear = [this](char const* pName, char const* pShort, float fMin, float fMax, long lSteps, float fOff) {
        auto p = std::make_unique<CCTRLLinear>(pName, pShort, "", fMin, fMax, lSteps, this, false, "%f", 0);
        p->m_fSpecialValue = fOff;
        p->m_pSpecialText = "Off";
        return p;
    };
    NewController(linear("Formant Track", "FmtTrk", 0.0f, 2.0f, 200, 1.0f), kFormantTrack, 0.0f);
    NewController(linear("Formant Shift", "FmtSft", -24.0f, 24.0f, 96, 0.0f), kFormantShift, 0.0f);
    NewController(
        std::make_unique<CCTRLMenuToggle>("Formants", "Fmts", this, "Process always", "Keep Unvoiced Formants"),
        kFormants, 0.0f);
    SubClassConstructionFinished();
}

void CEAPliantPitch::OnControlChange(long lIndex)
{
    const float fValue = propertyFloatValueWithCtrlIdx(int(lIndex));
    if (lIndex == kFormantTrack)
        m_fFormantTrack = fValue;
    else if (lIndex == kFormantShift)
        m_fFormantShift = fValue;
    else if (lIndex == kFormants)
        m_bKeepUnvoiced = fValue > 0.0f;
}

void CEAPliantPitch::SetEAPliantDataAndFileToRegionOffset(void* pData, unsigned long long)
{
    auto const* p = static_cast<tEAPliantData*>(pData);
    m_pPitch = nullptr;
    m_pMarks = p && p->vMarks.size() > 2 ? &p->vMarks : nullptr;
}

void CEAPliantPitch::SetEAPitchProvider(EAPitchProvider* pProvider)
{
    m_pPitch = pProvider;
    ForgetMarks();
    if (m_pPitch)
        m_pMarks = nullptr;
}

void CEAPliantPitch::SetAudioDataProvider(CAudioDataProvider* pProvider)
{
    m_Song.m_Source.SetSource(pProvider);
    m_Held.m_Source.SetSource(pProvider);
    ForgetMarks();
}

void CEAPliantPitch::ForgetMarks()
{
    m_Song.m_vMarks.clear();
    m_Held.m_vMarks.clear();
}

void CEAPliantPitch::SetWarpMarkerProvider(WarpMarkerProvider* pProvider)
{
    m_Song.m_Source.SetMap(pProvider ? pProvider : &m_RealTime);
}

void CEAPliantPitch::SetTransposeAndTempo(double dTranspose, float, eElasticPreRenderMode)
{
    m_dTranspose = std::exp2(dTranspose / 12.0);
}

void CEAPliantPitch::SetTransposeAndStretchfactor(double dTranspose, double dFactor, eElasticPreRenderMode eMode)
{
    m_RealTime.SetStretchFactorAtPosition(dFactor, m_Song.m_iPlayed);
    SetTransposeAndTempo(dTranspose, 0.0f, eMode);
}

void CEAPliantPitch::reset()
{
    CEAPropertyCtrl::reset();
    ForgetMarks();
    m_Song.m_iPlayed = 0;
    m_llPreview = -1;
    m_RealTime.Reset(0);
    m_Song.m_fShift = m_fFormantShift;
}

double CEAPliantPitch::RateRatio() const
{
    const double dSource = m_Song.m_Source.Source()->samplerate();
    return dSource > 0.0 && m_dFs > 0.0 ? dSource / m_dFs : 1.0;
}

int CEAPliantPitch::Render(double dPosition, bool bStarts, unsigned uFrames, float** ppOutputs)
{
    const bool bReady = m_Song.m_Source.Source() && (m_pPitch || m_pMarks);
    if (bStarts || !bReady) {
        m_Song.m_Source.Reset(false);
        m_Last = {};
    }
    m_Song.m_iPlayed = ToInt64(dPosition);
    if (!bReady) {
        SilenceChannels(ppOutputs, m_uChannels, uFrames);
        return 0;
    }
    for (unsigned uDone = 0, n; uDone < uFrames; uDone += n) {
        for (unsigned c = 0; c < m_uChannels; ++c)
            m_vpOut[c] = ppOutputs[c] + uDone;
        const double dPlayed = double(m_Song.m_iPlayed);
        m_Song.m_Source.MoveTo(m_Song.m_iPlayed);
        const tMarkerRange range = m_Song.m_Source.LookAt(dPlayed);
        if (range.IsVoid()) { // a rest: behind it the sound begins anew
            n = std::min(uFrames - uDone, m_Song.m_Source.Map()->RestLength(dPlayed));
            SilenceChannels(m_vpOut.data(), m_uChannels, n);
            m_Song.m_iPlayed += n;
            m_Last = {};
            continue;
        }
        if (m_Last.m_Range.IsVoid())
            Begin(range);
        n = unsigned(std::min<int64_t>(range.WarpEnd() - m_Song.m_iPlayed, std::min(uFrames - uDone, kPiece)));
        while (m_Song.m_dNext - Longest() < double(m_Song.m_iPlayed + n))
            PlaceGrain();
        Read(m_Song, m_vpOut.data(), n);
    }
    return 0;
}

void CEAPliantPitch::Read(TVoice& voice, float** ppOutputs, unsigned uFrames) const
{
    voice.m_Sums.Read(ppOutputs, m_uChannels, uFrames);
    voice.m_iPlayed += uFrames;
}

// Starts with the last grain before the present place, because it reaches into the sound
void CEAPliantPitch::Begin(tMarkerRange const& range)
{
    const double dStart = double(m_Song.m_iPlayed), dSource = range.OriginalPosForWarpPos(dStart);
    m_Song.m_Sums.Clear();
    m_Song.m_dNext = dStart + (GrainAt(m_Song, dSource).m_dMark - dSource) / RateRatio();
    while (m_Song.m_dNext > dStart && m_Song.m_dNext > 0.0)
        m_Song.m_dNext -= GrainAt(m_Song, dSource).m_dRise / RateRatio();
}

// Where a range starts at a transient, marks fall where they would if the source played unstretched
double CEAPliantPitch::InStep(tMarkerRange const& range, double dTime)
{
    const double dStart = double(range.iWarpPos), dOriginal = double(range.iOriginalPos);
    TGrain grain = GrainAt(m_Song, dOriginal);
    if (grain.m_dMark < dOriginal)
        grain.m_dMark += grain.m_dFall;
    const double dFirst = dStart + (grain.m_dMark - dOriginal) / RateRatio();
    return dFirst > dTime - 0.5 * grain.m_dFall / RateRatio() ? dFirst : dTime;
}

// The first grain behind a jump is centred where the last one ends, whether there is a mark or not: attacks stay whole,
// and tones go on in phase. It ends at the next mark.
CEAPliantPitch::TGrain CEAPliantPitch::GrainBehindJump(double dSource)
{
    // The last grain's mark, as if the source before the new place had been played
    const double dOld = m_Last.m_dMark + double(m_Last.m_iAhead - m_Song.m_Source.ToCut(0)), dPeriod = m_Last.m_dFall;
    const bool bTones = m_Last.m_bVoiced && GrainAt(m_Song, dSource).m_bVoiced;
    const double dMark = bTones ? dOld + dPeriod * std::round((dSource - dOld) / dPeriod) : dSource;
    const TGrain next = GrainAt(m_Song, dMark);
    const double dToMark = next.m_dMark - dMark;
    return { dMark, dPeriod, dToMark < 0.5 * next.m_dFall ? dToMark + next.m_dFall : dToMark, next.m_bVoiced };
}

void CEAPliantPitch::PlaceGrain()
{
    tMarkerRange range = m_Song.m_Source.LookAt(std::max(m_Song.m_dNext, double(m_Song.m_iPlayed)));
    if (range.IsVoid()) {
        m_Song.m_dNext += 0.01 * m_dFs;
        return;
    }
    m_WarpMarkerChecker.SetAndCheckNewMarker(range, true);
    const int64_t iAhead = m_Song.m_Source.ToCut(0);
    const bool bFirst = m_Last.m_Range.IsVoid(), bJumps = !bFirst && iAhead != m_Last.m_iAhead;
    // False: the range goes on, and at most its speed is new
    const bool bBegins =
        !range.SamePositions(m_Last.m_Range) && m_Song.m_dNext < double(range.iWarpPos) + 2.0 * Longest();
    if (bBegins && !bFirst && !bJumps && range.bStartAtTransient)
        m_Song.m_dNext = InStep(range, m_Song.m_dNext);
    const double dSource = SourceAt(range, m_Song.m_dNext);
    TGrain grain = bJumps ? GrainBehindJump(dSource) : GrainAt(m_Song, dSource);
    // A long period ends at the mark, and far shorter ones follow, as in an "s". At their distance, grains of the long
    // one would lie on top of each other.
    const bool bVowelEnds = !bJumps && !m_Last.m_bJumped && grain.m_dRise > 1.5 * grain.m_dFall;
    if (m_Last.m_bJumped)
        grain.m_dRise = m_Last.m_dFall;
    else if (bVowelEnds && dSource > grain.m_dMark && grain.m_dMark == m_Last.m_dMark)
        grain.m_dRise = grain.m_dFall;
    m_Last = { grain, range, iAhead, bJumps };
    const TSound sound = SoundAt(range, dSource);
    std::vector<double> const& vMarks = Marks(m_Song);
    const double dSpeed = RateRatio() * (grain.m_bVoiced ? sound.m_dPitch : 1.0);
    double dDistance = std::max(grain.m_dFall / dSpeed, 2.0);
    if (bVowelEnds && dSource < grain.m_dMark) { // up to the mark, the long period counts
        const double dToMark = (grain.m_dMark - dSource) / range.StretchFactor(),
                     dPart = std::min(dToMark * dSpeed / grain.m_dRise, 1.0);
        dDistance += dPart * (grain.m_dRise - grain.m_dFall) / dSpeed;
    }
    if (dSource >= std::abs(vMarks.front()) - 0.5 * grain.m_dRise &&
        dSource < std::abs(vMarks.back()) + 0.5 * grain.m_dFall) {
        PutGrain(m_Song, grain, sound);
        if (sound.m_dPitch == 1.0)
            dDistance += BackInStep(range, grain, dDistance);
    }
    m_Song.m_dNext += dDistance;
}

// Behind a jump, and behind sound at another pitch or speed, marks fall up to half a period early or late. While the
// source plays unstretched, they get back in step, slowly where there is a pitch: it changes by 4 cents at most.
double CEAPliantPitch::BackInStep(tMarkerRange const& range, TGrain const& grain, double dDistance) const
{
    if (std::abs(double(range.iOriginalLength) / RateRatio() - double(range.iWarpLength)) >= 1.0)
        return 0.0;
    const double dMost = (grain.m_bVoiced ? 0.0025 : 0.1) * dDistance;
    return std::clamp(range.WarpPosForOriginalPos(grain.m_dMark) - m_Song.m_dNext, -dMost, dMost);
}

double CEAPliantPitch::PartLength() const
{
    return 20.0 * std::max(double(m_Song.m_Source.Source()->samplerate()), 1000.0);
}

// Marks start again in each part of the source, at its first place without a pitch, where it isn't heard. Infinite:
// there is a pitch throughout the part.
double CEAPliantPitch::FirstMark(unsigned uPart) const
{
    if (uPart == 0)
        return 0.0;
    const double dPart = PartLength(), dStart = double(uPart) * dPart;
    const double dEnd = std::min(dStart + dPart, double(m_Song.m_Source.Source()->numFrames()));
    for (double d = dStart; d < dEnd; d += 0.0002 * dPart)
        if (!(m_pPitch->PeriodForFrame(unsigned(d)) > 0.0f))
            return d;
    return INFINITY;
}

// Adds marks up to dSource. They count from the part's first mark, so that a place sounds the same wherever playing
// began; only the latest ones are kept. The provider is asked only while its sound plays: until then it may still learn
// of pitches, and later it may be gone.
void CEAPliantPitch::FollowPitch(TVoice& voice, double dSource) const
{
    CAudioDataProvider const& source = *m_Song.m_Source.Source();
    std::vector<double>& v = voice.m_vMarks;
    const double dPlace = std::clamp(dSource, 0.0, double(source.numFrames())), dPart = PartLength();
    if (v.empty() || dPlace < std::abs(v.front()) || dPlace > std::abs(v.back()) + dPart) {
        const double dLatest = std::max(dPlace - double(kMaxGrain), 0.0); // the place needs marks before it
        unsigned uPart = unsigned(dLatest / dPart);
        while (uPart > 0 && FirstMark(uPart) > dLatest)
            --uPart;
        v.assign(1, FirstMark(uPart));
        voice.m_uNextPart = uPart + 1;
        voice.m_dNextPart = FirstMark(uPart + 1);
    }
    while (v.size() < 3 || std::abs(v.end()[-2]) < dPlace) {
        if (v.size() == kOwnMarks)
            v.erase(v.begin(), v.begin() + kOwnMarks / 2);
        double dMark = NextPeriodMark(*m_pPitch, v.back(), source.numFrames(), float(source.samplerate()));
        if (std::isinf(voice.m_dNextPart) && std::abs(dMark) >= double(voice.m_uNextPart + 1) * dPart)
            voice.m_dNextPart = FirstMark(++voice.m_uNextPart);
        if (std::abs(dMark) >= voice.m_dNextPart) {
            dMark = std::copysign(voice.m_dNextPart, dMark);
            voice.m_dNextPart = FirstMark(++voice.m_uNextPart);
        }
        v.push_back(dMark);
    }
}

CEAPliantPitch::TGrain CEAPliantPitch::GrainAt(TVoice& voice, double dSource) const
{
    if (m_pPitch)
        FollowPitch(voice, dSource);
    std::vector<double> const& v = Marks(voice);
    const auto place = [&](size_t i) { return std::abs(v[i]); };
    const auto next =
        std::lower_bound(v.begin(), v.end(), dSource, [](double dMark, double d) { return std::abs(dMark) < d; });
    size_t i = std::min(size_t(next - v.begin()), v.size() - 1);
    if (i > 0 && dSource - place(i - 1) < place(i) - dSource)
        --i;
    const auto distance = [&](size_t iTo) { // to the next mark
        return std::clamp(place(iTo + 1) - place(iTo), 2.0, 0.5 * double(kMaxGrain));
    };
    return { place(i), distance(i ? i - 1 : 0), distance(std::min(i, v.size() - 2)), v[i] >= 0.0 };
}

// No grain may bring a transient too early, or twice
double CEAPliantPitch::SourceAt(tMarkerRange const& range, double dTime)
{
    double dSource = range.OriginalPosForWarpPos(dTime);
    const double dPeriod = GrainAt(m_Song, dSource).m_dFall;
    const auto within = [&](double dFrames) { return std::min(dFrames * RateRatio(), dPeriod); };
    if (range.bEndAtTransient)
        dSource = std::min(dSource, double(range.OriginalEnd()) - within(double(range.WarpEnd()) - dTime));
    if (range.bStartAtTransient)
        dSource = std::max(dSource, double(range.iOriginalPos) + within(dTime - double(range.iWarpPos)));
    return dSource;
}

CEAPliantPitch::TSound CEAPliantPitch::SoundAt(tMarkerRange const& range, double dSource)
{
    float fOffset = 0.0f, fLevel = 1.0f, fFormant = 0.0f;
    range.ConcretePlianty().FillOffsetBuffer(&fOffset, &fLevel, &fFormant, 1, dSource, 0.0);
    return { m_dTranspose * std::exp2(double(fOffset) / 12.0), FormantOf(m_Song, fOffset, fFormant), fLevel };
}

double CEAPliantPitch::FormantOf(TVoice& voice, float fOffset, float fFormant) const
{
    voice.m_fShift += 0.2f * (m_fFormantShift - voice.m_fShift); // over some grains
    const float fSemitones = m_fFormantTrack * fOffset + voice.m_fShift + fFormant;
    return std::clamp(std::exp2(double(fSemitones) / 12.0), 0.25, 4.0);
}

void CEAPliantPitch::PutGrain(TVoice& voice, TGrain const& grain, TSound const& sound)
{
    const double dTime = voice.m_dNext;
    const double dFormant = grain.m_bVoiced || !m_bKeepUnvoiced ? sound.m_dFormant : 1.0;
    const double dRatio = RateRatio() * dFormant; // source frames for each one that is played
    const int64_t iFrom = ToInt64(std::ceil(dTime - std::min(grain.m_dRise / dRatio, Longest())));
    const int64_t iTo = ToInt64(std::floor(dTime + std::min(grain.m_dFall / dRatio, Longest())));
    const unsigned n = unsigned(std::clamp<int64_t>(iTo - iFrom, 0, kMaxGrain));
    const double dStart = grain.m_dMark + (double(iFrom) - dTime) * dRatio;
    const int64_t iRead = ToInt64(std::floor(dStart)) - 1;
    const unsigned uRead = unsigned(std::min(double(n) * dRatio, double(kMaxGrain))) + 4;
    voice.m_Source.Read(m_vpGrain.data(), m_uChannels, iRead, uRead);

    const float fRise = float(1.0 / grain.m_dRise), fFall = float(1.0 / grain.m_dFall);
    const double dFirst = dStart - double(iRead), dMark = grain.m_dMark - double(iRead);
    for (unsigned c = 0; c < m_uChannels; ++c) {
        float const* const pIn = m_vpGrain[c];
        float* const pOut = m_vpPlayed[c];
        for (int i = 0; i < int(n); ++i) {
            const double dPlace = dFirst + double(i) * dRatio;
            const int k = int(dPlace);
            const float fFromMark = float(dPlace - dMark);
            const float x = std::min(fFromMark < 0.0f ? -fFromMark * fRise : fFromMark * fFall, 1.0f);
            pOut[i] = sound.m_fLevel * RaisedCosine(x) *
                      Lagrange(pIn[k - 1], pIn[k], pIn[k + 1], pIn[k + 2], float(dPlace - double(k)));
        }
    }
    voice.m_Sums.Sum(m_vpPlayed.data(), m_uChannels, n, int(iFrom - voice.m_iPlayed));
}

void CEAPliantPitch::renderPreview(CPliantManipulator* pNotes, float** ppOutputs, int iChannels, int iFrames)
{
    const long long llPosition = pNotes ? pNotes->PreviewPosition() : -1;
    if (llPosition < 0 || !m_Song.m_Source.Source() || !(m_pPitch || m_pMarks))
        return;
    if (std::exchange(m_llPreview, llPosition) != llPosition) { // a new note
        m_Held.m_Sums.Clear();
        m_Held.m_dNext = double(m_Held.m_iPlayed);
        m_Held.m_fShift = m_fFormantShift;
    }
    TGrain grain = GrainAt(m_Held, double(llPosition));
    // Only the period at the position repeats: where a vowel begins or ends, the one beyond the mark has another length
    if (double(llPosition) < grain.m_dMark)
        grain.m_dFall = grain.m_dRise;
    else
        grain.m_dRise = grain.m_dFall;
    const float fTranspose = pNotes->PreviewTranspose();
    const double dPitch = std::exp2(double(fTranspose) / 12.0);
    float fOffset, fLevel, fFormant = 0.0f;
    pNotes->FillOffsetBuffer(&fOffset, &fLevel, &fFormant, 1, double(llPosition), 0.0);
    for (int iDone = 0, n; iDone < iFrames; iDone += n) {
        n = std::min(iFrames - iDone, int(kPiece));
        for (double& dNext = m_Held.m_dNext; dNext - Longest() < double(m_Held.m_iPlayed + n);
             dNext += grain.m_dFall / (RateRatio() * dPitch))
            PutGrain(m_Held, grain, { 1.0, FormantOf(m_Held, fTranspose, fFormant), 1.0f });
        for (unsigned c = 0; c < m_uChannels; ++c) // the host may take fewer channels
            m_vpOut[c] = int(c) < iChannels ? ppOutputs[c] + iDone : m_vpPlayed[c];
        Read(m_Held, m_vpOut.data(), unsigned(n));
    }
}
}
