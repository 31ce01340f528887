// Between pixel values, which are encoded as in sRGB, and 12-bit linear light: the tables of the toolkit.
#pragma once

#include "tovalin/toolkit/hdr_tools.h"
