#pragma once

// The whole interface of the engine.

#include "glenvor/buffers.h"
#include "glenvor/callbacks.h"
#include "glenvor/engine.h"
#include "glenvor/hooks.h"
#include "glenvor/host_data.h"
#include "glenvor/operations.h"
#include "glenvor/records.h"
#include "glenvor/relate.h"
#include "glenvor/request.h"
#include "glenvor/shapes.h"
#include "glenvor/status.h"
#include "glenvor/tiled.h"
#include "glenvor/tolerance.h"
#include "glenvor/validate.h"
