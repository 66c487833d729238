// The blob-analysis module: finds the connected regions of a 1-bit image, selects them by their area and draws them.
// Area filters of 1-bit images load it when they need it. Another module of that name may take its place, so the names,
// their arguments and the words are fixed.
#pragma once

#include "pelx/pelx.h"

#include <cstdint>

// Settings of a result. The connectivity is a word of PimLabel, PIM_FOUR_NEIGHBOURS or PIM_EIGHT_NEIGHBOURS.
constexpr std::int32_t PBLOB_CONNECTIVITY = 3;
constexpr std::int32_t PBLOB_REGIONS = 4;
constexpr double PBLOB_OF_ZEROS = 256; // regions of pixels that are 0; else of those that are 1

constexpr std::int32_t PBLOB_AREA = 2; // a feature: the number of pixels

constexpr std::int32_t PBLOB_KEEP_ONLY = 0x101; // selects what meets the condition, and nothing else
constexpr std::int32_t PBLOB_AT_LEAST = 7;      // a condition: `low` or more

constexpr std::uint32_t PBLOB_DRAW_PIXELS = 0x400;
constexpr std::uint32_t PBLOB_SELECTED = 0x80000000; // which regions are drawn
constexpr std::uint32_t PBLOB_DEFAULT = 0x10000000;

extern "C" {

// Each returns the identifier of a new object, or 0. The flags are 0.
CoreIdentifier PblobAllocFeatureList(CoreIdentifier system, std::int32_t flags);
CoreIdentifier PblobAllocResult(CoreIdentifier system, std::int32_t flags);

void PblobControl(CoreIdentifier result, std::int32_t setting, double value);
void PblobSelectFeature(CoreIdentifier features, std::int32_t feature);

// Finds the regions of the source and measures the features of the list. `grey` is 0.
void PblobCalculate(CoreIdentifier source, CoreIdentifier grey, CoreIdentifier features, CoreIdentifier result);

void PblobSelect(CoreIdentifier result, std::int32_t selection, std::int32_t feature, std::int32_t condition,
                 double low, double high);

// Gives the pixels of the selected regions the drawing value of a graphics context, and leaves all others.
void PblobDraw(CoreIdentifier graphics, CoreIdentifier result, CoreIdentifier destination, std::uint32_t what,
               std::uint32_t which, std::uint32_t control);

void PblobFree(CoreIdentifier object);
}
