/*
 * Types that every public header shares: the image descriptor, points and rectangles, pixel formats
 * and status codes.
 */
#ifndef TOVALIN_TYPES_H
#define TOVALIN_TYPES_H

#include <stdint.h>

/* Pixel formats. The byte orders are those in memory; 4:2:0 chroma planes have height / 2 rows. */
enum {
    TOV_BGR565 = 0x101,
    TOV_RGB565 = 0x105,
    TOV_BGR888 = 0x201,
    TOV_RGB888 = 0x204,
    TOV_BGRA8888 = 0x302,
    TOV_ARGB8888 = 0x304,
    TOV_RGBA8888 = 0x305,
    TOV_YUV = 0x401,  /* Y, U, V of every pixel */
    TOV_YUYV = 0x501, /* two pixels that share U and V */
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
    TOV_NV12 = 0x801,    /* plane 0: luma, plane 1: U, V pairs */
    TOV_NV21 = 0x802,    /* plane 0: luma, plane 1: V, U pairs */
    TOV_LPI422H = 0x803, /* plane 0: luma, plane 1: U, V pairs in every row */
    TOV_NV41 = 0x805,
    TOV_GRAY16 = 0xC02
};

/* An image. The record never owns its pixels. */
typedef struct __tag_PXFR_OFFSCREEN {
    uint32_t format;    /* one of the codes above */
    int32_t width;      /* pixels */
    int32_t height;     /* rows */
    uint8_t* planes[4]; /* planes that the format doesn't use are null */
    int32_t pitches[4]; /* bytes from one row to the next, for each plane */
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
