#pragma once
#include <array>
#include <cstddef>

// How long the song's quarter notes were while a sound came in, to find the beats in it
class CTempoMemory
{
public:
    void Clear();
    // From this frame on a quarter note has so many frames. What is lHeld frames old may be forgotten.
    void Set(long lFrame, double dQuarter, long lHeld);

    double Quarters(double dFrame) const; // quarter notes since frame 0
    double Frame(double dQuarters) const; // the way back

    // A frame from which one looks back
    class CPlace
    {
    public:
        CPlace() = default;
        // The music up to here that would last so many frames at this place's tempo: how many more it did last
        double Excess(double dFrames) const;

    private:
        friend CTempoMemory;
        CTempoMemory const* m_pMemory = nullptr;
        double m_dFrame = 0.0, m_dQuarters = 0.0;
        double m_dQuarter = 1.0, m_dSince = 0.0; // frames: its tempo, and for how long that has held
    };
    CPlace At(long lFrame) const; // which the present tempo has reached

private:
    struct TChange
    {
        double m_dFrame = 0.0, m_dQuarters = 0.0;
    };
    TChange const& Change(size_t uAgo) const { return m_aChanges[(m_uNewest - uAgo) % kChanges]; }
    double Convert(double d, double TChange::*pFrom, double TChange::*pTo, double dRatio) const;

    static constexpr size_t kChanges = 4096;
    std::array<TChange, kChanges> m_aChanges{};
    size_t m_uNewest = 0;
    double m_dQuarter = 1.0;
};
