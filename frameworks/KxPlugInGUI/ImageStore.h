// Images that plug-ins have rendered for their host, by category and id. Main thread only.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

struct GImage {
    int32_t width = 0;
    int32_t height = 0;
    std::vector<uint32_t> pixels;  // ARGB, top row first
};

// Returns the image's id, which is never 0.
int32_t GAddImage(std::string_view category, GImage image);
void GRemoveImage(std::string_view category, int32_t id);

// ---- Offered: Corvina does not call these ----

// Returns null if the image is unknown. The pointer is valid until the image is removed.
const GImage* GCGImageRefForCategoryAndID(std::string_view category, int32_t id);
