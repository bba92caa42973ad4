/*
 * Adapts a number field to a mapping: the formatter supplies texts and limits, and ValueIncrements
 * the steps.
 */
#include "corvina/Source/Workspace/Controls/Inspectors/MappingValueField.h"

#include "corvina/Source/Workspace/Controls/Inspectors/ValueIncrements.h"
#include "corvina/Source/Workspace/Controls/Inspectors/WsGenericPlugInFormatter.h"

MappingValueField::MappingValueField(QWidget* parent)
    : MappingValueField(std::make_unique<WsGenericPlugInFormatter>(), parent)
{
}

// The base class is initialized before the member, so get() still sees the formatter that is moved
// afterwards.
MappingValueField::MappingValueField(std::unique_ptr<WsGenericPlugInFormatter> formatter, QWidget* parent)
    : Scrubber({.formatter = formatter.get()}, parent), m_formatter(std::move(formatter))
{
    setButtonSymbols(NoButtons);
}

MappingValueField::~MappingValueField() = default;

void MappingValueField::showValueOfMapping(const std::shared_ptr<WsParameterMapping>& mapping, int value)
{
    m_formatter->setParameterMapping(mapping);
    // Needs the new mapping in the formatter. Without one, the range is 0 to 0.
    setRange(m_formatter->minimum(), m_formatter->maximum());
    if (mapping) {
        const auto increments = ValueIncrements::of(*mapping);
        setCoarseIncrement(increments.coarse);
        setSingleStep(increments.normal);
        setFineIncrement(increments.fine);
        setAllowsTextEntry(mapping->canConvertStringValue());
    }
    // Comes last, when format and range already fit the value.
    showNumber(value);
}
