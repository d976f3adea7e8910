/*
 * Reads the first three words of a record, raises the use count in its flags and writes them back
 * under the same record number.
 */
#include "ovproc/input/source_tally.h"

#include "ovproc/input/class_table.h"
#include "runtime/channels.h"
#include "runtime/context.h"

namespace {

constexpr uint32_t kUseBits = 0xFFFF0;

struct RecordStart {
  int32_t feature, vertices;
  uint32_t flags;
};
constexpr int32_t kWords = sizeof(RecordStart) / sizeof(int32_t);

}  // namespace

void ov_output_tally_source_record(OvWorkArea& work, int32_t record) {
  const int32_t channel = ov_input_open_channel(work, work.params->layers[0].source);
  KN_ChannelCache& cache = *ov_context(work)->channels.current;
  RecordStart start;
  int32_t words;
  if (KN_Channel_Seek_Record(cache, channel, record, words) != 1) throw OV_NO_SUCH_RECORD;
  if (KN_Channel_Read(cache, 1, kWords, &start) != 1) throw OV_CHANNEL_RECORD;
  if (start.feature == 0) start.feature = record;
  // Adding 16 raises the count that starts at bit 4: 0x35 becomes 0x45. A count of 65535 wraps to
  // 0 without reaching the bits above.
  start.flags = (start.flags & ~kUseBits) | ((start.flags + 16) & kUseBits);
  const int32_t begun = KN_Channel_Begin_Record(cache, channel, record, words);
  // A failed begin skips the write and hands its own status to the check.
  const int32_t written = begun == 1 ? KN_Channel_Write(cache, 1, kWords, &start) : begun;
  if (written != 1) ov_check(KN_Channel_Status_To_Code(written));
}
