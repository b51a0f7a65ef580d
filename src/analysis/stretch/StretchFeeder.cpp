/*
 * Plays a loop slice by slice. Render() has the resampler produce the output, which calls back
 * getData() for source sound in its own time. Whenever the current list is used up, MakeList()
 * fetches the range at that position and lets the subclass split it into pieces, and Play() works
 * through them. m_iPosition, m_uPiece, m_iDone and m_fGain carry the state from one call to the
 * next, so blocks may cut pieces anywhere. New tempo, pitch or direction mostly waits for the next
 * slice.
 */
#include "analysis/stretch/StretchFeeder.h"
#include "analysis/stretch/SourceReading.h"
#include "framework/RuntimeFeatures.h"
#include "params/CTRLMenu.h"
#include "params/NumberText.h"
#include "platform/Collections.h"
#include "platform/Convert.h"
#include "platform/Notifications.h"
#include "platform/Preferences.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

inline namespace vxdsp {

char const kKey_QuillonLoopURLforPreRenderFolder[] = "QuillonLoopURLforPreRenderFolder";
char const kKey_QuillonLoopUsedFiles[] = "QuillonLoopUsedFiles";
char const kKey_QuillonLoopTempoTolerance[] = "QuillonLoopTempoTolerance";

float CStretchFeeder::sfDecayMin = 0.1f, CStretchFeeder::sfDecayMax = 2.0f;

// The user's preference for how copies are made, which takes precedence over what hosts ask for
static eElasticPreRenderMode PreRenderOverride()
{
    static const eElasticPreRenderMode s_eMode = [] {
        static constexpr struct
        {
            long m_lValue;
            eElasticPreRenderMode m_eMode;
            char const* m_pText;
        } kChoices[] = {
            { 167, PreRenderDefaultPriority, "167 PreRenderDefaultPriority" },
            { 193, PreRenderLowPriority, "193 PreRenderLowPriority" },
            { 239, PreRenderHighPriority, "239 PreRenderHighPriority" },
            { 263, PreRenderBackground, "263 PreRenderBackground" },
            { 293, PreRenderSynchronous, "293 PreRenderSynchronous" },
            { 313, PreRenderOff, "313 PreRenderOff" },
        };
        bool bExists = false;
        const long lValue = PrefsGetInt("QuillonLoopHQ", bExists);
        eElasticPreRenderMode eMode = PreRenderUndecided;
        char const* pText = "";
        for (const auto& choice : kChoices)
            if (bExists && choice.m_lValue == lValue) {
                eMode = choice.m_eMode;
                pText = choice.m_pText;
            }
        // A number that isn't in the table is shown too, with an empty text, but overrides
        // nothing, as the mode stays PreRenderUndecided.
        if (bExists && !CRuntimeFeatures::m_bMustSuppressDialogs)
            ShowAlert(AlertLevel::Caution, "QuillonLoopHQ override:", pText, "OK", 10.0);
        return eMode;
    }();
    return s_eMode;
}

CStretchFeeder::CStretchFeeder(eElasticAudioType eType, bool bFollow, unsigned uChannels, unsigned uMaxFrames)
    : CEAPropertyCtrl(eType), m_uChannels(uChannels), m_Resampler(uChannels, uMaxFrames, this),
      m_bFollowsProvider(bFollow), m_vpOut(uChannels), m_vpSecond(uChannels), m_FadeOut(kPiece), m_FadeIn(kPiece)
{
    for (unsigned c = 0; c < uChannels; ++c) {
        // These buffers and the fades hold kPiece frames, so getData() must not play more at once.
        m_vSecond.emplace_back(kPiece);
        m_vpSecond[c] = m_vSecond[c].data();
    }
    // The first instance reads the preference and shows its alert here, rather than in a later
    // SetTranspose().
    PreRenderOverride();
}

void CStretchFeeder::NewDecayController()
{
    static constexpr int kEntries = 50, kHalfSecond = 25;
    auto pDecay = std::make_unique<CCTRLMenu>("Decay", "Decay", "s", long(kEntries), this, 0L, true);
    for (int i = 0; i < kEntries; ++i) { // in equal ratios; 0.02655 is log10(2 s / 0.1 s) / 49
        // Entry 25 would come to 0.461 s and is set to 0.5. The last takes sfDecayMax itself,
        // because OnControlChange() compares with it to switch the decay off.
        const float fSeconds = i == kHalfSecond    ? 0.5f
                               : i == kEntries - 1 ? sfDecayMax
                                                   : sfDecayMin * std::pow(10.0f, float(i) * 0.026551634f);
        char acText[16];
        PrintNumber(acText, sizeof acText, "%1.3f", double(fSeconds));
        pDecay->SetSelectionName(i,
                                 i == kHalfSecond    ? "0.5"
                                 : i == kEntries - 1 ? "inf"
                                                     : acText,
                                 nullptr, nullptr, fSeconds, false);
    }
    pDecay->ClrFlag(CCTRLController::kFlagMenu | CCTRLController::kFlagSwitch);
    NewController(std::move(pDecay), kDecay, sfDecayMax);
}

void CStretchFeeder::OnControlChange(long lIndex)
{
    if (lIndex != kDecay)
        return;
    const double dSeconds = double(propertyFloatValueWithCtrlIdx(kDecay)); // to fall by 20 dB
    // The factor for one frame: exp(-2.3) is about 0.1, or -20 dB, after dSeconds. For 0.5 s at
    // 44100 Hz it is exp(-2.3 / 22050), about 0.9999.
    m_fDecay = dSeconds <= 0.0 || dSeconds >= double(sfDecayMax) ? 1.0f : float(std::exp(-2.3 / (dSeconds * m_dFs)));
}

void CStretchFeeder::SetFileData(FileData* pFile)
{
    if (!pFile || m_bFollowsProvider || !pFile->IsAudioInRAM())
        return;
    // Source and map come first, since SetTranspose() needs the source's rate and the map's total
    // stretch.
    m_Stream.setData(pFile);
    m_LoopMap.setFiledata(pFile, m_dFs);
    m_pSource = &m_Stream;
    m_Resampler.SetWarpMarkerProvider(&m_LoopMap);
    SetTranspose(m_dTranspose, m_eMode);
    reset();
}

void CStretchFeeder::SetSamplerate(double dFs)
{
    m_dFs = dFs;
    // The decay is a factor per frame, so it depends on the rate. The map does as well, so a file
    // is set again, which also resets playback.
    OnControlChange(kDecay);
    if (m_Stream.File())
        SetFileData(m_Stream.File());
    else
        SetTranspose(m_dTranspose, m_eMode);
}

void CStretchFeeder::SetAudioDataProvider(CAudioDataProvider* pProvider)
{
    m_pSource = pProvider;
    SetTranspose(m_dTranspose, m_eMode);
}

void CStretchFeeder::SetTranspose(double dTranspose, eElasticPreRenderMode eMode, bool bSliceBegins)
{
    m_dTranspose = dTranspose;
    m_eMode = PreRenderOverride() != PreRenderUndecided ? PreRenderOverride()
              : eMode == PreRenderUndecided             ? PreRenderDefaultPriority
                                                        : eMode;
    // The values are kept even without a source; SetAudioDataProvider() and SetFileData() apply
    // them later.
    if (!m_pSource)
        return;
    const double dRates = m_pSource->samplerate() > 0.0 && m_dFs > 0.0 ? m_pSource->samplerate() / m_dFs : 1.0;
    // An octave up from a source at 48000 Hz to an output at 44100 Hz gives 2 * 48000 / 44100,
    // about 2.18 source frames for each output frame.
    const double dFactor = std::exp2(dTranspose / 12.0) * dRates;
    // The new factor waits for the next range, so the current one must count as new if its slice
    // is just beginning.
    if (bSliceBegins && dFactor != m_Resampler.Factor())
        m_Resampler.EnterAnew();
    m_Resampler.setResampleFactor(dFactor, false); // from the next slice on
    if (m_Stream.File())
        m_Stream.SetHostStretchFactor(dFactor * m_LoopMap.TotalStretchFactor(), m_eMode);
}

// A change that comes where a slice begins still takes effect in it, though its first frames have been read, or even
// heard: a host's blocks may begin a frame or two beside its beats. True: the slice that is heard begins here.
bool CStretchFeeder::ForgetAhead()
{
    static constexpr int64_t kAhead = 4; // frames that the resampler reads in advance, or by which a host is late
    // Ending the list at the present position makes getData() build a new one, with the new
    // settings.
    if (m_iPosition - m_iListStart <= kAhead)
        m_iListEnd = m_iPosition;
    const double dStart = double(m_Resampler.Range().iWarpPos); // of the slice that is heard
    // For a slice that starts at 1000, an m_dNext of 1003 still counts as its beginning, and the
    // map is asked for the range around 999. At 1005 it is asked for 1004, so the running slice
    // keeps its tempo.
    const bool bBegins = m_dNext > 0.0 && std::abs(m_dNext - dStart) <= double(kAhead);
    m_LoopMap.RangeAt((bBegins ? dStart : m_dNext) - 1.0, m_bReversed); // a new tempo begins behind this range
    return bBegins;
}

void CStretchFeeder::SetTransposeAndTempo(double dTranspose, float fTempo, eElasticPreRenderMode eMode)
{
    // This must precede the change of the map, because it fixes the range behind which the new
    // tempo begins.
    const bool bSliceBegins = ForgetAhead();
    m_LoopMap.setTempo(double(std::abs(fTempo)));
    SetTranspose(dTranspose, eMode, bSliceBegins);
}

void CStretchFeeder::SetTransposeAndStretchfactor(double dTranspose, double dFactor, eElasticPreRenderMode eMode)
{
    const bool bSliceBegins = ForgetAhead();
    m_LoopMap.SetStretchFactor(std::abs(dFactor));
    SetTranspose(dTranspose, eMode, bSliceBegins);
}

void CStretchFeeder::reset()
{
    CEAPropertyCtrl::reset();
    // No position from 0 on equals -1, so the next getData() sees a jump and discards the list.
    m_iPosition = -1;
    m_fGain = 1.0f;
    m_bReversed = m_bReverseRequested;
    m_Stream.SetReverseRead(m_bReversed);
    m_LoopMap.Reset();
    m_Resampler.reset();
}

int CStretchFeeder::Render(double dPosition, bool bStarts, unsigned uFrames, float** ppOutputs)
{
    if (bStarts)
        m_LoopMap.Reset(); // after a jump, positions count from the start of the loop again
    if (m_pSource)
        m_Resampler.resample(dPosition, uFrames, ppOutputs, m_bReversed);
    else
        SilenceChannels(ppOutputs, m_uChannels, uFrames);
    return 0;
}

void CStretchFeeder::getData(double dPosition, unsigned uFrames, float** ppTo)
{
    const int64_t iPosition = ToInt64(dPosition);
    if (m_iPosition != iPosition)
        m_iListEnd = m_iPosition = iPosition;
    for (unsigned uDone = 0, n; uDone < uFrames; uDone += n) {
        if (m_iPosition >= m_iListEnd)
            MakeList(m_iPosition, uFrames - uDone);
        for (unsigned c = 0; c < m_uChannels; ++c)
            m_vpOut[c] = ppTo[c] + uDone;
        // No step crosses the end of the list. Pieces that are too long for their slot are cut
        // there, and if they run out before it, silence fills the rest.
        n = unsigned(std::min<int64_t>(std::min(uFrames - uDone, kPiece), m_iListEnd - m_iPosition));
        if (m_uPiece < m_List.size())
            n = Play(m_List[m_uPiece], n);
        else
            SilenceChannels(m_vpOut.data(), m_uChannels, n);
        m_iPosition += n;
    }
}

void CStretchFeeder::MakeList(int64_t iPosition, unsigned uFrames)
{
    static constexpr int64_t kEndless = 1 << 29;
    // The direction changes between lists, never inside one, whose places hold for one direction.
    if (m_bReversed != m_bReverseRequested) {
        m_bReversed = m_bReverseRequested;
        m_Stream.SetReverseRead(m_bReversed);
    }
    m_List.clear();
    m_uPiece = 0;
    m_iDone = 0;
    tMarkerRange range = m_Resampler.PlayedAt(double(iPosition), m_bReversed);
    m_iListStart = iPosition;
    // Holds for a void range, which is silent for just this request, and for an endless one. A
    // real slice sets its own end below.
    m_iListEnd = iPosition + uFrames;
    if (range.IsVoid())
        return;
    if (range.iWarpLength > kEndless || range.OriginalEnd() > kEndless) // this is no slice: it plays as it is
        return m_List.Add(kCopy, int(uFrames), ToInt32(range.OriginalPosForWarpPos(double(iPosition))));
    m_iListEnd = range.WarpEnd();
    m_WarpMarkerChecker.SetAndCheckNewMarker(range, true);
    if (range.IsVoid()) // all of it lies before the source
        return;
    const double dCopy = m_pSource == &m_Stream ? m_Stream.CheckForStretch() : 1.0;
    // Places are scaled to the stream's present copy: with dCopy 1.5, a range from 1000 to 2000 is
    // read from 1500 to 3000.
    const TFeederSlot slot = { int(double(range.iOriginalPos) * dCopy), int(double(range.OriginalEnd()) * dCopy),
                               int(range.iWarpLength), range.bStartAtTransient };
    if (slot.m_bAtTransient)
        m_fGain = 1.0f;
    MakeInstructions(slot, slot.m_bAtTransient ? m_fDecay.Get() : 1.0f, m_List);
    // In the middle of a slice, after a jump, it sounds as if it had played from its start
    for (int iSkip = int(std::max<int64_t>(iPosition - range.iWarpPos, 0)); m_uPiece < m_List.size(); ++m_uPiece) {
        // With 900 frames to skip and pieces of 750 and 250, the first is passed over and the
        // second starts at m_iDone 150. The gain follows in one step what ApplyDecay() does frame
        // by frame: a power for a decay, a share of the rise for 0.
        TFeederInstruction const& piece = m_List[m_uPiece];
        m_iDone = std::min(iSkip, piece.m_iLength);
        if (piece.m_fDecay > 0.0f)
            m_fGain *= std::pow(piece.m_fDecay, float(m_iDone));
        else
            m_fGain += (1.0f - m_fGain) * float(m_iDone) / float(piece.m_iLength);
        iSkip -= m_iDone;
        if (m_iDone < piece.m_iLength)
            break;
        m_iDone = 0;
    }
}

unsigned CStretchFeeder::Play(TFeederInstruction const& piece, unsigned uFrames)
{
    const unsigned n = std::min(uFrames, unsigned(piece.m_iLength - m_iDone));
    switch (piece.m_eType) {
    case kSilence: SilenceChannels(m_vpOut.data(), m_uChannels, n); break;
    case kCopy:
    case kCopyReverse: ReadPlace(m_vpOut.data(), piece.m_iFirst, piece.m_eType == kCopyReverse, n); break;
    case kPhaseVocoder: RenderByPhaseVocoder(m_iPosition, n, m_vpOut.data()); break;
    default: PlayFades(piece, n);
    }
    ApplyDecay(piece, n);
    // Reading, fades and decay all count from the old m_iDone, so it moves on after them.
    m_iDone += int(n);
    if (m_iDone == piece.m_iLength) {
        m_iDone = 0;
        ++m_uPiece;
    }
    return n;
}

void CStretchFeeder::ReadPlace(float** ppTo, int iPlace, bool bBackwards, unsigned uFrames)
{
    // Backwards, iPlace is the end of what is read and not part of it. From 1000, with 100 frames
    // done, the next 50 are read from 850 and reversed, so 899 sounds first.
    const int iStart = bBackwards ? iPlace - m_iDone - int(uFrames) : iPlace + m_iDone;
    ReadSource(*m_pSource, ppTo, m_uChannels, iStart, uFrames);
    if (bBackwards)
        for (unsigned c = 0; c < m_uChannels; ++c)
            Vec::Reverse(ppTo[c], uFrames);
}

void CStretchFeeder::PlayFades(TFeederInstruction const& piece, unsigned uFrames)
{
    const float fStep = 1.0f / float(piece.m_iLength), fFrom = float(m_iDone) * fStep, fShape = piece.m_fShape;
    for (int i = 0; i < int(uFrames); ++i) {
        // Both weights are 0.75 in the middle for a shape of 1, which keeps the power of unrelated
        // sounds nearly even. A greater shape ends the fades early, and max() keeps them from
        // turning negative.
        const float x = fFrom + float(i) * fStep;
        m_FadeOut[i] = piece.m_fGain1 * std::max(1.0f - fShape * x * x, 0.0f);
        m_FadeIn[i] = piece.m_fGain2 * std::max(1.0f - fShape * (1.0f - x) * (1.0f - x), 0.0f);
    }
    const bool bOut = piece.m_eType != kFadeIn, bBoth = piece.m_eType != kFadeOut && bOut;
    ReadPlace(m_vpOut.data(), piece.m_iFirst, piece.m_eType == kCrossfadeReverse2, uFrames);
    for (unsigned c = 0; c < m_uChannels; ++c)
        Vec::Mul(m_vpOut[c], bOut ? m_FadeOut.data() : m_FadeIn.data(), m_vpOut[c], uFrames);
    if (!bBoth)
        return;
    // The second sound needs its own buffer, because the first is already weighted in the output.
    ReadPlace(m_vpSecond.data(), piece.m_iSecond, piece.m_eType == kCrossfadeReverse1, uFrames);
    for (unsigned c = 0; c < m_uChannels; ++c)
        Vec::MulAdd(m_vpSecond[c], m_FadeIn.data(), m_vpOut[c], m_vpOut[c], uFrames);
}

void CStretchFeeder::ApplyDecay(TFeederInstruction const& piece, unsigned uFrames)
{
    if (piece.m_fDecay == 1.0f)
        return;
    // The step is taken from what is left, so a rise cut by blocks stays straight: from 0.5 over
    // 100 frames it is 0.005, and after 40 frames 0.3 / 60, the same.
    const float fFrom = m_fGain, fStep = (1.0f - fFrom) / float(std::max(piece.m_iLength - m_iDone, 1));
    for (unsigned c = 0; c < m_uChannels; ++c) {
        // Each channel starts from the same gain; the last one leaves the value for the next call.
        m_fGain = fFrom;
        for (unsigned i = 0; i < uFrames; ++i) {
            m_vpOut[c][i] *= m_fGain;
            m_fGain = piece.m_fDecay > 0.0f ? m_fGain * piece.m_fDecay : m_fGain + fStep;
        }
    }
}

void TFeederInstruction::Reverse(int iStart, int iEnd)
{
    const auto mirrored = [&](int iPlace, bool bBackwards) { // the other end of the interval
        return iStart + iEnd - (bBackwards ? iPlace : iPlace + m_iLength);
    };
    // Mirroring yields the start of the new interval, but a backwards place is its end, so
    // m_iLength is added. In a slice from 1000 to 2000, 250 frames backwards from 2000 become 250
    // backwards from 1250.
    const int iFirst = mirrored(m_iFirst, m_eType == kCopyReverse || m_eType == kCrossfadeReverse2);
    switch (m_eType) {
    case kCopy:
    case kFadeOut:
    case kFadeIn: m_iFirst = iFirst; break;
    case kCopyReverse: m_iFirst = iFirst + m_iLength; break;
    case kCrossfade:
    case kCrossfadeReverse1:
    case kCrossfadeReverse2: {
        // Turned around in time, a crossfade ends with what it began with. The places swap, and so
        // does the side that reads backwards.
        const int iSecond = mirrored(m_iSecond, m_eType == kCrossfadeReverse1);
        m_iFirst = iSecond + (m_eType == kCrossfadeReverse1 ? m_iLength : 0);
        m_iSecond = iFirst + (m_eType == kCrossfadeReverse2 ? m_iLength : 0);
        m_eType = m_eType == kCrossfadeReverse1   ? kCrossfadeReverse2
                  : m_eType == kCrossfadeReverse2 ? kCrossfadeReverse1
                                                  : kCrossfade;
        break;
    }
    default: break;
    }
}

void CStretchFeeder::SetValueForKey(char const* pKey, void const* pValue)
{
    // Other keys, and numbers outside 1 to 99, change nothing. The limit is shared by all
    // instances.
    const int iValue = IntFromKolxNumber(pValue);
    if (std::strcmp(pKey, kKey_QuillonLoopNumberOfPreRenderedLoops) == 0 && iValue >= 1 && iValue <= 99)
        PreRenderInfo::__iMaxResults = iValue;
}

void const* CStretchFeeder::GetValueForKey(char const* pKey) const
{
    return std::strcmp(pKey, kKey_QuillonLoopNumberOfPreRenderedLoops) == 0
               ? KolxNumberWithInt(PreRenderInfo::__iMaxResults)
               : nullptr;
}
}
