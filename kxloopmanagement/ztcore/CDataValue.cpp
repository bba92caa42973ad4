/*
 * Makes the base class's number() throw, and reads a CString's text as a double.
 */
#include "kxloopmanagement/ztcore/CDataValue.h"

#include "kxloopmanagement/ztcore/CException.h"

namespace ztcore {

CDataValue::Number CDataValue::number() const
{
    CParamException("this type of conversion cannot be made for this object").raise();
}

double CString::toDouble() const { return numberOfText(m_text); }
// Going through CDouble gives texts the same cutting and limits as numbers.
int32_t CString::toInt() const { return CDouble(toDouble()).toInt(); }

}  // namespace ztcore
