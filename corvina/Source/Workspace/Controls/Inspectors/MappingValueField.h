// A field for a value of a mapping's target, which reads as the target shows it: "-6.0 dB". It is dragged in steps that
// suit the target's range, and typed where the target can read a text. Main thread only.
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

    // Null for none.
    void showValueOfMapping(const std::shared_ptr<WsParameterMapping>& mapping, int value);

private:
    explicit MappingValueField(std::unique_ptr<WsGenericPlugInFormatter> formatter, QWidget* parent);

    const std::unique_ptr<WsGenericPlugInFormatter> m_formatter;
};
