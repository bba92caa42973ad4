// A field for a value of a mapping's target, in the target's own format, such as "-6.0 dB". It can be dragged in steps
// that suit the target's range, and typed if the target can parse a text. Main thread only.
#pragma once

#include <memory>

#include "frameworks/Tessel/Scrubber.h"

class WsGenericPlugInFormatter;
class WsParameterMapping;

class MappingValueField : public Scrubber {
    Q_OBJECT
public:
    explicit MappingValueField(QWidget* parent = nullptr);
    ~MappingValueField() override;

    // A null mapping clears the field.
    void showValueOfMapping(const std::shared_ptr<WsParameterMapping>& mapping, int value);

private:
    explicit MappingValueField(std::unique_ptr<WsGenericPlugInFormatter> formatter, QWidget* parent);

    const std::unique_ptr<WsGenericPlugInFormatter> m_formatter;
};
