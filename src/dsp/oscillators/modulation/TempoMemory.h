#pragma once
#include <array>
#include <cstddef>

inline namespace vxdsp {

// Remembers how long the song's quarter notes were while a sound came in, to find the beats in that sound
class CTempoMemory
{
public:
    void Clear();
    // From lFrame on a quarter note has dQuarter frames. Changes that are older than lHeld frames may be forgotten.
    void Set(long lFrame, double dQuarter, long lHeld);

    double Quarters(double dFrame) const; // quarter notes since frame 0
    double Frame(double dQuarters) const; // the frame at which so many quarter notes have passed

    // A frame from which callers look back
    class CPlace
    {
    public:
        CPlace() = default;
        // How many frames more than dFrames the music before this place took, if dFrames is its length at this place's
        // tempo
        double Excess(double dFrames) const;

    private:
        friend CTempoMemory;
        CTempoMemory const* m_pMemory = nullptr;
        double m_dFrame = 0.0, m_dQuarters = 0.0;
        double m_dQuarter = 1.0, m_dSince = 0.0; // frames of a quarter note here, frames since the tempo's last change
    };
    CPlace At(long lFrame) const; // lFrame: not before the last change of tempo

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
}
