// Base class of the small built-in plug-ins: controls described by a table, one input and one output bus, and access to
// device streams.
#pragma once

#include <span>
#include <string>
#include <utility>

#include "kxaudioengine/Engine/PlugIns/MDPlug.h"

class MDBuiltInPlug : public MDPlug {
public:
    Long PlugName(short size, char* name) override;
    Long PlugInfo(short selector) override;
    Long GetControlName(short control, short size, char* name) override;
    Long GetControlUnit(short control, short size, char* unit) override;
    Long GetControlFlags(short control) override;
    Long GetControlValueLimit(short control) override;
    Long GetControlValueString(short control, Long value, short size, char* text) override;
    Long GetControlValueFromString(short control, const std::string& text, Long& value) override;
    Long GetControlValueDefault(short control) override;
    Long GetControlValue(short control) override;
    Long SetControlValue(short control, Long value) override;
    Long GetNumBuses(Long configuration, Long ofInput) override;
    Long GetBusFormat(Long configuration, Long ofInput, Long bus) override;

protected:
    // `values`: the controls that store a value, with their defaults.
    MDBuiltInPlug(const char* name, uint32_t type, std::initializer_list<std::pair<short, Long>> values);

    struct Control {
        const char* name = "";
        Long limit = 0;
        Long flags = 0;  // ControlFlags for the host
        const char* unit = "";
    };
    virtual Control describe(short control) const = 0;
    virtual std::string valueText(short control, Long value) const = 0;
    // Called after a control has changed; for scheduled changes on the real-time thread.
    virtual void controlChanged(short) {}
    Long value(short control) const { return m_values[size_t(control)]; }
    void setValue(short control, Long value) { m_values[size_t(control)] = value; }

    struct Configuration {
        TAudioBusFormat input;
        TAudioBusFormat output;
    };
    virtual std::span<const Configuration> configurations() const = 0;

    // "+6", "0", "-12".
    static std::string signedText(Long value);

    // For controls that select a device channel or pair. Values start at 1; 0: none.
    Long numChoices(short selectorOfStreams, Long channels) const;
    static Long firstChannel(Long value, Long channels) { return channels == 2 ? 2 * value - 2 : value - 1; }
    static std::string channelText(Long value, Long channels);
    // The selected streams; null if they do not exist.
    std::pair<MDStream*, MDStream*> deviceStreams(StreamKind kind, Long value, Long channels) const;

    // Copies the node's device inputs to its output. Real-time thread.
    static void copyDeviceInputs(
        const MDPlugInputBusList& inputs, const MDPlugOutputBusList& outputs, Long frames, const GainRamp& gain);

private:
    bool keepsValue(short control) const;

    const char* const m_name;
    std::array<Relaxed<Long>, 9> m_values;
    std::array<Long, 9> m_defaults {};
    uint32_t m_keptValues = 0;  // one bit for each control that stores a value
};

inline namespace kxaudioengine {

// Converts a volume in dB to a linear gain and caches the result. Real-time thread.
class DecibelGain {
public:
    float of(Long decibels);

private:
    Long m_decibels = 0;
    float m_gain = 1;
};

}  // namespace kxaudioengine
