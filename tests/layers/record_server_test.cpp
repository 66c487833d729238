// What other systems are told: a record for each elementary operation, with which they compute what this one does.
#include "layers/record_server.h"

#include "core/system.h"
#include "support/error.h"
#include "support/image.h"
#include "support/result.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

#include <cstdio>
#include <map>
#include <optional>

namespace {

// The buffers of a call, by letters. All lie on one system.
class Buffers {
public:
    // Fills a complete set on the given system. The formulas depend on nothing but position and
    // letter, so two sets on different systems start with equal contents and can be compared after
    // the same call.
    explicit Buffers(CoreIdentifier system) : system_(system)
    {
        // The letter is part of the formula, which makes each image different: at x = 2, y = 1, a
        // holds 4 + 97 = 101 and b holds 102. The remainder keeps values within 0 to 198, so they
        // fit 8 bits.
        for (const char letter : {'a', 'b', 'c', 'd'}) // d is the destination
            add(letter, CORE_UNSIGNED_8, 16, 16, CORE_IMAGE, [=](int x, int y) { return (x * x + y * letter) % 199; });
        // Steps of a quarter are exact in binary, so these values survive a copy without rounding:
        // f at x = 3, y = 1 is 102.5.
        for (const char letter : {'f', 'g', 'h', 'i'}) // h and i, too
            add(letter, CORE_FLOAT_32, 16, 16, CORE_IMAGE, [=](int x, int y) { return (x - y) * 0.25 + letter; });
        // The three cells below the diagonal are CORE_DONT_CARE and the others 0 or 1, so the
        // element isn't symmetric.
        add('e', CORE_UNSIGNED_16, 3, 3, CORE_STRUCTURING_ELEMENT,
            [](int x, int y) { return x < y ? CORE_DONT_CARE : (x + y) % 2; });
        // Steps of 1 along x and 2 along y make a turned or transposed kernel give other sums: the
        // cell at (1, 0) is 2, the one at (0, 1) is 3.
        const auto weight = [](int x, int y) { return 1 + x + 2 * y; };
        // The four kernels share their formula and differ in size, because the size decides the
        // function code: the table expects a different one for 2 x 2, 3 x 3, 5 x 5 and 3 x 2.
        add('k', CORE_UNSIGNED_8, 2, 2, CORE_KERNEL, weight);
        add('l', CORE_UNSIGNED_8, 3, 3, CORE_KERNEL, weight);
        add('m', CORE_UNSIGNED_8, 5, 5, CORE_KERNEL, weight);
        add('n', CORE_UNSIGNED_8, 3, 2, CORE_KERNEL, weight);
        add('o', CORE_FLOAT_32, 3, 1, CORE_MATRIX, [](int x, int) { return 0.25 + 0.125 * x; });
        // The rows are 1, 0, 1.5 and 0, 1, 1.5: the identity with an offset of 1.5 in both
        // directions.
        add('p', CORE_FLOAT_32, 3, 2, CORE_MATRIX, [](int x, int y) { return x == 2 ? 1.5 : x == y; });
        add('t', CORE_UNSIGNED_8, 512, 1, CORE_LOOK_UP_TABLE, [](int x, int) { return x % 3; });
        // The two tables have one entry for each pixel of d. x holds mirrored columns, 15 down to
        // 0; y holds the mean of column and row, rounded down, so (3, 4) gives 3.
        add('x', CORE_SIGNED_16, 16, 16, CORE_LOOK_UP_TABLE, [](int x, int) { return 15 - x; });
        add('y', CORE_SIGNED_16, 16, 16, CORE_LOOK_UP_TABLE, [](int x, int y) { return (x + y) / 2; });
    }
    // Throws std::out_of_range for a letter that has no buffer. That includes r, which is kept
    // apart from the images.
    CoreIdentifier operator[](char letter) const { return *images_.at(letter); }

    CoreIdentifier result(std::uint32_t kind, std::int32_t entries = 1)
    {
        // A new result replaces and destroys the one before, so there is at most one, and its
        // identifier is valid until the next call or the end of the set. Keeping it here lets
        // contents() read it after the operation.
        result_.emplace(kind, entries, system_);
        mark(*result_, 'r');
        return *result_;
    }

    // What they all hold.
    std::map<char, std::vector<test::Value>> contents() const
    {
        // Sources, tables and kernels are included along with the destination, so a call that
        // changes one of its inputs on one system but not on the other is noticed too.
        std::map<char, std::vector<test::Value>> all;
        for (const auto &[letter, image] : images_)
            all[letter] = image->pixels();
        // A result appears under r if the call asked for one. It is read as raw 32-bit entries,
        // whatever kind it is.
        if (result_) {
            std::vector<std::uint32_t> entries(static_cast<std::size_t>(CoreBufInquire(*result_, CORE_SIZE_X)));
            CoreBufGet2d(*result_, entries.data());
            all['r'].assign(entries.begin(), entries.end());
        }
        return all;
    }

    // The lowest value of a buffer is its letter: that travels with every piece, converted or not.
    static char letterOf(const pelx::HostBuffer *piece)
    {
        // An operand that the call left out has no piece and is written as 0.
        if (piece == nullptr)
            return '0';
        // The inverse of mark(): 1 stands for a and 26 for z, so a lowest value of 4 gives d and
        // 18 gives r. Both must be changed together. Anything else becomes a question mark.
        const double lowest = piece->range.lowest;
        return lowest >= 1 && lowest <= 26 ? static_cast<char>('a' - 1 + lowest) : '?'; // made on the way
    }

private:
    template <class Formula>
    void add(char letter, std::uint32_t type, std::int32_t sizeX, std::int32_t sizeY, std::uint64_t kind,
             Formula formula)
    {
        // The reference stays valid while more buffers are added, because std::map doesn't move
        // its elements.
        const auto &image = images_[letter] =
            std::make_unique<test::Image>(test::OnSystem{system_}, type, sizeX, sizeY, kind);
        // The picture is fetched to get one of the right size and type, then each pixel is
        // replaced before it is put back.
        test::Picture picture = image->get();
        for (std::int32_t y = 0; y < sizeY; ++y)
            for (std::int32_t x = 0; x < sizeX; ++x)
                picture.at(x, y) = formula(x, y);
        image->put(picture);
        mark(*image, letter);
    }
    static void mark(CoreIdentifier buffer, char letter) { CoreBufControl(buffer, CORE_LOWEST, letter - 'a' + 1); }

    CoreIdentifier system_;
    std::optional<test::Result> result_;
    std::map<char, std::unique_ptr<test::Image>> images_;
};

// Writes a record as the table does: the function code in hexadecimal, then each argument after a
// space. A saturated sum of a and b into d reads "800801 a b d 2000".
std::string textOf(const CallObject &record)
{
    char text[32];
    std::snprintf(text, sizeof text, "%X", record.functionCode);
    std::string all = text;
    for (std::int32_t position = 0; position < record.count; ++position) {
        // Identifiers change from run to run, so the letter of the piece is written instead.
        // Doubles get one decimal. Integers are hexadecimal and unsigned, so -1 reads FFFFFFFF.
        // Arguments with other tags have no stable text and become a star.
        const pelx::Argument &argument = record[position];
        using Tag = pelx::Argument::Tag;
        if (argument.tag == Tag::Identifier)
            std::snprintf(text, sizeof text, "%c", Buffers::letterOf(argument.piece));
        else if (argument.tag == Tag::Double)
            std::snprintf(text, sizeof text, "%.1f", argument.number);
        else if (argument.tag == Tag::Integer)
            std::snprintf(text, sizeof text, "%X", static_cast<std::uint32_t>(argument.integer));
        else
            std::snprintf(text, sizeof text, "*");
        all += std::string(" ") + text;
    }
    return all;
}

// Calls that take more than a line.
void deinterlace(CoreIdentifier source, CoreIdentifier destination)
{
    // The temporary context lives until the end of this statement, which is long enough for the
    // call. The addresses serve as arrays of one source and one destination.
    PimDeinterlace(test::Context(PIM_DEINTERLACE_CONTEXT), &source, &destination, 1, 1, PIM_DEFAULT);
}
void threshold(CoreIdentifier source, CoreIdentifier destination)
{
    PimThreshold(test::Context(PIM_THRESHOLD_CONTEXT), source, destination, 0, PIM_DEFAULT);
}
void read(CoreIdentifier result, bool whole)
{
    // The entries are put straight into the result's buffer, without measuring anything, so it
    // must have been allocated with four of them.
    constexpr std::uint32_t entries[] = {5, 6, 7, 8};
    CoreBufPut2d(result, entries);
    std::uint32_t values[4] = {};
    // The whole read gives 5, 6, 7, 8, so the second value is 6. The partial one starts at entry 1
    // and takes two, 6 and 7, so the second value is 7.
    whole ? PimGetResult(result, PIM_ENTRIES, values) : PimGetResult1d(result, 1, 2, PIM_AS_INT32, values);
    EXPECT_EQ(values[1], whole ? 6u : 7u);
}

constexpr std::uint32_t D = PIM_DEFAULT;
using B = Buffers;
// The lambdas capture nothing and so convert to plain function pointers, which lets the table be
// constexpr. Each gets its buffers as a parameter, so the same row can run on the host and on the
// other system.
constexpr struct {
    const char *records; // the last one, where a call needs others before
    void (*call)(Buffers &);
} table[] = {
    {"800801 a b d 2000", [](B &b) { PimArith(b['a'], b['b'], b['d'], PIM_ADD | PIM_SATURATE); }},
    {"800803 a b d 0", [](B &b) { PimArith(b['a'], b['b'], b['d'], PIM_SUB); }},
    {"800807 a b d 0", [](B &b) { PimArith(b['a'], b['b'], b['d'], PIM_MUL); }},
    {"800804 a b d 0", [](B &b) { PimArith(b['a'], b['b'], b['d'], PIM_ABS_DIFF); }},
    {"800809 a b d", [](B &b) { PimArith(b['a'], b['b'], b['d'], PIM_DIV); }},
    {"80080A a b d", [](B &b) { PimArith(b['a'], b['b'], b['d'], PIM_DIV_SHIFTED); }},
    {"80081B a b d", [](B &b) { PimArith(b['a'], b['b'], b['d'], PIM_MIN); }},
    {"80081D a b d", [](B &b) { PimArith(b['a'], b['b'], b['d'], PIM_MAX); }},
    {"80080F a b d", [](B &b) { PimArith(b['a'], b['b'], b['d'], PIM_AND); }},
    {"800813 a b d", [](B &b) { PimArith(b['a'], b['b'], b['d'], PIM_OR); }},
    {"800815 a b d", [](B &b) { PimArith(b['a'], b['b'], b['d'], PIM_XOR); }},
    {"800811 a b d", [](B &b) { PimArith(b['a'], b['b'], b['d'], PIM_NAND); }},
    {"800817 a b d", [](B &b) { PimArith(b['a'], b['b'], b['d'], PIM_NOR); }},
    {"800819 a b d", [](B &b) { PimArith(b['a'], b['b'], b['d'], PIM_XNOR); }},
    {"800805 a 4.0 d 2000", [](B &b) { PimArith(b['a'], 4, b['d'], PIM_SUB_CONST | PIM_SATURATE); }},
    {"80080D a 4.0 d", [](B &b) { PimArith(b['a'], 4, b['d'], PIM_DIV_CONST_SHIFTED); }},
    {"80081C a 4.0 d", [](B &b) { PimArith(b['a'], 4, b['d'], PIM_MIN_CONST); }},
    {"80081E a 4.0 d", [](B &b) { PimArith(b['a'], 4, b['d'], PIM_MAX_CONST); }},
    {"800814 a 4.0 d", [](B &b) { PimArith(b['a'], 4, b['d'], PIM_OR_CONST); }},
    {"800816 a 4.0 d", [](B &b) { PimArith(b['a'], 4, b['d'], PIM_XOR_CONST); }},
    {"800812 a 4.0 d", [](B &b) { PimArith(b['a'], 4, b['d'], PIM_NAND_CONST); }},
    {"800818 a 4.0 d", [](B &b) { PimArith(b['a'], 4, b['d'], PIM_NOR_CONST); }},
    {"80081A a 4.0 d", [](B &b) { PimArith(b['a'], 4, b['d'], PIM_XNOR_CONST); }},
    {"800806 4.0 b d 0", [](B &b) { PimArith(4, b['b'], b['d'], PIM_CONST_SUB); }},
    {"80080C 4.0 b d", [](B &b) { PimArith(4, b['b'], b['d'], PIM_CONST_DIV); }},
    {"80080E 4.0 b d", [](B &b) { PimArith(4, b['b'], b['d'], PIM_CONST_DIV_SHIFTED); }},
    {"800821 a d", [](B &b) { PimArith(b['a'], 0, b['d'], PIM_ABS); }},
    {"800A01 a b c 4.0 d 2000 10000000",
     [](B &b) { PimArithMultiple(b['a'], b['b'], b['c'], 4, 0, b['d'], PIM_DIFFERENCE_TIMES | PIM_SATURATE, D); }},
    {"800A02 a 4.0 b d 1 10000000", [](B &b) { PimArithMultiple(b['a'], 4, b['b'], 0, 0, b['d'], PIM_BLEND, D); }},
    {"800A03 a 3.0 5.0 4.0 d 2 10000000",
     [](B &b) { PimArithMultiple(b['a'], 3, 5, 4, 0, b['d'], PIM_SCALE_OFFSET, D); }},
    {"800A04 a 3.0 b 5.0 4.0 d 4 10000000",
     [](B &b) { PimArithMultiple(b['a'], 3, b['b'], 5, 4, b['d'], PIM_WEIGHTED_SUM, D); }},
    {"800C05 a d o", [](B &b) { PimConvert(b['a'], b['d'], PIM_MATRIX | b['o']); }},
    {"800C06 a d 2 10000000", [](B &b) { PimFlip(b['a'], b['d'], PIM_FLIP_LEFT_RIGHT, D); }},
    {"800E10 * a d 1 1 10000000", [](B &b) { deinterlace(b['a'], b['d']); }},
    {"803202 a b d 1000020 1.0 2 3 4000",
     [](B &b) { PimDraw(D, b['a'], b['b'], b['d'], PIM_DRAW_GRAPH | PIM_DRAW_ALONG_X, 3, 2, D); }},
    {"2800E0C a d k", [](B &b) { PimConvolve(b['a'], b['d'], b['k']); }},
    {"2800E01 a d l", [](B &b) { PimConvolve(b['a'], b['d'], b['l']); }},
    {"2800E0B a d m", [](B &b) { PimConvolve(b['a'], b['d'], b['m']); }},
    {"2800E02 a d n", [](B &b) { PimConvolve(b['a'], b['d'], b['n']); }},
    {"2800E03 a d 40000000", [](B &b) { PimConvolve(b['a'], b['d'], PIM_SMOOTH | PIM_INSIDE); }},
    {"2800E04 a d 9 40000000", [](B &b) { PimConvolve(b['a'], b['d'], PIM_SHARPEN_8 | PIM_INSIDE); }},
    {"2800E05 a d 4 40000000", [](B &b) { PimConvolve(b['a'], b['d'], PIM_LAPLACIAN_4 | PIM_INSIDE); }},
    {"2800E06 a d 2 40000000", [](B &b) { PimConvolve(b['a'], b['d'], PIM_SOBEL | PIM_INSIDE); }},
    {"2800E07 a d 40000000", [](B &b) { PimConvolve(b['a'], b['d'], PIM_VERTICAL_EDGE | PIM_INSIDE); }},
    {"2800E08 a d 40000000", [](B &b) { PimConvolve(b['a'], b['d'], PIM_HORIZONTAL_EDGE | PIM_INSIDE); }},
    {"2800E09 a d e 2 0", [](B &b) { PimRank(b['a'], b['d'], b['e'], 2, PIM_GREY); }},
    {"2800E0A a d c 2 C 5", [](B &b) { PimEdgeDetect(b['a'], b['d'], b['c'], PIM_SOBEL, D, 5); }},
    {"2800E0E a d ? 8010000A 46 0",
     [](B &b) { PimConvolve(b['a'], b['d'], PIM_FIRST_ORDER + PIM_SMOOTHNESS(70) + PIM_DX); }},
    {"2800E0F a d ? 80100000 32 0", [](B &b) { PimConvolve(b['a'], b['d'], PIM_SECOND_ORDER + PIM_SMOOTHNESS(50)); }},
    {"801001 a d 2 200", [](B &b) { PimDilate(b['a'], b['d'], 2, PIM_GREY); }},
    {"801002 a d 3 1000", [](B &b) { PimErode(b['a'], b['d'], 3, PIM_BINARY); }},
    {"801005 a d ? 210", [](B &b) { PimLabel(b['a'], b['d'], PIM_FOUR_NEIGHBOURS); }},
    {"801006 a d e 3 200", [](B &b) { PimMorphic(b['a'], b['d'], b['e'], PIM_MORPHIC_DILATE, 3, D); }},
    {"801007 a d e 1 1000", [](B &b) { PimMorphic(b['a'], b['d'], b['e'], PIM_MORPHIC_ERODE, 1, PIM_BINARY); }},
    {"801008 a d e 0 2 200", [](B &b) { PimMorphic(b['a'], b['d'], b['e'], PIM_MORPHIC_THIN, 2, D); }},
    {"801009 a d e 0 1 200", [](B &b) { PimMorphic(b['a'], b['d'], b['e'], PIM_MORPHIC_THICK, 1, D); }},
    {"80100A a d e 205 0", [](B &b) { PimMorphic(b['a'], b['d'], b['e'], PIM_HIT_OR_MISS, 1, D); }},
    {"80100B a d t 0", [](B &b) { PimConnectMap(b['a'], b['d'], b['t']); }},
    {"80100C a d FFFFFFFF 200", [](B &b) { PimThin(b['a'], b['d'], PIM_UNTIL_STABLE, PIM_GREY); }},
    {"80100D a d 2 1000", [](B &b) { PimThick(b['a'], b['d'], 2, PIM_BINARY); }},
    {"80100E a d 2 7", [](B &b) { PimDistance(b['a'], b['d'], PIM_CITY_BLOCK); }},
    {"80100F a d c 3 2902A 1",
     [](B &b) {
         // The public call names the marker c before the destination d, while the record has them
         // the other way round: a d c.
         PimWatershed(b['a'], b['c'], b['d'], 3, PIM_WATERSHED_LABELS | PIM_WATERSHED_MAXIMA | PIM_WATERSHED_LINES_8);
     }},
    {"801010 a d 4", [](B &b) { PimZoneOfInfluence(b['a'], b['d'], PIM_CHESSBOARD); }},
    {"801012 a d 0 5 200 80100014",
     [](B &b) { PimMorphic(b['a'], b['d'], PIM_SQUARE_3, PIM_MORPHIC_AREA_OPEN, 5, D); }},
    {"801013 a d 0 6 200 80100015",
     [](B &b) { PimMorphic(b['a'], b['d'], PIM_CROSS_3, PIM_MORPHIC_AREA_CLOSE, 6, D); }},
    {"801014 * a d 0 10000000", [](B &b) { threshold(b['a'], b['d']); }},
    {"801206 a r 1", [](B &b) { PimHistogram(b['a'], b.result(PIM_HISTOGRAM_RESULT, 256)); }},
    {"801207 a r 5A 1", [](B &b) { PimProject(b['a'], b.result(PIM_PROJECTION_RESULT, 20), PIM_ROWS); }},
    {"801209 a r r r r 5 90.0 0.0 0 0",
     [](B &b) { PimLocateEvent(b['a'], b.result(PIM_EVENT_RESULT, 9), PIM_GREATER, 90, 0); }},
    {"80120A a b r", [](B &b) { PimCountDifference(b['a'], b['b'], b.result(PIM_DIFFERENCE_RESULT)); }},
    {"80120C r a b 4000 1000 0.0 0.0 1",
     [](B &b) { PimStat(b['a'], b.result(PIM_STAT_RESULT), PIM_STAT_SUM, PIM_UNDER_MASK, b['b'], 7); }},
    {"80120F a d c 1 2 3.0 4010 268435456.0",
     [](B &b) { PimLocatePeak1d(b['a'], b['d'], b['c'], 1, 2, 3, PIM_SCAN_ROWS, D); }},
    {"181205 r 0 *", [](B &b) { read(b.result(PIM_HISTOGRAM_RESULT, 4), true); }},
    {"181204 r 1 2 40000 *", [](B &b) { read(b.result(PIM_HISTOGRAM_RESULT, 4), false); }},
    {"2801402 a d 2.5 -1.0 8008", [](B &b) { PimTranslate(b['a'], b['d'], 2.5, -1, D); }},
    {"2801403 a d 30.0 7.5 7.5 2.0 3.0 8", [](B &b) { PimRotate(b['a'], b['d'], 30, D, D, 2, 3, PIM_BILINEAR); }},
    {"2801404 a d x y 400000 8040", [](B &b) { PimWarp(b['a'], b['d'], b['x'], b['y'], PIM_TABLES, D); }},
    {"2801404 a d p 0 200000 10", [](B &b) { PimWarp(b['a'], b['d'], b['p'], 0, PIM_WARP_MATRIX, PIM_BICUBIC); }},
    {"2801405 a d 8.0 9.0 1.0 6.0 0.0 90.0 1 8040",
     [](B &b) { PimPolarTransform(b['a'], b['d'], 8, 9, 1, 6, 0, 90, D, D, nullptr, nullptr); }},
    {"801601 f 0 h ? 10002141", [](B &b) { PimTransform(b['f'], 0, b['h'], 0, PIM_FFT, D | PIM_MAGNITUDE); }},
    {"801601 f g h i 4", [](B &b) { PimTransform(b['f'], b['g'], b['h'], b['i'], PIM_FFT_SIGNED_PHASE, PIM_INVERSE); }},
    {"801602 f h 2 41", [](B &b) { PimTransform(b['f'], 0, b['h'], 0, PIM_DCT, PIM_FORWARD); }},
    {"801603 f g h i 5 1",
     [](B &b) { PimTransform(b['f'], b['g'], b['h'], b['i'], PIM_MAGNITUDE_AND_ANGLE, PIM_FORWARD); }},
};

// Runs each row twice, on the host for reference and on the other system, and compares both the
// text of the record and everything that the buffers hold afterwards.
TEST(Records, HoldWhatIsTold)
{
    std::string sent;
    pelx::SystemObject &system = pelx::addSystem(1001, [&](const CallObject &record) {
        // Each record overwrites the text of the one before, so after a call that sends several
        // the last one remains, which is the one that the table gives.
        sent = textOf(record);
        pelx::pim::ServeKernelRecord(record);
    });
    for (const auto &[record, call] : table) {
        // New buffers for each row, so no row sees what an earlier one has written.
        Buffers here(CORE_HOST_SYSTEM), there(system.identifier);
        call(here);
        EXPECT_EQ(test::errorText(), "") << record;
        // Without this, a call that sends no record could pass with the text of an earlier row.
        sent.clear();
        call(there);
        EXPECT_EQ(test::errorText(), "") << record;
        EXPECT_EQ(sent, record);
        EXPECT_EQ(there.contents(), here.contents()) << record;
    }
    // Set after the loop, since it changes what is sent: the same saturated subtraction was
    // expected above as "800805 a 4.0 d 2000" and now arrives under another code with another last
    // argument.
    system.publicCallFlag = true;
    const Buffers there(system.identifier);
    PimArith(there['a'], 4, there['d'], PIM_SUB_CONST | PIM_SATURATE);
    EXPECT_EQ(sent, "800822 a 4.0 d 8001");
}

TEST(Records, OfUnknownOperationsChangeNothing)
{
    const pelx::SystemObject &system = pelx::addSystem(1001, [](const CallObject &record) {
        // The record arrives as const, so a copy gets the changed function code. Its arguments
        // stay as they were, which leaves the code as the one reason to refuse it.
        CallObject unknown = record;
        unknown.functionCode = 1;
        pelx::pim::ServeKernelRecord(unknown);
    });
    const test::Image source(CORE_SIGNED_32, 1, 1, {5}),
        result(test::OnSystem{system.identifier}, CORE_UNSIGNED_8, 1, 1);
    // The sum would be 5 + 5 = 10, so a 7 that is still there shows that the operation wasn't
    // carried out.
    CoreBufClear(result, 7);
    PimArith(source, source, result, PIM_ADD);
    // The refusal on the other system has to reach the caller of PimArith as an error.
    test::expectError(3, 0);
    EXPECT_EQ(result.pixels()[0], 7);
}

} // namespace
