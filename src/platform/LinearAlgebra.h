#pragma once
#include "platform/VectorDSP.h"
#include <cstddef>
#include <cstdint>
#include <vector>

inline namespace vxdsp {

// LAPACK and BLAS with 64-bit integers; matrices are stored column after column. The last arguments are the lengths of
// the option texts. Only dgemv_ and dgesv_ are for the audio thread. The library doesn't export these functions:
// elsewhere in a program the same names may stand for the usual version, with 32-bit integers.
extern "C" {
void dgesv_(const int64_t* n, const int64_t* nrhs, double* a, const int64_t* lda, int64_t* ipiv, double* b,
            const int64_t* ldb, int64_t* info);
void dgetrf_(const int64_t* m, const int64_t* n, double* a, const int64_t* lda, int64_t* ipiv, int64_t* info);
void dgetri_(const int64_t* n, double* a, const int64_t* lda, const int64_t* ipiv, double* work, const int64_t* lwork,
             int64_t* info);
void dgetrs_(const char* trans, const int64_t* n, const int64_t* nrhs, const double* a, const int64_t* lda,
             const int64_t* ipiv, double* b, const int64_t* ldb, int64_t* info, size_t = 1);
void dgeev_(const char* jobvl, const char* jobvr, const int64_t* n, double* a, const int64_t* lda, double* wr,
            double* wi, double* vl, const int64_t* ldvl, double* vr, const int64_t* ldvr, double* work,
            const int64_t* lwork, int64_t* info, size_t = 1, size_t = 1);
void dgesvd_(const char* jobu, const char* jobvt, const int64_t* m, const int64_t* n, double* a, const int64_t* lda,
             double* s, double* u, const int64_t* ldu, double* vt, const int64_t* ldvt, double* work,
             const int64_t* lwork, int64_t* info, size_t = 1, size_t = 1);
void dsysv_(const char* uplo, const int64_t* n, const int64_t* nrhs, double* a, const int64_t* lda, int64_t* ipiv,
            double* b, const int64_t* ldb, double* work, const int64_t* lwork, int64_t* info, size_t = 1);
// Complex numbers as pairs; swork is single precision
void zcgesv_(const int64_t* n, const int64_t* nrhs, double* a, const int64_t* lda, int64_t* ipiv, const double* b,
             const int64_t* ldb, double* x, const int64_t* ldx, double* work, float* swork, double* rwork,
             int64_t* iter, int64_t* info);
void dgemv_(const char* trans, const int64_t* m, const int64_t* n, const double* alpha, const double* a,
            const int64_t* lda, const double* x, const int64_t* incx, const double* beta, double* y,
            const int64_t* incy, size_t = 1);
}

// y = a x, for a matrix of m rows and n columns, stored column after column
inline void MultiplyByVector(int64_t m, int64_t n, const double* a, const double* x, double* y)
{
    const int64_t lOne = 1;
    const double dOne = 1.0, dZero = 0.0;
    dgemv_("N", &m, &n, &dOne, a, &m, x, &lOne, &dZero, y, &lOne);
}

// The matrices below are stored row after row
namespace Vec {
// (rows x inner) times (inner x cols); out must be neither of them
template <class T> inline void MatMul(const T* a, const T* b, T* out, TLen rows, TLen cols, TLen inner)
{
    Clear(out, rows * cols);
    for (TLen r = 0; r < rows; ++r)
        for (TLen k = 0; k < inner; ++k)
            for (TLen c = 0; c < cols; ++c)
                out[r * cols + c] += a[r * inner + k] * b[k * cols + c];
}
// `in` is rows x cols; out must be another matrix
template <class T> inline void Transpose(const T* in, T* out, TLen rows, TLen cols)
{
    for (TLen r = 0; r < rows; ++r)
        for (TLen c = 0; c < cols; ++c)
            out[c * rows + r] = in[r * cols + c];
}
template <class T> inline void SubMatrixCopy(const T* in, T* out, TLen rows, TLen cols, TLen strideIn, TLen strideOut)
{
    for (TLen r = 0; r < rows; ++r)
        Copy(in + r * strideIn, out + r * strideOut, cols);
}

// FIR filters. The signal has n + taps - 1 values; Correlate doesn't reverse the kernel
template <class T> inline void Convolve(const T* signal, const T* kernel, T* out, TLen n, TLen taps)
{
    for (TLen i = 0; i < n; ++i) {
        T sum = 0;
        for (TLen k = 0; k < taps; ++k)
            sum += signal[i + k] * kernel[taps - 1 - k];
        out[i] = sum;
    }
}
template <class T> inline void Correlate(const T* signal, const T* kernel, T* out, TLen n, TLen taps)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = Dot(signal + i, kernel, taps);
}

// Filters an image with an odd kernel of P x Q, centred on each element; where it reaches over the border the result is
// 0
template <class T> inline void Filter2D(const T* image, TLen rows, TLen cols, const T* kernel, TLen P, TLen Q, T* out)
{
    Clear(out, rows * cols);
    for (TLen r = P / 2; r + P / 2 < rows; ++r)
        for (TLen c = Q / 2; c + Q / 2 < cols; ++c) {
            T sum = 0;
            for (TLen p = 0; p < P; ++p)
                for (TLen q = 0; q < Q; ++q)
                    sum += kernel[p * Q + q] * image[(r + p - P / 2) * cols + c + q - Q / 2];
            out[r * cols + c] = sum;
        }
}

// Solves the symmetric Toeplitz system whose first row is r, and gives the prediction-error filter a of r: a[0] is 1,
// the error of a signal s is the sum of a[k] s[m - k]. Where r is zero or singular: a = 1, 0, ..., a solution of zeros,
// and false.
template <class T> inline bool WienerLevinson(const T* r, const T* rhs, T* out, T* errorFilter, TLen n)
{
    Clear(out, n);
    Clear(errorFilter, n);
    if (!n)
        return true;
    errorFilter[0] = T(1);
    T error = r[0];
    if (!(error > T(0)) || !std::isfinite(error))
        return false;
    out[0] = rhs[0] / error;
    for (TLen m = 1; m < n; ++m) {
        T reflection = 0, rest = rhs[m];
        for (TLen k = 0; k < m; ++k) {
            reflection += errorFilter[k] * r[m - k];
            rest -= out[k] * r[m - k];
        }
        reflection = -reflection / error;
        for (TLen i = 0, j = m; i <= j; ++i, --j) {
            const T a = errorFilter[i], b = errorFilter[j];
            errorFilter[i] = a + reflection * b;
            errorFilter[j] = b + reflection * a;
        }
        error *= T(1) - reflection * reflection;
        if (!(error > r[0] * std::numeric_limits<T>::epsilon())) {
            Clear(out, n);
            Clear(errorFilter, n);
            errorFilter[0] = T(1);
            return false;
        }
        rest /= error;
        for (TLen k = 0; k <= m; ++k)
            out[k] += rest * errorFilter[m - k];
    }
    return true;
}
}
}
