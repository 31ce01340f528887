// Where the second network engine says what went wrong.
#pragma once

#include "platform/device.h"

#define QCNN_LOG(...) ::tov::systemLog(::tov::LogLevel::info, "QCNN:", __VA_ARGS__)
