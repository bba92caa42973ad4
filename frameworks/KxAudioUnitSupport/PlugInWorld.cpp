/*
 * Loads LV2 bundles into one lilv world and turns the RDF data found there into plain PlugIn, Port
 * and BundleContents values. The queries see only what the world has loaded, so `open` or
 * `openAll` has to come first. `describe` looks a plug-in up with `find` and hands it to a
 * Describer, which copies texts and numbers out of lilv's nodes and translates URIs with the
 * constant tables. `contents` lists the plug-in URIs, then the presets with the plug-ins they
 * apply to.
 */
#include "frameworks/KxAudioUnitSupport/PlugInWorld.h"

#include <lv2/atom/atom.h>
#include <lv2/core/lv2.h>
#include <lv2/midi/midi.h>
#include <lv2/patch/patch.h>
#include <lv2/port-groups/port-groups.h>
#include <lv2/port-props/port-props.h>
#include <lv2/presets/presets.h>
#include <lv2/resize-port/resize-port.h>
#include <lv2/state/state.h>
#include <lv2/time/time.h>
#include <lv2/ui/ui.h>
#include <lv2/units/units.h>

#include <algorithm>
#include <cmath>

#include "frameworks/KxAudioUnitSupport/LilvPointers.h"
#include "frameworks/KxAudioUnitSupport/Settings.h"

namespace lv2 {

namespace {

constexpr const char* kType = "http://www.w3.org/1999/02/22-rdf-syntax-ns#type";
constexpr const char* kLabel = "http://www.w3.org/2000/01/rdf-schema#label";
constexpr const char* kRange = "http://www.w3.org/2000/01/rdf-schema#range";
constexpr const char* kReplaces = "http://purl.org/dc/terms/replaces";

// Standard units, for which plug-ins need no description.
constexpr std::pair<const char*, const char*> kUnits[] = {
    {LV2_UNITS__bar, "bars"},
    {LV2_UNITS__beat, "beats"},
    {LV2_UNITS__bpm, "BPM"},
    {LV2_UNITS__cent, "ct"},
    {LV2_UNITS__cm, "cm"},
    {LV2_UNITS__db, "dB"},
    {LV2_UNITS__degree, "°"},
    {LV2_UNITS__frame, "frames"},
    {LV2_UNITS__hz, "Hz"},
    {LV2_UNITS__khz, "kHz"},
    {LV2_UNITS__km, "km"},
    {LV2_UNITS__m, "m"},
    {LV2_UNITS__mhz, "MHz"},
    {LV2_UNITS__midiNote, ""},
    {LV2_UNITS__min, "min"},
    {LV2_UNITS__mm, "mm"},
    {LV2_UNITS__ms, "ms"},
    {LV2_UNITS__oct, "oct"},
    {LV2_UNITS__pc, "%"},
    {LV2_UNITS__s, "s"},
    {LV2_UNITS__semitone12TET, "semi"},
};

// The flags found are combined, so one port can have several. Latency is also in kDesignations, as
// LV2 lets a port state it either way; setting the flag twice changes nothing.
constexpr std::pair<const char*, Port::Flag> kProperties[] = {
    {LV2_CORE__toggled, Port::Toggled},
    {LV2_CORE__enumeration, Port::Enumeration},
    {LV2_CORE__integer, Port::Integer},
    {LV2_PORT_PROPS__trigger, Port::Trigger},
    {LV2_PORT_PROPS__logarithmic, Port::Logarithmic},
    {LV2_PORT_PROPS__notOnGUI, Port::NotOnGUI},
    {LV2_PORT_PROPS__notAutomatic, Port::NotAutomatic},
    {LV2_CORE__sampleRate, Port::SampleRate},
    {LV2_CORE_PREFIX "isSideChain", Port::SideChain},
    {LV2_CORE__connectionOptional, Port::Optional},
    {LV2_CORE__reportsLatency, Port::Latency},
};

// Compared as text with the port's one designation, so at most one entry matches.
constexpr std::pair<const char*, Port::Flag> kDesignations[] = {
    {LV2_CORE__latency, Port::Latency},
    {LV2_CORE__enabled, Port::Enabled},
    {LV2_TIME__beatsPerMinute, Port::Tempo},
    {LV2_CORE__freeWheeling, Port::FreeWheeling},
};

// Only looked up for atom ports.
constexpr std::pair<const char*, Port::Flag> kMessages[] = {
    {LV2_MIDI__MidiEvent, Port::TakesMidi},
    {LV2_TIME__Position, Port::TakesPosition},
    {LV2_PATCH__Message, Port::TakesPatches},
};

// The search does not stop at a match, so the last matching entry wins: a port that is both a
// ControlPort and a CVPort becomes CV. Without a match, the kind keeps its default.
constexpr std::pair<const char*, Port::Kind> kKinds[] = {
    {LV2_CORE__AudioPort, Port::Kind::Audio},
    {LV2_CORE__ControlPort, Port::Kind::Control},
    {LV2_CORE__CVPort, Port::Kind::CV},
    {LV2_ATOM__AtomPort, Port::Kind::Atom},
};

// Null, nodes that are not numbers, infinity and NaN all give `otherwise`, so the result is finite
// whenever `otherwise` is. Integers are converted, for example 5 to 5.0.
float numberOr(const LilvNode* node, float otherwise)
{
    const bool isNumber = node && (lilv_node_is_float(node) || lilv_node_is_int(node));
    const float number = isNumber ? lilv_node_as_float(node) : otherwise;
    return std::isfinite(number) ? number : otherwise;
}

// Reads the description of one plug-in.
class Describer {
public:
    // Both pointers are only borrowed and must stay valid as long as this object.
    Describer(LilvWorld* world, const LilvPlugin* plugIn) : m_world(world), m_plugIn(plugIn) {}

    PlugIn describe() const
    {
        PlugIn about;
        about.uri = textOf(lilv_plugin_get_uri(m_plugIn));
        // lilv returns the names of the plug-in and its author as new nodes, which the caller must
        // free, hence the NodePointer. The URIs of the plug-in and its bundle belong to the
        // plug-in and must not be freed.
        about.name = textOf(NodePointer(lilv_plugin_get_name(m_plugIn)).get());
        about.maker = textOf(NodePointer(lilv_plugin_get_author_name(m_plugIn)).get());
        // The bundle's URI ends with a slash, so parent_path() only removes that slash:
        // "/a/b.lv2/" becomes "/a/b.lv2".
        about.bundle = std::filesystem::path(pathOf(lilv_plugin_get_bundle_uri(m_plugIn))).parent_path();
        about.classes = values(kType).texts;
        // Only the presence of a state counts here; its content is not read.
        about.hasDefaultState = !values(LV2_STATE__state).texts.empty();
        about.replaces = values(kReplaces).texts;
        const NodesPointer required(lilv_plugin_get_required_features(m_plugIn));
        about.requiredFeatures = Values(required.get()).texts;
        about.hasOwnWindow = hasOwnWindow();
        // Of the writable parameters, only those whose range is a path are listed as files.
        for (const auto& uri : values(LV2_PATCH__writable).texts) {
            const auto property = uriNode(m_world, uri.c_str());
            if (textOf(get(property.get(), kRange).get()) == LV2_ATOM__Path)
                about.files.push_back({uri, textOf(get(property.get(), kLabel).get())});
        }

        const uint32_t count = lilv_plugin_get_num_ports(m_plugIn);
        // Ports are added in the order of their index, so the position in `ports` is also lilv's
        // port index.
        for (uint32_t index = 0; index < count; ++index)
            about.ports.push_back(describe(lilv_plugin_get_port_by_index(m_plugIn, index)));
        return about;
    }

private:
    // Copies the nodes' texts, so the collection can be freed right after construction.
    struct Values {
        explicit Values(const LilvNodes* nodes)
        {
            LILV_FOREACH (nodes, i, nodes)
                texts.push_back(textOf(lilv_nodes_get(nodes, i)));
        }
        std::vector<std::string> texts;
    };

    // The collection belongs to the caller and is freed on return, after Values has copied it. The
    // temporary predicate node lives until lilv's call has finished.
    Values values(const char* predicate) const
    {
        const NodesPointer nodes(lilv_plugin_get_value(m_plugIn, uriNode(m_world, predicate).get()));
        return Values(nodes.get());
    }
    // Returns one matching object, or null if there is none. The null argument is the object,
    // which is the part being asked for.
    NodePointer get(const LilvNode* subject, const char* predicate) const
    {
        return NodePointer(lilv_world_get(m_world, subject, uriNode(m_world, predicate).get(), nullptr));
    }
    NodePointer get(const LilvPort* port, const char* predicate) const
    {
        return NodePointer(lilv_port_get(m_plugIn, port, uriNode(m_world, predicate).get()));
    }

    // Only X11 interfaces count; a plug-in with just other kinds of interface gives false.
    bool hasOwnWindow() const
    {
        const UIsPointer all(lilv_plugin_get_uis(m_plugIn));
        const auto x11 = uriNode(m_world, LV2_UI__X11UI);
        LILV_FOREACH (uis, i, all.get()) {
            if (lilv_ui_is_a(lilv_uis_get(all.get(), i), x11.get()))
                return true;
        }
        return false;
    }

    Port describe(const LilvPort* port) const
    {
        Port about;
        about.symbol = textOf(lilv_port_get_symbol(m_plugIn, port));
        about.name = textOf(NodePointer(lilv_port_get_name(m_plugIn, port)).get());
        for (const auto& [uri, kind] : kKinds) {
            if (lilv_port_is_a(m_plugIn, port, uriNode(m_world, uri).get()))
                about.kind = kind;
        }
        if (lilv_port_is_a(m_plugIn, port, uriNode(m_world, LV2_CORE__InputPort).get()))
            about.flags |= Port::Input;
        for (const auto& [uri, flag] : kProperties) {
            if (lilv_port_has_property(m_plugIn, port, uriNode(m_world, uri).get()))
                about.flags |= flag;
        }
        const auto designation = textOf(get(port, LV2_CORE__designation).get());
        for (const auto& [uri, flag] : kDesignations) {
            if (designation == uri)
                about.flags |= flag;
        }
        // Other kinds of port keep the defaults for the message flags and the minimum size.
        if (about.kind == Port::Kind::Atom) {
            for (const auto& [uri, flag] : kMessages) {
                if (lilv_port_supports_event(m_plugIn, port, uriNode(m_world, uri).get()))
                    about.flags |= flag;
            }
            // A missing size becomes 0, and a negative one is raised to 0 before the conversion,
            // because converting a negative float to an unsigned integer is undefined.
            about.minimumSize = uint32_t(std::max(numberOr(get(port, LV2_RESIZE_PORT__minimumSize).get(), 0), 0.0F));
        }
        // Prefers the group's LV2 name and falls back to its label. Ports without a group keep an
        // empty text.
        if (const auto group = get(port, LV2_PORT_GROUPS__group)) {
            about.group = textOf(get(group.get(), LV2_CORE__name).get());
            if (about.group.empty())
                about.group = textOf(get(group.get(), kLabel).get());
        }
        about.unit = unitOf(port);
        readRange(port, about);
        return about;
    }

    // Known units are recognised by URI and get the fixed text, even where that is empty, as for
    // midiNote. For others, the symbol is read from the description of the unit. No unit gives an
    // empty text.
    std::string unitOf(const LilvPort* port) const
    {
        const auto unit = get(port, LV2_UNITS__unit);
        const auto uri = textOf(unit.get());
        for (const auto& [known, text] : kUnits) {
            if (uri == known)
                return text;
        }
        return unit ? textOf(get(unit.get(), LV2_UNITS__symbol).get()) : std::string();
    }

    void readRange(const LilvPort* port, Port& about) const
    {
        // lilv stores new nodes here, or leaves null for values that are not given. `owned` frees
        // them at the end of the function, so the plain pointers can be used until then.
        LilvNode *initial = nullptr, *minimum = nullptr, *maximum = nullptr;
        lilv_port_get_range(m_plugIn, port, &initial, &minimum, &maximum);
        const NodePointer owned[] = {NodePointer(initial), NodePointer(minimum), NodePointer(maximum)};
        // The minimum must come first, as the other two fall back on it. Without any values, the
        // range is 0 to 1, starting at 0. With only a minimum of 5, it is 5 to 6, starting at 5;
        // with only a minimum of -10, it is -10 to 1.
        about.minimum = numberOr(minimum, 0);
        about.maximum = numberOr(maximum, std::max(1.0F, about.minimum + 1));
        about.initial = numberOr(initial, about.minimum);

        const PointsPointer points(lilv_port_get_scale_points(m_plugIn, port));
        LILV_FOREACH (scale_points, i, points.get()) {
            const auto* point = lilv_scale_points_get(points.get(), i);
            about.points.push_back({numberOr(lilv_scale_point_get_value(point), 0),
                textOf(lilv_scale_point_get_label(point))});
        }
        // Points with equal values keep the order in which lilv returned them.
        std::ranges::stable_sort(about.points, {}, &Port::Point::value);
    }

    LilvWorld* const m_world;
    const LilvPlugin* const m_plugIn;
};

}  // namespace

// Defined here because the header only forward-declares lilv's type and does not include lilv.
void PlugInWorld::Free::operator()(LilvWorld* world) const { lilv_world_free(world); }

PlugInWorld::PlugInWorld() : m_world(lilv_world_new()) {}
PlugInWorld::~PlugInWorld() = default;

// Never destroyed, as plug-ins may still use it during program exit.
PlugInWorld& PlugInWorld::shared()
{
    static auto& instance = *new PlugInWorld;
    return instance;
}

void PlugInWorld::open(const std::filesystem::path& bundle)
{
    // Without the trailing slash, "/a/b.lv2/" and "/a/b.lv2" are the same entry in m_open.
    const auto folder = bundle.has_filename() ? bundle : bundle.parent_path();
    if (m_hasAll || std::ranges::count(m_open, folder) > 0)
        return;
    // Appending an empty name adds a trailing slash, which lilv needs to treat the URI as that of
    // a bundle folder.
    const auto uriOf = [this](const std::filesystem::path& open) {
        return NodePointer(lilv_new_file_uri(m_world.get(), nullptr, (open / "").c_str()));
    };
    // Close bundles that were moved or deleted, as they would conflict with their new copies.
    std::erase_if(m_open, [&](const auto& open) {
        // With an error code, exists() does not throw but returns false, so a folder that cannot
        // be examined also counts as gone and is unloaded.
        std::error_code error;
        const bool hasGone = !exists(open, error);
        if (hasGone)
            lilv_world_unload_bundle(m_world.get(), uriOf(open).get());
        return hasGone;
    });
    // The variable keeps what holdFile returned until the bundle is loaded. Without a manifest,
    // the folder is not added to m_open, so a later call tries again.
    const auto manifest = holdFile(folder / "manifest.ttl");
    if (!manifest)
        return;  // lilv would wait for a pipe for ever
    m_open.push_back(folder);
    lilv_world_load_bundle(m_world.get(), uriOf(folder).get());
}

void PlugInWorld::openAll()
{
    // From now on `open` returns at once. The bundles loaded here are not added to m_open, so they
    // do not count when `contents` looks for a preset's bundle.
    m_hasAll = true;
    lilv_world_load_all(m_world.get());
}

std::vector<std::string> PlugInWorld::plugIns() const
{
    std::vector<std::string> uris;
    // This collection belongs to the world and must not be freed.
    const LilvPlugins* all = lilv_world_get_all_plugins(m_world.get());
    LILV_FOREACH (plugins, i, all)
        uris.push_back(textOf(lilv_plugin_get_uri(lilv_plugins_get(all, i))));
    return uris;
}

// The result belongs to the world. A text from which no URI node can be made also gives null.
const LilvPluginImpl* PlugInWorld::find(const std::string& uri) const
{
    const auto node = uriNode(m_world.get(), uri.c_str());
    return node ? lilv_plugins_get_by_uri(lilv_world_get_all_plugins(m_world.get()), node.get()) : nullptr;
}

std::optional<PlugIn> PlugInWorld::describe(const std::string& uri) const
{
    const auto* plugIn = find(uri);
    return plugIn ? std::optional(Describer(m_world.get(), plugIn).describe()) : std::nullopt;
}

// Although it is const, this may load the files of presets into the world.
BundleContents PlugInWorld::contents() const
{
    LilvWorld* world = m_world.get();
    BundleContents contents {plugIns(), {}};

    const auto type = uriNode(world, kType);
    const auto presetType = uriNode(world, LV2_PRESETS__Preset);
    const auto appliesTo = uriNode(world, LV2_CORE__appliesTo);
    const auto label = uriNode(world, kLabel);
    const NodesPointer presets(lilv_world_find_nodes(world, nullptr, type.get(), presetType.get()));
    LILV_FOREACH (nodes, i, presets.get()) {
        const LilvNode* preset = lilv_nodes_get(presets.get(), i);
        NodePointer name(lilv_world_get(world, preset, label.get(), nullptr));
        // A manifest may only name the preset and the file that describes it. That file is loaded
        // only if the label is still missing.
        if (!name && lilv_world_load_resource(world, preset) >= 0)
            name.reset(lilv_world_get(world, preset, label.get(), nullptr));
        const NodesPointer users(lilv_world_find_nodes(world, preset, appliesTo.get(), nullptr));
        // A preset for two plug-ins gives two entries, and one that applies to none is left out.
        LILV_FOREACH (nodes, j, users.get()) {
            // The bundle is only known if exactly one is open; otherwise its path stays empty.
            contents.presets.push_back({textOf(lilv_nodes_get(users.get(), j)), textOf(preset), textOf(name.get()),
                m_open.size() == 1 ? m_open.front().string() : std::string()});
        }
    }
    // Presets without a name are named after the end of their URI.
    for (Preset& preset : contents.presets) {
        // "urn:a#Warm" gives "Warm". If neither character occurs, npos + 1 wraps to 0 and the
        // whole URI is used. A URI that ends in one of them gives an empty name, which the next
        // step replaces.
        if (preset.name.empty())
            preset.name = preset.uri.substr(preset.uri.find_last_of("#/") + 1);
        if (preset.name.empty())
            preset.name = "Preset";
        std::ranges::replace(preset.name, '\n', ' ');
    }
    std::ranges::stable_sort(contents.presets, {}, &Preset::name);
    return contents;
}

}  // namespace lv2
