// The letters that the engine framework uses for types of strips.
#pragma once

enum class StripObjectType : char {
    None = 0,
    Audio = '@',
    Input = 'A',
    Tuner = 'B',
    Instrument = 'C',
    Output = 'D',
    Bus = 'E',
    Master = 'F',
    Aux = 'G',
    ExternalInstrument = 'H',
    OtherInput = 'I',
    OtherOutput = 'L', // another name for Output
};
