// What the engine's own small plug-ins have in common: controls that a table describes, one bus on each side, and a way
// to hear the device.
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
    Long GetControlValue(short control) override;
    Long SetControlValue(short control, Long value) override;
    Long GetNumBuses(Long configuration, Long ofInput) override;
    Long GetBusFormat(Long configuration, Long ofInput, Long bus) override;

protected:
    // `values` are the controls that keep one, each with its first value.
    MDBuiltInPlug(const char* name, uint32_t type, std::initializer_list<std::pair<short, Long>> values);

    struct Control {
        const char* name = "";
        Long limit = 0;
        Long flags = 0;  // for the host
        const char* unit = "";
    };
    virtual Control describe(short control) const = 0;
    virtual std::string valueText(short control, Long value) const = 0;
    // A control has got another value. Also on the real-time thread, for timed changes.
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

    // Controls that choose a channel of the device, or a pair of them. Values begin at 1; 0 is none.
    Long numChoices(short selectorOfStreams, Long channels) const;
    static Long firstChannel(Long value, Long channels) { return channels == 2 ? 2 * value - 2 : value - 1; }
    static std::string channelText(Long value, Long channels);
    // Their streams; null for what is not there.
    std::pair<MDStream*, MDStream*> deviceStreams(StreamKind kind, Long value, Long channels) const;

    // Puts what the node's device inputs hear into its output. Real-time thread.
    static void hearDevice(const MDPlugInputBusList& inputs, const MDPlugOutputBusList& outputs, Long frames,
                           float gain);

private:
    const char* const m_name;
    std::array<Relaxed<Long>, 9> m_values;
    uint32_t m_keptValues = 0;  // a bit for each control that has one
};

inline namespace kxaudioengine {

// Turns a volume in dB into a factor, and remembers it. Real-time thread.
class DecibelGain {
public:
    float of(Long decibels);

private:
    Long m_decibels = 0;
    float m_gain = 1;
};

}  // namespace kxaudioengine
