#include "ovproc/output/line_assembly.h"
#include "ovproc/output/line_paths.h"
#include "ovproc/output/store_vertices.h"
#include "ovproc/output/text_tables.h"
#include "ovproc/output/writers.h"

// Nodes keep the numbers that an earlier area result gave them, and the new ones go on from there.
void ov_output_write_lines(OvWorkArea& work) {
  const OvParamBlock& params = *work.params;
  ov_output_log_banner(work);
  ov_table_rows(work) = 0;
  work.numbers.chains = 0;

  const bool paths = params.code_is(OV_OP_POINTS_LINES_NONPLANAR) && params.keeps_upright_lines;
  OvLineWriter writer(work);
  if (paths)
    ov_output_3d_paths(work);
  else
    ov_output_assemble_lines(work, writer);
  writer.finish();
}
