// What the engine asks its plug-ins, by CPlugIn::PlugInfo and KxDSPPlugIn::GetInfo.
#pragma once

enum PlugInfoSelector : short {
    kInfoTypeCode = 513,
    kInfoMakerCode = 514,
    kInfoControlCount = 515,
    kInfoHasEditor = 517,
    kInfoIsInstrument = 519,
    kInfoCategory = 521,       // string
    kInfoLatency = 522,        // in frames
    kInfoAlwaysRuns = 523,     // must be processed continuously
    kInfoStillSounds = 524,
    kInfoFileName = 525,       // a text
    kInfoNeedsLiveLevel = 528,
    kInfoSoftExpression = 541,  // a controller reset sets expression to 90, not 127
    kInfoNumConfigurations = 542,
    kInfoFlags = 555           // PlugFlags
};
