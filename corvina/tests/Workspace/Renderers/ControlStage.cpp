/*
 * Computes the matrices, colours and light counts of render items from a place in blocks and a
 * value, so that tests can draw controls without the screen controls themselves. The builder
 * methods return finished items; these are labelled if need be, put on the stage with the kind of
 * node that draws them, and drawn into one image by drawWith(). Matchers, a pixel count and text
 * recognition then judge that image. The overlays that drawWith() takes have to come from the same
 * stage, as they are made for its context and view size. Logged messages are checked when the
 * stage is destroyed, so a test also fails for these without asking.
 */
#include "corvina/tests/Workspace/Renderers/ControlStage.h"

#include "corvina/Source/Workspace/Standard/Render/GL/WsGraphicsLevel.h"
#include "corvina/Source/Workspace/Standard/Render/Text/WsTextAutoFit.h"
#include "corvina/Source/Workspace/Standard/Render/Text/WsTextBlockRenderer.h"
#include "corvina/Source/Workspace/Standard/Render/Text/WsTextMixerLabel.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTexture.h"

namespace controls {

namespace {

using M = WsMatrix;
using measures::block;
using measures::degrees;

// The lights take the object's colour at half opacity, so a builder that passes a colour on sets
// both at once.
template <typename Item>
Item mixerItem(const glColor& color = blue)
{
    Item item;
    item.isMappedToParameter = true;
    item.objectColor = color;
    item.lightColor = color.withAlpha(0.5F);
    return item;
}

void light(WsRTMixerItem& item, int count, float value)
{
    const auto lit = WsLightSet::range(0, value > 0 ? int(std::lround(value * float(count - 1))) + 1 : 0);
    item.setLightSets(lit, lit.others(count));
}

// The rightmost matrix acts first: the hinge moves to the origin, the turn happens there, and the
// hinge moves back. Without the two shifts the part would swing about the origin of its mesh. The
// hinge's x is left out because a turn about the x axis does not change it.
M turnedAbout(const glPoint3f& hinge, float angle)
{
    return M::translation(0, hinge.y, hinge.z) * M::rotationX(angle) * M::translation(0, -hinge.y, -hinge.z);
}

// Of a control that is `width` wide in mesh units.
float lengthOf(const QRectF& place, float width) { return float(place.height() / place.width()) * width; }

// Counts from C, so 60 % 12 = 0 is white and 61 % 12 = 1 is black. Notes must not be negative,
// since the remainder would be negative too and match nothing.
bool isBlack(int note) { return QList {1, 3, 6, 8, 10}.contains(note % 12); }

}  // namespace

// The image is as large as the shown part needs: the default part of 40 by 40 blocks at 10 pixels
// per block gives 400 by 400 pixels. The same density is kept for the text textures.
ControlStage::ControlStage(const QRectF& part, double pixelsPerBlock, int samples)
    : OffscreenStage((part.size() * pixelsPerBlock).toSize(), samples), m_pixelsPerBlock(pixelsPerBlock)
{
    show(part);
    renderer().renderMode = WsWindowMode::Perform;
}

// The overlays are handed over before the log is read, so a message from that call still counts.
// EXPECT_EQ records a failure without leaving the destructor.
ControlStage::~ControlStage()
{
    glDeallocHelper()->addObjectsFromSet(m_overlays);
    EXPECT_EQ(m_log.take(), "");
}

// Takes the smaller of the two ratios, so the mesh keeps its proportions and never sticks out of
// the place. A mesh twice as high as it is wide fills the height of a square place and half of its
// width.
WsMatrix ControlStage::fitted(const QRectF& place, float width, float height) const
{
    return matrixAt(place.center(), block * std::min(float(place.width()) / width, float(place.height()) / height));
}

// Scales by the width alone and tilts the mesh by 36 degrees. The height of the place matters
// merely for its centre, so a deep mesh may reach beyond the place.
WsMatrix ControlStage::onShelf(const QRectF& place, float width) const
{
    return matrixAt(place.center(), block * float(place.width()) / width) * M::rotationX(36 * degrees);
}

// The pieces are stretched to half the size because they are laid out around the centre of the
// place, where the matrix puts the origin.
WsNinePieces ControlStage::frame(const QRectF& place, const WsFrameMeasures& measures) const
{
    const QSizeF half = place.size() * block / 2;
    return measures.pieces(
        matrixAt(place.center()), measures.stretchToHalfSize(float(half.width()), float(half.height())));
}

// The target rectangle lies around the origin, so the item that shows the text needs a matrix at
// the centre of the same place. The texture gets as many pixels as the place has on the stage: 5
// by 2 blocks at 10 pixels per block make 50 by 20.
void ControlStage::aim(WsCoreTextRenderer& text, const QSizeF& size) const
{
    const QSizeF units = size * block;
    text.setTargetRectTextureSize({{-units.width() / 2, -units.height() / 2}, units}, size * m_pixelsPerBlock);
}

// ---- On the panel --------------------------------------------------------------------------------------------------

void ControlStage::label(WsRTMixerItem& item, const QRectF& place, const QString& text) const
{
    const auto label = std::make_shared<WsTextMixerLabel>(TextureTarget::Rectangle, QSizeF(128, 64));
    aim(*label, place.size());
    // The line count comes from the breaks in the text: "Cutoff\n2.4 kHz" has one break and so two
    // lines.
    label->setTextLines(int(text.count('\n')) + 1);
    label->setHasValueString(true);
    label->setString(text);
    item.setTextLabel(label);
    item.displayMatrix = matrixAt(place.center());
    item.isLabelShowing = true;
}

WsRTCHKnob ControlStage::knob(const QRectF& place, float value, const glColor& color) const
{
    using namespace measures::knob;
    auto knob = mixerItem<WsRTCHKnob>(color);
    knob.baseMatrix = fitted(place, width, height);
    // The middle value leaves the knob as its mesh stands; 0 and 1 turn it by half the travel in
    // opposite directions.
    knob.knobMatrix = knob.baseMatrix * M::rotationZ((0.5F - value) * travel);
    light(knob, lightCount, value);
    return knob;
}

WsRTFader ControlStage::fader(const QRectF& place, float value, const glColor& color) const
{
    using namespace measures::fader;
    auto fader = mixerItem<WsRTFader>(color);
    // The length is chosen in the proportions of the place, so both ratios in fitted() are equal
    // and the fader fills the place in width and height. The way is the shorter distance that the
    // knob may travel within it.
    const float length = lengthOf(place, width), way = length - 0.0090516F;
    const float stretch = (length - 0.00725F) / (2 * trackHalfLength);
    const M matrix = fitted(place, width, length);
    // The knob moves around the middle of the track: 0 puts it half the way below, 0.5 at the
    // centre, and 1 half the way above.
    fader.knobMatrix = matrix * M::translation(0, way * (value - 0.5F));
    fader.sizeableMatrix = matrix * M::scale(1, stretch, 1);
    // The end pieces are shifted and not scaled, so they keep their shape. At a stretch of 1.5 the
    // half track grows by half of trackHalfLength, and that is how far each end moves to stay
    // attached.
    fader.topMatrix = matrix * M::translation(0, trackHalfLength * (stretch - 1));
    fader.bottomMatrix = matrix * M::translation(0, trackHalfLength * (1 - stretch));
    // The loop runs from -half to half, so the number of lights is odd: 9.6 steps are cut to 9,
    // half is 4, and nine matrices result.
    const int half = int(way / lightStep) / 2;
    for (int step = -half; step <= half; ++step)
        fader.lightMatrices.push_back(step == 0 ? matrix : matrix * M::translation(0, float(step + 1) * lightStep));
    light(fader, fader.lightCount(), value);
    return fader;
}

WsRTMeter ControlStage::meter(const QRectF& place, float left, std::optional<float> right) const
{
    using namespace measures::meter;
    auto meter = mixerItem<WsRTMeter>();
    const float length = lengthOf(place, width);
    // The small deduction keeps rounding errors from adding a segment: a length that comes out as
    // 20.0005 steps gives 20 segments, not 21.
    const int count = int(std::ceil(length / segmentStep - 0.001F));
    meter.setSegmentCount(count);
    // Starts at 1, so segment 0 keeps the matrix and the colour that the item came with.
    for (int i = 1; i < count; ++i) {
        // The blend from green to yellow reaches its end at segment count - 3, and std::lerp
        // carries the colour on beyond that for the last two: of 20 segments, 17 has t = 1 and 19
        // has about 1.12.
        const float t = float(i) / float(count - 3);
        // Counts from the lower end of the meter, where segment 1 has its centre half a step above
        // the edge.
        meter.segmentMatrices[size_t(i)] =
            fitted(place, width, length) * M::translation(0, (float(i) - 0.5F) * segmentStep - length / 2);
        meter.segmentColors[size_t(i)] = {
            std::lerp(0.533F, 0.906F, t), std::lerp(0.812F, 0.851F, t), std::lerp(0.318F, 0.165F, t)};
    }
    meter.isStereo = right.has_value();
    // light() writes into one pair of sets, so the right channel is worked out first, copied to
    // its own sets, and then overwritten by the left one. In the other order the left channel
    // would show the right value. A meter without a right value gets an unlit right channel.
    light(meter, count, right.value_or(0));
    meter.setRightLightSets(meter.litLights, meter.unlitLights);
    light(meter, count, left);
    return meter;
}

WsRTButton ControlStage::button(const QRectF& place, bool isOn, const glColor& color) const
{
    auto button = mixerItem<WsRTButton>(color);
    button.padMatrix = fitted(place, measures::pad::size, measures::pad::buttonHeight);
    // The flag turns into an alpha of 0 or 1, so a button that is off keeps its hue but has a
    // fully transparent pad colour.
    button.padColor = color.withAlpha(isOn);
    button.isLit = isOn;
    return button;
}

WsRTDrumPad ControlStage::drumPad(const QRectF& place, float velocity, const glColor& color) const
{
    auto pad = mixerItem<WsRTDrumPad>(color);
    pad.padMatrix = fitted(place, measures::pad::size, measures::pad::size);
    // The velocity sets how opaque the pad's colour is, while any velocity above 0 counts as lit:
    // 0.4 gives a lit pad at alpha 0.4.
    pad.padColor = color.withAlpha(velocity);
    pad.isLit = velocity > 0;
    return pad;
}

WsRTDrawbar ControlStage::drawbar(const QRectF& place, float position, const glColor& color) const
{
    using namespace measures::drawbar;
    auto drawbar = mixerItem<WsRTDrawbar>(color);
    // The position has to go into the item twice: here it moves the bar, and below it is stored as
    // a number.
    drawbar.barMatrix = fitted(place, width, height) * M::translation(0, position * travel);
    drawbar.position = position;
    return drawbar;
}

WsRTVUMeter ControlStage::vuMeter(const QRectF& place, float value) const
{
    using namespace measures::vuMeter;
    auto meter = mixerItem<WsRTVUMeter>();
    meter.meterMatrix = fitted(place, width, height);
    // The needle's foot moves along a shallow arc while the needle turns. At 0.5 the sine is 1, so
    // the foot is at its highest, y = -0.000975, and the needle is not turned; at 0 and 1 the sine
    // is 0 and the foot lies 0.00021875 lower.
    meter.needleMatrix = meter.meterMatrix
        * M::translation(0.00175F * value - 0.000905F, 0.00021875F * (std::sin(180 * degrees * value) - 1) - 0.000975F)
        * M::rotationZ((0.5F - value) * travel);
    return meter;
}

WsRTProgressIndicator ControlStage::progress(const QRectF& place, float value, const glColor& color) const
{
    auto progress = mixerItem<WsRTProgressIndicator>(color);
    progress.baseMatrix = fitted(place, measures::progress::size, measures::progress::size);
    // The angle runs backwards from a full turn: 0.25 gives 270 degrees. At 0 and at 1 the needle
    // points the same way.
    progress.needleMatrix = progress.baseMatrix * M::rotationZ(360 * degrees * (1 - value));
    // Despite its name this takes a fraction from 0 to 1, not a number up to 100.
    progress.percent = value;
    return progress;
}

WsRTText ControlStage::parameterText(const QRectF& place, const QString& text, bool hasFrame) const
{
    auto item = mixerItem<WsRTText>();
    item.setPieces(frame(place, measures::textFrame));
    // The frame's pieces are set in either case; this flag alone decides whether they are drawn.
    // The label keeps 0.3 blocks clear on each side, so a place of 15 by 9 leaves it 14.4 by 8.4.
    item.drawsBackground = hasFrame;
    label(item, place.adjusted(0.3, 0.3, -0.3, -0.3), text);
    return item;
}

WsRTActivityItem ControlStage::activity(const QRectF& place, const glColor& color) const
{
    WsRTActivityItem lamp;
    lamp.displayMatrix = fitted(place, measures::activity::size, measures::activity::size);
    lamp.activityColor = color;
    return lamp;
}

WsRTBackgroundItem ControlStage::plate(const QRectF& place) const
{
    // A plate is meant to be added with WsRenderClass::shelf() and not through put(), as the whole
    // stages below do.
    WsRTBackgroundItem plate;
    plate.onBackgroundShelf = true;
    plate.panel.setPieces(frame(place, measures::glassPlate));
    return plate;
}

WsRTTextItem ControlStage::text(const QRectF& place, const QString& text, double points) const
{
    const auto renderer = std::make_shared<WsTextBlockRenderer>(TextureTarget::Rectangle, QSizeF(64, 64));
    // Leaves half a block free on each side of the text, so a place of 72 by 12 gives a text area
    // of 71 by 11. The place has to be larger than one block both ways.
    const QSizeF size = place.size() - QSizeF(1, 1), units = size * block;
    renderer->setTargetRectTextureSizeScalingFactor(
        {{-units.width() / 2, -units.height() / 2}, units}, size * m_pixelsPerBlock, unitsPerBlock / block);
    QFont font = stageFont();
    font.setPointSizeF(points);
    renderer->setAttributedString({{text, font}});

    WsRTTextItem item;
    item.setPieces(frame(place, measures::textFrame));
    item.contentMatrix = matrixAt(place.center());
    item.setTextRenderer(renderer);
    return item;
}

WsRLooperItem ControlStage::looper(const QRectF& place, const QImage& first, const QImage& second, float percent) const
{
    // The first rectangle counts in fractions of the place, the second is a part of a texture.
    const auto quad = [&](const QRectF& part, const QRectF& texture) {
        // Maps fractions of the place to a point in space. On the stage y grows upwards, so top()
        // of a QRectF, its lesser y, is the lower edge here.
        const auto corner = [&](qreal x, qreal y, qreal s, qreal t) {
            const auto point = matrixAt(place.topLeft() + QPointF(x * place.width(), y * place.height())) * glPoint4f();
            return WsSpaceVertex {point.x, point.y, point.z, float(s), float(t)};
        };
        // The corners go around the quad from the right side to the left. Their texture
        // coordinates are paired by the same names, so a texture rectangle with a negative width
        // mirrors the picture.
        return WsSpaceQuad {corner(part.right(), part.top(), texture.right(), texture.top()),
            corner(part.right(), part.bottom(), texture.right(), texture.bottom()),
            corner(part.left(), part.bottom(), texture.left(), texture.bottom()),
            corner(part.left(), part.top(), texture.left(), texture.top())};
    };
    // Bands leave a twentieth of the height free below and above, which is where the strips made
    // by edge() go.
    const auto band = [&](qreal from, qreal to, const QRectF& texture) {
        return quad({from, 0.05, to - from, 0.9}, texture);
    };
    const auto edge = [&](int isTop, qreal from, qreal to, qreal s, qreal width) {
        return quad({from, 0.95 * isTop, to - from, 0.05}, {s, 0.5 * isTop, width, 0.5});
    };
    // Dividing by the aspect keeps the marks equally wide in relation to the height. A place of 56
    // by 14 has aspect 1 and a mark of 0.04447 of its width on each side of the centre; at 112 by
    // 14 the fraction halves while the width doubles.
    const qreal aspect = place.width() / place.height() / 4, mark = 0.04447 / aspect, end = 0.0065 / aspect;
    // Rectangle textures are addressed in pixels, not in fractions. The size of the first page is
    // used for both, so the second has to be equally large.
    const qreal width = first.width(), height = first.height();

    WsRLooperItem looper;
    // The tape moves left as percent grows. At 0.3 with pages of 400 pixels, the first page shows
    // pixels 120 to 400 in the left 70 % of the place, and the second shows its first 120 pixels
    // in the remaining 30 %. The two parts meet at 1 - percent without a gap.
    looper.looperArrayType = {quad({0, 0, 1, 1}, {}),
        {band(0, 1 - percent, {percent * width, 0, (1 - percent) * width, height}),
            band(1 - percent, 1, {0, 0, percent * width, height})},
        {band(0.5 - mark, 0.5 + mark, {0, 0, 0.8, 1}), band(0, end, {1, 0, -0.1, 1}),
            band(1 - end, 1, {0.9, 0, 0.1, 1})},
        {edge(1, 0, end, 0.85, 0.15), edge(0, 0, end, 0.85, 0.15), edge(1, 1 - end, 1, 0.85, 0.15),
            edge(0, 1 - end, 1, 0.85, 0.15), edge(1, 0.5 - mark, 0.5 + mark, 0.025, 0.8),
            edge(0, 0.5 - mark, 0.5 + mark, 0.025, 0.8), band(0.4995, 0.5005, {0, 0, 0.01, 1})}};
    looper.verticesChanged = true;
    looper.tapeOrder = {0, 1};
    looper.setRetainedObject(0, WsGLTexture::delayedLoadTextureForDataSizeTextureTarget(first, GL_TEXTURE_RECTANGLE));
    looper.setRetainedObject(1, WsGLTexture::delayedLoadTextureForDataSizeTextureTarget(second, GL_TEXTURE_RECTANGLE));
    return looper;
}

Selector ControlStage::selector(const QRectF& place, const QStringList& names, int current) const
{
    Selector selector;
    selector.frame.setPieces(frame(place, measures::selectorFrame));
    selector.frame.highlightColor = blue;
    // One block is kept free above and below the rows. With 14 names in a height of 56.5 a row is
    // 54.5 / 14, about 3.89 blocks high.
    const double height = (place.height() - 2) / double(names.size());
    for (int i = 0; i < names.size(); ++i) {
        // Since y grows upwards, rows are counted down from the upper edge; the first name is the
        // topmost.
        const QRectF row(place.x() + 1, place.y() + place.height() - 1 - (i + 1) * height, place.width() - 2, height);
        if (i == current) {
            // The highlight is stretched to a third of the row and then enlarged three times by
            // its matrix. It covers the row exactly, but its unstretched borders come out three
            // times as large. An index outside the list highlights nothing.
            const auto& highlight = measures::selectorHighlight;
            const auto half = [&](qreal length) { return float(length) * block / 2 / 3; };
            selector.frame.firstColumn.setPieces(highlight.pieces(
                matrixAt(row.center(), 3), highlight.stretchToHalfSize(half(row.width()), half(row.height()))));
            selector.frame.firstColumn.isSelected = true;
        }
        // The leading blank is a marker and is trimmed off before drawing. It chooses the deeper
        // indent and full opacity, while the other names stay further left and fainter.
        const bool isPatch = names[i].startsWith(' ');
        const QRectF line = row.adjusted(isPatch ? 4 : 0.7, 0.25, -0.7, -0.25);
        const auto text = std::make_shared<WsTextAutoSizing>(TextureTarget::Rectangle, QSizeF(256, 32));
        text->setAlignment(TextAlignment::Left);
        text->setColor(QColor(255, 255, 255, isPatch ? 255 : 170));
        text->setString(names[i].trimmed());
        aim(*text, line.size());
        auto& name = selector.names.emplace_back();
        name.nameMatrix = matrixAt(line.center());
        name.setTextRenderer(text);
    }
    return selector;
}

// Naming the node type picks the template and not this overload, so the call does not recurse.
void ControlStage::put(Selector& selector)
{
    put<WsRenderSelector>(selector.frame);
    for (auto& name : selector.names)
        put<WsRenderSelector>(name);
}

// ---- On a shelf ----------------------------------------------------------------------------------------------------

WsRTSLightWheel ControlStage::wheel(const QRectF& place, float value) const
{
    using namespace measures::wheel;
    auto wheel = mixerItem<WsRTSLightWheel>();
    wheel.bodyMatrix = onShelf(place, width);
    // The part hangs on the body's matrix, so the tilt and scale of the shelf apply to both and
    // the turn happens in mesh units.
    wheel.partMatrix = wheel.bodyMatrix * turnedAbout(axle, startAngle + value * travel);
    light(wheel, lightCount, value);
    return wheel;
}

WsRTSLightWheel ControlStage::footPedal(const QRectF& place, float value) const
{
    using namespace measures::footPedal;
    // A foot pedal is drawn with the same kind of item as the wheel and shares its number of
    // lights; it differs in its hinge and in having no start angle.
    auto pedal = mixerItem<WsRTSLightWheel>();
    pedal.bodyMatrix = onShelf(place, width);
    pedal.partMatrix = pedal.bodyMatrix * turnedAbout(hinge, value * travel);
    light(pedal, measures::wheel::lightCount, value);
    return pedal;
}

WsRTSPushButton ControlStage::sustain(const QRectF& place, float value) const
{
    using namespace measures::sustain;
    auto pedal = mixerItem<WsRTSPushButton>();
    pedal.value = value;
    pedal.bodyMatrix = onShelf(place, width);
    pedal.partMatrix = pedal.bodyMatrix * turnedAbout(hinge, value * travel);
    return pedal;
}

WsRTSPushButton ControlStage::footSwitch(const QRectF& place, float value) const
{
    // Takes the item, width and value from sustain() and replaces the part's matrix, because this
    // part slides straight along y where the pedal turns about a hinge.
    auto box = sustain(place, value);
    box.partMatrix = box.bodyMatrix * M::translation(0, value * measures::footSwitch::travel);
    return box;
}

Keyboard ControlStage::keyboard(const QRectF& place, int firstNote, int endNote) const
{
    using namespace measures::keyboardCase;
    using measures::key::pitch;
    // One entry for each note of the octave, from C. The entries that are not 0 move black keys
    // off the middle between their white neighbours.
    constexpr float shifts[] = {0, -0.002712F, 0, 0.0022788F, 0, 0, -0.0037212F, 0, 0, 0, 0.0037212F, 0};

    Keyboard keyboard;
    keyboard.firstNote = firstNote;
    float x = 0;
    for (int note = firstNote; note < endNote; ++note) {
        // Only white keys advance x, so a black key is centred on the border that x has just
        // reached, apart from its shift. From note 60 on, the starts are 0 for 60, pitch / 2 -
        // 0.002712 for 61 and pitch for 62.
        keyboard.keyStarts.push_back(isBlack(note) ? x - pitch / 2 + shifts[note % 12] : x);
        x += isBlack(note) ? 0 : pitch;
    }
    // The extra entry lets a zone end after the last key: notes 21 to 108 fill indices 0 to 87,
    // and index 88 holds the end, 52 white keys further right.
    keyboard.keyStarts.push_back(x);

    const float half = (x + 0.001F) / 2, edge = innerEnd - keyAreaEnd, side = 0.01F;
    // The width given to onShelf() is that of the keys and both ends of the case, so the whole
    // keyboard fits the place. The shift by -x / 2 then centres the keys, whose positions count
    // from the left end.
    const M board = onShelf(place, 2 * (half + side + 2 * edge)) * M::translation(-x / 2, 0, -0.055F);
    keyboard.zoneMatrix = board * M::translation(0, 0.051F, -0.1925F);
    for (int note = firstNote; note < endNote; ++note) {
        // The letter is that of the white key at or just below the note, so 60 and 61 both get C;
        // the flag beside it tells black from white.
        const QString shape = QString("PianoKeyWhite") + "CCDDEFFGGAAB"[note % 12];
        keyboard.keys.emplace_back(shape, isBlack(note)).keyMatrix =
            board * M::translation(0.012F + keyboard.keyStarts[size_t(note - firstNote)], 0);
    }

    const M middle = board * M::translation(half, 0);
    // The three helpers make the pieces of the case meet: this one brings a point at keyAreaEnd to
    // the end of the keys, and so its innerEnd to half + edge. The sign mirrors the shift for the
    // left side.
    const auto inner = [&](float sign) { return middle * M::translation(sign * (half - keyAreaEnd), 0); };
    const auto outer = [&](float sign) {
        return middle * M::translation(sign * (half + edge + side - sizeableEnd), 0);
    };
    // Read from the right: innerEnd moves to the origin, the piece is scaled there to the width
    // `side`, and it is moved to half + edge. It thus starts where the inner piece ends and stops
    // where the outer piece has its sizeableEnd.
    const auto sizeable = [&](float sign) {
        return middle * M::translation(sign * (half + edge), 0) * M::scale(side / (sizeableEnd - innerEnd), 1, 1)
            * M::translation(-sign * innerEnd, 0);
    };
    auto& body = keyboard.body;
    body.keyAreaMatrix = middle * M::scale(half / keyAreaEnd, 1, 1);
    // The left case lists its pieces from the outside in and the right case from the inside out,
    // so L and R mean left and right on the stage in both.
    std::tie(body.lCaseLMatrix, body.lCaseSizeableMatrix, body.lCaseRMatrix) =
        std::tuple(outer(-1), sizeable(-1), inner(-1));
    std::tie(body.rCaseLMatrix, body.rCaseSizeableMatrix, body.rCaseRMatrix) =
        std::tuple(inner(1), sizeable(1), outer(1));
    return keyboard;
}

void ControlStage::put(Keyboard& keyboard)
{
    put<WsRenderKeyboard>(keyboard.body);
    for (auto& key : keyboard.keys)
        put<WsRenderKeyboard>(key);
}

// Works on the key's present matrix, so pressing a note twice pushes it down twice. A note outside
// the keyboard makes at() throw std::out_of_range.
void Keyboard::press(int note)
{
    key(note).isPressed = true;
    using namespace measures::key;
    const float share = isBlack(note) ? blackShare : 1;
    key(note).keyMatrix = key(note).keyMatrix * M::translation(0, share * pushDepth) * M::rotationX(share * pushAngle);
}

WsRLayerItem Keyboard::zone(int low, int high, const QString& name, const glColor& color, float velocity) const
{
    using namespace measures::zone;
    // Because `high` is excluded, its start is the end of the zone. Two zones that share a note,
    // such as 21 to 55 and 55 to 109, touch without overlapping.
    const float start = keyStarts.at(size_t(low - firstNote)), end = keyStarts.at(size_t(high - firstNote));
    // The length is what remains between the two borders. The stretch makes the depth grow by
    // exactly `reach`, since depth * stretch = reach + depth.
    const float length = end - start - 2 * width, reach = 0.125F, stretch = reach / depth + 1;
    const M origin = zoneMatrix * M::translation(start + width, cap);
    // The left column stays, the middle one is widened and the right one is moved. For a length of
    // three border widths the middle is scaled by 4 and the right column shifted by 3 widths.
    const std::array columns {M::identity(), M::scale(length / width + 1, 1, 1), M::translation(length, 0)};
    // At the mesh's own height, all rows have the same matrix.
    const auto place = [&](auto& matrices, const M& layer, size_t piecesInMiddle) {
        // The first three pieces belong to the left column, the next piecesInMiddle to the middle
        // one and the rest to the right one. With 2 in the middle, pieces 0 to 2 are left, 3 and 4
        // middle, and those from 5 on right.
        for (size_t piece = 0; piece < matrices.size(); ++piece)
            matrices[piece] = origin * layer * columns[piece < 3 ? 0 : piece < 3 + piecesInMiddle ? 1 : 2];
    };

    WsRLayerItem zone;
    zone.isVisible = true;
    zone.barColor = color.withAlpha(0);
    zone.fillColor = color;
    zone.fillLevel = velocity;
    place(zone.barMatrices, M::scale(1, 1, stretch), 2);
    // Scaling and shift together hold a point at z = depth at depth * stretch for every velocity,
    // so the fill grows from that end. At 0.6 it covers the last 60 % of the depth, and at 0 it is
    // flat.
    place(zone.fillMatrices,
        M::translation(0, 0, depth * stretch * (1 - velocity)) * M::scale(1, 1, stretch * velocity), 1);
    // The front is moved and not stretched. Its shift equals the depth that the bar has gained, so
    // it stays at the bar's end.
    place(zone.frontMatrices, M::translation(0, 0, reach), 3);

    const auto text = std::make_shared<WsTextAutoFit>(TextureTarget::Texture2D, QSizeF(1024, 64), true);
    text->setString(name);
    zone.setTextRenderer(text);
    // Cuts a window out of the middle of the texture in the proportion of length to height, so the
    // letters are not distorted. If the text is 48 pixels high in 1024 by 64, dv is 0.375; for a
    // length of ten heights du is about 0.234, a window of 480 by 48 pixels. The text has to be
    // set before its size is asked for.
    const auto dv = float(text->calculatedTexSize().height() / text->size().height()) / 2;
    const auto du = float(text->calculatedTexSize().height() / text->size().width()) / 2 * length / height;
    const float left = start + 0.009F, right = end - cap, z = reach + 0.0175F;
    zone.labelMatrix = zoneMatrix;
    // The lower corners take the greater v, because the rows of the texture run downwards.
    zone.labelVertices.inFront = {{{left, cap, z, 0.5F - du, 0.5F + dv}, {right, cap, z, 0.5F + du, 0.5F + dv},
        {right, cap + height, z, 0.5F + du, 0.5F - dv}, {left, cap + height, z, 0.5F - du, 0.5F - dv}}};
    zone.labelVertsChanged = true;
    return zone;
}

// ---- Pictures ------------------------------------------------------------------------------------------------------

std::shared_ptr<WsOverlays> ControlStage::overlays(WsOverlays::Setup setup)
{
    // The stage keeps a share of the overlays so that its destructor can hand them to the
    // deallocation helper, even if the caller has let go of them.
    m_overlays.push_back(std::make_shared<WsOverlays>(cgl_ctx(), contextKey(), blocks, setup));
    m_overlays.back()->setGLViewSize(cgl_ctx(), camera.glViewSize);
    return m_overlays.back();
}

QImage ControlStage::drawWith(WsOverlays& overlays)
{
    return capture([&] {
        renderer().draw(cgl_ctx());
        cgl_ctx().glDisable(GL_DEPTH_TEST);
        // The change flag is taken and cleared in one step, so a second picture of an unchanged
        // stage does not report a change again. Depth testing is off before the call, and the
        // check after it makes sure that the overlays leave it so.
        overlays.drawOverlays(cgl_ctx(), renderer(),
            {std::exchange(renderer().sceneChanged, false), renderer().renderMode == WsWindowMode::Edit});
        EXPECT_FALSE(cgl_ctx().glIsEnabled(GL_DEPTH_TEST)) << "as the overlays have found it";
    });
}

QColor ControlStage::colorAt(const QImage& picture, const WsMatrix& matrix, const glPoint3f& point) const
{
    const glPoint4f seen = matrix * glPoint4f {point.x, point.y, point.z};
    // Projects the point as the camera sees it: at the distance camera.depth the offset from the
    // centre is kept, and at twice that distance it is halved. The point has to lie in front of
    // the camera, where z is negative. The centre of the stage is added last because the offset
    // counts from there.
    const QPointF onStage = QPointF(seen.x, seen.y) * (camera.depth / -seen.z / unitsPerBlock);
    return colorAt(picture, onStage + QRectF({}, blocks).center());
}

testing::Matcher<QColor> IsAbout(const glColor& color, int tolerance)
{
    const auto near = [&](float part) {
        // Colour parts become steps of 255 before the comparison: the red part of `blue` is 0x5F =
        // 95, so a tolerance of 4 accepts 91 to 99. Alpha is not compared.
        const int value = qRound(part * 255);
        return testing::AllOf(testing::Ge(value - tolerance), testing::Le(value + tolerance));
    };
    return testing::AllOf(testing::Property("red", &QColor::red, near(color.r)),
        testing::Property("green", &QColor::green, near(color.g)),
        testing::Property("blue", &QColor::blue, near(color.b)));
}

testing::Matcher<QColor> IsBlack() { return IsAbout({}, 0); }

testing::Matcher<QColor> IsDark()
{
    // The value of a QColor is its largest component, so 4 to 109 match. A pixel of 1 to 3 is
    // neither dark nor black by these matchers.
    return testing::Property("value", &QColor::value, testing::AllOf(testing::Gt(3), testing::Lt(110)));
}

int countPixels(const QImage& picture, const testing::Matcher<QColor>& matcher)
{
    int count = 0;
    for (int y = 0; y < picture.height(); ++y)
        for (int x = 0; x < picture.width(); ++x)
            count += matcher.Matches(picture.pixelColor(x, y));
    return count;
}

QString readText(const QImage& picture)
{
    const QTemporaryDir folder;
    // The stage has light text on a dark ground; inverting the grey picture gives dark letters on
    // a light page for recognition.
    QImage onWhite = picture.convertToFormat(QImage::Format_Grayscale8);
    onWhite.invertPixels();
    onWhite.save(folder.filePath("text.png"));
    QProcess tesseract;
    // Page mode 6 treats the picture as one block of text, and the variable holds tesseract to a
    // single thread. Going through env also means that a missing program ends with an exit code
    // other than 0, which the check below reports.
    tesseract.start("env", {"OMP_THREAD_LIMIT=1", "tesseract", folder.filePath("text.png"), "stdout", "--psm", "6"});
    tesseract.waitForFinished(-1);
    EXPECT_EQ(tesseract.exitCode(), 0) << tesseract.readAllStandardError().toStdString();
    // Line breaks become single blanks here, so expected texts are written on one line.
    return QString::fromUtf8(tesseract.readAllStandardOutput()).simplified();
}

void keep(const QImage& picture, const QString& name)
{
    // The folder has to exist already, since save() does not create it.
    if (const QString folder = qEnvironmentVariable("CORVINA_PICTURES"); !folder.isEmpty())
        picture.save(folder + '/' + name + ".png");
}

// ---- Whole stages --------------------------------------------------------------------------------------------------
// A mesh that lacks an object, a picture that is missing and a shader that does not link are all logged.

namespace {

void putPanelControls(ControlStage& stage)
{
    // Takes the item by value, so a const item can be passed; the copy gets the label and is
    // returned.
    const auto labelled = [&](auto item, const QRectF& place, const QString& text) {
        stage.label(item, place, text);
        return item;
    };
    for (const QRectF& place : {QRectF(32, 55.5, 95, 19.5), QRectF(32, 29, 33, 25.5), QRectF(66, 29, 24, 25.5),
             QRectF(91, 29, 36, 25.5), QRectF(128, 29, 10, 56.5)}) {
        auto plate = stage.plate(place);
        stage.add(plate, WsRenderClass::shelf());
    }
    const QStringList knobs {"Cutoff\n2.4 kHz", "Resonance\n35 %", "Attack\n12 ms", "Release\n1.8 s", "Chorus\n48 %",
        "Delay\n22 %", "Reverb\n64 %", "Pan\nR 18"};
    for (int i = 0; i < 8; ++i) {
        // Eight knobs stand in one row, and the pads further down use the same index for two rows
        // of four: i % 4 is the column and i < 4 selects the upper row.
        const QRectF place(33.5 + 11.6 * i, 62.5, 10.8, 10);
        const auto knob = stage.knob(
            place, std::array {.7F, .35F, .15F, .6F, .48F, .22F, .64F, .68F}[size_t(i)], i < 4 ? blue : teal);
        stage.put<WsRenderCHKnob>(labelled(knob, {place.x(), 56.8, 10.8, 5}, knobs[i]));
        const QRectF pad(92.4 + 8.5 * (i % 4), i < 4 ? 45.5 : 33.3, 7.7, 7.7);
        const QString name = QString("Crash Shaker Riser Swell Kick Snare Clap Hat").section(' ', i, i);
        stage.put<WsRenderDrumPad>(labelled(stage.drumPad(pad,
                                                i == 4       ? 1
                                                    : i == 7 ? 0.4F
                                                             : 0,
                                                i < 4 ? violet : red),
            {pad.x(), pad.y() - 3.3, 7.7, 2.3}, name));
    }
    for (size_t i = 0; i < 4; ++i) {
        const double x = 33.5 + 7.5 * double(i);
        const auto fader = stage.fader({x + 1.6, 35.5, 4.3, 17.8}, std::array {.68F, .8F, .5F, .28F}[i],
            std::array {amber, blue, violet, green}[i]);
        stage.put<WsRenderFader>(
            labelled(fader, {x, 30, 7.5, 4.6}, std::array {"Bass\n−3.0", "Keys\n0.0", "Pad\n−9.5", "Lead\n−18"}[i]));
        const QRectF place(i % 2 ? 78.5 : 67.5, i < 2 ? 46.5 : 35, 10, 5);
        stage.put<WsRenderButton>(labelled(stage.button(place, i % 2 == 0, i < 2 ? teal : blue),
            {place.x(), place.y() - 3.3, 10, 2.3}, std::array {"Delay", "Tap", "Tremolo", "Drive"}[i]));
    }
    stage.put<WsRenderLevelMeter>(
        labelled(stage.meter({129.5, 35.5, 7, 48.5}, 0.72F, 0.64F), {129, 30, 8, 4.6}, "Out\n−6.2"));
    stage.put<WsRenderTextParam>(stage.parameterText({112, 76.5, 15, 9}, "Tempo\n104.0", false));
    auto title = stage.text({33, 75, 72, 12}, "Harbour Lights", 90);
    title.hideBackground = true;
    stage.put<WsRenderText>(title);
    // The index counts the headings too: 5 is "Harbour Lights", the same song as in the title.
    auto selector = stage.selector({2, 29, 29, 56.5},
        {"First Set", " Overture", " Paper Boats", " Slow Tide", " Northbound", " Harbour Lights", " Salt and Wire",
            "Second Set", " Low Sun", " The Long Way", " Glass Garden", " Undertow", "Encore", " Last Ferry"},
        5);
    stage.put(selector);
}

void putShelfControls(ControlStage& stage)
{
    auto keyboard = stage.keyboard({18, 4, 110.4, 10}, 21, 109);
    // The keys are pressed before the keyboard is put on the stage, and all four lie in the upper
    // zone, which is filled to 0.6.
    for (const int note : {64, 67, 71, 74})
        keyboard.press(note);
    stage.put(keyboard);
    stage.put<WsRenderKeyboard>(keyboard.zone(21, 55, "Finger Bass", amber));
    stage.put<WsRenderKeyboard>(keyboard.zone(55, 109, "Tine Piano", blue, 0.6F));
    stage.put<WsRenderSModWheel>(stage.wheel({3, 4, 6.5, 10}, 0.5F));
    stage.put<WsRenderSModWheel>(stage.wheel({9.7, 4, 6.5, 10}, 0.7F));
    stage.put<WsRenderSSustainPedal>(stage.sustain({130.5, 4, 6.5, 10}, 1));
}

// Every kind of control that the concert above lacks, as it is, dimmed, and selected.
void putOtherControls(ControlStage& stage)
{
    auto plate = stage.plate({2, 2, 136, 83.5});
    stage.add(plate, WsRenderClass::shelf());
    // Row 0 shows the controls plain, row 1 dimmed at value 0, and row 2 selected. Their lower
    // edges are at y = 66, 45 and 24.
    for (int row = 0; row < 3; ++row) {
        const double y = 66 - 21 * row;
        const float value = std::array {0.7F, 0.F, 0.3F}[size_t(row)];
        // The tag argument carries the node type, so that a call can name it without the template
        // syntax of a lambda. The item is a copy, and the flags are set on it before it is put.
        const auto put = [&]<typename Node>(std::type_identity<Node>, auto item) {
            item.drawDimmed = row == 1;
            item.isSelected = row == 2;
            stage.put<Node>(item);
        };
        put(std::type_identity<WsRenderRegularKnob>(), stage.knob({4, y + 7, 11, 11}, value, amber));
        put(std::type_identity<WsRenderTextParam>(), stage.parameterText({4, y, 22, 6}, "Feedback\n35 %", true));
        put(std::type_identity<WsRenderProgressIndicator>(), stage.progress({16, y + 7.5, 10, 10}, value, green));
        put(std::type_identity<WsRenderDrawbar>(), stage.drawbar({28, y, 4, 18}, value, red));
        put(std::type_identity<WsRenderFader>(), stage.fader({34, y, 4, 18}, value));
        put(std::type_identity<WsRenderLevelMeter>(), stage.meter({40, y, 3, 18}, value + 0.3F));
        put(std::type_identity<WsRenderVUMeter>(), stage.vuMeter({45, y + 6, 24, 12}, value));
        put(std::type_identity<WsRenderButton>(), stage.button({45, y, 10, 5}, row == 0));
        put(std::type_identity<WsRenderSExpressionPedal>(), stage.footPedal({73, y, 18, 18}, value));
        put(std::type_identity<WsRenderSStompBox>(), stage.footSwitch({93, y, 12, 18}, row == 0));
        put(std::type_identity<WsRenderSModWheel>(), stage.wheel({107, y, 12, 18}, value));
        put(std::type_identity<WsRenderSSustainPedal>(), stage.sustain({121, y, 12, 18}, row == 0));
        // The lamp does not go through the helper above; of the two flags it is given the
        // selection alone, and when it is off it is black.
        auto lamp = stage.activity({60, y, 5, 5}, row == 0 ? green : glColor {0, 0, 0, 1});
        lamp.isSelected = row == 2;
        stage.put<WsRenderActivity>(lamp);
    }
    QImage tape(400, 100, QImage::Format_ARGB32_Premultiplied);
    tape.fill(0xFF161A22);
    // Draws a burst every 50 pixels that fades to the right, mirrored about row 50. It starts with
    // y up to 44, thus rows 6 to 94 of 100, and 15 pixels later y reaches 16.
    for (int x = 0; x < tape.width(); ++x)
        for (int y = 0; y < 45 * std::exp(-(x % 50) / 15.0); ++y)
            for (const int row : {50 - y, 50 + y})
                tape.setPixel(x, row, 0xFF5FB4EE);
    stage.put<WsRenderLooper>(stage.looper({4, 6, 56, 14}, tape, tape, 0.3F));
    stage.put<WsRenderText>(
        stage.text({64, 6, 40, 14}, "Verse: the harbour lights are going out, one by one.\nChorus", 26));
}

}  // namespace

TEST(WholeStage, concertIsDrawnWithoutComplaintAndItsTextsCanBeRead)
{
    ControlStage stage({{}, OffscreenStage::blocks}, 1280 / 140.0, 4);
    stage.background = {0.039F, 0.047F, 0.067F, 1};
    putPanelControls(stage);
    putShelfControls(stage);
    const QImage picture = stage.drawWith(*stage.overlays());
    keep(picture, "concert");

    const auto textIn = [&](const QRectF& place) {
        // Since y grows upwards on the stage, bottomLeft(), with the greater y, is the upper left
        // corner in pixels. The cut-out is doubled in size before it is read.
        const QRect pixels(stage.pixelAt(place.bottomLeft()), stage.pixelAt(place.topRight()));
        return readText(picture.copy(pixels).scaledToWidth(2 * pixels.width(), Qt::SmoothTransformation)).toStdString();
    };
    EXPECT_EQ(textIn({33, 76, 72, 11}), "Harbour Lights");
    // The cut ends at x = 80 and holds the upper lines of the first four labels; their values
    // stand lower and are left out.
    EXPECT_EQ(textIn({33, 59.2, 47, 2.8}), "Cutoff Resonance Attack Release");
    // The rows start at y = 84.5, and four of them reach down to about 68.9, so this cut shows
    // four names.
    EXPECT_EQ(textIn({3, 69.2, 27, 15.5}), "First Set Overture Paper Boats Slow Tide");
}

TEST(WholeStage, everyOtherControlIsDrawnWithoutComplaintAlsoOnWeakGraphics)
{
    const auto draw = [](const WsGraphics& graphics) {
        // Declared before the stage, so the forced graphics are in force while the stage is built
        // and last until it has been destroyed.
        const WsForcedGraphics forced(graphics);
        ControlStage stage({{}, OffscreenStage::blocks}, 1280 / 140.0, 4);
        stage.renderer().renderMode = WsWindowMode::Edit;
        putOtherControls(stage);
        return stage.drawWith(*stage.overlays());
    };
    const QImage full = draw({}), weak = draw({.level = 1, .isGMAX3100 = true});
    keep(full, "controls");
    keep(weak, "controls on weak graphics");
    const int lit = countPixels(full, IsAbout(red, 60));
    // Without this lower bound the comparison below would also hold for two pictures with no red
    // at all. The weak picture may then differ by a fifth of the count.
    EXPECT_GT(lit, 100);
    EXPECT_NEAR(countPixels(weak, IsAbout(red, 60)), lit, lit / 5);
}

}  // namespace controls
