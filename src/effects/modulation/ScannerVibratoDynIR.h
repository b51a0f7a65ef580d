#pragma once
#include "effects/analog/circuit/Circuit.h"
#include "effects/analog/impulse/DynIR.h"

inline namespace vxdsp {

// The settings of the organ's switch: vibrato and chorus, each in three depths
enum eVibratoMode : long {
    eVibratoC0, eVibratoV1, eVibratoC1, eVibratoV2, eVibratoC2, eVibratoV3, eVibratoC3, eNumVibratoModes
};

// The scanner's delay line as the circuit that it is: a chain of coils and capacitors, with 16 taps that the rotor runs
// along. A worker computes the taps' responses, without the chorus resistor and with it.
class CScannerVibratoDynIR final : public CDynIR
{
public:
    explicit CScannerVibratoDynIR(CProcData& procData);
    ~CScannerVibratoDynIR() override { StopLoading(); }

    void SetMode(eVibratoMode eMode)
    {
        if (eMode >= 0 && eMode < eNumVibratoModes)
            m_eMode = eMode;
    }
    void SetChorusInt(float fPosition); // position of the chorus resistor, 0 to 1; a worker then computes new responses

protected:
    void IRForChannelAndIdx(const CResponseSet& set, const float* pPlaces, TBlends& blends, long lCount) const override;
    void LoadIRThread() override;

private:
    CCircuit m_Circuit;
    float m_fFs;
    eVibratoMode m_eMode = eVibratoC0;
    TShared<float> m_fChorusPosition{ -1.0f };
};
}
