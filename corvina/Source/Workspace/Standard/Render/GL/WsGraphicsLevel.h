// What the machine's graphics can do, as a level from 0 (no shaders) to 4, and the features that depend on it.
//
// The level is found once, when the main thread first asks; the stage does so before it draws. Any thread can ask;
// before the level is known, it gets the level of a present-day machine.
#pragma once

#include <cstdint>
#include <string>

// The value of a feature contains two required levels of two bits each. The machine's level must meet both.
enum class WsGraphicsFeature {
    TexturesAbove256 = 2,  // also more than two samples
    TexturesAbove512 = 3,
    MultisampledDrawing = 4,
    MultisampledFormat = 8,
    Overlays = 10,  // glow and the halo of the selection
};

// What a context reports about itself.
struct WsRendererFacts {
    std::string vendor;
    std::string renderer;
    bool supportsShaders = true;
    uint64_t videoMemory = 0;  // bytes; 0 when unknown
    int maxTextureSize = 2048;
};

struct WsGraphics {
    int level = 4;
    int maxTextureSize = 2048;
    bool isGMAX3100 = false;

    static WsGraphics of(const WsRendererFacts& facts);
    bool allows(WsGraphicsFeature feature) const;
};

void WsDetermineGraphicsLevel();
bool WsEnableGraphicsFeature(WsGraphicsFeature feature);
int WsGraphicsLevel();
int WsMaxTextureSize();
// In pixels, for texts and for the user's pictures.
int WsLargestPictureSide();
// Level 2 or lower: reduced shaders, and no stippled lines.
bool WsLowEndGraphics();
bool WsGMAX3100Graphics();

// Simulates other graphics while it lives. For tests.
class WsForcedGraphics {
public:
    explicit WsForcedGraphics(const WsGraphics& graphics);
    ~WsForcedGraphics();
    WsForcedGraphics(const WsForcedGraphics&) = delete;
    WsForcedGraphics& operator=(const WsForcedGraphics&) = delete;

private:
    WsGraphics m_previous;
};
