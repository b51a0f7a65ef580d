/*
 * Tests edits of envelopes and partials, first with static helpers on small curves, then through a
 * rig that holds a zone of three known partials. Edits name points by their number in a view,
 * which is built from the partials at a chosen detail. So a test asks for the view, finds the
 * point, edits, and then reads the partials, the markers or a new view. Later cases cover
 * shortening, copying between zones and the loudness curve of a zone.
 */
#include "quasar/preset/zones/ZoneRig.h"
#include <doctest/doctest.h>
#include <functional>

using QuasarAudioLib2::Envelope;
using QuasarAudioLib2::ZoneAdditiveData;

// Builds a curve of one row. Points are appended as they come, so they have to be given in order
// of time.
static Envelope Curve(std::vector<std::pair<float, float>> const& vPoints)
{
    Envelope envelope(1);
    for (auto const& [fTime, fValue] : vPoints)
        envelope.insert(envelope.getNumPoints(), fTime, { fValue });
    return envelope;
}

static std::vector<std::pair<float, float>> PointsOf(Envelope const& envelope, int iRow = 0)
{
    std::vector<std::pair<float, float>> v;
    for (int i = 0; i < envelope.getNumPoints(); ++i)
        v.emplace_back(envelope.getX(i), envelope.getValue(i, iRow));
    return v;
}

// REQUIRE stops the case if the counts differ, so the loop can't read past the shorter list.
static void CheckPoints(Envelope const& envelope, std::vector<std::pair<float, float>> const& vExpected, int iRow = 0)
{
    const auto v = PointsOf(envelope, iRow);
    REQUIRE(v.size() == vExpected.size());
    for (size_t i = 0; i < v.size(); ++i) {
        CAPTURE(i);
        CHECK(v[i].first == doctest::Approx(vExpected[i].first).epsilon(1e-4));
        CHECK(v[i].second == doctest::Approx(vExpected[i].second).epsilon(1e-4));
    }
}

TEST_CASE("Quasar partials: changes of a curve fade out to both sides")
{
    const struct
    {
        char m_aWhat[48];
        // The shift moves points in time. The scale counts when multiplying and the offset when
        // adding: "added" has a scale of 0 and still gets 1 + 3 = 4.
        float m_fShift, m_fScale, m_fOffset;
        bool m_bMultiply, m_bProtectEnd;
        std::vector<std::pair<float, float>> m_vExpected;
    } aCases[] = {
        { "louder", 0, 2.0f, 0, true, false, { { 0, 1 }, { 0.5f, 1.5f }, { 1, 2 }, { 2, 1 }, { 3, 1 } } },
        { "softer, by the inverse",
          0,
          0.5f,
          0,
          true,
          false,
          { { 0, 1 }, { 0.5f, 2 / 3.0f }, { 1, 0.5f }, { 2, 1 }, { 3, 1 } } },
        { "to nothing", 0, 0, 0, true, false, { { 0, 0 }, { 0.5f, 0 }, { 1, 0 }, { 2, 0 }, { 3, 1 } } },
        { "added", 0, 0, 3, false, false, { { 0, 1 }, { 0.5f, 2.5f }, { 1, 4 }, { 2, 1 }, { 3, 1 } } },
        { "later", 0.4f, 1, 0, true, false, { { 0, 1 }, { 0.7f, 1 }, { 1.4f, 1 }, { 2, 1 }, { 3, 1 } } },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_aWhat);
        // The change is full at 1 and fades to nothing at 0 and 2, where points are added if
        // missing. At 0.5 it has half its weight: doubling gives 1 + 0.5 · (2 - 1) = 1.5, and a
        // shift of 0.4 moves the point by 0.2 to 0.7. Halving goes by the inverse, 1 / (1 + 0.5 ·
        // (2 - 1)) = 2/3, so that it mirrors the doubling. A scale of 0 is the exception: it
        // silences the whole window, its edges included.
        Envelope envelope = Curve({ { 0, 1 }, { 0.5f, 1 }, { 3, 1 } });
        QuasarPreset::addWindowedVector(envelope, 0, 1, 1, 2, 0, c.m_fShift, c.m_fScale, c.m_fOffset, 0, 100,
                                        c.m_bMultiply, c.m_bProtectEnd);
        CheckPoints(envelope, c.m_vExpected);
    }

    // Together they get what is asked for, and each keeps its share
    Envelope aBoth[2] = { Curve({ { 0, 1 }, { 2, 1 } }), Curve({ { 0, 3 }, { 2, 3 } }) };
    // At 1 the sum goes from 4 to 8, and the curves keep their ratio of 1 to 3 with 2 and 6.
    QuasarPreset::addWindowedVectorToScaledSummedEnvelopes(aBoth, 2, 0, 1, 2, 0, 2, 0, true, 0, 100, false);
    CheckPoints(aBoth[0], { { 0, 1 }, { 1, 2 }, { 2, 1 } });
    CheckPoints(aBoth[1], { { 0, 3 }, { 1, 6 }, { 2, 3 } });
    // Only one of them is silent in the middle: the other one isn't touched
    Envelope aGap[2] = { Curve({ { 0, 0 }, { 2, 0 } }), Curve({ { 0, 1 }, { 1, 0 }, { 2, 1 } }) };
    // With a sum of 0 at 1 there is no ratio to keep, so the 0.5 is added instead of multiplied,
    // and the first curve takes all of it.
    QuasarPreset::addWindowedVectorToScaledSummedEnvelopes(aGap, 2, 0, 1, 2, 0, 0, 0.5f, false, 0, 100, false);
    CheckPoints(aGap[0], { { 0, 0 }, { 1, 0.5f }, { 2, 0 } });
    CheckPoints(aGap[1], { { 0, 1 }, { 1, 0 }, { 2, 1 } });
}

TEST_CASE("Quasar partials: a stretch of a curve takes another one's place, whatever its length")
{
    Envelope source = Curve({ { 0, 0 }, { 1.5f, 3 }, { 3, 3 } }), range(1);
    // The range starts at time 0 again, and its cut edges get points of their own: at 1 the source
    // has 3 · 1 / 1.5 = 2.
    QuasarPreset::getRangeOfPoints(source, 1, 2, range);
    CheckPoints(range, { { 0, 2 }, { 0.5f, 3 }, { 1, 3 } });

    // The curves have a single row, so a row of -1 and row 0 must give the same.
    for (int iRow : { -1, 0 })
        for (float fLength : { 0.5f, 1.0f, 2.0f }) {
            CAPTURE(iRow);
            CAPTURE(fLength);
            Envelope envelope = Curve({ { 0, 1 }, { 1, 1 }, { 1.5f, 1 }, { 2, 1 }, { 4, 1 } });
            // The stretch from 1 to 2 is replaced, with fades from 0.5 to 1 and from 2 to 2.5.
            // What follows moves by the difference in length: with 0.5 the end goes from 4 to 3.5,
            // and the end of the fade from 2.5 to 2.
            QuasarPreset::insertWindowedRange(envelope, 0.5f, 1, 2, 2.5f,
                                              Curve({ { 0, 8 }, { 0.5f * fLength, 2 }, { fLength, 8 } }), iRow, true);
            CHECK(envelope.maxX() == doctest::Approx(3 + fLength));
            CHECK(envelope.getValueAt(0.5f) == doctest::Approx(1));
            CHECK(envelope.getValueAt(1) == doctest::Approx(8));
            CHECK(envelope.getValueAt(1 + 0.5f * fLength) == doctest::Approx(2));
            CHECK(envelope.getValueAt(1 + 0.25f * fLength) == doctest::Approx(5));
            CHECK(envelope.getValueAt(1.5f + fLength) == doctest::Approx(1));
        }

    Envelope close = Curve({ { 1, 2 }, { 1.005f, 1 }, { 1.008f, 3 } });
    // All three points lie within 0.01 of each other, and the last one is kept.
    QuasarPreset::eraseConcurrentPoints(close, 0, 0.01f);
    CheckPoints(close, { { 1.008f, 3 } });
}

// Three harmonics of 2 s. They come in one after the other, the second one steps to four times its level at 1 s, and
// the last one ends early
struct PartialRig : ZoneRig
{
    // The end point and the markers are worked out after the partials are in place, since they
    // have to fit them.
    PartialRig()
    {
        m_p->clearZoneAdditiveData(0, 0, true);
        m_p->createEmptyAdditivePartials(0, 0, 3, 0.0f);
        const std::vector<std::vector<std::pair<float, float>>> vAmps = {
            { { 0, 0 }, { 0.1f, 0.4f }, { 1.9f, 0.4f }, { 2, 0 } },
            { { 0, 0 }, { 0.2f, 0.1f }, { 0.99f, 0.1f }, { 1, 0.4f }, { 2, 0 } },
            { { 0, 0 }, { 0.3f, 0.2f }, { 1.5f, 0.2f } },
        };
        for (int k = 0; k < 3; ++k) {
            Envelope partial(3);
            // Row 0 is the level. The other two rows stay constant, so that a change in them can
            // only come from an edit.
            for (auto const& [fTime, fAmp] : vAmps[size_t(k)])
                partial.insert(partial.getNumPoints(), fTime, { fAmp, 0.0f, 0.5f });
            m_p->setZoneAdditivePartial(0, 0, k, partial);
        }
        m_p->updateZoneEndPoint(0, 0, false, false, false);
        m_p->computeOtherWarpMarkers(0, 0, true);
    }
    // Gives the data itself, not a copy, so tests can also change it through this.
    Envelope& partial(int k) { return *m_p->getZoneAdditivePartial(0, 0, k); }
    float amp(int k, float fTime)
    {
        float aValues[3];
        partial(k).getValueAt(fTime, aValues);
        return aValues[0];
    }
    // The level of the whole is the sum of the partials: 0.4 + 0.4 + 0.2 = 1 at 1 s, and 0.7 just
    // before the step.
    float level(float fTime) { return m_p->getZoneAdditiveOverallEnvelopePoint(fTime, 0, true); }
    // Asks for the level view in full detail and gives the nearest point in it. Edits add, move
    // and remove points, so a number is good only until the next edit.
    int pointAt(float fTime) { return m_p->getZoneAdditiveOverallEnvelope(0, 0.0f).findNearest(fTime); }
    double lastMarker() { return m_p->getZoneWarpMarkers(0, 0)->maxX(); }
};

TEST_CASE("Quasar partials: views show the moments that matter, the more of them the finer they are")
{
    PartialRig rig;
    Envelope const& view = rig->getZoneAdditiveOverallEnvelope(0, 0.0f);
    // Kept as a number, because later requests for a view may refill the envelope that the
    // reference leads to.
    const int iAll = view.getNumPoints();
    CHECK(view.hasPointAt(1.0f, 1e-6f)); // the step
    CHECK(view.hasPointAt(0.99f, 1e-6f));
    CHECK(view.getValue(view.findNearest(1.0f), 0) == doctest::Approx(1.0f));
    // At 2 s the first two partials have come down to 0, and the third one ended at 1.5 s.
    CHECK(view.getValue(view.getNumPoints() - 1, 0) == 0.0f);
    for (int i = 0; i < iAll; ++i) { // all are points of the data
        // A view may pick its moments from the markers or from any of the partials, but may not
        // make up new ones.
        bool bThere = rig->getZoneWarpMarkers(0, 0)->hasPointAt(double(view.getX(i)), 1e-6);
        for (int k = 0; k < 3; ++k)
            bThere |= rig.partial(k).hasPointAt(view.getX(i), 1e-6f);
        CHECK(bThere);
    }
    // A detail of 1 is the coarse end of the scale and 0 the fine one.
    CHECK(rig->getZoneAdditiveOverallEnvelope(0, 1.0f).getNumPoints() < iAll);
    CHECK(rig->getZoneAdditiveOverallEnvelope(2, 0.0f).getValue(1, 0) == doctest::Approx(0.5f));

    Envelope const& one = rig->getZoneAdditivePartialWithDetail(1, 0, 0.0f);
    CHECK(one.getValue(one.findNearest(1.0f), 0) == doctest::Approx(0.4f));
    CHECK(one.getNumPoints() < iAll);
}

TEST_CASE("Quasar partials: edits of the whole sound keep its shares and its time line")
{
    PartialRig rig;

    // Level: around the point, up to its neighbours
    int i = rig.pointAt(1.0f);
    const float fBefore = rig.level(0.5f);
    // The level is halved, from 1 to 0.5, so each partial is halved too: 0.4 becomes 0.2 and 0.2
    // becomes 0.1. The moment at 0.5 s lies beyond the neighbouring point and must keep its level.
    rig->moveZoneAdditiveOverallEnvelopePoint(i, 1.0f, 0, 0.5f, rig.level(1.0f), true, true);
    CHECK(rig.level(1.0f) == doctest::Approx(0.5f));
    CHECK(rig.amp(0, 1.0f) == doctest::Approx(0.2f));
    CHECK(rig.amp(2, 1.0f) == doctest::Approx(0.1f));
    CHECK(rig.level(0.5f) == doctest::Approx(fBefore));

    // Time: all that follows moves along
    i = rig.pointAt(1.5f);
    const double dMarker = rig.lastMarker();
    // Everything from 1.5 s on goes 0.25 s later: the end of the first partial from 2 to 2.25 s,
    // and that of the third one from 1.5 to 1.75 s, which is why it still sounds at 1.74 s.
    rig->slideZoneAdditiveOverallEnvelopePoints(i, 0.25f, 0);
    CHECK(rig.partial(0).maxX() == doctest::Approx(2.25f));
    CHECK(rig.lastMarker() == doctest::Approx(dMarker + 0.25));
    CHECK(rig->getZonePitchOffset(0, 0)->maxX() == doctest::Approx(1.75f));
    CHECK(rig.amp(2, 1.74f) == doctest::Approx(0.2f));
    CHECK(rig.zone(0, 0).otherMarkers.times.maxX() == doctest::Approx(dMarker + 0.25)); // for when it is morphed
    CHECK(rig.amp(2, 2.25f) == 0.0f);                                                   // the end is silent now

    // A new point, and away with it
    const float fOld = rig.level(0.6f);
    rig.pointAt(0.6f);
    rig->insertZoneAdditiveOverallEnvelopePoint(0.6f, 0, 2.0f);
    CHECK(rig.level(0.6f) == doctest::Approx(2.0f));
    // The insertion has changed the numbering, so the point is looked up again.
    i = rig.pointAt(0.6f);
    rig->eraseZoneAdditiveOverallEnvelopePoint(i, 0);
    // Without the point the level is interpolated between its neighbours, hence the wider
    // tolerance.
    CHECK(rig.level(0.6f) == doctest::Approx(fOld).epsilon(0.05));
    CHECK_FALSE(rig->getZoneAdditiveOverallEnvelope(0, 0.0f).hasPointAt(0.6f, 1e-3f));

    // Pitch belongs to the whole
    i = rig.pointAt(1.0f);
    rig->moveZoneAdditiveOverallEnvelopePoint(i, 1.0f, 1, 7.0f, 0.0f, true, true);
    // Row 1 of the whole is kept in the pitch curve of the zone, so the 7 is read from there and
    // not from a partial.
    CHECK(rig->getZonePitchOffset(0, 0)->getValueAt(1.0f) == doctest::Approx(7.0f));
}

TEST_CASE("Quasar partials: an imported sound that was made shorter stays so, and its markers come along")
{
    // The last point has to be the end of the sound in the finest view and in the coarsest.
    for (const float fDetail : { 0.0f, 1.0f }) {
        CAPTURE(fDetail);
        PartialRig rig;
        Envelope silence(3); // of a partial that the recording hasn't
        silence.insert(0, 0.0f, { 0.0f, 0.0f, 0.5f });
        silence.insert(1, 2.0f, { 0.0f, 0.0f, 0.5f });
        // It lasts 2 s like the longest ones, so it has to be shortened with them for the duration
        // to come out as 1.5 s.
        rig->getZoneAdditivePartials(0, 0)[5] = silence;
        QuasarAudioLib2::WarpPoints markers;
        for (const double d : { 0.0, 0.0, 1.0, 1.99 }) // the recording ends a little before its partials
            markers.insertEvenIfExists(d);
        rig->setZoneWarpMarkers(0, 0, markers);
        // Moves only the last point, by a time relative to where it is now. The second call
        // therefore starts from 1.5 s and gives 1.6 s, not 2.1 s.
        const auto moveEnd = [&](float fTime) {
            const int iLast = rig->getZoneAdditiveOverallEnvelope(0, fDetail).getNumPoints() - 1;
            rig->stretchZoneAdditiveOverallEnvelopePoints(iLast, iLast, fTime, 0);
        };
        moveEnd(-0.5f);
        CHECK(rig->getZoneAdditiveDuration(0, 0) == doctest::Approx(1.5f));
        CHECK(rig.lastMarker() == doctest::Approx(1.5).epsilon(0.01));
        moveEnd(0.1f);
        CHECK(rig->getZoneAdditiveDuration(0, 0) == doctest::Approx(1.6f));
        CHECK(rig.lastMarker() == doctest::Approx(1.6).epsilon(0.01));
    }
}

TEST_CASE("Quasar partials: edits of one leave the others alone")
{
    PartialRig rig;
    Envelope const& view = rig->getZoneAdditivePartialWithDetail(1, 0, 0.0f);
    // Compared without tolerance at the end, since edits of partial 1 may not even round the
    // values of partial 0.
    const float fOther = rig.amp(0, 1.0f);

    int i = view.findNearest(1.0f);
    // The first level is the new one, the second the one the point had: 0.4 goes down to 0.1.
    rig->moveZoneAdditivePartialPoints(1, i, i, 0.0f, 0, 0.1f, 0.4f, false, true);
    CHECK(rig.amp(1, 1.0f) == doctest::Approx(0.1f));

    rig->insertZoneAdditivePartialPoint(1, 0.5f, 0, 0.6f);
    CHECK(rig.amp(1, 0.5f) == doctest::Approx(0.6f));
    // The reference shows the view after the insertion, so the number is looked up in its current
    // points.
    rig->eraseZoneAdditivePartialPoint(1, view.findNearest(0.5f), 0);
    CHECK(rig.amp(1, 0.5f) == doctest::Approx(0.1f).epsilon(0.02));

    // The view of row 1 has to be asked for before its points are edited, and that of row 0 again
    // further down.
    rig->getZoneAdditivePartialWithDetail(1, 1, 0.0f);
    rig->moveZoneAdditivePartialPoints(1, 0, 0, 0.0f, 1, 2000.0f, 0.0f, true, true);
    // 2000 is more than this row takes, so it is held at 1000.
    CHECK(rig.partial(1).getMax(1) == 1000.0f);

    rig->getZoneAdditivePartialWithDetail(1, 0, 0.0f);
    rig->slideZoneAdditivePartialPoints(1, view.getNumPoints() - 1, 0.5f, 0);
    // Only this partial is stretched, from 2 to 2.5 s. The markers belong to the zone and follow
    // the longest one.
    CHECK(rig.partial(1).maxX() == doctest::Approx(2.5f));
    CHECK(rig.lastMarker() == doctest::Approx(2.5)); // the sound has become longer
    CHECK(rig.partial(0).maxX() == doctest::Approx(2.0f));
    CHECK(rig.amp(0, 1.0f) == fOther);

    // A silent one becomes what the next lower one is
    CHECK(rig->setPartialFromNearestNonZeroOne(0, 0, 5));
    CHECK(rig.amp(5, 1.0f) == rig.amp(2, 1.0f));

    // But not one that was taken away
    rig->setZoneAdditiveNumPartials(0, 0, 1);
    // The only partial that still counts is now empty, so there is nothing to copy from, and the
    // call says so by returning false.
    rig.partial(0).clear();
    CHECK_FALSE(rig->setPartialFromNearestNonZeroOne(0, 0, 0));
    CHECK_FALSE(rig->setPartialFromNearestNonZeroOne(0, 0, 2));
}

TEST_CASE("Quasar partials: stretches of a sound go from one zone to another")
{
    PartialRig rig;
    std::vector<Envelope> vPartials;
    Envelope pitch(1), weights(1), data(3);
    // Pasting an empty list must leave the three partials as they are.
    rig->pasteZoneAdditiveOverallEnvelopeAllPoints(vPartials, pitch, 0.0f, 0); // there is nothing yet
    CHECK(rig->getZoneAdditiveNumPartials(0, 0) == 3);

    int iFrom = rig.pointAt(0.3f), iTo = rig.pointAt(1.5f);
    // Both numbers come from the same view. The copies start at time 0, so 0.3 to 1.5 s becomes
    // 1.2 s.
    rig->copyZoneAdditiveOverallEnvelopePoints(iFrom, iTo, vPartials, pitch, weights);
    REQUIRE(vPartials.size() == 3);
    CHECK(vPartials[0].maxX() == doctest::Approx(1.2f));

    rig->setNumZones(0, 2, true);
    // The calls for the whole sound name no zone; they work on the current one, so from here on
    // they mean the second zone.
    rig->currentZones[0] = 1; // one partial of 1.5 s
    Envelope const& view = rig->getZoneAdditiveOverallEnvelope(0, 0.0f);
    iFrom = view.findNearest(1.0f);
    iTo = view.getNumPoints() - 1;
    // Read before the paste, which changes the points of the view.
    const float fStart = view.getX(iFrom);
    rig->pasteZoneAdditiveOverallEnvelopePoints(iFrom, iTo, vPartials, pitch, weights, 0.0f, -1, 0);
    CHECK(rig->getZoneAdditiveNumPartials(0, 1) == 3);
    // All from fStart to the end is replaced by the 1.2 s, and the zone gets as many partials as
    // were copied.
    CHECK(rig->getZoneAdditiveDuration(0, 1) == doctest::Approx(fStart + 1.2f));
    CHECK(rig->getZoneWarpMarkers(0, 1)->maxX() == doctest::Approx(fStart + 1.2f));
    // The step was at 1 s and the copy began at 0.3 s, so it is now 0.7 s after the start.
    CHECK(rig.level(fStart + 0.7f) == doctest::Approx(1.0f)); // where the step has been
    CHECK(rig->getZoneAdditiveNumPartials(0, 0) == 3);

    rig->pasteZoneAdditiveOverallEnvelopeAllPoints(vPartials, pitch, 0.0f, 0);
    // Both levels are read after the paste, so this compares two moments of the new curve, not the
    // new one with the old.
    CHECK(rig.level(0.5f) == doctest::Approx(rig.level(fStart + 0.7f)));
}

TEST_CASE("Quasar zones: the curve of how loud one is")
{
    PartialRig rig;
    Envelope envelope(1);
    float fDuration = -1.0f;
    // Each call refills the shared envelope and duration, so they have to be checked before the
    // next one.
    const auto get = [&](int iZone, float fStart, float fSpan, float fEnd) {
        return rig->getZoneOverallEnvelope(0, iZone, envelope, fStart, fSpan, 0.001f, fEnd, fDuration, false);
    };
    for (QuasarParamID id : { kAAdOn, kAGrOn, kASpOn })
        rig->setParamInt(id, 0, true, kSourceLibrary);
    // With all three sources off the result still reaches to the last marker, but the duration is
    // 0 and the curve is silent.
    CHECK(get(0, 0.0f, 0.0f, 1.0f) == doctest::Approx(2.0f)); // the last marker
    CHECK(fDuration == 0.0f);
    CHECK(envelope.getMax(0) == 0.0f);

    rig->setParamInt(kAAdOn, 1, true, kSourceLibrary);
    rig->setParamInt(kAAdMode, 1, true, kSourceLibrary);
    CHECK(get(0, 0.5f, 0.1f, 1.0f) == doctest::Approx(2.0f));
    CHECK(fDuration == doctest::Approx(2.0f));
    // At 0.55 s the partials add up to 0.4 + 0.1 + 0.2 = 0.7.
    CHECK(envelope.getValueAt(0.55f) == doctest::Approx(0.7f).epsilon(0.01));
    // A step of 0.001 s puts about 80 points into the 0.08 s around this moment.
    CHECK(envelope.getNumPointsAt(0.55f, 0.04f) > 70);

    // 44100 frames at 44100 Hz last 1 s. The partials are still on, yet the duration and the level
    // expected below are those of the sample.
    rig.setSample(0, 0, 44100, 44100.0f);
    rig->setParamInt(kAGrOn, 1, true, kSourceLibrary);
    get(0, 0.0f, 0.0f, 1.0f);
    CHECK(fDuration == doctest::Approx(1.0f));
    CHECK(envelope.getValueAt(0.5f) == doctest::Approx(1000.0f / 32768.0f).epsilon(0.01));

    // A long sound in full detail is drawn, not listed frame by frame
    rig->getZoneWarpMarkers(0, 0)->setX(rig->getZoneWarpMarkers(0, 0)->getNumPoints() - 1, 3600.0);
    CHECK(get(0, 0.0f, 3600.0f, 3600.0f) == doctest::Approx(3600.0f));
    // One point per step of 0.001 s would make 3.6 million of them for an hour.
    CHECK(envelope.getNumPoints() < 50000);
}
