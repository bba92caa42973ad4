/*
 * Holds one atomic integer for each entry of a table of controls, and converts these integers to
 * and from quantities, texts and saved settings. Quantities and integers are converted by
 * quantityOf() and valueOf(), on which the texts and the defaults rely as well. Control numbers
 * pass through described(), which turns an invalid one into the unused entry 0, whose limit of 0
 * makes the callers give up. A change is stored first and counted afterwards, so a thread that is
 * processing can notice it without a lock.
 */
#include "frameworks/KxDSP/ControlledPlugIn.h"

#include <strings.h>

#include <algorithm>
#include <charconv>
#include <cmath>

#include "frameworks/KxCore/core/Checksum.h"
#include "frameworks/KxDSP/CHost.h"
#include "frameworks/KxDSP/KxDSPEditor.h"
#include "frameworks/KxDSP/SettingsFiles.h"
#include "platform/base/Bytes.h"

namespace {

using Scale = KxDSPControl::Scale;

constexpr uint32_t kSignature = bytes::fourCC("KDSP");
constexpr size_t kPairSize = 8;
constexpr size_t kChecksumSize = 4;

// Parses the number at the start of a text. A comma is a decimal point, and "k" means thousands.
std::optional<double> numberIn(std::string text)
{
    // std::from_chars takes no leading plus, but GetControlValueText() writes one. With the spaces
    // gone too, "1,5 kHz" is read as 1.5 followed by "k", which gives 1500.
    std::erase_if(text, [](char character) { return character == ' ' || character == '+'; });
    std::ranges::replace(text, ',', '.');
    double number = 0;
    const auto [rest, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc() || !std::isfinite(number))
        return std::nullopt;
    // At the end of the text, rest points to the terminating null character of the string, which
    // may be read.
    return *rest == 'k' || *rest == 'K' ? 1000 * number : number;
}

}  // namespace

// A logarithmic scale needs a minimum above 0. From 20 to 20000 with a limit of 100, the value 50
// gives 20 * 1000^0.5, about 632.
double KxDSPControl::quantityOf(int32_t value) const
{
    if (limit <= 0)
        return 0;
    value = std::clamp(value, 0, limit);
    return scale == Scale::Logarithmic ? minimum * std::pow(maximum / minimum, double(value) / limit)
                                       : minimum + (maximum - minimum) * value / limit;
}

// Rounds to the nearest step: from -60 to 6 with a limit of 660, the quantity 0 gives 60 / 66 *
// 660 = 600. The minimum and maximum must differ, even in unused entries, as the constructor
// converts those too. NaN would pass through the clamp, so ParseValueText() and ConvertToValue()
// reject it beforehand.
int32_t KxDSPControl::valueOf(double quantity) const
{
    quantity = std::clamp(quantity, minimum, maximum);
    const double share = scale == Scale::Logarithmic ? std::log(quantity / minimum) / std::log(maximum / minimum)
                                                     : (quantity - minimum) / (maximum - minimum);
    return int32_t(std::lround(share * limit));
}

class ControlledPlugIn::Editor : public KxDSPEditor {
public:
    explicit Editor(ControlledPlugIn& plugIn) : m_plugIn(plugIn) {}

    int32_t limit(int32_t control) override { return m_plugIn.GetControlLimit(control); }
    int32_t position(int32_t control) override { return m_plugIn.GetControlValue(control); }
    int32_t defaultPosition(int32_t control) override
    {
        return m_plugIn.ConvertToValue(control, m_plugIn.GetControlDefault(control)).value_or(0);
    }
    std::string text(int32_t control, int32_t position) override
    {
        return m_plugIn.GetControlValueText(control, position);
    }
    std::optional<int32_t> positionOfText(int32_t control, const std::string& text) override
    {
        return m_plugIn.ParseValueText(control, text);
    }
    void move(int32_t control, int32_t position) override
    {
        // This call is virtual, so a derived class can react to the move. The host is told
        // afterwards, when the new value can already be read.
        m_plugIn.SetControlValue(control, position);
        if (CHost* host = m_plugIn.host()) {
            host->ParameterChanged(control);
            host->AutomationEvent(control, AutomationHint::UserMoved);
        }
    }

private:
    ControlledPlugIn& m_plugIn;
};

// The vector gets its final size here, because atomics cannot be moved to a larger one. The values
// are written directly and not counted as changes.
ControlledPlugIn::ControlledPlugIn(uint32_t plugInID, std::span<const KxDSPControl> controls)
    : m_plugInID(plugInID), m_controls(controls), m_values(controls.size())
{
    for (size_t control = 0; control < controls.size(); ++control)
        m_values[control] = controls[control].valueOf(controls[control].initial);
}

// Defined here because deleting the editor needs the complete Editor class, which the header only
// declares.
ControlledPlugIn::~ControlledPlugIn() = default;

// ---- Controls

const KxDSPControl& ControlledPlugIn::described(int32_t control) const
{
    // The table needs at least one entry for this. Whoever indexes m_values must check the limit
    // first, as an invalid number is replaced here but not in the caller.
    return m_controls[control > 0 && size_t(control) < m_controls.size() ? size_t(control) : 0];
}

int32_t ControlledPlugIn::GetControlFlags(int32_t control) const
{
    const auto& about = described(control);
    return about.flags | (about.scale == Scale::Switch ? ControlFlag::Stepped : 0)
        | (about.minimum == -about.maximum ? ControlFlag::Centred : 0) | (about.isStored ? 0 : ControlFlag::NotSaved);
}

std::string ControlledPlugIn::GetControlValueText(int32_t control, int32_t value) const
{
    const auto& about = described(control);
    if (about.limit == 0)
        return {};
    if (about.scale == Scale::Switch)
        return value > 0 ? "On" : "Off";
    const double number = about.quantityOf(value);
    // Logarithmic scales show fewer decimals the larger the number is: 0.125, 12.50, 440.0, 12000.
    const int decimals = about.scale == Scale::Linear ? 1 : number < 1 ? 3 : number < 20 ? 2 : number < 1000 ? 1 : 0;
    char digits[32];
    char* end = std::to_chars(digits, std::end(digits), number, std::chars_format::fixed, decimals).ptr;
    return (about.minimum < 0 && number > 0 ? "+" : "") + std::string(digits, end);
}

std::optional<int32_t> ControlledPlugIn::ParseValueText(int32_t control, const std::string& text) const
{
    // A text that is neither "On" nor "Off" is still tried as a number, so "1" switches on as
    // well.
    if (described(control).scale == Scale::Switch) {
        for (const int32_t value : {0, 1}) {
            if (strcasecmp(text.c_str(), GetControlValueText(control, value).c_str()) == 0)
                return value;
        }
    }
    const auto number = numberIn(text);
    return number && described(control).limit > 0 ? std::optional(described(control).valueOf(*number)) : std::nullopt;
}

std::optional<int32_t> ControlledPlugIn::ConvertToValue(int32_t control, float quantity) const
{
    const auto& about = described(control);
    return about.limit > 0 && !std::isnan(quantity) ? std::optional(about.valueOf(quantity)) : std::nullopt;
}

int32_t ControlledPlugIn::GetControlValue(int32_t control) const
{
    return described(control).limit > 0 ? m_values[size_t(control)].load(std::memory_order_relaxed) : 0;
}

void ControlledPlugIn::SetControlValue(int32_t control, int32_t value)
{
    const int32_t limit = described(control).limit;
    if (limit == 0)
        return;
    m_values[size_t(control)].store(std::clamp(value, 0, limit), std::memory_order_relaxed);
    // Release pairs with the acquire in numChanges(): who sees the new count also sees the value.
    // A value stored after the count was read raises the count again, and is noticed at the next
    // check.
    m_numChanges.fetch_add(1, std::memory_order_release);
}

// ---- Settings

std::vector<uint8_t> ControlledPlugIn::GetSettings() const
{
    ByteWriter writer;
    writer.write<uint32_t>(kSignature);
    writer.write<uint32_t>(m_plugInID);
    const auto isStored = [](const KxDSPControl& about) { return about.limit > 0 && about.isStored; };
    // Must count exactly the controls that the loop below writes, since SetSettings() takes what
    // follows that many pairs for paths.
    writer.write<uint32_t>(uint32_t(std::ranges::count_if(m_controls, isStored)));
    for (int32_t control = 1; control < GetControlCount(); ++control) {
        if (!isStored(described(control)))
            continue;
        writer.write<int32_t>(control);
        writer.write<int32_t>(GetControlValue(control));
    }
    writer.write<uint32_t>(checksumOf(writer.data()));
    return settingsWithFiles(writer.data(), filesToStore());
}

// Gets no length, so the caller must make sure that kSettingsHeaderSize bytes can be read.
bool ControlledPlugIn::SettingsCompatible(const void* settings) const
{
    ByteReader reader({static_cast<const uint8_t*>(settings), kSettingsHeaderSize});
    return reader.read<uint32_t>() == kSignature && reader.read<uint32_t>() == m_plugInID;
}

bool ControlledPlugIn::SetSettings(std::span<const uint8_t> settings, int32_t)
{
    if (settings.size() < kSettingsHeaderSize + kChecksumSize || !SettingsCompatible(settings.data()))
        return false;
    const auto checked = settings.first(settings.size() - kChecksumSize);
    ByteReader reader(checked);
    reader.skip(kSettingsHeaderSize - sizeof(uint32_t));
    const size_t numPairs = reader.read<uint32_t>();
    // Dividing the bytes that are left, rather than multiplying the number of pairs, cannot
    // overflow with a damaged number.
    if (numPairs > reader.left() / kPairSize
        || checksumOf(checked) != bytes::loadBig<uint32_t>(settings.last(kChecksumSize).data()))
        return false;

    // Determine all values first, so that a plug-in that is processing never uses the defaults in between.
    std::vector<int32_t> values;
    for (const auto& about : m_controls)
        values.push_back(about.valueOf(about.initial));
    for (size_t pair = 0; pair < numPairs; ++pair) {
        const auto control = reader.read<uint32_t>();
        const auto value = reader.read<int32_t>();
        // Unknown controls are skipped; a negative number is huge when read as unsigned, and
        // skipped too. If a control occurs twice, the last value counts.
        if (control < values.size())
            values[control] = value;
    }
    std::vector<std::string> paths;
    while (reader.left() > 0) {
        const size_t length = reader.read<uint32_t>();
        // Nothing has been changed up to here, so the plug-in keeps its state if a path is cut
        // off.
        if (reader.failed() || length > reader.left())
            return false;
        const auto path = reader.readBytes(length);
        paths.emplace_back(path.begin(), path.end());
    }
    for (size_t control = 1; control < values.size(); ++control) {
        // Names the class to bypass overrides, which may treat a new value as an action of the
        // user. It also clamps values beyond the limit.
        if (m_controls[control].isStored)
            ControlledPlugIn::SetControlValue(int32_t(control), values[control]);
    }
    // Called even without paths, so that a plug-in learns that the settings have no files.
    takeStoredFiles(paths);
    return true;
}

std::vector<std::string> ControlledPlugIn::GetUsedFilesOfSettings(std::span<const uint8_t> settings) const
{
    const bool isOwn = settings.size() >= kSettingsHeaderSize && SettingsCompatible(settings.data());
    return isOwn ? filesInSettings(settings) : std::vector<std::string>();
}

// ---- The editor

KxDSPEditor* ControlledPlugIn::MakeEditorView()
{
    // Repeated calls return the same editor until CloseEditor() deletes it.
    if (!m_editor)
        m_editor = std::make_unique<Editor>(*this);
    return m_editor.get();
}

void ControlledPlugIn::CloseEditor() { m_editor = nullptr; }
