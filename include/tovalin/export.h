/* Marks what the shared libraries export; everything else stays hidden. */
#ifndef TOVALIN_EXPORT_H
#define TOVALIN_EXPORT_H

#define TOV_API __attribute__((visibility("default")))
/* The same for what has C++ linkage, which can't be looked up by its plain name. */
#define TOV_CXX_API __attribute__((__visibility__("default")))

#ifdef __cplusplus
#define TOV_C_BEGIN extern "C" {
#define TOV_C_END }
#else
#define TOV_C_BEGIN
#define TOV_C_END
#endif

#endif
