#include "analysis/stretch/MappedSource.h"
#include "analysis/stretch/AudioDataProvider.h"
#include "analysis/stretch/SourceReading.h"
#include "dsp/oscillators/SineShape.h"
#include "platform/Convert.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// A rest counts as a range that plays the silence far before the source's start
static constexpr int64_t kFar = int64_t(1) << 40;
static constexpr tMarkerRange kRest = { -2 * kFar, 2 * kFar, -kFar, 2 * kFar };
static bool IsRest(tMarkerRange const& range) { return range.SamePositions(kRest); }

int64_t CMappedSource::FadeLength() const { return ToInt64(0.002 * m_pSource->samplerate()); }

void CMappedSource::Reset(bool bBehindRest)
{
    m_Pieces.clear();
    m_Pieces.push_back({ 0, 0 }); // reaches back without end
    m_uFixed = 1;
    m_Playing = m_Last = bBehindRest ? kRest : tMarkerRange{};
    m_iShift = 0;
}

tMarkerRange CMappedSource::RangeAt(double dPosition) const
{
    const tMarkerRange range = m_pMap->PlayedAt(dPosition);
    return range.IsVoid() ? kRest : range;
}

// From iPosition on, range plays instead of m_Last, which ends there, or the map has changed
void CMappedSource::Add(tMarkerRange const& range, int64_t iPosition)
{
    const int64_t iOld = std::llround(m_Last.OriginalPosForWarpPos(double(iPosition)));
    const int64_t iNew = std::llround(range.OriginalPosForWarpPos(double(iPosition)));
    const bool bGoesOn = iPosition == m_Last.WarpEnd() ? iOld == iNew : range.SamePlace(m_Last, double(iPosition));
    const int64_t iBegin = iOld + m_Pieces.back().m_iShift;
    if (!m_Last.IsVoid() && !bGoesOn)
        m_Pieces.push_back({ iBegin, iBegin - iNew });
    m_Last = range;
}

// Asks the map anew for all that comes between the present range and dPosition, and answers the range there
tMarkerRange CMappedSource::Follow(double dPosition)
{
    while (m_Pieces.size() > m_uFixed)
        m_Pieces.erase(&m_Pieces.back());
    m_Last = m_Playing;
    while (!m_Last.IsVoid() && dPosition >= double(m_Last.WarpEnd()))
        AddNext();
    const tMarkerRange range = RangeAt(dPosition);
    const bool bBefore = !m_Last.IsVoid() && dPosition < double(m_Last.iWarpPos); // engines start before their position
    if (!bBefore && !range.SamePositions(m_Last)) // the first range, one behind a rest, or the map has changed
        Add(range, IsRest(m_Last) ? range.iWarpPos : ToInt64(dPosition));
    return range;
}

void CMappedSource::MoveTo(int64_t iPosition)
{
    Follow(double(iPosition));
    while (m_Pieces.size() > kMaxFixed)
        m_Pieces.erase(m_Pieces.begin());
    m_uFixed = m_Pieces.size();
    m_Playing = m_Last;
}

tMarkerRange CMappedSource::LookAt(double dPosition)
{
    const tMarkerRange range = Follow(dPosition);
    if (IsRest(range))
        return {};
    m_iShift = m_Pieces.back().m_iShift;
    return range;
}

int64_t CMappedSource::Read(float** ppTo, unsigned uChannels, int64_t iStart, unsigned uFrames)
{
    // A jump just behind the last frame already fades within it
    const int64_t iFrom = ToCut(iStart), iTo = iFrom + int64_t(uFrames) + FadeLength();
    while (!m_Last.IsVoid() && m_Last.WarpEnd() < kFar && !m_Pieces.full() &&
           tMarkerRange::Add(m_Last.OriginalEnd(), m_Pieces.back().m_iShift) < iTo)
        AddNext();
    int64_t iTransient = -1, iAt = 0, iLastOld = -1, iLastNew = -1, iFade = 0;
    for (TPiece const* p = m_Pieces.begin();; ++p) {
        TPiece const* const pNext = p + 1;
        const bool bLast = pNext == m_Pieces.end() || pNext->m_iBegin >= iTo;
        const int64_t iJump = bLast ? uFrames : pNext->m_iBegin - iFrom;
        if (const int64_t iEnd = std::min<int64_t>(iJump, uFrames); iAt < iEnd) {
            float* apTo[kMaxChannels];
            for (unsigned c = 0; c < uChannels; ++c)
                apTo[c] = ppTo[c] + iAt;
            const int64_t iSource = iFrom + iAt - p->m_iShift;
            iTransient = std::max(iTransient, ReadSource(*m_pSource, apTo, uChannels, iSource, unsigned(iEnd - iAt)));
            iAt = iEnd;
        }
        if (bLast)
            return iTransient;
        if (iJump <= 0 || iJump - FadeLength() >= int64_t(uFrames))
            continue;
        const int64_t iOld = pNext->m_iBegin - p->m_iShift, iNew = pNext->m_iBegin - pNext->m_iShift;
        if (iOld != iLastOld || iNew != iLastNew) // very short loops jump again and again
            iFade = LeadIn(uChannels, iOld, iNew);
        iLastOld = iOld;
        iLastNew = iNew;
        FadeAtJump(ppTo, uChannels, uFrames, iJump, iNew, iFade);
    }
}

// The largest second difference. Clicks and attacks have far larger ones than tones, whatever their levels.
float CMappedSource::Roughness(unsigned uChannels, int64_t iFrom, int64_t iTo) const
{
    float aaSound[kMaxChannels][kSmallPiece], *apSound[kMaxChannels], fMost = 0.0f;
    for (unsigned c = 0; c < uChannels; ++c)
        apSound[c] = aaSound[c];
    for (; iFrom < iTo - 2; iFrom += kSmallPiece - 2) {
        const int n = int(std::min<int64_t>(iTo - iFrom, kSmallPiece));
        ReadSource(*m_pSource, apSound, uChannels, iFrom, unsigned(n));
        for (unsigned c = 0; c < uChannels; ++c)
            for (int i = 2; i < n; ++i)
                fMost = std::max(fMost, std::abs(aaSound[c][i - 2] - 2.0f * aaSound[c][i - 1] + aaSound[c][i]));
    }
    return fMost;
}

// How many frames before iNew the fade may contain, where the source jumps there from iOld: up to 2 ms, but no click or
// attack that the map has cut out. Loops from the source's start have none, and so come back as they are.
int64_t CMappedSource::LeadIn(unsigned uChannels, int64_t iOld, int64_t iNew) const
{
    const int64_t iFade = FadeLength(), iAround = 5 * iFade; // long enough for a period of a low voice
    if (iNew < 0)                                            // a rest
        return m_eFades == kAtJumpsAndRests ? std::min(iFade, iOld) : 0;
    const int64_t iMost = std::min({ iFade, iOld, iNew });
    if (iMost <= 0) // also behind a rest, where iOld is negative
        return 0;
    const float fMost =
        2.0f * std::max(Roughness(uChannels, iOld - iAround, iOld), Roughness(uChannels, iNew, iNew + iAround));
    int64_t iLead = 0; // grows in steps, which get smaller at a click
    for (int64_t iStep = kSmallPiece - 2; iStep > 0 && iLead < iMost;) {
        iStep = std::min(iStep, iMost - iLead);
        if (Roughness(uChannels, iNew - iLead - iStep, iNew - iLead + 2) <= fMost)
            iLead += iStep;
        else
            iStep /= 2;
    }
    return iLead;
}

// iJump: the frame of ppTo where the source jumps to iNew. The old sound fades into what the source holds before iNew.
// The fade ends at the jump, so that an attack behind it stays whole.
void CMappedSource::FadeAtJump(float** ppTo, unsigned uChannels, unsigned uFrames, int64_t iJump, int64_t iNew,
                               int64_t iFade) const
{
    const int64_t iTo = std::min<int64_t>(iJump, uFrames);
    float aaNew[kMaxChannels][kSmallPiece], *apNew[kMaxChannels];
    for (unsigned c = 0; c < uChannels; ++c)
        apNew[c] = aaNew[c];
    for (int64_t iAt = std::max<int64_t>(iJump - iFade, 0); iAt < iTo; iAt += kSmallPiece) {
        const int n = int(std::min<int64_t>(iTo - iAt, kSmallPiece));
        ReadSource(*m_pSource, apNew, uChannels, iNew - iJump + iAt, unsigned(n));
        for (unsigned c = 0; c < uChannels; ++c)
            for (int i = 0; i < n; ++i) {
                float& f = ppTo[c][iAt + i];
                f += RaisedCosine(float(iAt - iJump + i) / float(iFade)) * (aaNew[c][i] - f);
            }
    }
}
}
