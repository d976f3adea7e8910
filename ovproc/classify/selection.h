#pragma once

// The run's selection (ovproc/base/selection.h). The request gives it as text or names a file that
// holds it. Loaded, it stands in the work area and can be evaluated without further checks.

#include "ovproc/base/work_area.h"

// How many values a program may hold at once.
constexpr int32_t kSelectionValues = 100;

// Writes the classification's banner, loads the program and prints it.
void ov_classify_begin(OvWorkArea& work);

// Puts the run's program into the work area: that of the selection text, or "{SEL 1}" where the
// text names no file. Throws OV_TOO_MANY_STATEMENTS, OV_NO_STATEMENT and OV_NO_SUCH_LAYER for a
// text that is no program, and OV_CODE_FILE for a file that cannot be read and for a program that
// lacks operands or holds too many values.
void ov_classify_load_program(OvWorkArea& work);

void ov_classify_print_program(const OvWorkArea& work);
