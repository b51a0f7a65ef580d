#pragma once
#include <vector>

inline namespace vxdsp {

// A small dense matrix of doubles, row after row, with the functions of a numerical scripting language. Vectors have
// one row or one column; complex numbers are rows of two columns. Reading or writing an element out of range stops the
// program. Operands of unlike size are combined as far as both reach.
class CFloatMatrix
{
public:
    enum TAxis { eRowWise = 0, eColumnWise = 1 };       // along each row, or down each column
    enum SLESolver { eSolverLU = 0, eSolverSymmetric = 1 };

    CFloatMatrix() = default;
    CFloatMatrix(unsigned long uRows, unsigned long uCols, bool bClear = true); // zeros in any case
    // The source lists the matrix row after row, or column after column
    CFloatMatrix(unsigned long uRows, unsigned long uCols, double const* pData, bool bRowMajor);
    CFloatMatrix(unsigned long uRows, unsigned long uCols, float const* pData, bool bRowMajor);
    explicit CFloatMatrix(std::vector<double> const& vColumn);
    explicit CFloatMatrix(std::vector<float> const& vColumn);
    CFloatMatrix(CFloatMatrix const&) = default;
    CFloatMatrix& operator=(CFloatMatrix const&) = default;
    CFloatMatrix(CFloatMatrix&& other) noexcept { *this = static_cast<CFloatMatrix&&>(other); }
    CFloatMatrix& operator=(CFloatMatrix&& other) noexcept;

    double& operator()(unsigned long r, unsigned long c)
    {
        if (!(r < m_uNumRows && c < m_uNumCols))
            Fail("r < m_uNumRows && c < m_uNumCols");
        return m_vData[r * m_uNumCols + c];
    }
    double operator()(unsigned long r, unsigned long c) const { return const_cast<CFloatMatrix&>(*this)(r, c); }
    double& operator()(unsigned long x) // of a vector
    {
        if (!(x < m_uNumRows * m_uNumCols && (m_uNumRows == 1 || m_uNumCols == 1)))
            Fail("x < m_uNumRows*m_uNumCols && (m_uNumRows == 1 || m_uNumCols == 1)");
        return m_vData[x];
    }
    double operator()(unsigned long x) const { return const_cast<CFloatMatrix&>(*this)(x); }

    void SetSize(unsigned long uRows, unsigned long uCols, bool bClear); // values keep their place in the storage
    void Clear();
    void Fill(double dValue);
    void FillMatrixWithData(float const* pData, unsigned long uLength, bool bRowMajor);
    void FillMatrixWithData(double const* pData, unsigned long uLength, bool bRowMajor);

    // Element by element, but for the matrix product *
    CFloatMatrix operator+(CFloatMatrix const& B) const;
    CFloatMatrix operator-(CFloatMatrix const& B) const;
    CFloatMatrix operator%(CFloatMatrix const& B) const; // product of the elements
    CFloatMatrix operator/(CFloatMatrix const& B) const;
    CFloatMatrix operator*(CFloatMatrix const& B) const;
    CFloatMatrix operator+(double s) const;
    CFloatMatrix operator-(double s) const;
    CFloatMatrix operator*(double s) const;
    CFloatMatrix operator/(double s) const;
    CFloatMatrix operator-() const;
    CFloatMatrix& operator+=(CFloatMatrix const& B);
    CFloatMatrix& operator-=(CFloatMatrix const& B);
    CFloatMatrix& operator*=(CFloatMatrix const& B);
    CFloatMatrix& operator*=(double s);
    CFloatMatrix& operator/=(double s);

    // The same into a matrix C that has its size already
    static void MatrixAddition(CFloatMatrix& A, CFloatMatrix& B, CFloatMatrix& C);
    static void MatrixSubtraction(CFloatMatrix& A, CFloatMatrix& B, CFloatMatrix& C);
    static void MatrixNegation(CFloatMatrix& A, CFloatMatrix& C);
    static void MatrixScalarAddition(CFloatMatrix& A, double s, CFloatMatrix& C);
    static void MatrixScalarMultply(CFloatMatrix& A, double s, CFloatMatrix& C);
    static void MatrixScalarDivision(CFloatMatrix& A, double s, CFloatMatrix& C);
    static void ElementWiseMultipy(CFloatMatrix& A, CFloatMatrix& B, CFloatMatrix& C);
    static void ElementWiseDivision(CFloatMatrix& A, CFloatMatrix& B, CFloatMatrix& C);
    static void MatrixMultiply(CFloatMatrix& A, CFloatMatrix& B, CFloatMatrix& C);
    static void CopyRow(CFloatMatrix& A, unsigned long r, CFloatMatrix& C);
    static void CopyColumn(CFloatMatrix& A, unsigned long c, CFloatMatrix& C);
    static void CopySubMatrix(CFloatMatrix& A, unsigned long r0, unsigned long c0, unsigned long r1, unsigned long c1,
                              CFloatMatrix& C);

    // Rows, columns and blocks; bounds are inclusive
    double* GetRow(unsigned long r, unsigned long& uCols);
    CFloatMatrix GetRow(unsigned long r) const;
    CFloatMatrix GetCol(unsigned long c) const;
    CFloatMatrix GetSubMat(unsigned long r0, unsigned long c0, unsigned long r1, unsigned long c1) const;
    void SetRow(unsigned long r, CFloatMatrix const& source);
    void SetCol(unsigned long c, CFloatMatrix const& source);
    void SetSubMat(unsigned long r0, unsigned long c0, unsigned long r1, unsigned long c1, CFloatMatrix const& source);
    CFloatMatrix T() const;
    static CFloatMatrix& T(CFloatMatrix& A, CFloatMatrix& B); // into B, which holds as many elements
    void FlipUD();
    static void FlipUD(CFloatMatrix& M) { M.FlipUD(); }
    static CFloatMatrix& Circshift(CFloatMatrix& M, int iRows, int iCols);
    static CFloatMatrix& JoinHoriz(CFloatMatrix const& A, CFloatMatrix const& B, CFloatMatrix& out);
    static CFloatMatrix& JoinVert(CFloatMatrix const& A, CFloatMatrix const& B, CFloatMatrix& out);

    // In place
    CFloatMatrix& Sqrt();
    CFloatMatrix& Square();
    CFloatMatrix& Log();
    CFloatMatrix& Exp();
    CFloatMatrix& Cos();
    static CFloatMatrix& Sqrt(CFloatMatrix& M) { return M.Sqrt(); }
    static CFloatMatrix& Square(CFloatMatrix& M) { return M.Square(); }
    static CFloatMatrix& Log(CFloatMatrix& M) { return M.Log(); }
    static CFloatMatrix& Exp(CFloatMatrix& M) { return M.Exp(); }
    static CFloatMatrix& Cos(CFloatMatrix& M) { return M.Cos(); }

    bool IsFinite() const;
    static bool Equal(CFloatMatrix const& A, CFloatMatrix const& B);
    void Print(char const* pName) const; // at most 20 rows and columns
    bool WriteToCSV(char const* pPath) const;

    // Statistics
    static double Median(CFloatMatrix const& M);
    static double Mean(CFloatMatrix const& M);
    static double StdDev(CFloatMatrix const& M); // of the whole population
    static double EuclideanNorm(CFloatMatrix const& M);
    static CFloatMatrix Sum(CFloatMatrix const& M, TAxis eAxis);
    static double Max(CFloatMatrix const& M); // in single precision
    static double Min(CFloatMatrix const& M);
    static double MaxWithIndex(CFloatMatrix const& M, unsigned long& uRow, unsigned long& uCol);
    static double MinWithIndex(CFloatMatrix const& M, unsigned long& uRow, unsigned long& uCol);
    static CFloatMatrix Sort(CFloatMatrix const& M, TAxis eAxis);
    static CFloatMatrix Covariance(CFloatMatrix const& M); // of the rows, over the columns
    double cosineDistance(CFloatMatrix& b);
    // In bits, between Gaussian models of the rows
    static double JensenShannonDivergence(CFloatMatrix const& A, CFloatMatrix const& B);

    // Linear algebra. What can't be computed gives zeros.
    static CFloatMatrix EigenDecomp(CFloatMatrix const& M); // the eigenvalues
    static double Determinant(CFloatMatrix const& M);
    static unsigned long Rank(CFloatMatrix const& M);
    static CFloatMatrix Solve(CFloatMatrix const& A, CFloatMatrix const& B, SLESolver eSolver); // A X = B
    static CFloatMatrix Inv(CFloatMatrix const& M); // of a singular matrix: huge, but finite
    static CFloatMatrix Toeplitz(CFloatMatrix const& v);
    static CFloatMatrix Eye(unsigned long uRows, unsigned long uCols);
    static CFloatMatrix& Linspace(double dStart, double dEnd, unsigned long n, CFloatMatrix& out);

    // Polynomials (highest power first) and signals, as columns
    static CFloatMatrix Roots(CFloatMatrix const& p);
    static CFloatMatrix Deconv(CFloatMatrix const& b, CFloatMatrix const& a); // the quotient b / a
    // x filtered by b / a, from rest
    static CFloatMatrix Filter(CFloatMatrix const& b, CFloatMatrix const& a, CFloatMatrix const& x);
    static CFloatMatrix ConvWithKernel(CFloatMatrix const& image, CFloatMatrix const& kernel);
    static CFloatMatrix Angle(CFloatMatrix const& M);

    std::vector<double> m_vData;
    unsigned long m_uNumRows = 0, m_uNumCols = 0;

private:
    [[noreturn]] static void Fail(char const* pExpression);
    template <class TValue> void FillFrom(TValue const* pData, bool bRowMajor);
};
}
