// A temporary folder of LV2 bundles. During its lifetime these are the only installed plug-ins, and the cache is empty.
//
//     TestBundles bundles;
//     bundles.addInstalled("mda.lv2");
//     bundles.add("notes", TestBundles::Midi);                // one of testplugins.cpp
#pragma once

#include <dlfcn.h>

#include <cstdlib>

#include "frameworks/KxAudioUnitSupport/PlugInLibrary.h"
#include "frameworks/KxAudioUnitSupport/PlugInScanner.h"
#include "frameworks/KxAudioUnitSupport/tests/TestProbe.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/TemporaryFolder.h"

inline namespace lv2_tests {

class TestBundles {
public:
    enum Kind { Midi = 1, Sound = 2, Window = 4, ManyControls = 8, TallForm = 16, File = 32, ThreeOutputs = 64 };

    TestBundles() { std::filesystem::create_directory(m_folder.path() / "lv2"); }
    TestBundles(const TestBundles&) = delete;
    TestBundles& operator=(const TestBundles&) = delete;

    // The folder with the libraries and Remotehost.
    static std::filesystem::path libraryFolder()
    {
        Dl_info library {};
        dladdr(reinterpret_cast<const void*>(&lv2::PlugInScanner::cacheFile), &library);
        return std::filesystem::path(library.dli_fname).parent_path();
    }

    // The probe of the test plug-ins in this process.
    static TestProbe& probe()
    {
        void* library = lv2::loadPlugInLibrary(libraryFolder() / "libtestplugins.so");
        return *static_cast<TestProbe*>(dlsym(library, "testProbe"));
    }

    std::filesystem::path path(const std::string& bundle) const { return m_folder.path() / "lv2" / bundle; }

    void addInstalled(const std::string& bundle) const
    {
        create_directory_symlink(std::filesystem::path("/usr/lib/lv2") / bundle, path(bundle));
    }
    // With ThreeOutputs, only the last one sounds.
    void add(const std::string& name, int kind) const
    {
        const auto binary = "<file://" + libraryFolder().string() + "/libtestplugins.so>";
        const std::string uri = "<urn:corvina:test:" + name + ">";
        const auto* output = "a lv2:OutputPort, lv2:AudioPort";
        std::string text = "@prefix lv2: <http://lv2plug.in/ns/lv2core#> .\n"
                           "@prefix ui: <http://lv2plug.in/ns/extensions/ui#> .\n"
            + uri + " a lv2:Plugin ; lv2:binary " + binary + " ; <http://usefulinc.com/ns/doap#name> \"Test " + name
            + ": 1/2\" ; lv2:port\n"
            + port(0, "events",
                "a lv2:InputPort, <http://lv2plug.in/ns/ext/atom#AtomPort> ;"
                " <http://lv2plug.in/ns/ext/atom#bufferType> <http://lv2plug.in/ns/ext/atom#Sequence>"
                    + std::string(kind & Midi ? " ; <http://lv2plug.in/ns/ext/atom#supports>"
                                                " <http://lv2plug.in/ns/ext/midi#MidiEvent>"
                                              : "")
                    + std::string(kind & File ? " ; <http://lv2plug.in/ns/ext/atom#supports>"
                                                " <http://lv2plug.in/ns/ext/patch#Message>"
                                              : ""))
            + ",\n"
            + port(1, "in",
                kind & ThreeOutputs ? output
                    : kind & Sound  ? "a lv2:InputPort, lv2:AudioPort"
                                    : "a lv2:InputPort, lv2:CVPort")
            + ",\n"
            + port(2, "level",
                kind & ThreeOutputs ? output
                                    : "a lv2:InputPort, lv2:ControlPort ; "
                                      "lv2:minimum 0.0 ; lv2:maximum 1.0 ; lv2:default 0.0")
            + ",\n" + port(3, "out", output);
        const int numPorts = kind & ManyControls ? 44 : kind & TallForm ? 34 : 4;
        for (int index = 4; index < numPorts; ++index)
            text += ",\n" + port(index, "more" + std::to_string(index), "a lv2:InputPort, lv2:ControlPort");
        if (kind & Window)
            text += " ; ui:ui <urn:corvina:test:window#ui> .\n<urn:corvina:test:window#ui> a ui:X11UI ; ui:binary " + binary;
        if (kind & File)
            text += " ; <http://lv2plug.in/ns/ext/patch#writable> <urn:corvina:test:file> .\n<urn:corvina:test:file>"
                    " <http://www.w3.org/2000/01/rdf-schema#range> <http://lv2plug.in/ns/ext/atom#Path>";
        m_folder.write("lv2/" + name + ".lv2/manifest.ttl", text + " .\n");
    }

private:
    static std::string port(int index, const std::string& name, const std::string& about)
    {
        return "[ lv2:index " + std::to_string(index) + " ; lv2:symbol \"" + name + "\" ; lv2:name \"" + name + "\" ; "
            + about + " ]";
    }

    TemporaryFolder m_folder;
    EnvironmentVariable m_bundles {"LV2_PATH", m_folder.path() / "lv2"};
    EnvironmentVariable m_cache {"XDG_CACHE_HOME", m_folder.path()};
};

}  // namespace lv2_tests
