#pragma once
#include <cstdint>
#include <memory>
#include <vector>

inline namespace vxdsp {

class CAudioFileIO;
class CFileRef;
struct CChunkData;

// Tells the pitch period at a place of a sound, in samples. Below 0: a guess where there is no pitch; 0: nothing known.
class EAPitchProvider
{
public:
    virtual ~EAPitchProvider() = default;
    virtual float PeriodForFrame(unsigned uPosition) const = 0; // a sample of the file
};

// One period for each frame of a recording's analysis, as its file keeps them
class CEAPitchChunk final : public EAPitchProvider
{
public:
    static constexpr char const* kName = "pliantP";               // of the chunk in files
    static constexpr unsigned kAutocorrelation = 12, kModel = 13; // versions, by the analysis

    static std::unique_ptr<CEAPitchChunk> Create(bool bModel, unsigned uDates, unsigned uHop);
    static std::unique_ptr<CEAPitchChunk> Create(CChunkData const& chunk); // null when it is none or damaged
    static std::unique_ptr<CEAPitchChunk> CreateFromFile(CFileRef const& file);
    static bool ValidateVersion(CChunkData const& chunk, bool bModel);

    float PeriodForFrame(unsigned uPosition) const override;
    void SetPeriodForIdx(float fPeriod, unsigned uIndex); // an index behind the end means the last one
    unsigned Version() const { return m_bModel ? kModel : kAutocorrelation; }
    unsigned NumDates() const { return unsigned(m_vPeriods.size()); }
    unsigned HopSize() const { return m_uHop; }
    std::vector<float> const& Periods() const { return m_vPeriods; }
    // Periods in equal steps from the start on; uHop: samples from one to the next
    std::vector<float> CreatePitchBuffer(unsigned long& uHop) const;

    void PutDataIntoChunkData(CChunkData& chunk) const; // replaces what it holds; release with delete[]
    bool AddToFile(CAudioFileIO& io) const;

private:
    CEAPitchChunk(bool bModel, unsigned uHop) : m_bModel(bModel), m_uHop(uHop) {}

    bool m_bModel;
    unsigned m_uHop; // samples from frame to frame
    std::vector<float> m_vPeriods;
};
}
