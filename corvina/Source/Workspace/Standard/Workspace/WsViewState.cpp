#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"

#include <algorithm>

#include "platform/model/Coder.h"
#include "platform/model/UserSettings.h"

namespace {

bool isLength(double length)
{
    return length > 0 && length <= 1e6;
}

}  // namespace

WsViewState::WsViewState()
    : m_depth(float(std::clamp(UserSettings::standard().doubleForKey("ViewingDistance"), 0.0, 1.0)))
{
}

QSizeF WsViewState::scaledSizeForSize(const QSizeF& size) const
{
    return size * ((2 - 1 / adjustedFactor()) / m_buildingBlockSize);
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
