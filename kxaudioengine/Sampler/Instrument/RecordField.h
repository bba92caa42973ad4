// Access to one number in a record, with its valid range.
#pragma once

#include <algorithm>

#include "kxaudioengine/Engine/EngineTypes.h"

inline namespace kxaudioengine {

class RecordField {
public:
    RecordField() = default;  // none
    RecordField(int8_t& field, Long lowest, Long highest) : m_byte(&field), m_lowest(lowest), m_highest(highest) {}
    RecordField(int32_t& field, Long lowest, Long highest) : m_long(&field), m_lowest(lowest), m_highest(highest) {}

    // Both do nothing if the field or value is null.
    void get(Long* value) const
    {
        if (value && m_byte)
            *value = *m_byte;
        else if (value && m_long)
            *value = *m_long;
    }
    void set(const Long* value) const
    {
        if (!value)
            return;
        const auto inRange = std::min(std::max(*value, m_lowest), m_highest);
        if (m_byte)
            *m_byte = int8_t(inRange);
        else if (m_long)
            *m_long = inRange;
    }

private:
    int8_t* m_byte = nullptr;
    int32_t* m_long = nullptr;
    Long m_lowest = 0;
    Long m_highest = 0;
};

}  // namespace kxaudioengine
