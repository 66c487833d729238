// Thickening and thinning by masks and by tables.
#include "morphology/mask_iteration.h"

#include "core/buffer_object.h"
#include "core/lasting.h"
#include "core/pixel_copy.h"
#include "morphology/connectivity_map.h"
#include "morphology/element_operations.h"
#include "pelxim/pelxim.h"

#include <array>
#include <span>
#include <string>

namespace pelx::pim {

namespace {

// --- Masks: each is applied to the whole result of the one before ---

// 1 and 0 are the entries of a mask, X is none.
KernelView maskOf(const std::string &rows)
{
    KernelView mask;
    mask.sizeX = mask.sizeY = 3;
    mask.centreX = mask.centreY = 1;
    for (std::int32_t index = 0; index < 9; ++index)
        if (const char entry = rows[static_cast<std::size_t>(index)]; entry != 'X')
            mask.taps.push_back({index % 3, index / 3, double(entry - '0')});
    return mask;
}

// Four masks for the sides, then four for the corners: each is the one before, turned clockwise.
std::vector<KernelView> masksOf(std::initializer_list<std::string> first)
{
    std::vector<KernelView> masks;
    for (std::string rows : first)
        for (int turn = 0; turn < 4; ++turn) {
            masks.push_back(maskOf(rows));
            std::string turned;
            for (const std::size_t from : {6, 3, 0, 7, 4, 1, 8, 5, 2})
                turned += rows[from];
            rows = turned;
        }
    return masks;
}

// --- Tables for packed pixels, as the connectivity map reads them ---

using Table = std::bitset<512>;

// A pixel stays what it is, but for these entries.
Table tableOf(std::initializer_list<std::size_t> changing)
{
    Table table;
    for (std::size_t entry = 256; entry < table.size(); ++entry)
        table.set(entry);
    for (const std::size_t entry : changing)
        table.flip(entry);
    return table;
}

// Made with the library, not in the first call: a process that is forked meanwhile would wait for them for ever.
const Lasting<std::vector<KernelView>> ThickeningMasks(masksOf({"X1XX0X000", "X1X00100X"})),
    ThinningMasks(masksOf({"000X1X111", "X1X110X00"}));

const std::array<Table, 2> ThickeningTables{
    tableOf({3,   7,   15,  28,  30,  31,  60,  62,  63,  96,  112, 120, 124, 126, 129, 131, 135,
             143, 159, 192, 193, 195, 199, 207, 224, 225, 227, 231, 240, 241, 243, 248, 249, 252}),
    tableOf({6,   7,   12,  14,  15,  24,  28,  30,  31,  48,  56,  60,  62,  63,  112, 120, 124,
             126, 135, 143, 159, 193, 195, 199, 207, 225, 227, 231, 240, 241, 243, 248, 249, 252})};
const std::array<Table, 2> ThinningTables{
    tableOf({259, 261, 262, 263, 268, 269, 270, 271, 276, 278, 280, 284, 286, 287, 308, 310, 312, 316, 318,
             319, 368, 376, 380, 382, 387, 389, 391, 397, 399, 415, 451, 480, 481, 483, 496, 504, 508}),
    tableOf({263, 270, 271, 286, 304, 312, 316, 318, 321, 323, 336, 344, 352, 353, 355, 368, 376, 385, 387,
             391, 399, 448, 449, 451, 455, 463, 464, 472, 480, 481, 483, 487, 496, 497, 499, 504, 505})};

// Runs iterations of an even number of steps between two images with a frame of one pixel.
// step(to, from, k) returns whether it has changed a pixel.
template <class Step>
void iterate(const HostBuffer &destination, const HostBuffer &source, std::int32_t iterations, double frame, int steps,
             Step step)
{
    const std::int32_t sizeX = source.sizeX, sizeY = source.sizeY;
    const bool tooSmall = !isFloat(source.type) && (sizeX < 3 || sizeY < 3);
    if (tooSmall || iterations < PIM_UNTIL_STABLE)
        return copyPixels(destination, source);
    const WorkPiece work[] = {makeWorkPiece(*source.system, sizeX + 2, sizeY + 2, source.type),
                              makeWorkPiece(*source.system, sizeX + 2, sizeY + 2, source.type)};
    if (isFloat(source.type)) // beyond the highest number lies infinity
        frame = std::copysign(INFINITY, frame);
    for (const WorkPiece &framed : work)
        fillPixels(framed.piece, frame);
    const HostBuffer pixels[] = {work[0].piece.part(1, 1, sizeX, sizeY), work[1].piece.part(1, 1, sizeX, sizeY)};
    copyPixels(pixels[0], source);
    bool changed = true;
    for (std::int32_t done = 0; changed && done != iterations; ++done) {
        changed = false;
        for (int k = 0; k < steps; ++k)
            changed |= step(pixels[(k + 1) % 2], pixels[k % 2], k);
    }
    copyPixels(destination, pixels[0]);
}

void drive(const HostBuffer &destination, const HostBuffer &source, std::int32_t iterations, double frame,
           std::span<const KernelView> masks, auto apply, std::span<const Table> tables)
{
    if (isBinary(source.type))
        iterate(destination, source, iterations, 0, 2, [=](const HostBuffer &to, const HostBuffer &from, int k) {
            return mapBits(to, from, tables[static_cast<std::size_t>(k)]);
        });
    else
        iterate(destination, source, iterations, frame, 8, [=](const HostBuffer &to, const HostBuffer &from, int k) {
            return apply(to, from, masks[static_cast<std::size_t>(k)]);
        });
}

} // namespace

void ThickDriver(const HostBuffer &destination, const HostBuffer &source, std::int32_t iterations)
{
    drive(destination, source, iterations, lowestValue(source.type), ThickeningMasks.value, thicken, ThickeningTables);
}

void ThinDriver(const HostBuffer &destination, const HostBuffer &source, std::int32_t iterations)
{
    drive(destination, source, iterations, highestValue(source.type), ThinningMasks.value, thin, ThinningTables);
}

} // namespace pelx::pim
