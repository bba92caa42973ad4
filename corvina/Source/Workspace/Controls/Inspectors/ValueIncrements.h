// How much each step of a drag changes a value of a mapping's target: with Shift, without a modifier, and with Ctrl.
#pragma once

class WsParameterMapping;

struct ValueIncrements {
    double coarse = 10;
    double normal = 1;
    double fine = 0.01;

    static ValueIncrements of(const WsParameterMapping& mapping);
    friend bool operator==(const ValueIncrements&, const ValueIncrements&) = default;
};
