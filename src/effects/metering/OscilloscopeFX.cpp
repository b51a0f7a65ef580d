/*
 * Writes one input channel into a ring of samples in OnProcess, and turns parts of that ring into
 * points when a display calls GetXYPath. In free-running mode the picture takes what arrived since
 * the last call; in the other modes it takes the stretch between the last two crossings, whose
 * places OnProcess notes while it records. Both sides share the ring, the places and the picture
 * under m_Mutex. The setters for channel and mode only leave a wish, which is taken over later
 * under that lock.
 */
#include "effects/metering/OscilloscopeFX.h"
#include "framework/Smoothing.h"
#include <algorithm>
#include <stdexcept>

inline namespace vxdsp {

COscilloscopeFX::COscilloscopeFX(float fFs, long lChannels, long lMaxFrames, long lMaxPoints)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_lMaxPoints(std::max(lMaxPoints, kPathPoints)),
      m_Ring(size_t(fFs)), m_vPath(size_t(2 * m_lMaxPoints))
{
    if (lChannels < 1)
        throw std::invalid_argument("COscilloscopeFX: more channels required");
    Clear();
}

// Two new crossings are needed before a triggered picture is drawn again, so a stretch can't start
// at one level and end at another after SetTrigger.
void COscilloscopeFX::ForgetTrigger()
{
    m_fPrevious = 0.0f;
    m_lEarlier = m_lLatest = -1;
    m_bTriggered = false;
}
void COscilloscopeFX::Clear()
{
    std::fill(m_Ring.begin(), m_Ring.end(), 0.5f);
    std::fill(m_vPicture.begin(), m_vPicture.end(), 0.5f);
    ForgetTrigger();
    m_lWrite = m_lRead = m_lDrawn = 0;
    m_lChannel = std::clamp(long(m_lWantedChannel), 0L, m_lNumInputs - 1);
}
void COscilloscopeFX::Reset()
{
    const std::lock_guard<std::mutex> lock(m_Mutex);
    Clear();
}

void COscilloscopeFX::SetChannel(long lChannel) { m_lWantedChannel = std::clamp(lChannel, 0L, m_lNumInputs - 1); }
void COscilloscopeFX::SetTrigger(float fLevel)
{
    const std::lock_guard<std::mutex> lock(m_Mutex);
    m_fLevel = fLevel;
    ForgetTrigger();
}
void COscilloscopeFX::SetAveraging(float fMilliseconds) { m_fWeight = SmoothingWeight(fMilliseconds, m_fFs); }
// Clearing m_bFrozen lets the next GetXYPath draw once more before the picture holds. Recording
// goes on meanwhile.
void COscilloscopeFX::SetFreeze(bool bFreeze)
{
    const std::lock_guard<std::mutex> lock(m_Mutex);
    m_bFreeze = bFreeze;
    m_bFrozen = false;
}

long COscilloscopeFX::OnProcess(TProcessInfo* pInfo)
{
    if (const std::unique_lock<std::mutex> lock(m_Mutex, std::try_to_lock); lock.owns_lock()) {
        if (m_lChannel != m_lWantedChannel)
            Clear();
        const float fLevel = m_fLevel, fGain = 0.5f * m_fGain;
        for (long i = 0; i < pInfo->m_lFrames; ++i) {
            const float x = pInfo->m_ppInputs[m_lChannel][i];
            // The level is compared with the sample before the display gain. With level 0.1, the
            // samples 0.05, 0.2, 0.3 give one rising crossing, at 0.2.
            if (m_eMode == kRising ? m_fPrevious <= fLevel && fLevel < x
                                   : m_eMode == kFalling && m_fPrevious >= fLevel && fLevel > x) {
                m_lEarlier = m_lLatest;
                m_lLatest = m_lWrite;
                m_bTriggered = m_lEarlier >= 0;
            }
            m_Ring[m_lWrite] = fGain * x + 0.5f;
            m_lWrite = m_lWrite + 1 < long(m_Ring.size()) ? m_lWrite + 1 : 0;
            m_fPrevious = x;
        }
    }
    Bypass(pInfo, -1);
    return pInfo->m_lFrames;
}

// Interpolates between two neighbours. The place may lie past the end but not below 0: in a ring
// of 48000, place 47999.5 gives the mean of the last and the first sample.
float COscilloscopeFX::At(double dPlace) const
{
    const size_t u = size_t(dPlace) % m_Ring.size(), uNext = (u + 1) % m_Ring.size();
    return m_Ring[u] + float(dPlace - double(size_t(dPlace))) * (m_Ring[uNext] - m_Ring[u]);
}

// Goes on drawing where it stopped; behind the last point it begins again on the left
void COscilloscopeFX::DrawFreeRunning(long lPoints)
{
    const long lNew = Span(m_lRead, m_lWrite), lCount = long(m_fZoom * float(lNew));
    for (long i = 0; i < lCount; ++i) {
        m_vPicture[m_lDrawn] = At(double(m_lRead) + double(i) * double(lNew) / double(lCount));
        m_lDrawn = (m_lDrawn + 1) % std::clamp(lPoints, 1L, kPathPoints);
    }
    // If the zoom leaves less than one point, as 480 new frames at 0.001 do, the frames stay
    // unread and count towards the next call.
    if (lCount > 0)
        m_lRead = m_lWrite;
}

void COscilloscopeFX::DrawTriggered()
{
    if (!m_bTriggered)
        return;
    const float fZoom = std::max(float(m_fZoom), 1e-6f), fWeight = m_fWeight;
    // Crossings 100 frames apart at zoom 2 give 200 points, half a frame apart. A longer stretch
    // is cut off at the right.
    const long lCount = std::min(long(fZoom * float(Span(m_lEarlier, m_lLatest))), kPathPoints);
    for (long i = 0; i < lCount; ++i) {
        float& f = m_vPicture[i];
        f += fWeight * (At(double(m_lEarlier) + double(i) / double(fZoom)) - f);
    }
    std::fill(m_vPicture.begin() + lCount, m_vPicture.end(), 0.5f);
}

long COscilloscopeFX::GetXYPath(long lPoints, float* pX, float* pY)
{
    const std::lock_guard<std::mutex> lock(m_Mutex);
    if (m_eMode != m_eWantedMode) {
        m_eMode = m_eWantedMode;
        Clear();
    }
    if (!(m_bFreeze && m_bFrozen)) {
        if (m_eMode == kFreeRunning)
            DrawFreeRunning(lPoints);
        else
            DrawTriggered();
        m_bFrozen = m_bFreeze;
    }
    for (long i = 0; i < lPoints; ++i) {
        pX[i] = float(i) / float(kPathPoints);
        pY[i] = i < kPathPoints ? m_vPicture[i] : 0.5f;
    }
    return lPoints;
}
float* COscilloscopeFX::GetXYPath(long lPoints)
{
    lPoints = std::clamp(lPoints, 0L, m_lMaxPoints);
    GetXYPath(lPoints, m_vPath.data(), m_vPath.data() + lPoints);
    return m_vPath.data();
}
}
