/* The core library Pelx: images and other buffers, pixels in and out, errors and settings.
 *
 * Every object is named by an identifier, a number from 65536 on: smaller constants name nothing. A function that fails
 * returns 0 or does nothing, and leaves an error for CoreGetError. Every function below but CoreGetError starts with
 * the error cleared. Errors belong to the calling thread; several threads may work at once, on different images or on
 * different parts of one, each with a stack of at least 96 KB. A process that is forked meanwhile may use the library,
 * too.
 */
#ifndef PELX_PELX_H
#define PELX_PELX_H

#include <stdint.h>

#if defined(__cplusplus)
extern "C" {
#endif

typedef uint32_t CoreIdentifier;

/* --- Systems -------------------------------------------------------------------------------------------------- */

#define CORE_HOST_SYSTEM 0xFF0001u /* this computer: the system on which an application makes its buffers */

/* --- Pixel types ---------------------------------------------------------------------------------------------- */

#define CORE_UNSIGNED_8 8u
#define CORE_SIGNED_8 0x80000008u
#define CORE_UNSIGNED_16 16u
#define CORE_SIGNED_16 0x80000010u
#define CORE_UNSIGNED_32 32u
#define CORE_SIGNED_32 0x80000020u
#define CORE_FLOAT_32 0xC0000020u
#define CORE_ONE_BIT 1u /* packed, 32 pixels to a word; a pixel is 0 or 1 */

/* A 1-bit pixel read as a number is 0 or 1; read by bitwise operations beside deeper images it is 0 or all ones. Copies
 * (also clipped, looked-up and moved pixels) and results that wrap around write a 1 unless the value is 0, so that
 * every mask survives; only PIM_ADD_CONST between masks makes 0 of 1 + 1. What scaling finds between pixels is rounded
 * before, and convolutions cut fractions off, or masks would grow. Results that are clamped lose their fraction first,
 * or are rounded, as the operation does it for integers; then everything below 1 is 0. */

/* --- Kinds of buffers ----------------------------------------------------------------------------------------- */

#define CORE_IMAGE 0x4u
#define CORE_LOOK_UP_TABLE 0x40000u         /* a row of entries: entry v is what becomes of a pixel v */
#define CORE_KERNEL 0x400000u               /* the coefficients of a convolution, as pixels */
#define CORE_STRUCTURING_ELEMENT 0x8000000u /* the neighbourhood of a morphological operation */
#define CORE_DONT_CARE 32768                /* an entry of it: the pixel under it doesn't count */
#define CORE_MATRIX 0x10000000u             /* floats: the coefficients of a warp or of a colour conversion */

/* --- Buffers -------------------------------------------------------------------------------------------------- */

/* Makes a buffer of one of these kinds with sizeX by sizeY pixels, all 0; no side may be longer than 2^29. Returns its
 * identifier, or 0. */
CoreIdentifier CoreBufAlloc2d(CoreIdentifier system, int32_t sizeX, int32_t sizeY, uint32_t pixelType, uint64_t kind);

/* The same with several bands (the colours of an image, for instance). */
CoreIdentifier CoreBufAllocColor(CoreIdentifier system, int32_t bands, int32_t sizeX, int32_t sizeY, uint32_t pixelType,
                                 uint64_t kind);

/* Makes a view of a rectangle of a buffer: a buffer of its own that shares the pixels. */
CoreIdentifier CoreBufChild2d(CoreIdentifier parent, int32_t offsetX, int32_t offsetY, int32_t sizeX, int32_t sizeY);

/* The same on one band, counted from 0. */
CoreIdentifier CoreBufChildColor2d(CoreIdentifier parent, int32_t band, int32_t offsetX, int32_t offsetY, int32_t sizeX,
                                   int32_t sizeY);

/* Frees a buffer. Views of it stay valid until they are freed themselves; but its identifier, which is still their
 * CORE_PARENT, may name another buffer one day. */
void CoreBufFree(CoreIdentifier buffer);

/* Fills every pixel with a value, cut down to the pixel type (300 is 44 in an unsigned 8-bit image). */
void CoreBufClear(CoreIdentifier buffer, double value);

/* Copies the common area of two buffers. Values are rounded and clamped to the destination's type. */
void CoreBufCopy(CoreIdentifier source, CoreIdentifier destination);

/* Pixels in and out: `pixels` holds one band after the other, each row after row without gaps, in the buffer's own type
 * (a 1-bit buffer takes and gives one byte for each pixel, 0 or 1). */
void CoreBufPut2d(CoreIdentifier buffer, const void *pixels);
void CoreBufGet2d(CoreIdentifier buffer, void *pixels);

/* What CoreBufInquire tells of a buffer. */
#define CORE_OWNER_SYSTEM 1001
#define CORE_SIZE_X 1002
#define CORE_SIZE_Y 1003
#define CORE_BANDS 1005
#define CORE_DEPTH 1007      /* bits of a pixel */
#define CORE_PIXEL_TYPE 1008 /* one of the pixel types above */
#define CORE_PARENT 5001     /* the buffer of which this one is a view, else the buffer itself */

int64_t CoreBufInquire(CoreIdentifier buffer, uint32_t what);

/* The lowest and the highest value that the pixels of an image have: at first what their type can hold, in a view what
 * its parent has when the view is made. An image whose pixels use 12 of 16 bits has the highest value 4095. Two things
 * look at this range: the colour conversion PimConvert, and convolutions (below). Integer images cut fractions off. */
#define CORE_LOWEST 0x2000000u
#define CORE_HIGHEST 0x4000000u

void CoreBufControl(CoreIdentifier buffer, uint32_t setting, double value);

/* --- Kernels and structuring elements ------------------------------------------------------------------------- */

/* How a kernel or a structuring element is applied; a view of one begins with the defaults: */
#define CORE_KERNEL_ABSOLUTE 50   /* CORE_ON: results lose their sign; CORE_OFF is the default */
#define CORE_KERNEL_SATURATION 51 /* CORE_ON: results that the destination can't hold are clamped; see below */
#define CORE_KERNEL_FACTOR 52     /* sums are divided by it; 1 is the default, 0 makes every result 0 */
#define CORE_KERNEL_OVERSCAN 53   /* what stands for the pixels beyond an image: one of the words below */
#define CORE_KERNEL_OVERSCAN_VALUE 54
#define CORE_KERNEL_CENTRE_X 55 /* the element over the pixel that is computed, counted from 0; CORE_CENTRE is the */
#define CORE_KERNEL_CENTRE_Y 56 /* default: the middle of an odd size, of an even one the element before it */

/* A kernel may stand for a recursive filter instead: its coefficients don't count then, but its size, type and centre
 * do when the filter is sampled. */
#define CORE_KERNEL_APPROXIMATION 57 /* CORE_SAMPLED, the default, or CORE_OFF: the filter itself */
#define CORE_KERNEL_KIND 58          /* one of the kinds below; CORE_COEFFICIENTS is the default */
#define CORE_KERNEL_OPERATION 59     /* PIM_KERNEL_OPERATION(...) of the imaging module; it smooths by default */
#define CORE_KERNEL_SMOOTHNESS 60    /* 0 to 100; 50 is the default */

#define CORE_COEFFICIENTS 0x15
#define CORE_FIRST_ORDER 0x802
#define CORE_SECOND_ORDER ((int32_t)0x8010000Au)

/* The filter becomes a convolution with its weights, sampled for a kernel at most as large as the buffer: its
 * smoothness is lowered until they fit. Buffers of 8 bits give weights of 8 bits, with which a smoothed image may be a
 * fifth darker; all others give more exact ones. */
#define CORE_SAMPLED 0x400000

#define CORE_ON (-9997)
#define CORE_OFF (-9999)
#define CORE_CENTRE 0x10000000

/* Around a view, also one of another view, lie the pixels of the outermost image. Beyond that lies: */
#define CORE_OVERSCAN_NEAREST 0x1000059  /* the nearest pixel of the image; the default */
#define CORE_OVERSCAN_CONSTANT 0x1000060 /* the overscan value */
#define CORE_OVERSCAN_NONE (-9999) /* nothing, nor around a view: results that would need more stay as they were */
#define CORE_OVERSCAN_ANY 0x2000   /* whatever is fastest, if the border doesn't matter; now like the one above */

/* Sets one of them. With saturation off, results wrap around; but where a faster way of the processor takes over, it
 * clamps them all the same. That depends on types, sizes, coefficients and the source's range: switch saturation on
 * wherever results can leave the destination's range. */
void CoreBufControlNeighborhood(CoreIdentifier kernel, uint32_t setting, int32_t value);

/* --- Graphics contexts: how operations draw ------------------------------------------------------------------- */

/* Makes a graphics context, which draws the value 1 until it is told another one. `flags` must be 0. Returns its
 * identifier, or 0. */
CoreIdentifier CoreGraphicsAlloc(CoreIdentifier system, uint32_t flags);

/* The graphics context that is always there; each thread has its own. */
#define CORE_DEFAULT_GRAPHICS 0xFF0002u

#define CORE_DRAWING_VALUE 5 /* what a drawn pixel becomes */

void CoreGraphicsControl(CoreIdentifier context, uint32_t setting, double value);
void CoreGraphicsFree(CoreIdentifier context);

/* --- Digitizers: where live images come from ------------------------------------------------------------------- */

/* A function of the application that brings the next image of a camera into `image`. It must not throw. */
typedef void (*CoreGrabFunction)(CoreIdentifier image, void *userData);

/* Makes a digitizer that calls the function with `userData` for every image. Only PdigFocus of the imaging module takes
 * images from it. Returns its identifier, or 0. */
CoreIdentifier CoreDigitizerAlloc(CoreGrabFunction grab, void *userData);
void CoreDigitizerFree(CoreIdentifier digitizer);

/* --- Errors --------------------------------------------------------------------------------------------------- */

/* Errors of this library. An operation of the imaging module adds its own; the text says in any case what is wrong. */
#define CORE_ERROR_IDENTIFIER 3 /* an identifier names nothing; the sub-number tells which argument of an operation */
#define CORE_ERROR_KIND 4       /* an identifier names an object of another kind; sub-number as above */
#define CORE_ERROR_ARGUMENT 6   /* a value is out of range */
#define CORE_ERROR_FULL 7       /* too many objects at once */
#define CORE_ERROR_MEMORY 222   /* no memory for the pixels of a new buffer */

typedef struct CoreError {
    int32_t number;    /* 0: no error */
    int32_t subNumber; /* which rule, among those with the same number */
    char text[248];    /* "PimArith: a float image can't take part in a logic operation (44, 2)" */
} CoreError;

/* Tells the first error of this thread's last call: its number as the result, the rest in `error` unless that is null.
 * The next call forgets it. */
int32_t CoreGetError(CoreError *error);

/* --- Settings ------------------------------------------------------------------------------------------------- */

#define CORE_CHECK_ARGUMENTS 1 /* of this thread: 0 switches the checks of the operations off, 1 (the default) on */
#define CORE_PRINT_ERRORS 2    /* of the process: 1 writes every error to standard error, too; 0 is the default */

void CoreControl(uint32_t setting, int32_t value);

#if defined(__cplusplus)
}
#endif

#endif
