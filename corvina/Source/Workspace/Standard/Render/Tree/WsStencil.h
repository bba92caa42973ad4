// The uses of the stencil buffer's bits. The buffer is cleared before every frame.
#pragma once

namespace stencil {

// A renderer's own mask within one pass: the face of a meter, the slot of a wheel, the fill of a zone.
constexpr unsigned mask = 0x01;
// No glow is added here: something covers the light.
constexpr unsigned noGlow = 0x10;
// What renderers may write.
constexpr unsigned rendererBits = 0x1F;
// A handle of a selection box, which its outline leaves out.
constexpr unsigned handle = 0x40;
// A selected control itself, which its halo leaves out.
constexpr unsigned selected = 0x80;
// The write mask that every pass leaves behind.
constexpr unsigned allBits = 0xFF;

}  // namespace stencil
