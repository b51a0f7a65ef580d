#pragma once

inline namespace vxdsp {

class CCTRLController;

// How a block effect core reaches the plug-in that owns it
class CBasicFXHost
{
public:
    virtual ~CBasicFXHost() = default;
    virtual CCTRLController* GetController(int iIndex) const = 0;
    virtual void SetOutputGain(float fGain) = 0; // linear; the shell ramps to it
    virtual void SetOutputGain2(float fGain) = 0;
    virtual long GetHostFlag() = 0;
    virtual float GetTuningReference() = 0;                  // cents above 440 Hz
    virtual float GetNoteTuning(long lNote, long lTime) = 0; // cents from equal temperament
    virtual void TriggerFullSettingUndoStep() = 0;
    virtual bool IsRenderQualityOne() = 0;
    // Within a block: applies parameters that MIDI has moved. False: for one of them the output has to fade out first.
    virtual bool HandOverControls() = 0;
};
}
