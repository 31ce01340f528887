// Defines functions for one layout after another: a layout's source sets LAYOUT and ROWS and includes the
// files with the functions' bodies.
#pragma once

// Another round of expansion, so that LAYOUT and ROWS may be macros themselves.
#define DEFINE(signature, ...) signature(__VA_ARGS__)
#define ROWS_OF(way, rows) way##_##rows

// The layout's function whose name ends like this. The public headers have all names in full.
#define NAME(end) NAME_FOR(LAYOUT, end, )
#define NAME_FOR(layout, ...) NAME_OF(layout, __VA_ARGS__)
#define NAME_OF(layout, end, tone) KME_Combine##layout##end##tone

#define TO(rows) ROWS_OF(TO, rows)
#define TO_PAIRS rowOf(outY, outC)
#define TO_PLANAR rowOf(outY, outU, outV)
#define TO_PACKED rowOf(out)
