/*
 * Types that every public header shares: the image descriptor, points and rectangles, pixel formats
 * and status codes.
 */
#ifndef TOVALIN_TYPES_H
#define TOVALIN_TYPES_H

#include <stdint.h>

/* Pixel formats. The byte orders are those in memory. Where pixels share chroma, half sides are rounded down:
 * an odd last column or row has no sample of its own, and requests neither read nor write one. The
 * conversions of toolkit/color.h round up, as they say there. */
enum {
    TOV_BGR565 = 0x101,
    TOV_RGB565 = 0x105,
    TOV_BGR888 = 0x201,
    TOV_RGB888 = 0x204,
    TOV_BGRA8888 = 0x302,
    TOV_ARGB8888 = 0x304,
    TOV_RGBA8888 = 0x305,
    TOV_PLANAR8888 = 0x306, /* four 8-bit planes */
    TOV_YUV = 0x401,        /* Y, U, V of every pixel */
    TOV_YUYV = 0x501,       /* two pixels that share U and V */
    TOV_YVYU = 0x502,
    TOV_UYVY = 0x503,
    TOV_VYUY = 0x504,
    TOV_I420 = 0x601,
    TOV_I422V = 0x602,
    TOV_I422H = 0x603,
    TOV_I444 = 0x604,
    TOV_YV12 = 0x605,
    TOV_YV24 = 0x608,
    TOV_GRAY8 = 0x701,
    TOV_WORD32 = 0x710,     /* 4 bytes for each pixel */
    TOV_NV12 = 0x801,       /* plane 0: luma, plane 1: U, V pairs */
    TOV_NV21 = 0x802,       /* plane 0: luma, plane 1: V, U pairs */
    TOV_LPI422H = 0x803,    /* NV16; plane 0: luma, plane 1: U, V pairs in every row */
    TOV_LPI422H_VU = 0x804, /* NV61; the same with V, U pairs */
    TOV_NV41 = 0x805,       /* plane 1: a V, U pair for 4 x 4 pixels */
    TOV_LPI444_VU = 0x899,  /* NV42; plane 1: a V, U pair for every pixel */
    TOV_SIGNED16 = 0xC01,
    TOV_GRAY16 = 0xC02,
    TOV_BAYER_RGGB = 0xD01, /* mosaics of 16-bit samples */
    TOV_BAYER_GRBG = 0xD02,
    TOV_BAYER_GBRG = 0xD03,
    TOV_BAYER_BGGR = 0xD04,
    TOV_RAW10_RGGB = 0xD09, /* mosaics with 10 bits in 16-bit samples */
    TOV_RAW10_GRBG = 0xD0A,
    TOV_RAW10_GBRG = 0xD0B,
    TOV_RAW10_BGGR = 0xD0C,
    TOV_SIGNED16X3 = 0xE01, /* three 16-bit numbers for each pixel */
    TOV_RAW10_GRAY = 0xE81  /* 10 bits in 16-bit samples */
};

/* An image. The record never owns its pixels. */
typedef struct __tag_PXFR_OFFSCREEN {
    uint32_t format;    /* one of the codes above */
    int32_t width;      /* pixels */
    int32_t height;     /* rows */
    uint8_t* planes[4]; /* planes that the format doesn't use are null */
    int32_t pitches[4]; /* bytes from one row to the next, for each plane; 0 for rows without gaps */
} __tag_PXFR_OFFSCREEN;

typedef struct __tag_point {
    int32_t x;
    int32_t y;
} __tag_point;

/* Without the column `right` and the row `bottom`, unless a function says that they belong to it. */
typedef struct __tag_rect {
    int32_t left;
    int32_t top;
    int32_t right;
    int32_t bottom;
} __tag_rect;

/* Results of the exported functions, unless a function says otherwise. */
enum {
    TOV_OK = 0,
    TOV_FAILED = 1,
    TOV_INVALID = 2,     /* an argument is missing or out of range */
    TOV_UNSUPPORTED = 3, /* format or combination not supported, or object not created */
    TOV_NO_MEMORY = 4,
    TOV_BAD_DISPARITY = 5,   /* the disparity input is damaged or belongs to another image */
    TOV_OVER_TIME = 6,       /* the time budget ran out */
    TOV_FLAT_DEPTH = 0x10007 /* a warning: the depth is flat, the output is the unblurred source */
};

#endif
