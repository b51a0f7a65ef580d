#pragma once
#include "framework/ProcData.h"
#include <cstdint>
#include <memory>
#include <vector>

inline namespace vxdsp {

// The filter of a voice of the host's sampler. Modes, notes and models are chosen between blocks.
class ISamplerFilter
{
public:
    // 1 to 28: the synth filters. The last one stays with kBramble, and with kGuitar unless the preference
    // "ExtraFilters" is set.
    enum Mode : int32_t { kFirstMode = 1, kGuitar = 29, kBramble = 30 };

    virtual ~ISamplerFilter() = default;
    virtual void Reset() = 0;
    virtual void SetFilterMode(Mode eMode) = 0; // a mode that doesn't exist changes nothing
    // What the bytes say depends on the mode: (layer, key) for guitars, (0, string and fret) for basses
    virtual void SetNoteInfo(unsigned char a, unsigned char b, unsigned char c, unsigned char d) const = 0;
    virtual void SelectBrambleModel(char* pName) = 0;
    // In place; pRight may be null. The cutoff moves by dSlope per frame. uLevel: the thread's number.
    virtual void Process(float* pLeft, long lFrames, float* pRight, double dCutoff, double dSlope, double dResonance,
                         double dDrive, unsigned uLevel) = 0;

    // The caller deletes the filter. bDone: false if lMaxFrames is out of range. uLevels: the number of threads; 0
    // throws std::invalid_argument.
    static ISamplerFilter* CreateSamplerFilter(long lMaxFrames, double dFs, bool& bDone, unsigned uLevels);
};

// A filter that knows what was played, and how
class ContentControlledFilter
{
public:
    explicit ContentControlledFilter(unsigned uChannels)
        : m_vpInputs(uChannels), m_vpOutputs(uChannels), m_vpTemp(uChannels)
    {}
    virtual ~ContentControlledFilter() { DeletePrefWrapper(); }
    ContentControlledFilter(const ContentControlledFilter&) = delete;
    ContentControlledFilter& operator=(const ContentControlledFilter&) = delete;

    virtual void SetNoteInfo(unsigned char a, unsigned char b, unsigned char c, unsigned char d) = 0;
    virtual void SetParameter(unsigned uIndex, float fValue) {}
    virtual void SetUp(float fPosition, bool) {} // at the start of a note
    virtual void Reset() = 0;
    virtual void Process(double dControl, long lFrames) = 0;
    virtual bool SelectModel(char const* pName) { return false; }
    virtual void NotifyModelChanged() {}
    virtual void NotifyFilterParamChanged() {}

    unsigned NumChannels() const { return unsigned(m_vpInputs.size()); }
    void SetInput(unsigned uChannel, float* p) { Set(m_vpInputs, uChannel, p); }
    void SetOutput(unsigned uChannel, float* p) { Set(m_vpOutputs, uChannel, p); }
    void SetTempBuffer(unsigned uChannel, float* p) { Set(m_vpTemp, uChannel, p); }
    float* InputForChannel(unsigned u) const { return u < NumChannels() ? m_vpInputs[u] : nullptr; }
    float* OutputForChannel(unsigned u) const { return u < NumChannels() ? m_vpOutputs[u] : nullptr; }
    float* TempBufferForChannel(unsigned u) const { return u < NumChannels() ? m_vpTemp[u] : nullptr; }

protected:
    void CreatePrefWrapper(); // hears from now on when other programs have changed models or parameters
    void DeletePrefWrapper();

private:
    void Set(std::vector<float*>& vp, unsigned uChannel, float* p)
    {
        if (uChannel < vp.size())
            vp[uChannel] = p;
    }
    std::vector<float*> m_vpInputs, m_vpOutputs, m_vpTemp;
    bool m_bListens = false;
};
}
