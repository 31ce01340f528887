/* Marks what the shared libraries export; everything else stays hidden. */
#ifndef TOVALIN_EXPORT_H
#define TOVALIN_EXPORT_H

#define TOV_API __attribute__((visibility("default")))

#ifdef __cplusplus
#define TOV_C_BEGIN extern "C" {
#define TOV_C_END }
#else
#define TOV_C_BEGIN
#define TOV_C_END
#endif

#endif
