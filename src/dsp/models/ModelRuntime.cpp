/*
 * Creates the zeroed arrays that models read and write, and picks the model that belongs to a
 * location, with null as the answer when either can't be done.
 */
#include "dsp/models/ModelRuntime.h"
#include "dsp/models/SeparationModel.h"
#include "platform/Collections.h"
#include "platform/SystemServices.h"
#include <new>

inline namespace vxdsp {

std::unique_ptr<MLArray> MLArray::Create(std::initializer_list<long> shape)
{
    std::unique_ptr<MLArray> p(new MLArray);
    p->m_vShape = shape;
    p->m_vStrides.assign(shape.size(), 1);
    p->m_lCount = 1;
    // Going from the last dimension to the first, each stride is the product of the sizes behind
    // it: { 96, 360 } gets strides 360 and 1 and a count of 34560.
    for (size_t i = shape.size(); i-- > 0;) {
        p->m_vStrides[i] = p->m_lCount;
        if (p->m_vShape[i] < 0 || __builtin_mul_overflow(p->m_lCount, p->m_vShape[i], &p->m_lCount))
            return nullptr;
    }
    const auto uBytes = sizeof(float) * static_cast<unsigned long long>(p->m_lCount);
    if (p->m_lCount > 1L << 40 || !HVHardwareUtilities_HasEnoughMemoryFor(uBytes))
        return nullptr;
    p->m_pData.reset(new (std::nothrow) float[p->m_lCount]());
    return p->m_pData ? std::move(p) : nullptr;
}

std::unique_ptr<MLModel> MLModel::Load(__KolxURL const* pLocation, MLModelConfig const&)
{
    const KolxRef<__KolxURL> pSeparation = KolxAdopt(ke77nsfms3_8024::URLOfModelInThisBundle());
    return KolxEqual(pLocation, pSeparation.Get()) ? std::make_unique<CSeparationModel>() : nullptr;
}
}
