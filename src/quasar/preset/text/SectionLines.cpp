/*
 * Lets one description of a section serve both loading and saving, so the order of lines in the
 * text is stated once for both. Each method passes its value to the loader or to the saver,
 * whichever is set, and relies on one of them being there. When loading, the arguments are filled
 * in, and when saving they are only read. Methods that return bool report what the loader found,
 * while saving returns true.
 */
#include "quasar/preset/text/SectionLines.h"
#include "quasar/preset/parameters/ParameterAccess.h"

namespace QuasarSharedLib2 {

bool SectionLines::section(QVR_SECTION_ID eID)
{
    if (m_pLoader)
        return m_pLoader->readSection(eID);
    m_pSaver->pushSection(eID);
    return true;
}

void SectionLines::capability(QVR_CAPABILITY_KEY eKey, bool b)
{
    m_pSaver ? m_pSaver->saveSummaryFlag(eKey, b) : (void)m_pLoader->readAndVerifySummaryFlag(eKey);
}

// Only true is written. When loading, a line that isn't there therefore means false, and the
// shared flag is set just once, with the final value.
void SectionLines::flag(std::string_view sKey, TShared<bool>& shared)
{
    bool b = false;
    if (m_pLoader) {
        if (!m_pLoader->getText().isEmptyLine()) // a text may end before this line
            m_pLoader->readBoolValue(b, sKey);
        shared = b;
    } else if (shared)
        m_pSaver->saveBoolValue(sKey, true);
}

// The extra false passed to the loader sets this apart from line(). The result lets the caller
// react to a line that is absent.
bool SectionLines::lineIfThere(QuasarParamID id, bool& b)
{
    if (m_pLoader)
        return m_pLoader->readBoolParamValue(b, id, {}, false);
    m_pSaver->saveBoolParamValue(id, b);
    return true;
}

bool SectionLines::lineIfThere(QuasarParamID id, int& i)
{
    if (m_pLoader)
        return m_pLoader->readIntParamValue(i, id, {}, false);
    m_pSaver->saveIntParamValue(id, i);
    return true;
}

void SectionLines::line(QuasarParamID id, bool& b)
{
    m_pSaver ? m_pSaver->saveBoolParamValue(id, b) : (void)m_pLoader->readBoolParamValue(b, id);
}

void SectionLines::line(QuasarParamID id, int& i)
{
    if (m_pSaver)
        return m_pSaver->saveIntParamValue(id, i);
    m_pLoader->readIntParamValue(i, id);
    // Values of older texts are updated before they are limited
    if (ParameterInfoRecord const* pRecord = getParameterInfoRecord(id);
        pRecord && pRecord->valueCount && m_pLoader->getVersion() == kPresetVersion)
        i = limitParamInt(m_pLoader->getPreset(), *pRecord, i);
}

void SectionLines::line(QuasarParamID id, uint32_t& u)
{
    m_pSaver ? m_pSaver->saveUIntParamValue(id, u) : (void)m_pLoader->readUIntParamValue(u, id);
}

void SectionLines::line(QuasarParamID id, float& f, int iDecimals)
{
    m_pSaver ? m_pSaver->saveFloatParamValue(id, f, iDecimals) : (void)m_pLoader->readFloatParamValue(f, id);
}

// In a bounce, the song may be replacing the text meanwhile
static std::string CopyOf(std::string const& s, QuasarPreset& preset)
{
    // The copy is complete before the lock is released, so the caller can format it without
    // holding the mutex.
    const std::lock_guard lock(preset.m_Mutex);
    return s;
}

void SectionLines::line(QuasarParamID id, std::string& s)
{
    m_pSaver ? m_pSaver->saveStringParamValue(id, CopyOf(s, m_pSaver->getPreset()))
             : (void)m_pLoader->readStringParamValue(s, id);
}

void SectionLines::line(QuasarParamID id, ControlSignalCSD& signal)
{
    m_pSaver ? m_pSaver->saveControlSignalParam(id, signal, m_bModulation)
             : m_pLoader->readControlSignalParam(signal, id);
}

// Saved like any other string. Only loading differs, where the loader reads the value as a path.
void SectionLines::path(QuasarParamID id, std::string& sPath)
{
    m_pSaver ? m_pSaver->saveStringParamValue(id, CopyOf(sPath, m_pSaver->getPreset()))
             : (void)m_pLoader->readPathParamValue(sPath, id);
}

bool SectionLines::curve(std::string_view sKey, Envelope& curve)
{
    // The key is used only for saving. readEnvelope gets none.
    if (!m_pSaver)
        return m_pLoader->readEnvelope(curve);
    m_pSaver->saveEnvelope(sKey, curve);
    return true;
}

void SectionLines::steps(SequencerSettings& seq)
{
    m_pSaver ? m_pSaver->saveStepSeqData(seq) : m_pLoader->readStepSeqData(seq);
}
}
