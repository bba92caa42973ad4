#include "kxloopmanagement/loop/ReadLoopFile.h"

#include "kxloopmanagement/ztcore/CException.h"

namespace loop {

LoopFile readLoopFile(const std::string& path)
{
    // TODO(IFile): parse the file
    ztcore::CParamException("no loop file can be read yet, such as '%s'", path.c_str()).raise();
}

}  // namespace loop
