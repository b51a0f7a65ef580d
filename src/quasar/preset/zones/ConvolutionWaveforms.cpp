/*
 * Keeps the list of impulse responses by rack and slot and passes their samples to the audio
 * engine. A load finds or creates the asset, drops the slot's old entry, records the new one, then
 * hands the sound to the engine and marks the slot as changed for editors. m_WaveformMutex guards
 * the list and isn't held while the engine or the editors are called.
 */
#include "quasar/preset/zones/ConvolutionWaveforms.h"
#include "quasar/AudioInterface.h"
#include "quasar/ShellInterface.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/assets/AudioAssetManager.h"
#include <algorithm>

namespace QuasarSharedLib2 {

// No asset: the effect lets the sound through
static void HandToEngine(QuasarPreset& preset, int iRack, int iSlot, AudioAssetRef const& asset)
{
    QuasarAudioInterface* pAudio = preset.getShellInterface()->getAudio();
    if (!pAudio)
        return;
    auto* pSound = asset && !asset->hasFlag(AudioAsset::kMissing) ? asset->getSound() : nullptr;
    // The second pointer is the last channel: with one channel that is index 0 again, so mono
    // feeds both sides; with two it is index 1.
    if (pSound && pSound->numFrames())
        pAudio->setEffectConvolverWaveform(iRack, iSlot, pSound->getSamples(0),
                                           pSound->getSamples(pSound->getNumChannels() - 1), int(pSound->numFrames()),
                                           pSound->getSampleRate());
    else
        pAudio->setEffectConvolverWaveform(iRack, iSlot, nullptr, nullptr, 0, 44100.0f);
}

static void TellEditor(QuasarPreset& preset, int iRack, int iSlot)
{
    preset.getShellInterface()->setParamDirty(QuasarSlotOn(iRack, iSlot), kSourceLibrary);
}

// The list keeps ownership, so the pointer is good only until the slot is unloaded or loaded
// again.
ConvolutionWaveformInfo* QuasarPreset::getConvolutionWaveformInfo(int iRack, int iSlot)
{
    const std::lock_guard edit(m_WaveformMutex);
    for (auto const& pInfo : m_vConvolutionWaveforms)
        if (pInfo->m_iRack == iRack && pInfo->m_iSlot == iSlot)
            return pInfo.get();
    return nullptr;
}

bool QuasarPreset::convolutionWaveformLoad(int iRack, int iSlot, std::string const& sPath,
                                           std::string const& sReference)
{
    AudioAssetManager* pAssets = getShellInterface()->getAudioAssetManager();
    if (!pAssets)
        return false;
    AudioAssetRef asset = pAssets->getImpulseResponseAsset(sPath);
    if (!asset) {
        // A path without an asset still gets one, flagged missing, so that the entry keeps the
        // name; the call then returns false.
        asset = pAssets->newAudioAsset(kAssetImpulseResponse);
        asset->setFlag(AudioAsset::kAudio, true);
        asset->setFlag(AudioAsset::kMissing, true);
        pAssets->setAudioAssetFilename(asset, sPath);
    }
    // Must come before the insert, since it erases whatever entry matches this slot. Passing false
    // leaves a single notice to editors for the whole load.
    convolutionWaveformUnload(iRack, iSlot, false);
    {
        const std::lock_guard lock(m_WaveformMutex);
        m_vConvolutionWaveforms.insert(
            m_vConvolutionWaveforms.begin(),
            std::make_unique<ConvolutionWaveformInfo>(ConvolutionWaveformInfo{ iRack, iSlot, asset, sReference }));
    }
    HandToEngine(*this, iRack, iSlot, asset);
    TellEditor(*this, iRack, iSlot);
    return !asset->hasFlag(AudioAsset::kMissing);
}

void QuasarPreset::convolutionWaveformUnload(int iRack, int iSlot, bool bNotify)
{
    if (getConvolutionWaveformInfo(iRack, iSlot)) {
        // The engine lets go of the samples while the entry still holds the asset.
        HandToEngine(*this, iRack, iSlot, {});
        const std::lock_guard lock(m_WaveformMutex);
        std::erase_if(m_vConvolutionWaveforms,
                      [&](auto const& pInfo) { return pInfo->m_iRack == iRack && pInfo->m_iSlot == iSlot; });
    }
    if (bNotify)
        TellEditor(*this, iRack, iSlot);
}

void QuasarPreset::swapConvolutionWaveforms(int iRack, int iSlotA, int iSlotB)
{
    const std::lock_guard lock(m_WaveformMutex);
    // One pass is enough: with slots 0 and 2, an entry in 0 goes to 2 and one in 2 goes to 0. The
    // engine isn't told here.
    for (auto const& pInfo : m_vConvolutionWaveforms)
        if (pInfo->m_iRack == iRack && (pInfo->m_iSlot == iSlotA || pInfo->m_iSlot == iSlotB))
            pInfo->m_iSlot = pInfo->m_iSlot == iSlotA ? iSlotB : iSlotA;
}

void QuasarPreset::convolutionUpdatePreRender(int iRack, int iSlot)
{
    if (QuasarAudioInterface* pAudio = getShellInterface()->getAudio())
        pAudio->effectConvolverUpdatePreRender(iRack, iSlot);
}

} // namespace QuasarSharedLib2
