// The settings of channel strips that come with the program: what new channels begin with, and every instrument.
#pragma once

class QString;

// The preferences "FactoryDefaultCST_..." name some of these files.
void writeStripSettings(const QString& folder);
