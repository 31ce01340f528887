#pragma once

/// Before a loop: its rounds don't depend on each other, though the compiler can't see it. Clang needs this
/// where GCC goes by __restrict on a local pointer, too, which clang heeds on parameters alone. It shall not
/// unroll such a loop, neither before it looks for vectors, as it does when the number of rounds is known,
/// nor afterwards: of a pixel's costs, say, that would leave most to the scalar rest. GCC heeds it only where
/// the loop's condition calls nothing, not even a conversion.
#ifdef __clang__
#define TOV_INDEPENDENT _Pragma("clang loop vectorize(assume_safety) interleave_count(1) unroll(disable)")
#else
#define TOV_INDEPENDENT _Pragma("GCC ivdep")
#endif
