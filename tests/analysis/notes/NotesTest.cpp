/*
 * Feeds made-up pitch tracks to the note finder, and sends events and pitch periods through their
 * chunk form and back. Track turns a function of time into frames, Find runs the identifier on
 * them, and the cases compare starts, ends, pitches and slurs with lists written by hand. The
 * chunk cases first read back what was stored, then damage single bytes and expect a refusal.
 * Events are raw pointers that DeleteEvents frees, so values are read before that call.
 */
#include "TempSoundFile.h"
#include "analysis/notes/NoteIdentifier.h"
#include "analysis/notes/PitchChunk.h"
#include <cstring>
#include <doctest/doctest.h>
#include <functional>

static constexpr float kFs = 44100.0f;

// Frames every 256 samples along a pitch over time; 0 is silence
static std::vector<TNoteFrame> Track(double dSeconds, const std::function<double(double)>& pitch)
{
    std::vector<TNoteFrame> v;
    // 1.2 s are 52920 samples and give 207 frames, the last one at 52736.
    for (long long ll = 0; double(ll) < dSeconds * double(kFs); ll += 256) {
        const double dPitch = pitch(double(ll) / double(kFs));
        v.push_back({ .m_llPosition = ll,
                      .m_fPitch = float(dPitch),
                      .m_fConfidence = dPitch > 0.0 ? 0.9f : 0.1f,
                      .m_fEnergy = dPitch > 0.0 ? -20.0f : -80.0f });
    }
    return v;
}

struct TFoundNote
{
    double m_dStart, m_dEnd;
    float m_fPitch;
    bool m_bSlur;
};

static std::vector<TFoundNote> Find(const std::vector<TNoteFrame>& vFrames, const CTransients& onsets = {})
{
    CPliantPitchEvents notes;
    CNoteIdentifier(vFrames, kFs, onsets, {}).IdentifyNotes(notes);
    std::vector<TFoundNote> v;
    for (CPliantPitchEvent const* p : notes) {
        // The result of the call below is ignored, so 0 has to stand here beforehand for a note
        // without the key.
        long long llSlur = 0;
        p->Int64ValueForKey(kKey_PN_HasSlur, llSlur);
        v.push_back({ double(p->Position()) / double(kFs), double(p->End()) / double(kFs), p->Value(), llSlur > 0 });
    }
    DeleteEvents(notes);
    return v;
}

TEST_CASE("Notes are found in a pitch track")
{
    const auto Steps = [](double t) { return t < 0.5 ? 60.0 : t < 1.0 ? 62.0 : 0.0; };
    // Swings from 59.9 to 60.7, across the border between two semitones at 60.5, and must still
    // give one note at its centre.
    const auto Vibrato = [](double t) { return 60.3 + 0.4 * std::sin(2.0 * M_PI * 6.0 * t); };
    const auto Rest = [](double t) { return t > 0.3 && t < 0.5 ? 0.0 : 57.0; };
    // Two semitones off for 50 ms, which is nine frames.
    const auto Spike = [](double t) { return t > 0.4 && t < 0.45 ? 62.0 : 60.0; };
    // Rises by 5 semitones in 0.1 s. The border is expected at 0.55 s, halfway, where the pitch is
    // 62.5.
    const auto Slide = [](double t) {
        return t < 0.5 ? 60.0 : t < 0.6 ? 60.0 + 50.0 * (t - 0.5) : t < 1.0 ? 65.0 : 0.0;
    };
    // The slur flag belongs to the earlier note of a pair: 60 runs straight into 62 and has it,
    // while 62 ends in silence and hasn't. With a rest between them neither note has it.
    const struct { char const* m_pName; std::function<double(double)> m_fnPitch; std::vector<TFoundNote> m_vNotes; } aCases[] = {
        { "one after the other",    Steps,   { { 0.0, 0.5, 60.0f, true }, { 0.5, 1.0, 62.0f, false } } },
        { "a vibrato is one note",  Vibrato, { { 0.0, 1.2, 60.3f, false } } },
        { "a rest parts notes",     Rest,    { { 0.0, 0.3, 57.0f, false }, { 0.5, 1.2, 57.0f, false } } },
        { "a short slip does not",  Spike,   { { 0.0, 1.2, 60.0f, false } } },
        { "a slide joins them",     Slide,   { { 0.0, 0.55, 60.0f, true }, { 0.55, 1.0, 65.0f, false } } },
        { "silence has none",       [](double) { return 0.0; }, {} },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_pName);
        const std::vector<TFoundNote> v = Find(Track(1.2, c.m_fnPitch));
        // Ends the case if the counts differ, as the loop uses one index for both lists.
        REQUIRE(v.size() == c.m_vNotes.size());
        for (size_t i = 0; i < v.size(); ++i) {
            // 0.06 s are about ten frames.
            CHECK(std::abs(v[i].m_dStart - c.m_vNotes[i].m_dStart) < 0.06);
            CHECK(std::abs(v[i].m_dEnd - c.m_vNotes[i].m_dEnd) < 0.06);
            CHECK(std::abs(v[i].m_fPitch - c.m_vNotes[i].m_fPitch) < 0.15f);
            CHECK(v[i].m_bSlur == c.m_vNotes[i].m_bSlur);
        }
    }
}

TEST_CASE("Notes: a soft and less clear one at the end is not lost among many")
{
    // The floor counts half seconds from 0 to 8, so nine notes rise from 50 to 66 in steps of 2,
    // each 0.4 s long with 0.1 s of rest.
    std::vector<TNoteFrame> vFrames = Track(
        4.7, [](double t) { return t < 4.5 && std::fmod(t, 0.5) < 0.4 ? 50.0 + 2.0 * std::floor(2.0 * t) : 0.0; });
    for (TNoteFrame& frame : vFrames)
        if (frame.m_llPosition > 4 * 44100 && frame.m_fPitch > 0.0f) {
            frame.m_fConfidence = 0.6f;
            frame.m_fEnergy = -30.0f;
        }
    CHECK(Find(vFrames).size() == 9);

    // Neither is breath a note, nor the reverb of the last one
    const size_t uLast = size_t(FrameAt(vFrames, 4 * 44100));
    // The sine moves on by 1.7 radians per frame, so the pitch leaps by up to 6 semitones between
    // neighbours and settles nowhere. Silent frames stay at 0.
    for (size_t u = uLast; u < vFrames.size(); ++u)
        vFrames[u].m_fPitch += vFrames[u].m_fPitch > 0.0f ? 4.0f * std::sin(1.7f * float(u)) : 0.0f;
    CHECK(Find(vFrames).size() == 8);
    for (size_t u = uLast; u < vFrames.size(); ++u) {
        // 64 is the pitch of the eighth note, so the ninth now looks like its tail, at -40 dB.
        vFrames[u].m_fPitch = vFrames[u].m_fPitch > 0.0f ? 64.0f : 0.0f;
        vFrames[u].m_fEnergy -= 10.0f;
    }
    CHECK(Find(vFrames).size() == 8);
}

TEST_CASE("Notes: an onset parts a repeated note and tells its start")
{
    std::vector<TNoteFrame> vFrames = Track(1.0, [](double) { return 55.0; });
    CTransients onsets{ { .m_llPosition = 22000, .m_fStrength = 0.8f } };
    // The pitch is constant, so only the onset can part the note. It is given twice: with its
    // exact position in the list, and as a mark on a frame just before it.
    vFrames[FrameAt(vFrames, 22000) - 1].m_bOnset = true;
    const std::vector<TFoundNote> v = Find(vFrames, onsets);
    REQUIRE(v.size() == 2);
    // The nearest frames lie at 21760 and 22016, so exactly 22000 shows that the start is taken
    // from the onset and not from the frame grid.
    CHECK(std::llround(v[1].m_dStart * double(kFs)) == 22000);
}

TEST_CASE("Note events: a chunk keeps them for one reference pitch")
{
    CPliantPitchEvents events{ CPliantPitchEvent::CreateNote(1000, 2000, 60.25f, -0.5f),
                               new CPliantPitchEventConcrete(5, 0, CPliantPitchEvent::eKindPitch, 61.0f) };
    events[0]->SetValueForKey(kKey_PN_Transpose, 1.5f);
    // Too large for 32 bits, so a value cut short on its way through the chunk would show.
    events[0]->SetValueForKey(kKey_PN_SlurStart, 1LL << 40);
    std::unique_ptr<CChunkData> pChunk(CPliantPitchEventConcrete::ConvertVectorToChunk(events, 440.0f));
    // The chunk object and its bytes have separate owners here: pChunk frees the one, pBytes the
    // other.
    const std::unique_ptr<unsigned char[]> pBytes(pChunk->data);
    bool bFailed = false;
    // Another reference pitch gives null without setting bFailed, which tells notes that don't
    // apply from data that is broken.
    float fReference = 442.0f;
    CHECK(!CPliantPitchEvent::ConvertChunkToVector(*pChunk, fReference, bFailed));
    CHECK(!bFailed);
    fReference = 440.0f;
    std::unique_ptr<CPliantPitchEvents> pRead(CPliantPitchEvent::ConvertChunkToVector(*pChunk, fReference, bFailed));
    REQUIRE(pRead);
    REQUIRE(pRead->size() == 2);
    for (size_t i = 0; i < 2; ++i)
        CHECK(static_cast<CPliantPitchEventConcrete*>(events[i])->Compare((*pRead)[i]) == 0);
    float fTranspose = 0.0f;
    long long llStart = 0;
    CHECK((*pRead)[0]->FloatValueForKey(kKey_PN_Transpose, fTranspose));
    CHECK(fTranspose == 1.5f);
    CHECK((*pRead)[0]->Int64ValueForKey(kKey_PN_SlurStart, llStart));
    CHECK(llStart == 1LL << 40);
    DeleteEvents(*pRead);

    pChunk->size -= 8; // cut in the last record
    pRead.reset(CPliantPitchEvent::ConvertChunkToVector(*pChunk, fReference, bFailed));
    CHECK(pRead->size() == 2);
    DeleteEvents(*pRead);
    pChunk->data[59] = 0xFF; // what the first event keeps by name has a length below 0
    CHECK(!CPliantPitchEvent::ConvertChunkToVector(*pChunk, fReference, bFailed));
    // Reads the flag and clears it in one step, so the next refusal has to set it anew.
    CHECK(std::exchange(bFailed, false));
    pChunk->data[24] = 0x70; // more events than there is room for
    CHECK(!CPliantPitchEvent::ConvertChunkToVector(*pChunk, fReference, bFailed));
    CHECK(bFailed);
    DeleteEvents(events);
}

TEST_CASE("Pitch chunk: periods by place, in both versions")
{
    // Three periods 1, 2, 3 are stored 256 samples apart. Without the model flag a position takes
    // the nearest one: 127 still reads 1, 128 already 2. With it, 0 to 255 read the second and 256
    // the third. Past the end the last one holds in both.
    const struct { bool m_bModel; std::vector<float> m_vAt0_127_128_255_256_10000, m_vBuffer; } aCases[] = {
        { false, { 1, 1, 2, 2, 2, 3 }, { 1, 2, 2, 3, 3, 3 } },
        { true,  { 2, 2, 2, 2, 3, 3 }, { 2, 3, 3 } },
    };
    for (const auto& c : aCases) {
        const TTempSoundFile file(std::vector<float>(10));
        {
            const auto pNew = CEAPitchChunk::Create(c.m_bModel, 3, 256);
            for (unsigned u = 0; u < 3; ++u)
                pNew->SetPeriodForIdx(float(u + 1), u);
            // The braces end the life of io before the file is read again below.
            CAudioFileIO io(file.m_Ref, 0);
            REQUIRE(pNew->AddToFile(io));
        }
        const auto pChunk = CEAPitchChunk::CreateFromFile(file.m_Ref);
        REQUIRE(pChunk);
        size_t i = 0;
        for (const unsigned uPosition : { 0u, 127u, 128u, 255u, 256u, 10000u })
            CHECK(pChunk->PeriodForFrame(uPosition) == c.m_vAt0_127_128_255_256_10000[i++]);
        unsigned long uHop = 0;
        CHECK(pChunk->CreatePitchBuffer(uHop) == c.m_vBuffer);
        CHECK(uHop == (c.m_bModel ? 256 : 128));

        CChunkData chunk;
        pChunk->PutDataIntoChunkData(chunk);
        const std::unique_ptr<unsigned char[]> pBytes(chunk.data);
        chunk.data[16] = 200; // frames that are not there
        CHECK(!CEAPitchChunk::Create(chunk));
        // Puts the count back to 3, so that the next refusal is due to byte 23 alone.
        chunk.data[16] = 3;
        chunk.data[23] = 0xFF; // and frames without end
        CHECK(!CEAPitchChunk::Create(chunk));
    }
    CHECK(CEAPitchChunk::Create(true, 0, 0)->PeriodForFrame(5) == 0.0f);
}
