// Asks the compiler to vectorise a loop.
#pragma once

// Stands before a loop in which no round touches memory that another one writes. By clang, sums of floats over several
// rounds would come in another order.
#if defined(__clang__)
#define VECTORISE _Pragma("clang loop vectorize(assume_safety)")
#else
#define VECTORISE _Pragma("GCC ivdep")
#endif
