#include "quasar/shell/EngineStream.h"
#include <algorithm>

inline namespace vxdsp {

void EngineStream::Reset(bool bReducedRate)
{
    for (int i = 0; i < m_iConverted; ++i) // events that still wait
        m_aEvents[i].sampleOffset = std::max<int64_t>(m_aEvents[i].sampleOffset - m_lHostFrames, 0);
    m_bReduced = bReducedRate;
    m_lHostFrames = m_lEngineFrames = 0;
    m_bNextKnown = false;
    m_iTaken = kQuasarBlock;
    m_iPhase = 0;
    for (int c = 0; c < 2; ++c) {
        std::fill_n(m_aIn[c], kQuasarBlock, 0.0f);
        std::fill_n(m_aOut[c], kQuasarBlock, 0.0f);
        m_aFrom[c] = m_aTo[c] = m_aLastIn[c] = 0.0f;
    }
}

static bool IsNoteOff(QuasarMidiEvent const& event) { return event.status == 0x80; }

// From the host's time line, which jumps, to frames since the reset. Late events come at once.
int64_t EngineStream::StreamFrame(int64_t lTime, int64_t lPosition) const
{
    constexpr uint64_t kFarthest = uint64_t(1) << 48; // so that no sum overflows
    const uint64_t uAhead = uint64_t(std::max(lTime, lPosition)) - uint64_t(lPosition);
    return m_lHostFrames + int64_t(std::min(uAhead, kFarthest));
}

void EngineStream::AddEvent(int64_t lTime, QuasarMidiEvent const& event)
{
    if (m_iEvents == kMaxEvents) {
        const auto lastButNoteOffs = [this](int iEnd) {
            int i = iEnd - 1;
            while (i >= 0 && IsNoteOff(m_aEvents[i]))
                --i;
            return i;
        };
        const int64_t lFrame = StreamFrame(lTime, m_lNextPosition);
        const auto isLater = [&](int i) { return i >= 0 && m_aEvents[i].sampleOffset > lFrame; };
        int i = lastButNoteOffs(m_iConverted);
        if (!isLater(i))
            i = m_iConverted - 1;
        if (!isLater(i))
            i = IsNoteOff(event) ? lastButNoteOffs(m_iEvents) : -1;
        if (i < 0)
            return;
        std::move(m_aEvents + i + 1, m_aEvents + m_iEvents, m_aEvents + i);
        --m_iEvents;
        m_iConverted -= i < m_iConverted;
    }
    m_aEvents[m_iEvents] = event;
    m_aEvents[m_iEvents++].sampleOffset = lTime;
}

void EngineStream::ConvertEvents(THostBlock const& host)
{
    for (; m_iConverted < m_iEvents; ++m_iConverted) {
        QuasarMidiEvent event = m_aEvents[m_iConverted];
        event.sampleOffset = StreamFrame(event.sampleOffset, host.m_lPosition);
        int i = m_iConverted;
        for (; i > 0 && m_aEvents[i - 1].sampleOffset > event.sampleOffset; --i)
            m_aEvents[i] = m_aEvents[i - 1];
        m_aEvents[i] = event;
    }
}

// At the reduced rate the engine's frames stand 4 / 3 host frames apart, and its first is heard 8 / 3 frames late
int64_t EngineStream::EngineFrame(int64_t lHostFrame) const
{
    const int64_t l = lHostFrame + EventLatency(m_bReduced);
    return m_bReduced ? (3 * l - 8) / 4 : l;
}

EngineStream::TMoment EngineStream::MomentAt(THostBlock const& host, double dFrame) const
{
    return { host.m_dSongPosition + dFrame * host.m_dBeatsPerFrame, host.m_bRunning };
}

// Called when the last block is used up. With event latency, everything that belongs to the next one has come by then.
void EngineStream::RenderBlock(THostBlock const& host, Engine& engine)
{
    const int64_t lEnd = m_lEngineFrames + kQuasarBlock;
    int iEvents = 0;
    for (; iEvents < m_iConverted && EngineFrame(m_aEvents[iEvents].sampleOffset) < lEnd; ++iEvents) {
        m_aBlockEvents[iEvents] = m_aEvents[iEvents];
        m_aBlockEvents[iEvents].sampleOffset =
            std::max<int64_t>(EngineFrame(m_aEvents[iEvents].sampleOffset) - m_lEngineFrames, 0);
    }

    // The host was at the block's first frame when the last one began: only there its position is certain
    const auto momentOf = [&](int64_t lEngineFrame) { // when the input came that is heard with this frame
        const double dHeard = m_bReduced ? double(4 * lEngineFrame + 8) / 3.0 : double(lEngineFrame);
        return MomentAt(host, dHeard - double(m_lHostFrames + EventLatency(m_bReduced)));
    };
    const TMoment moment = m_bEventLatency && m_bNextKnown ? m_Next : momentOf(m_lEngineFrames);
    m_Next = momentOf(lEnd);
    m_bNextKnown = true;

    TBlock block = { m_aBlockEvents, iEvents, moment.m_dSongPosition, moment.m_bRunning, {}, m_aOut[0], m_aOut[1] };
    for (int c = 0; c < 2; ++c)
        if (host.m_apInputs[c]) {
            std::copy_n(m_aIn[c], kQuasarBlock, m_aPlayedIn[c]);
            block.m_apInputs[c] = m_aPlayedIn[c];
        }
    std::fill_n(m_aOut[0], kQuasarBlock, 0.0f);
    std::fill_n(m_aOut[1], kQuasarBlock, 0.0f);
    if (engine.RenderBlock(block)) {
        std::move(m_aEvents + iEvents, m_aEvents + m_iEvents, m_aEvents);
        m_iEvents -= iEvents;
        m_iConverted -= iEvents;
    }
    m_lEngineFrames = lEnd;
    m_iTaken = 0;
}

void EngineStream::Process(THostBlock const& host, Engine& engine)
{
    ConvertEvents(host);
    if (m_bReduced)
        ProcessReduced(host, engine);
    for (int iDone = m_bReduced ? host.m_iFrames : 0; iDone < host.m_iFrames;) {
        if (m_iTaken == kQuasarBlock)
            RenderBlock(host, engine);
        const int iFrames = std::min(kQuasarBlock - m_iTaken, host.m_iFrames - iDone);
        for (int c = 0; c < 2; ++c) // the input first: the output may be in the same buffer
            if (host.m_apInputs[c])
                std::copy_n(host.m_apInputs[c] + iDone, iFrames, m_aIn[c] + m_iTaken);
        for (int c = 0; c < 2; ++c)
            if (host.m_apOutputs[c])
                std::copy_n(m_aOut[c] + m_iTaken, iFrames, host.m_apOutputs[c] + iDone);
        m_iTaken += iFrames;
        iDone += iFrames;
    }
    m_lHostFrames += host.m_iFrames;
    m_lNextPosition = host.m_lPosition + host.m_iFrames;
}

// Four frames of the host for three of the engine, with linear interpolation
void EngineStream::ProcessReduced(THostBlock const& host, Engine& engine)
{
    for (int i = 0; i < host.m_iFrames; ++i) {
        float aIn[2];
        for (int c = 0; c < 2; ++c)
            aIn[c] = host.m_apInputs[c] ? host.m_apInputs[c][i] : 0.0f;
        for (int c = 0; c < 2; ++c)
            if (host.m_apOutputs[c])
                host.m_apOutputs[c][i] = m_aFrom[c] + 0.25f * float(m_iPhase) * (m_aTo[c] - m_aFrom[c]);
        m_iPhase += 3;
        if (m_iPhase >= 4) {
            m_iPhase -= 4;
            if (m_iTaken == kQuasarBlock)
                RenderBlock(host, engine);
            for (int c = 0; c < 2; ++c) {
                m_aIn[c][m_iTaken] = aIn[c] + (m_aLastIn[c] - aIn[c]) * float(m_iPhase) / 3.0f;
                m_aFrom[c] = m_aTo[c];
                m_aTo[c] = m_aOut[c][m_iTaken];
            }
            ++m_iTaken;
        }
        std::copy_n(aIn, 2, m_aLastIn);
    }
}
}
