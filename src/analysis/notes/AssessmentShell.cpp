// "TUT Assessment": follows a performance of the notes of a lesson
#include "analysis/notes/NoteFinderBaseShell.h"

inline namespace vxdsp {

namespace {
class CTUTAssessmentShell final : public TNoteFinderShell<CNoteFinderMatch>
{
public:
    CTUTAssessmentShell() : TNoteFinderShell("TUT Assessment", "TUT1", "Tutelage - Assessment", EPlugInID(277))
    {
        m_pWhat = "hears whether you play a lesson right";
    }
    long GetNumControllers() const override { return 2; }
};
} // namespace
}

CPlugInShell* NewInstanceCTUTAssessmentShell() { return new CTUTAssessmentShell; }
