// Which part of a source a warp reads: of a large image that is all that may be copied.
#include "geometry/geometry.h"

#include "core/buffer_object.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

namespace {

using namespace pelx;
using namespace pelx::pim;

// Each function is given a view in the middle of a large image and returns the part of that image
// its warp reads. The part is compared with the positions the warp reaches, worked out by hand: it
// must extend beyond them for the interpolation, but only by a few pixels. The view lies 500
// pixels from the left and top edges, so most cases can reach outside it without meeting the
// border of the image.
TEST(PartsThatAreRead, AreHardlyTooLarge)
{
    const WorkPiece image = makeWorkPiece(hostSystem(), 1000, 1000, PixelType::U8);
    const HostBuffer view = image.piece.part(500, 500, 64, 64);
    const WorkPiece columns = makeWorkPiece(hostSystem(), 2, 1, PixelType::S16),
                    rows = makeWorkPiece(hostSystem(), 2, 1, PixelType::S16),
                    matrix = makeWorkPiece(hostSystem(), 3, 3, PixelType::F32);
    // Rows are found by the pitch in bytes; the type of the values decides how they are stored.
    const auto put = [](const WorkPiece &piece, std::int32_t row, const auto &values) {
        std::ranges::copy(values, reinterpret_cast<std::remove_cvref_t<decltype(values[0])> *>(
                                      piece.piece.address + row * piece.piece.pitchBytes));
    };
    // With three fractional bits these are columns -10 and 30; the rows below are 0.5 and 10.125,
    // rounded outwards to 0 and 11.
    put(columns, 0, std::array<std::int16_t, 2>{-80, 240});
    put(rows, 0, std::array<std::int16_t, 2>{4, 81});
    // Columns 0 to 63 map to -20 to 11.5, rows to 10 to 136.
    put(matrix, 0, std::array{0.5f, 0.0f, -20.0f});
    put(matrix, 1, std::array{0.0f, 2.0f, 10.0f});
    put(matrix, 2, std::array{0.0f, 0.0f, 1.0f});

    // The polar case covers a quarter turn only, but the whole circle of radius 50 around (30, 40)
    // is expected: -20 to 80 and -10 to 90.
    const struct {
        const char *name;
        HostBuffer part;
        std::int32_t left, top, right, bottom; // of the positions, seen from the view
    } cases[] = {
        {"tables", readByLutWarp(view, columns.piece, rows.piece, PIM_FIXED_TABLES(3)), -10, 0, 30, 11},
        {"matrix", readByMatrixWarp(view, view, matrix.piece), -20, 10, 12, 136},
        {"rotation", readByRotation(view, view, 45, 31.5, 31.5, 31.5, 31.5), -14, -14, 77, 77},
        {"beyond the image", readByRotation(view, view, 0, -700, 0, 0, 0), -498, 0, -502, 63}, // one column
        {"into polar form", readByPolarTransform(view, view, 30, 40, 5, 50, 0, 90, PIM_TO_POLAR), -20, -10, 80, 90},
        // Radii from 0 to 50, and a turn more to either side.
        {"back", readByPolarTransform(view, view, 33, 24, 10, 0, 0, 360, PIM_FROM_POLAR), -63, 0, 63, 52},
    };
    for (const auto &[name, part, left, top, right, bottom] : cases) {
        // The part knows its distance from the edges of the whole image; less 500 it counts from
        // the view.
        const std::int32_t x = part.around.left - 500, y = part.around.top - 500;
        // Two pixels beside a position count.
        const auto reaches = [](std::int32_t distance) { return distance >= 2 && distance <= 5; };
        // Less than 2 pixels would lack neighbours, more than 5 would copy needlessly.
        EXPECT_TRUE(reaches(left - x) && reaches(top - y) && reaches(x + part.sizeX - 1 - right) &&
                    reaches(y + part.sizeY - 1 - bottom))
            << name << ": " << part.sizeX << " x " << part.sizeY << " pixels from (" << x << ", " << y << ")";
    }
}

} // namespace
