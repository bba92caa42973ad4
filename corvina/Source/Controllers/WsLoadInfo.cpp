/*
 * Measures processor and memory load at each tick of a timer, turns the raw figures into
 * percentages and fractions in take(), and posts a notification. A loaded concert raises a flag
 * that masks the processor load until a delayed call clears it.
 */
#include "corvina/Source/Controllers/WsLoadInfo.h"

#include <algorithm>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "frameworks/KxCore/core/JxHardwareUtilities.h"
#include "pelionpro/core/PnApplication.h"
#include "platform/base/Machine.h"
#include "platform/ui/Alert.h"

namespace {

float fraction(uint64_t part, uint64_t whole)
{
    // An unknown total of 0 gives 0 instead of a division by zero.
    return whole > 0 ? std::min(float(double(part) / double(whole)), 1.0f) : 0;
}

}  // namespace

WsLoadInfo::WsLoadInfo()
{
    m_didLoad = NotificationCenter::defaultCenter().addObserver(
        WsDocument::didLoadNotification, [this](const auto&) { documentStartedLoading(); });
    m_updateTimer.start();
}

void WsLoadInfo::updateCPU()
{
    // Asked once, as the installed memory stays the same while the program runs.
    static const uint64_t memory = JxHardwareUtilities::memorySize();
    Figures figures {0, memory, ::availableMemory(), residentMemory()};
    for (int i = 0; i < PnApplicationCPUCount(); ++i)
        figures.highestProcessorLoad = std::max(figures.highestProcessorLoad, PnApplicationLoadOfCPU(i));
    take(figures);
}

void WsLoadInfo::take(const Figures& figures)
{
    // Clamped before the conversion, so 130.5 becomes 100.
    m_cpuLoad = int(std::clamp(figures.highestProcessorLoad, 0.0f, 100.0f));
    m_freeMemory = figures.freeMemory;
    m_programLoad = fraction(figures.usedByProgram, figures.memory);
    // The numbers are unsigned: more free than total memory would otherwise wrap round to a huge
    // value.
    const uint64_t inUse = figures.memory > figures.freeMemory ? figures.memory - figures.freeMemory : 0;
    // The total is never shown below the program's own share.
    m_machineLoad = std::max(fraction(inUse, figures.memory), m_programLoad);
    NotificationCenter::defaultCenter().post(measuredNotification);
}

void WsLoadInfo::documentStartedLoading()
{
    m_isLoading = true;
    // Restarts the wait: if a second concert loads after 6 seconds, the flag lasts until second
    // 16.
    m_delayed.cancel("clearDocumentLoadingFlag");
    m_delayed.perform("clearDocumentLoadingFlag", 10, [this] { clearDocumentLoadingFlag(); });
}

void WsLoadInfo::setMemoryLevel(int level)
{
    if (level != 2)
        return;
    Alert alert(Alert::Warning, QCoreApplication::translate("WsLoadInfo", "Out of memory."),
        QCoreApplication::translate("WsLoadInfo",
            "There is not enough free memory to continue working with this concert. Corvina will quit now (you will be "
            "prompted to save any changes)."));
    alert.setButtons(QCoreApplication::translate("WsLoadInfo", "Ok"));
    // Blocks until the message is confirmed; quitting comes after that.
    alert.runModal();
    QCoreApplication::quit();
}
