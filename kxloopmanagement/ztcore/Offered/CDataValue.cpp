/*
 * Converts texts to numbers and character codes and back, and makes number types throw for values
 * without a number.
 */
#include "kxloopmanagement/ztcore/Offered/CDataValue.h"

#include "kxloopmanagement/ztcore/CException.h"
#include "platform/base/Bytes.h"

namespace ztcore {

CDataValue::Number CDataValue::number() const
{
    CParamException("this type of conversion cannot be made for this object").raise();
}

CDataValueRef CString::createWithFourCharCode(uint32_t code)
{
    std::string text;
    // Lowest byte first, up to the first zero byte: 0x6261 gives "ab".
    for (; code & 0xFF; code >>= 8)
        text += char(code);
    return makeRef<CString>(decodeLegacyText(text).value_or(""));
}

uint32_t CString::toFourCharCode() const
{
    if (m_text.size() != 4)
        CParamException("string not 4 bytes long").raise();
    return bytes::loadLittle<uint32_t>(m_text.data());
}

double CString::toDouble() const { return numberOfText(m_text); }
// By way of double, so "3.9" gives 3 and numbers too large are clamped.
int32_t CString::toInt() const { return CDouble(toDouble()).toInt(); }

}  // namespace ztcore
