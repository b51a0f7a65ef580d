#pragma once
#include "platform/AudioChunks.h"
#include <cstdint>
#include <memory>
#include <string_view>
#include <variant>
#include <vector>

inline namespace vxdsp {

class CArchiver;
class CFileRef;
class CUnArchiver;

// Names of the values that notes keep. Floats unless it says otherwise.
inline constexpr char kKey_PN_Transpose[] = "Transpose";                   // semitones
inline constexpr char kKey_PN_StretchByTranspose[] = "StretchByTranspose"; // the same as a factor
inline constexpr char kKey_PN_Vibrato[] = "Vibrato";                       // 0 as recorded, -1 none
inline constexpr char kKey_PN_DriftFront[] = "DriftFront"; // semitones at the start, none from the middle on
inline constexpr char kKey_PN_DriftBack[] = "DriftBack";
inline constexpr char kKey_PN_Volume[] = "Volume"; // dB
inline constexpr char kKey_PN_FormantShift[] = "FormantShift";
inline constexpr char kKey_PN_Slur[] = "Slur";
// Integer: above 0 the note glides into the next one. Neither 0 nor 1: not checked since a neighbour came or went.
inline constexpr char kKey_PN_HasSlur[] = "HasSlur";
inline constexpr char kKey_PN_SlurStart[] = "SlurStart"; // integers: samples
inline constexpr char kKey_PN_SlurTurningPoint[] = "SlurTurningPoint";
inline constexpr char kKey_PN_SlurStop[] = "SlurStop";
inline constexpr char kKey_PN_NonTonal[] = "NonTonal"; // exists if the note has no pitch
inline constexpr char kKey_PN_Score[] = "Score";
inline constexpr char kKey_PN_Confidence[] = "Confidence";
inline constexpr char kKey_PN_Energy[] = "Energy";
extern char const kKey_PN_VibratoStartPosition[]; // the host's, like the two that follow
extern char const kKey_PN_VibratoStopPosition[];
extern char const kKey_PN_Selected[];

// A note found in a recording of one voice, or one value of a frame of its analysis: pitch, confidence or level
class CPliantPitchEvent
{
public:
    enum eEventKinds : int32_t {
        eKindNone = 0,
        eKindNote = 1,
        eKindPitch = 2,      // a frame's pitch in semitones, 69 is the reference; 0: none
        eKindConfidence = 3, // 0 to 1; -1: the pitch model found no pitch
        eKindEnergy = 6      // dB
    };

    virtual ~CPliantPitchEvent() = default;
    virtual void SetValueForKey(std::string_view sKey, float fValue) = 0;
    virtual void SetValueForKey(std::string_view sKey, long long llValue) = 0;
    virtual bool FloatValueForKey(std::string_view sKey, float& fValue) const = 0; // false: there is none
    virtual bool Int64ValueForKey(std::string_view sKey, long long& llValue) const = 0;
    virtual bool ClearKey(std::string_view sKey) = 0;
    virtual long long Position() const = 0; // samples of the file
    virtual long long Length() const = 0;
    virtual long long End() const = 0;
    virtual float Value() const = 0;
    virtual float ValueWithOffset() const = 0;
    virtual eEventKinds Kind() const = 0;
    virtual bool IsKind(eEventKinds eKind) const = 0;
    virtual void SetOffset(float fSemitones) = 0;
    virtual float Offset() const = 0;
    virtual bool operator<(CPliantPitchEvent const& other) const = 0; // by position

    static CPliantPitchEvent* CreateNote(long long llPosition, long long llLength, float fValue, float fOffset);
    static CPliantPitchEvent* Create(CPliantPitchEvent const* pEvent); // a copy without the named values
    static std::vector<CPliantPitchEvent*>* ConvertChunkToVector(CChunkData& chunk, float& fReference, bool& bFailed);
    static std::vector<CPliantPitchEvent*>* VectorFromFile(CFileRef const& file, float& fReference, bool& bFailed);
};
using CPliantPitchEvents = std::vector<CPliantPitchEvent*>;
void DeleteEvents(CPliantPitchEvents& events); // and empties the list

class CPliantPitchEventConcrete : public CPliantPitchEvent
{
public:
    explicit CPliantPitchEventConcrete(long long llPosition = 0, long long llLength = 0, eEventKinds eKind = eKindNone,
                                       float fValue = 0.0f)
        : m_llPosition(llPosition), m_llDuration(llLength), m_fValue(fValue), m_eKind(eKind)
    {}
    explicit CPliantPitchEventConcrete(CPliantPitchEvent const* pEvent); // without the named values
    explicit CPliantPitchEventConcrete(CUnArchiver& archive);
    CPliantPitchEventConcrete(CPliantPitchEventConcrete const& other);
    CPliantPitchEventConcrete& operator=(CPliantPitchEventConcrete const& other); // keeps its offset, gain and formants

    void SetValueForKey(std::string_view sKey, float fValue) override;
    void SetValueForKey(std::string_view sKey, long long llValue) override;
    bool FloatValueForKey(std::string_view sKey, float& fValue) const override;
    bool Int64ValueForKey(std::string_view sKey, long long& llValue) const override;
    bool ClearKey(std::string_view sKey) override;
    long long Position() const override { return m_llPosition; }
    long long Length() const override { return m_llDuration; }
    long long End() const override { return m_llPosition + m_llDuration; }
    float Value() const override { return m_fValue; }
    float ValueWithOffset() const override { return m_fValue + m_fOffset; }
    eEventKinds Kind() const override { return m_eKind; }
    bool IsKind(eEventKinds eKind) const override { return m_eKind == eKind; }
    void SetOffset(float fSemitones) override { m_fOffset = fSemitones; }
    float Offset() const override { return m_fOffset; }
    bool operator<(CPliantPitchEvent const& other) const override { return m_llPosition < other.Position(); }

    void SetPosition(long long llPosition) { m_llPosition = llPosition; }
    void SetDuration(long long llLength) { m_llDuration = llLength; }
    void SetValue(float fValue) { m_fValue = fValue; }
    void SetKind(eEventKinds eKind) { m_eKind = eKind; }

    // Compare sets one bit for each property that differs, and all bits for an event of another kind
    enum eComparison : int { eComparePosition, eCompareDuration, eCompareValue, eCompareOffset };
    int Compare(CPliantPitchEvent const* pOther) const;
    static bool AssessCompareResult(int iMask, eComparison eWhat);
    static bool ComparePosition(CPliantPitchEvent const* a, CPliantPitchEvent const* b)
    {
        return a->Position() < b->Position();
    }

    // The chunk in which a file keeps its events, for one reference pitch. Results belong to the caller; null: there
    // are none that fit. A damaged chunk sets failed.
    static constexpr char const* pcPliantDataChunkExtension = "pliantD";
    void Encode(CArchiver& archive) const;
    static CChunkData* ConvertVectorToChunk(CPliantPitchEvents const& events, float fReference);
    static bool VerifyChunk(CChunkData const& chunk, float fReference);
    static bool VerifyChunkInFile(CFileRef const& file, float fReference);
    static CPliantPitchEvents* ConvertChunkToVector(CChunkData const& chunk, float fReference, bool& bFailed);
    static bool ChunkFromFile(CChunkData& chunk, CFileRef const& file);
    static CPliantPitchEvents* VectorFromFile(CFileRef const& file, float fReference, bool& bFailed);

    float m_fGain = 1.0f, m_fFormantShift = 0.0f; // of a pitch frame; not stored

private:
    using TNumber = std::variant<float, long long>;
    struct TKey
    {
        std::string m_sName;
        TNumber m_Number;
    };
    template <class T> void SetKey(std::string_view sKey, T value);
    template <class T> bool GetKey(std::string_view sKey, T& value) const;

    long long m_llPosition = 0, m_llDuration = 0;
    float m_fValue = 0.0f, m_fOffset = 0.0f;
    eEventKinds m_eKind = eKindNone;
    std::unique_ptr<std::vector<TKey>> m_pKeys; // few events have any
};
}
