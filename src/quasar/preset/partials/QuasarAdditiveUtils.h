#pragma once
#include "quasar/audio/signals/Envelope.h"
#include "quasar/preset/zones/DataProviders.h"
#include <memory>
#include <vector>

namespace QuasarAudioLib2 {
class QsaFile;
}
namespace QuasarSharedLib2 {

class PartialEdit;
class QuasarPreset;
class QuasarZone;
struct PartialDraft;

// Edits the partials of the current zone. A partial is an envelope with three rows: 0 amplitude, 1 pitch, 2 pan, over
// seconds. Editors show a view: one row of a partial, or one kind of value (0 to 2, like the rows) of all partials
// together, thinned to a level of detail. Operations that return an envelope return the view; not all derive it anew.
//
// Indices of points are those of the view, so it has to show what is edited: the given partial, or all together.
// Without an analysis, or if the view has no such points, nothing happens. Edits work on copies (PartialEdit.h); the
// engine only waits for the exchange.
class QuasarAdditiveUtils : public AdditiveDataProvider
{
public:
    typedef QuasarAudioLib2::Envelope Envelope;

    explicit QuasarAdditiveUtils(QuasarPreset* pPreset);
    ~QuasarAdditiveUtils() override;

    // Windows
    static float getTrapezoidWindow(float a, float b, float c, float d, float x);
    static float getTriangularWindow(float a, float b, float c, float x);
    static float getWindowedValue(Envelope const& env, float a, float b, float c, int iRow);
    static void addWindowedVector(Envelope& env, float a, float b, float c, float d, int iRow, float fShift,
                                  float fScale, float fOffset, float fMin, float fMax, bool bMultiply,
                                  bool bProtectEnd);
    static void addWindowedVectorToScaledSummedEnvelopes(Envelope* pFirst, int iCount, float a, float b, float c,
                                                         int iRow, float fScale, float fOffset, bool bMultiply,
                                                         float fMin, float fMax, bool bProtectEnd);
    static void insertWindowedRange(Envelope& env, float a, float b, float c, float d, Envelope const& range, int iRow,
                                    bool bSplitBoundaries); // row -1: all
    static void getRangeOfPoints(Envelope& env, float fFrom, float fTo, Envelope& out);
    static void eraseConcurrentPoints(Envelope& env, int iRow, float fTolerance);

    // One partial
    bool isZoneAdditiveOverallEnvelopeFullDetail(int) { return false; }
    void populateEmptyAdditivePartial(int iSource, int iZone, int iPartial);
    void populateEmptyAdditivePartial(int iPartial);
    Envelope& getZoneAdditivePartialWithDetail(int iPartial, int iRow, float fDetail);
    Envelope& moveZoneAdditivePartialPoints(int iPartial, int iFirst, int iLast, float fTime, int iRow, float fNew,
                                            float fOld, bool bWholePartial, bool bKeepTime);
    Envelope& stretchZoneAdditivePartialPoints(int iPartial, int iLow, int iFirst, int iLast, int iHigh, float fTime,
                                               int iRow);
    Envelope& stretchZoneAdditivePartialPoints(int iPartial, int iFirst, int iLast, float fTime, int iRow);
    Envelope& slideZoneAdditivePartialPoints(int iPartial, int iPoint, float fTime, int iRow);
    Envelope& insertZoneAdditivePartialPoint(int iPartial, float fTime, int iRow, float fValue);
    Envelope& eraseZoneAdditivePartialPoint(int iPartial, int iPoint, int iRow);
    void fixZoneAdditivePartialEndToZeroAmp(int iPartial);
    void copyZoneAdditivePartialPoints(int iPartial, int iFirst, int iLast, Envelope& data, Envelope& weights);
    Envelope& pasteZoneAdditivePartialPoints(int iPartial, int iFirst, int iLast, Envelope& data,
                                             Envelope const& weights, int iMode);
    bool setPartialFromNearestNonZeroOne(int iSource, int iZone, int iPartial);
    bool setPartialFromNearestNonZeroOne(int iPartial);

    // Which points a view has
    void setZoneAdditiveOverallEnvelopePointPositions(int iSource, int iZone, Envelope& out, float fDetail, int,
                                                      int iPartial); // -1: all of them
    void populateAdditiveEnvelopeWeights(int iSource, int iZone, int iPartial);

    // All partials together
    float getZoneAdditiveOverallEnvelopePoint(float fTime, int iKind, bool bPitchOffset);
    float getZoneAdditiveOverallEnvelopePoint(float a, float b, float c, int iKind);
    Envelope& getZoneAdditiveOverallEnvelope(int iKind, float fDetail);
    // Adds points to `out` behind fFrom, and sets all its points but the first and last to the summed amplitude of the
    // partials. Answers the end of the sound.
    float getZoneAdditiveOverallEnvelope(Envelope& out, bool& bSilent, float fStep, float fFrom, bool bAlways);
    void fixZoneAdditiveAllPartialsEndToZeroAmp();
    Envelope& slideZoneAdditiveOverallEnvelopePoints(int iPoint, float fTime, int iKind);
    Envelope& stretchZoneAdditiveOverallEnvelopePoints(int iLow, int iFirst, int iLast, int iHigh, float fTime,
                                                       int iKind);
    Envelope& stretchZoneAdditiveOverallEnvelopePoints(int iFirst, int iLast, float fTime, int iKind);
    Envelope& moveZoneAdditiveOverallEnvelopePoint(int iPoint, float fTime, int iKind, float fNew, float fOld,
                                                   bool bKeepTime, bool bRefresh);
    Envelope& moveZoneAdditiveOverallEnvelopePoints(int iFirst, int iLast, float fTime, int iKind, float fNew,
                                                    float fOld, bool bKeepTime, bool bRefresh);
    Envelope& insertZoneAdditiveOverallEnvelopePoint(float fTime, int iKind, float fValue);
    Envelope& eraseZoneAdditiveOverallEnvelopePoint(int iPoint, int iKind);
    void copyZoneAdditiveOverallEnvelopePoints(int iFirst, int iLast, std::vector<Envelope>& partials, Envelope& pitch,
                                               Envelope& weights);
    Envelope& pasteZoneAdditiveOverallEnvelopePoints(int iFirst, int iLast, std::vector<Envelope>& partials,
                                                     Envelope const& pitch, Envelope const& weights, float fDetail,
                                                     int iMode, int iKind);
    Envelope& pasteZoneAdditiveOverallEnvelopeAllPoints(std::vector<Envelope>& partials, Envelope& pitch, float fDetail,
                                                        int iKind);

protected:
    QuasarZone* zoneAt(int iSource, int iZone) const; // null: the zone has no analysis
    float addAmplitudes(QuasarZone& zone, Envelope& out, bool& bSilent, float fStep, float fFrom, bool bAlways);

    QuasarPreset* m_preset;
    Envelope m_viewEnvelope{ 1 };
    float m_viewDetail = 0.0f;

private:
    friend class PartialEdit;

    QuasarZone* currentZone() const;
    QuasarAudioLib2::QsaFile& analysisOf(QuasarZone& zone) const; // during an edit: the copy that it changes
    Envelope& weightsOf(QuasarZone& zone, int iPartial) const;    // -1: the overall envelope

    bool isPartial(int i) const;
    bool hasPoints(int iFirst, int iLast) const;
    float timeOf(int iPoint) const; // of the nearest existing point

    void fill(PartialEdit& edit, int iPartial);
    void fillEmptyPartials(QuasarZone& zone);
    void addPartials(QuasarZone& zone, int iCount, float fLevel);
    void choosePoints(QuasarZone& zone, Envelope& out, float fDetail, int iPartial);
    void weighPoints(QuasarZone& zone, int iPartial);
    std::vector<float> valuesAt(QuasarZone& zone, std::vector<float> const& vTimes, int iKind, bool bPitchOffset);
    void endInSilence(PartialEdit& edit);

    std::unique_ptr<PartialDraft> m_pDraft; // while an edit is under way
};

} // namespace QuasarSharedLib2
