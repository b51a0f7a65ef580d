#pragma once
#include <array>
#include <cstddef>

// How long the song's quarter notes were while a recording was made, to find the beats in it
class CTempoMemory
{
    struct TChange
    {
        long m_lFrame = 0;
        double m_dSong = 0.0; // quarter notes since the recording began
    };

public:
    // A place in the recording, from which one looks back
    class CPlace
    {
    public:
        CPlace() = default;
        // The music up to here that would last so many frames at this place's tempo: how many more it did last
        double Excess(double dFrames) const;

    private:
        friend CTempoMemory;
        CTempoMemory const* m_pMemory = nullptr;
        TChange m_Last;
        double m_dSince = 0.0, m_dQuarter = 1.0; // frames
    };

    void Clear();
    // From this frame on a quarter note has so many frames. The recording holds lHeld frames.
    void Set(long lFrame, double dQuarter, long lHeld);
    CPlace At(long lFrame) const; // which the present tempo has reached

private:
    static constexpr size_t kChanges = 4096;
    std::array<TChange, kChanges> m_aChanges{};
    size_t m_uNewest = 0;
    TChange m_Last;
    double m_dQuarter = 0.0;
};
