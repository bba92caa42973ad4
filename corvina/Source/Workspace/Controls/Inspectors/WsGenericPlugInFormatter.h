// Formats the values of a mapping's target as the target itself does: "-6.0 dB", "Sine". Main thread only.
#pragma once

#include <memory>

#include "corvina/Source/Mappings/WsParameterMapping.h"
#include "platform/model/values/Formatter.h"

class WsGenericPlugInFormatter : public Formatter {
public:
    // Without a mapping, all values have an empty text, and no text can be parsed.
    explicit WsGenericPlugInFormatter(std::shared_ptr<WsParameterMapping> mapping = nullptr)
        : m_parameterMapping(std::move(mapping))
    {
    }
    const std::shared_ptr<WsParameterMapping>& parameterMapping() const { return m_parameterMapping; }
    void setParameterMapping(std::shared_ptr<WsParameterMapping> mapping) { m_parameterMapping = std::move(mapping); }

    int minimum() const { return m_parameterMapping ? m_parameterMapping->minLongValue() : 0; }
    int maximum() const { return m_parameterMapping ? m_parameterMapping->maxLongValue() : 0; }

    QString stringForObjectValue(const QVariant& value) const override
    {
        return m_parameterMapping ? m_parameterMapping->editingStringForLongValue(value.toInt()) : QString();
    }
    QVariant getObjectValueForString(const QString& string) const override
    {
        const auto value = m_parameterMapping ? m_parameterMapping->longValueForString(string) : std::nullopt;
        return value ? QVariant(*value) : QVariant();
    }

private:
    std::shared_ptr<WsParameterMapping> m_parameterMapping;
};
