// The frame of elementary operations with two destinations, either of which may be missing or be the source.
#include "layers/layer.h"

#include "core/test_controls.h"
#include "support/image.h"

#include <gtest/gtest.h>

namespace {

using pelx::BufferObject, pelx::Conversion, pelx::HostBuffer, pelx::PixelType, pelx::Shown, pelx::WalkRule;
using test::Image;
using test::Picture;
using test::Value;

// A small operation with two destinations is run through the layer on views inside larger images,
// and whole images are compared afterwards, so that a write beside a view shows too. The operation
// handles single pixels through copyPixels and fillPixels, which lets one body serve all pixel
// types. The expected pictures are computed from a copy of the source taken before the call, since
// a destination may be the source itself. The number of rows in a strip is set before each call
// and put back to 0 after it.
double read(const HostBuffer &piece, std::int32_t x, std::int32_t y)
{
    // The copy keeps the size and layout of the piece; only address, type and bit offset are
    // replaced. The offset must be cleared, as a one-bit pixel may start within a byte, but the
    // float does not.
    HostBuffer pixel = piece.part(x, y, 1, 1), number = pixel;
    float value = 0;
    number.address = reinterpret_cast<std::byte *>(&value);
    number.type = PixelType::F32;
    number.bitOffset = 0;
    pelx::copyPixels(number, pixel);
    return value;
}

// The first destination takes the sum of three neighbours where that is even, else it keeps its pixel; the second one
// takes it everywhere.
void sumNeighbours(const HostBuffer *even, const HostBuffer *all, const HostBuffer &source)
{
    for (std::int32_t y = 0; y < source.sizeY; ++y)
        for (std::int32_t x = 0; x < source.sizeX; ++x) {
            // This reads one pixel beyond the piece to the left, to the right and below, but none
            // above.
            const double sum = read(source, x - 1, y) + read(source, x + 1, y) + read(source, x, y + 1);
            if (even != nullptr && std::fmod(sum, 2) == 0)
                pelx::fillPixels(even->part(x, y, 1, 1), sum);
            if (all != nullptr)
                pelx::fillPixels(all->part(x, y, 1, 1), sum);
        }
}

// The reach has to match what sumNeighbours reads; its one 0 stands for the row above. The
// operation is marked as partly writing because pixels with an odd sum must keep what the first
// destination held.
constexpr WalkRule rule{.shown = {Shown::Unpacked, Shown::Unpacked, Shown::Unpacked},
                        .surroundings = {.reach = {1, 0, 1, 1}},
                        .destinations = 2,
                        .partly = true};
constexpr pelx::pim::PieceLayer<BufferObject *, BufferObject *, BufferObject &> sums{
    0, rule, Conversion::Wrap, sumNeighbours, {2, 0, 1}};

// A view in the middle of an image of random pixels from 0 to 9.
struct Framed {
    // The view leaves two columns on either side and a row above and below, so the neighbours of
    // its outermost pixels are real pixels.
    Framed(std::uint32_t type, unsigned seed) : image(type, 12, 9), view(image, 2, 1, 8, 7)
    {
        std::mt19937 random(seed);
        Picture picture = image.get();
        for (Value &pixel : picture.pixels)
            pixel = random() % (type == CORE_ONE_BIT ? 2 : 10);
        image.put(picture);
    }
    BufferObject &buffer() const { return pelx::CoreBufferFromId(pelx::currentThread(), view); }

    // The view is made from the image, which must therefore be declared first.
    Image image, view;
};

TEST(Layer, WritesTwoDestinations)
{
    const pelx::CallScope call(pelx::currentThread(), "a call");
    enum { Apart, FirstIsSource, SecondIsSource, WithoutFirst, WithoutSecond };
    for (const std::uint32_t type : {CORE_UNSIGNED_8, CORE_SIGNED_16, CORE_FLOAT_32, CORE_ONE_BIT})
        for (const std::uint32_t other : {CORE_UNSIGNED_8, CORE_SIGNED_32, CORE_ONE_BIT})
            for (const int places : {Apart, FirstIsSource, SecondIsSource, WithoutFirst, WithoutSecond})
                for (const int rows : {0, 2}) {
                    SCOPED_TRACE(std::string(test::nameOf(type)) + " " + test::nameOf(other) + ", places " +
                                 std::to_string(places) + ", strips of " + std::to_string(rows));
                    const Framed source(type, 1), a(type, 2), b(other, 3), c(type, 4);
                    // The other type comes into play only when one destination is the source; the
                    // remaining one then has it. If a destination is left out, its image is
                    // compared all the same and must be unchanged.
                    const Framed &even = places == FirstIsSource ? source : places == SecondIsSource ? b : a;
                    const Framed &all = places == SecondIsSource ? source : places == FirstIsSource ? b : c;
                    const Picture pixels = source.image.get();
                    // Starting from the present pixels covers the frame around the view and the
                    // pixels that are skipped.
                    Picture expectedEven = even.image.get(), expectedAll = all.image.get();
                    // These are the bounds of the view within its image: rows 1 to 7, columns 2 to
                    // 9.
                    for (std::int32_t y = 1; y < 8; ++y)
                        for (std::int32_t x = 2; x < 10; ++x) {
                            const Value sum = pixels.at(x - 1, y) + pixels.at(x + 1, y) + pixels.at(x, y + 1);
                            if (places != WithoutFirst && std::fmod(sum, 2) == 0)
                                expectedEven.at(x, y) = test::wrapTo(even.image.type, sum);
                            if (places != WithoutSecond)
                                expectedAll.at(x, y) = test::wrapTo(all.image.type, sum);
                        }
                    // With strips of two rows the lowest row of a strip needs pixels of the next
                    // one, which must still be the old ones when the source is overwritten.
                    pelx::test::cutIntoStrips(rows);
                    sums(places != WithoutFirst ? &even.buffer() : nullptr,
                         places != WithoutSecond ? &all.buffer() : nullptr, source.buffer());
                    pelx::test::cutIntoStrips(0);
                    EXPECT_EQ(even.image.pixels(), expectedEven.pixels);
                    EXPECT_EQ(all.image.pixels(), expectedAll.pixels);
                    // One failure ends the test, or up to 120 combinations could report the same
                    // one.
                    if (HasFailure())
                        return;
                }
}

} // namespace
