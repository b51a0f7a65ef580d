#pragma once
#include <memory>
#include <vector>

inline namespace vxdsp {

// Tube stages, tape, pedals, amplifiers, mastering chains and pickups, by number. All but the pickups are made for one
// channel and one sample rate: filters around a waveshaper, described by a row of a table; trained models could take
// their places.
namespace VAVozivuzOvuzadov {

// 0 to 9 saturation, which take a control from 0 to 1; 10 to 15 mastering chains; 16 to 23 pickups; 24 to 49 pedals and
// amplifiers
enum RealtimeFXModel : int {};

// While a model plays, Process and Clear belong to the audio thread. Everything else is for the main thread.
class IRealtimeModel
{
public:
    virtual ~IRealtimeModel() = default;
    // Answers a buffer of the model's own, valid until the next call. iFrames: at most 8192.
    virtual float* Process(float const* pIn, float const* pControl, int iFrames) = 0; // one control value a frame
    virtual float* Process(float const* pIn, int iFrames) = 0;

    // Call these in this order before the first block; Allocate and Clear suffice
    virtual void Allocate() = 0;
    virtual void Clear() = 0;
    virtual void Start() {}
    // Call these in this order at the end, with Clear in between; Allocate begins anew
    virtual void Stop() {}
    virtual void Free() = 0;
    virtual long Query() const = 0; // the latency in frames
};

struct ModelLoudnessPair
{
    float value, dB; // the gain that keeps the loudness at this control value
};

struct ModelData
{
    std::unique_ptr<IRealtimeModel> model;
    unsigned latency = 0;                    // in frames; the same for all models of a family; pickups have none
    std::vector<ModelLoudnessPair> loudness; // sorted by value; empty for models without a control
};

struct ModelFactory
{
    // Null for an unknown model, and above 96 kHz. Pickups are made for 44.1 kHz and take any rate.
    static std::unique_ptr<ModelData> createModelData(RealtimeFXModel eModel, double dRate, int iOption);
};
struct Helpers
{
    static int numConditioningValues(RealtimeFXModel eModel);
};
void clearModelCache(); // frees the measured loudness of all models

// 0 to 7. Process takes 266 frames of six interleaved strings (iFrames: 1596) and answers 16 frames.
std::unique_ptr<IRealtimeModel> CreatePickupModel(int iPickup);
}
}
