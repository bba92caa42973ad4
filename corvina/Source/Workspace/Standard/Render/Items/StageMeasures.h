// The dimensions of the stage's meshes, which controls need to move and stretch mesh objects. Lengths are mesh units,
// of which a block has 0.005; origins are centres. The meshes are made in corvina/tools/stage.
#pragma once

#include <numbers>

#include "corvina/Source/Workspace/Standard/Render/Geometry/WsMatrix.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsNinePieces.h"

namespace measures {

constexpr float degrees = std::numbers::pi_v<float> / 180;
constexpr float block = 0.005F;

namespace knob {
constexpr float width = 0.02F, height = 0.0183F;
constexpr float offsetY = -0.00085F;     // where it is drawn in that box
constexpr float travel = 291 * degrees;  // the pointer is up in the middle
constexpr int lightCount = 33;           // clockwise
}  // namespace knob

// Upright.
namespace fader {
constexpr float width = 0.01F;
constexpr float trackHalfLength = 0.0265F;  // of "Sizeable"; the ends begin there
constexpr float lightStep = 0.0018458F;     // "Light Regular" lies one step below the origin
}  // namespace fader

// Upright.
namespace meter {
constexpr float width = 0.01F;
constexpr float segmentStep = 0.002F;
}  // namespace meter

namespace pad {
constexpr float size = 0.0207766F;
constexpr float buttonHeight = 0.010284F;
}  // namespace pad

namespace drawbar {
constexpr float width = 0.008F, height = 0.04F;
constexpr float travel = 0.0292622F;  // upwards, from fully out
constexpr float cutoff = height / 2;  // nothing shows above it
}  // namespace drawbar

namespace vuMeter {
constexpr float width = 0.006F, height = 0.003F;
constexpr float travel = 90 * degrees;  // the needle points up from its origin
}  // namespace vuMeter

namespace progress {
constexpr float size = 0.02F;
}

namespace activity {
constexpr float size = block;
}

// On a shelf, y points up and z towards the player. Moving parts turn about lines parallel to x.
namespace wheel {
constexpr float width = 0.1F, depth = 0.2F;
constexpr int lightCount = 13;  // also of the foot pedal
constexpr glPoint3f axle {0, -0.013538F, 0.0168294F};
constexpr float startAngle = 19.5F * degrees, travel = -45 * degrees;
}  // namespace wheel

namespace footPedal {
constexpr float width = 0.16F, depth = 0.2F;
constexpr glPoint3f hinge {0, -0.0192995F, 0.0042054F};
constexpr float travel = -18 * degrees;
}  // namespace footPedal

namespace footSwitch {
constexpr float width = 0.1F, depth = 0.2F;
constexpr float travel = -0.01F;
}  // namespace footSwitch

namespace sustain {
constexpr float width = 0.1F, depth = 0.2F;
constexpr glPoint3f hinge {0, -0.0373486F, -0.06431F};
constexpr float travel = 2.5F * degrees;
}  // namespace sustain

// Centred in x, with the hinge at z = 0.
namespace key {
constexpr float pitch = 0.023F;
constexpr float pushDepth = -0.006F, pushAngle = 0.047944F;
constexpr float blackShare = 0.8F;  // of both
}  // namespace key

// From the middle outwards: where "KeyArea", the inner piece and the sizeable piece end.
namespace keyboardCase {
constexpr float keyAreaEnd = 0.0089157F, innerEnd = 0.0123053F, sizeableEnd = 0.016618F;
}

// The middle piece of a keyboard zone, from the origin, and the caps below and above it.
namespace zone {
constexpr float width = 0.0065F, height = 0.025F, depth = 0.015F;
constexpr float cap = 0.0025F;
}  // namespace zone

namespace tuner {
constexpr float size = 0.25128F;
}

constexpr WsFrameMeasures textFrame {0.0086143F, 0.0038635F, 0.0013932F, 0.0014604F};
constexpr WsFrameMeasures glassPlate {0.013F, 0.018F, 0.0015F, 0.002F};
constexpr WsFrameMeasures selectorFrame {0.013F, 0.018F, 0.002F, 0.002F};
constexpr WsFrameMeasures selectorHighlight {0.005138F, 0.000697333F, 0.000942344F, 0.000950667F};

}  // namespace measures
