/*
 * The numbers that the skin toolkit computes with: roots, angles and logarithms that give the same bits on
 * every processor. Angles lie on a grid of a quarter of a degree.
 */
#ifndef TOVALIN_SKIN_MATH_H
#define TOVALIN_SKIN_MATH_H

#include <stdint.h>

#include "tovalin/export.h"

TOV_C_BEGIN

/* Rounded down. */
TOV_API uint32_t LSQRT(uint32_t x);
/* For x from 0 on; that of 0 is tiny, not 0. */
TOV_API float FSQRT(float x);

/* Radians. */
TOV_API float FSIN(float angle);
TOV_API float FCOS(float angle);
/* That of 0 is 89.75 degrees. Beyond 1 and -1 as there. */
TOV_API float FACOS(float x);
TOV_API float FATAN(float x);

/* 0 below -88, infinite from 89 on. */
TOV_API float FEXP(float x);
/* 0 below 2. */
TOV_API float LLOG(int64_t n);
/* Lowest of all floats for x that isn't above 0. */
TOV_API float FLOG(float x);
/* 0 for x = 0. Of a negative x only whole powers are taken; the rest of y is ignored. */
TOV_API float FPOW(float x, float y);

/* 31 random bits; the seed moves on. */
TOV_API int64_t RANDOM(uint32_t* seed);

TOV_C_END

#endif
