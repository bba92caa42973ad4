/*
 * Deletes a shared object when its last reference is released, and reports misuse. A release
 * without a reference throws, whereas the destructor only writes to the log, as destructors should
 * not throw.
 */
#include "kxloopmanagement/ztcore/CSharedObject.h"

#include "kxloopmanagement/ztcore/CException.h"
#include "platform/base/Log.h"

namespace ztcore {

CSharedObject::~CSharedObject()
{
    if (m_references > 0)
        logMessage("DELETING OBJECT THAT IS REFERENCED (this = %p)", static_cast<const void*>(this));
}

void CSharedObject::releaseReference() const
{
    // The order lets the thread that deletes the object see what others wrote before their
    // release.
    const auto before = m_references.fetch_sub(1, std::memory_order_acq_rel);
    if (before < 1) {
        // Puts the count back, so that the failed release leaves it as it was.
        m_references.fetch_add(1);
        CException(ErrorType::Param, "REFERENCE WAS SOMEHOW RELEASED TOO MANY TIMES").raise();
    }
    if (before == 1)
        delete this;
}

void throwNullReference()
{
    CException(ErrorType::Param, "INVOKING METHOD OR ACCESSING MEMBER FOR NULL REFERENCE").raise();
}

}  // namespace ztcore
