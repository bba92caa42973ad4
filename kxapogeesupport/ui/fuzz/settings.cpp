// Loads the input as a file with the settings of two audio interfaces, shows them, and saves them. What has been saved
// can be loaded.
#include <QCoreApplication>
#include <cstdlib>

#include "kxapogeesupport/core/SimulatedApogee.h"
#include "kxapogeesupport/ui/EnsembleSettings.h"
#include "platform/audio/AudioDevices.h"
#include "platform/base/Log.h"
#include "platform/model/application/EngineServices.h"
#include "platform/model/fuzz/PropertyListMutator.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

// The services are installed before the first unit is added. The numbers 1 and 2 tell the two
// units apart.
struct Units {
    Units()
    {
        installEngineServices();
        for (const int number : {1, 2})
            devices.add(std::make_shared<apogee::SimulatedDevice>(apogee::Model::Ensemble, number));
    }
    AudioDevices devices;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    // QCoreApplication keeps a reference to the count, so it must live as long as the application.
    static int count = 0;
    static auto* const application = new QCoreApplication(count, nullptr);
    // Made in the first run and shared by all later ones, so the units keep what earlier inputs
    // have set.
    [[maybe_unused]] static auto* const units = new Units;
    static const TemporaryFolder folder;
    const LogCapture quiet;
    const std::string_view input(reinterpret_cast<const char*>(data), size);
    const auto path = QString::fromStdString(folder.write("Interfaces.plist", input));
    EnsembleSettings settings;
    if (settings.loadFile(path)) {
        // The results do not matter here; reading must merely work with whatever the file has set.
        for (const char* key : {"clockSources", "unitNames", "GeneralClockSelect", "OutputsMainLevel"})
            if (settings.hasKey(key))
                settings.valueForKey(key);
        // An empty text means that saving worked. Abort makes the fuzzer report the input.
        if (settings.saveFile(path).isEmpty() && !settings.loadFile(path))
            std::abort();
    }
    // Delivers what this input has queued while its settings still exist, and not during the next
    // input.
    application->processEvents();
    return 0;
}
