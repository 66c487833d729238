/* What an application in C does: makes images, runs an operation, reads pixels and an error. */
#include <pelxim/pelxim.h>

#include <stdio.h>
#include <string.h>
#include <unistd.h>

/* Counts the checks that didn't hold. It is the exit status, so 0 means that all of them did. */
static int failures = 0;

static void expect(int holds, const char *what)
{
    if (!holds) {
        fprintf(stderr, "failed: %s\n", what);
        ++failures;
    }
}

int main(void)
{
    const uint8_t pixels[4] = {1, 2, 200, 250};
    const CoreIdentifier image = CoreBufAlloc2d(CORE_HOST_SYSTEM, 2, 2, CORE_UNSIGNED_8, CORE_IMAGE);
    const CoreIdentifier numbers = CoreBufAlloc2d(CORE_HOST_SYSTEM, 2, 2, CORE_FLOAT_32, CORE_IMAGE);
    uint8_t result[4];
    CoreError error;

    CoreBufPut2d(image, pixels);
    /* The operation works in place: 250 + 10 = 260 doesn't fit in 8 bits and has to stop at 255,
       not wrap to 4. */
    PimArith(image, 10, image, PIM_ADD_CONST | PIM_SATURATE);
    expect(CoreGetError(NULL) == 0, "adding a constant");
    CoreBufGet2d(image, result);
    expect(result[0] == 11 && result[1] == 12 && result[2] == 210 && result[3] == 255, "the sums");

    PimArith(image, numbers, image, PIM_AND);
    /* The call fills the error before its second number is read, which && guarantees. */
    expect(CoreGetError(&error) == 44 && error.subNumber == 2,
           "the error number of a float image in a logic operation");
    /* Only the first 23 characters, the length of this literal, are compared, so the rest of the
       message is free to change. */
    expect(strncmp(error.text, "PimArith: a float image", 23) == 0, "its text");

    /* The library is found by a relative path, and loads its module from there all the same. */
    const CoreIdentifier mask = CoreBufAlloc2d(CORE_HOST_SYSTEM, 2, 2, CORE_ONE_BIT, CORE_IMAGE);
    expect(chdir("/") == 0, "a change of the directory");
    /* The mask's four pixels are fewer than the area of 5 given here. */
    PimMorphic(mask, mask, PIM_SQUARE_3, PIM_MORPHIC_AREA_CLOSE, 5, PIM_DEFAULT);
    CoreBufGet2d(mask, result);
    expect(CoreGetError(NULL) == 0 && result[0] == 1, "an area filter of a mask");
    CoreBufFree(mask);

    CoreBufFree(image);
    CoreBufFree(numbers);
    /* The variable still holds the old number after the free, and the error tells a refused
       inquiry from a size of 0. */
    expect(CoreBufInquire(image, CORE_SIZE_X) == 0 && CoreGetError(NULL) == CORE_ERROR_IDENTIFIER, "a freed image");
    return failures;
}
