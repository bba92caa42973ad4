/*
 * Converts between pixels, stage units and blocks, and stores the measures of the stage with the
 * layout. The size and scale of the screen are shared by all instances: updateScreenSize() writes
 * them, and they are empty and 1 before its first call. Lengths that are read from an archive are
 * checked before they are used.
 */
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"

#include <QGuiApplication>
#include <QScreen>
#include <QWidget>
#include <algorithm>

#include "corvina/Source/Controllers/WsApplication.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/archives/Coder.h"

namespace {

std::atomic<QSize> mainScreenSize(QSize(0, 0));
std::atomic<float> mainScreenRatio = 1;

bool isLength(double length)
{
    // NaN fails the comparison too, so that a damaged value is replaced by the default.
    return length > 0 && length <= 1e6;
}

}  // namespace

QSizeF WsViewState::screenSize()
{
    return mainScreenSize.load();
}

float WsViewState::pixelRatio() { return mainScreenRatio; }

void WsViewState::updateScreenSize()
{
    const auto* controller = WsApplication::mainWindowController();
    const auto* screen = controller ? controller->window()->screen() : QGuiApplication::primaryScreen();
    mainScreenRatio = screen ? float(screen->devicePixelRatio()) : 1;
    // Qt gives logical pixels: 1920 by 1080 at a ratio of 2 is stored as 3840 by 2160.
    mainScreenSize = screen ? screen->size() * screen->devicePixelRatio() : QSize(0, 0);
}

void WsViewState::updatePrefValues()
{
    m_depth = float(std::clamp(UserSettings::standard().doubleForKey("ViewingDistance"), 0.0, 1.0));
}

float WsViewState::targetScaling() const
{
    const qreal stageWidth = 2 * glViewSize().width();
    return stageWidth > 0 ? float(screenSize().width() / stageWidth) * scaling() * defaultDepth() : 0;
}

QSizeF WsViewState::scaledSizeForSize(const QSizeF& size) const
{
    // In this order, whole numbers of blocks come out exactly.
    return size * (2 * adjustedFactor() - 1) / (adjustedFactor() * m_buildingBlockSize);
}

void WsViewState::encodeWithCoder(Coder& coder) const
{
    coder.encodeFloatForKey(m_buildingBlockSize, "buildingBlockSize");
    coder.encodeObjectForKey(viewSize(), "viewSize");
    if (m_rescaleTextFactor != 1)
        coder.encodeFloatForKey(m_rescaleTextFactor, "rescaleTextFactor");
}

std::shared_ptr<Object> WsViewState::initWithCoder(Coder& coder)
{
    const float blockSize = coder.decodeFloatForKey("buildingBlockSize");
    m_buildingBlockSize = isLength(blockSize) ? blockSize : defaultBuildingBlockSize();
    const auto size = coder.decodeObjectForKey("viewSize").toSizeF();
    setViewSize(isLength(size.width()) && isLength(size.height()) ? size : defaultViewSize());
    if (const float factor = coder.decodeFloatForKey("rescaleTextFactor"); isLength(factor))
        m_rescaleTextFactor = factor;
    return self(this);
}
