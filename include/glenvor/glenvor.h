#pragma once

// The whole interface of the engine.

#include "glenvor/callbacks.h"
#include "glenvor/engine.h"
#include "glenvor/records.h"
#include "glenvor/request.h"
#include "glenvor/status.h"
