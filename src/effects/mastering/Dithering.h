#pragma once
#include <array>
#include <cstdint>

inline namespace vxdsp {

// Dither: shortens 32-bit samples to fewer bits, so that the error sounds like soft noise. Three kinds shape the noise,
// and one adds noise near Nyquist.
class CDithering
{
public:
    enum EType : int { kPowr1 = 1, kPowr2, kPowr3, kHighNoise };
    enum EResult : int { kFine, kBadBits, kBadType, kBadRate };

    explicit CDithering(int iChannel);
    virtual ~CDithering() = default;

    // Kinds 1 to 3: 8 to 24 bits at 44 to 98 kHz; 4: 16 bits at 44 to 50 kHz. A rate that is refused ends the dither,
    // other refusals change nothing. Until a mode is taken, samples pass unchanged.
    virtual int Mode(int iBits, int iType, int iRate);
    virtual void Reset();
    virtual void Process(int* pIn, int* pOut, int iFrames, int iStride); // pOut may be pIn
    static int Supported(int iBits, int iType, int iRate);

    // Other noise-shaping filters, for kind 1 and for kinds 2 and 3
    struct POWr1_Struct
    {
        double c[5];
    };
    struct POWr2_3_Struct
    {
        int32_t iOrder; // 0, 2, 4 or 8
        double c[9];
    };
    void LoadPOW1(POWr1_Struct* p);
    void LoadPOW2_3(POWr2_3_Struct* p);

    // The same dithers for single samples of callers, counted in steps of an 8-bit word
    struct POWr1_State_Struct
    {
        double x1, x2, feedback;
    };
    struct POWr2_3_State_Struct
    {
        double e[8], feedback;
    };
    static void DoPowr1(POWr1_Struct* p, POWr1_State_Struct* pState, double dIn, double& dOut);
    static void DoPowr2_3(POWr2_3_Struct* p, POWr2_3_State_Struct* pState, double dIn, double& dOut);

private:
    int64_t Noise(); // up to half a step of the short word, up or down
    int32_t Shorten(int64_t ll) const;
    int32_t NextPowr1(int32_t iIn);
    int32_t NextPowr2_3(int32_t iIn);
    int32_t NextHighNoise(int32_t iIn);

    int m_iChannel, m_iType = 0, m_iBits = 0;
    int64_t m_llHalfStep = 0;
    int32_t m_iMask = -1;
    uint32_t m_uSeed;
    std::array<int64_t, 5> m_aPowr1{};  // fixed point, 29 fractional bits
    std::array<int64_t, 9> m_aPowr23{}; // 28 fractional bits
    int m_iOrder = 0;
    int64_t m_llFeedback = 0;
    std::array<int64_t, 8> m_aErrors{};
    unsigned m_uDriver = 0, m_uPosition = 0;
};

class VXDSPDitheringService
{
public:
    static CDithering* Create(int iChannel); // the caller owns it; null: not enough memory
    static int Supported(int iBits, int iType, int iRate);
};
}
