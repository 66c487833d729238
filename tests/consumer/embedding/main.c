/* Uses the core alone, which is built quickly. */
#include <pelx/pelx.h>

#include <dlfcn.h>
#include <math.h>
#include <stdio.h>

int main(void)
{
    const float missing = NAN;
    uint8_t pixel = 1;
    const CoreIdentifier numbers = CoreBufAlloc2d(CORE_HOST_SYSTEM, 1, 1, CORE_FLOAT_32, CORE_IMAGE);
    const CoreIdentifier image = CoreBufAlloc2d(CORE_HOST_SYSTEM, 1, 1, CORE_UNSIGNED_8, CORE_IMAGE);
    CoreBufPut2d(numbers, &missing);
    CoreBufCopy(numbers, image);
    CoreBufGet2d(image, &pixel);
    if (pixel != 0)
        fprintf(stderr, "failed: a missing pixel became %d\n", pixel);

    /* Other libraries and languages look for it by this name. */
    const int found = dlopen("libpelx.so.0", RTLD_LAZY | RTLD_NOLOAD) != NULL;
    if (!found)
        fputs("failed: the library has another name\n", stderr);
    return pixel != 0 || !found;
}
