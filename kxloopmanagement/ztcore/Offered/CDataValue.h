// A shared value that holds a number or string and can be converted to other types.
//
//     const CDataValueRef tempo(new CDouble(120));
//     tempo->toString();                             // "120"
//     tempo->toInt();                                // 120
//
// Strings can only be converted to int and double; other number types throw a CException. Thread-safe.
#pragma once

#include <concepts>
#include <cstdint>
#include <limits>
#include <string>
#include <type_traits>
#include <utility>
#include <variant>

#include "kxloopmanagement/ztcore/CSharedObject.h"
#include "kxloopmanagement/ztcore/Text.h"
#include "platform/base/TextEncoding.h"
#include "platform/base/plist/PropertyList.h"

namespace ztcore {

class CDataValue : public CSharedObject {
public:
    virtual std::string toString() const = 0;

    // Fractions are truncated. Integers lose the upper bits that do not fit; doubles are clamped.
    virtual int32_t toInt() const { return to<int32_t>(); }
    virtual double toDouble() const { return to<double>(); }
    uint32_t toUInt() const { return to<uint32_t>(); }
    float toFloat() const { return to<float>(); }
    int16_t toShort() const { return to<int16_t>(); }
    uint16_t toUShort() const { return to<uint16_t>(); }
    int32_t toLong() const { return to<int32_t>(); }
    uint32_t toULong() const { return to<uint32_t>(); }
    int8_t toChar() const { return to<int8_t>(); }
    uint8_t toUChar() const { return to<uint8_t>(); }
    bool toBool() const { return to<bool>(); }  // whether it is not 0
    int64_t toLongLong() const { return to<int64_t>(); }
    uint64_t toULongLong() const { return to<uint64_t>(); }

protected:
    using Number = std::variant<int64_t, uint64_t, double>;
    virtual Number number() const;  // throws a CException

private:
    template <typename To>
    To to() const
    {
        return std::visit([](auto value) { return convert<To>(value); }, number());
    }
    template <typename To>
    static To convert(auto value)
    {
        using Limits = std::numeric_limits<To>;
        if constexpr (std::same_as<To, bool>)
            return value != 0;
        else if constexpr (std::floating_point<decltype(value)> && std::integral<To>)
            return !(value > double(Limits::min())) ? Limits::min()
                : value < double(Limits::max())     ? To(value)
                                                    : Limits::max();
        else
            return To(value);
    }
};
using CDataValueRef = Ref<CDataValue>;

template <typename T>
class CNumberTemplate final : public CDataValue {
public:
    explicit CNumberTemplate(T value) : m_value(value) {}

    // A char is the character of that code.
    std::string toString() const override
    {
        if constexpr (std::same_as<T, bool>)
            return m_value ? "true" : "false";
        else if constexpr (sizeof(T) == 1)
            return decodeLegacyText(std::string(1, char(m_value))).value_or("");
        else if constexpr (std::floating_point<T>)
            return textOfNumber(double(m_value));
        else
            return std::to_string(m_value);
    }
    // The number as a property list value.
    plist::Value toNSNumber() const { return m_value; }

private:
    Number number() const override
    {
        if constexpr (std::floating_point<T>)
            return double(m_value);
        else
            return std::conditional_t<std::is_signed_v<T>, int64_t, uint64_t>(m_value);
    }
    T m_value;
};

using CDouble = CNumberTemplate<double>;
using CFloat = CNumberTemplate<float>;
using CInt = CNumberTemplate<int32_t>;
using CUInt = CNumberTemplate<uint32_t>;
using CLong = CInt;
using CULong = CUInt;
using CLongLong = CNumberTemplate<int64_t>;
using CULongLong = CNumberTemplate<uint64_t>;
using CShort = CNumberTemplate<int16_t>;
using CUShort = CNumberTemplate<uint16_t>;
using CChar = CNumberTemplate<int8_t>;
using CUChar = CNumberTemplate<uint8_t>;
using CBool = CNumberTemplate<bool>;

class CString final : public CDataValue {
public:
    explicit CString(std::string utf8) : m_text(std::move(utf8)) {}
    // Four characters as one number, the first one in its lowest byte, and back. Other texts throw a CException.
    static CDataValueRef createWithFourCharCode(uint32_t code);
    uint32_t toFourCharCode() const;

    std::string toString() const override { return m_text; }
    // The number that the text begins with, or 0.
    int32_t toInt() const override;
    double toDouble() const override;

private:
    std::string m_text;
};

}  // namespace ztcore
