#pragma once

#include "server/NotamService.h"

/// Invented NOTAMs in the Alps, whose texts begin with "SAMPLE": most in force at that time, some soon after.
NotamService::Rows sampleNotams(double now);
