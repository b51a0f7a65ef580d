#pragma once
#include "quasar/audio/signals/Envelope.h"
#include "quasar/Types.h"
#include <algorithm>
#include <atomic>
#include <utility>
#include <vector>

namespace QuasarSharedLib2 {

enum MotionRecordMode : int { kRecordTouch, kRecordTrim };
enum MotionKind : int { kMotionX, kMotionY, kMotionVolume, kNumMotionKinds };
constexpr int kMotionCurves = kNumMotionKinds * kQuasarSources; // MSEGs: kind by kind

struct MotionFrame
{
    float values[kNumMotionKinds][kQuasarSources];
};

// Records how the sources' handles move while notes play. The audio thread writes into memory that was allocated
// before, with the preset's mutex held, and leaves news for the main thread.
//
// Times are seconds at 120 beats a minute, as synchronised curves have them: so motion plays as it was recorded, and
// follows the host's tempo.
struct MotionRecorder
{
    enum State : int { kIdle, kArmed, kRecording, kEnded };
    enum News : unsigned { kBegan = 1, kLonger = 2, kStopped = 4 };
    static constexpr int kFramesPerSecond = 64;

    struct Handle
    {
        bool covers(float fTime) const
        {
            return std::any_of(held.begin(), held.end(),
                               [=](auto const& range) { return range.first <= fTime && fTime <= range.second; });
        }
        void release(float fTime)
        {
            if (const float fFrom = since.exchange(-1.0f); fFrom >= 0.0f)
                held.emplace_back(fFrom, fTime);
        }
        std::atomic<float> since{ -1.0f };         // when it was touched; -1: nobody holds it
        std::vector<std::pair<float, float>> held; // from when to when it was held; main thread
    };

    void trigger() // any thread: a take begins, if the recorder is armed
    {
        noteHeld = true;
        int iState = kArmed;
        if (state.compare_exchange_strong(iState, kRecording))
            news |= kBegan;
    }

    std::atomic<int> state{ kIdle }, triggers{ 0 };
    std::atomic<unsigned> news{ 0 }, controlsMoved{ 0 };
    std::atomic<bool> noteHeld{ false }, heldWhenArmed{ false };
    std::atomic<float> time{ 0.0f }, lastRelease{ 0.0f }; // since the take began

    // With the preset's mutex held
    double seconds = 0.0;
    float beatsPerSecond = 2.0f; // of the recording that plays
    int numFrames = 0;
    std::vector<MotionFrame> frames;
    MotionFrame before; // when it was armed

    Handle handles[2][kQuasarSources]; // position and height; volume

    // For the display. Also with the mutex held
    struct Shape
    {
        bool there = false, flat = true;
        float middle = 0.0f;
    };
    Shape shapes[kMotionCurves];
};

inline float MiddleOf(QuasarAudioLib2::Envelope const& curve)
{
    return curve.getMin(0) + (curve.getMax(0) - curve.getMin(0)) * 0.5f;
}

} // namespace QuasarSharedLib2
