/*
 * Builds a table of keycaps row by row, once, and finds the key at a point by going through it in
 * order. Where hit areas overlap, the cap that was added first wins, so the order of the rows in
 * makeKeycaps() decides what a click plays. Positions are measured from the picture's bottom left
 * corner and converted by inPicture().
 */
#include "corvina/Source/Keyboard/ComputerKeycaps.h"

#include "corvina/Source/UI/Drawing/WsGeometry.h"

namespace computerKeys {

namespace {

Keycap numberKey(KeyCode key, double place, WsImageSet image)
{
    const double x = 108 + 48 * place;
    return {key, inPicture(x, 161, 46, 50), inPicture(x, 161, 48, 50), inPicture(x + 10, 172, 27, 18), image};
}

Keycap blackKey(KeyCode key, double place)
{
    const double x = 184 + 47 * place;
    const auto frame = inPicture(x, 111, 45, 50);
    return {key, frame, frame, inPicture(x + 10, 118, 27, 18), WsImageSet::PressedEbonyKeycap};
}

Keycap whiteKey(KeyCode key, double place)
{
    const double x = 151 + 47 * place;
    return {key, inPicture(x, 63, 45, 96), inPicture(x, 63, 47, 98), inPicture(x + 9, 69, 27, 18),
        WsImageSet::PressedIvoryKeycap};
}

Keycap bottomKey(KeyCode key, double place, WsImageSet image)
{
    const double x = 173 + 47 * place;
    return {key, inPicture(x, 14, 46, 50), inPicture(x, 14, 48, 52), inPicture(x + 9, 20, 27, 18), image};
}

std::vector<Keycap> makeKeycaps()
{
    std::vector<Keycap> caps;
    // A None entry adds no cap but still takes up its place: T has index 3 in its row, so its x is
    // 184 + 47 * 3 = 325.
    const auto addRow = [&](const auto& keys, double firstPlace, auto make, auto... image) {
        for (size_t i = 0; i < keys.size(); ++i) {
            if (keys[i] != None)
                caps.push_back(make(keys[i], firstPlace + double(i), image...));
        }
    };
    addRow(pitchBend, 0, numberKey, WsImageSet::BlueKeycap);
    addRow(modulation, 2, numberKey, WsImageSet::PurpleKeycap);
    // Black caps must come before the white ones, whose areas reach under them: the point x 190, y
    // 120 lies in both W and A, and W has to be found.
    addRow(ebony, 0, blackKey);
    addRow(ivory, 0, whiteKey);
    addRow(octave, 0, bottomKey, WsImageSet::YellowKeycap);
    addRow(velocity, 2, bottomKey, WsImageSet::OrangeKeycap);
    const auto tab = inPicture(59, 112, 76, 47);
    caps.push_back({sustain, tab, tab, inPicture(68, 118, 60, 18), WsImageSet::GreenKeycap});
    return caps;
}

}  // namespace

const std::vector<Keycap>& keycaps()
{
    static const auto caps = makeKeycaps();
    return caps;
}

KeyCode keyAt(QPointF point)
{
    const auto found =
        std::ranges::find_if(keycaps(), [&](const Keycap& cap) { return WsPointInRect(point, cap.hitArea); });
    return found != keycaps().end() ? found->key : None;
}

}  // namespace computerKeys
