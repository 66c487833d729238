// Growth by steps, and texts.
#include "core/growable_array.h"
#include "core/test_controls.h"

#include <gtest/gtest.h>

namespace {

using pelx::GrowableArray;

// Checks the count and the capacity of growable arrays, and of the texts built on them, after each
// way of resizing. Growing takes whole steps, while SetSize with true takes exactly the size asked
// for, so capacity 20 here drops to 4 and then to 0.
TEST(GrowableArray, GrowsByWholeSteps)
{
    GrowableArray<int> array(10);
    for (int value = 0; value < 11; ++value)
        array.append(value);
    EXPECT_EQ(array.count(), 11);
    EXPECT_EQ(array.capacity(), 20);
    EXPECT_EQ(array[10], 10);

    array.SetSize(20, true); // its capacity: only the count changes
    EXPECT_EQ(array.count(), 20);
    EXPECT_EQ(array[3], 3);
    array.SetSize(4, true);
    EXPECT_EQ(array.capacity(), 4);
    EXPECT_EQ(array[3], 3);
    array.SetSize(0, true);
    EXPECT_EQ(array.capacity(), 0);
}

TEST(GrowableArray, MultipliesItsStepUntilItIsEmptied)
{
    GrowableArray<char> array(4, 2);
    array.grow(1);
    EXPECT_EQ(array.capacity(), 4);
    array.grow(5);
    EXPECT_EQ(array.capacity(), 8);
    // A step that stayed at 4 would give 12 here; 16 shows that it has grown.
    array.grow(9);
    EXPECT_EQ(array.capacity(), 16);
    array.SetSize(0, false);
    array.grow(1);
    EXPECT_EQ(array.capacity(), 4);
}

TEST(GrowableArray, HoldsTexts)
{
    pelx::WideString text;
    EXPECT_EQ(text.count(), 1);
    text.Assign(std::u16string(40, u'a'));
    // 40 characters and the terminator, which counts as an element.
    EXPECT_EQ(text.count(), 41);
    EXPECT_EQ(text.capacity(), 64);
    text.Append(u"12345678");
    EXPECT_EQ(text.count(), 49);
    EXPECT_EQ(text.capacity(), 64);
    // The appended text begins where the old terminator stood.
    EXPECT_EQ(text[40], u'1');
    EXPECT_EQ(text[48], u'\0');
    text.SetSize(0, false);
    text.Append(u"b");
    EXPECT_EQ(text.count(), 2);
    EXPECT_EQ(text[0], u'b');
}

TEST(GrowableArray, StaysAsItWasWithoutMemory)
{
    GrowableArray<int> array(1, 2);
    array.append(7);
    pelx::test::failAllocations(0, 1);
    EXPECT_THROW(array.append(8), std::bad_alloc);
    EXPECT_EQ(array.count(), 1);
    EXPECT_EQ(array[0], 7);
    array.append(8);
    // A step that the failed attempt had also doubled would give 4.
    EXPECT_EQ(array.capacity(), 2);
}

} // namespace
