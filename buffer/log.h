#pragma once

// What the buffers tell besides their results. The buffer log, "BufferLogFile.txt" in the temporary
// folder, names features that got no buffer; it is written whether or not logging is on. The
// statistics go to the engine log.

#include "buffer/frame.h"

// Gives the context a new buffer log for as long as it lives. Where none can be opened, nothing is
// written.
class KN_BufferLog {
 public:
  explicit KN_BufferLog(KN_Context& context);
  ~KN_BufferLog();
  KN_BufferLog(const KN_BufferLog&) = delete;
  KN_BufferLog& operator=(const KN_BufferLog&) = delete;

 private:
  FILE*& stream_;
};

// Writes identifiers and rows. Throws KN_STATUS_LOGGED_ATTRIBUTE for one of no known type.
void KN_BufferLog_Dump_Feature(const KN_Context& context, const KN_Feature& feature);

// The same behind the status with which the feature has failed.
void KN_BufferLog_Report_Failure(const KN_Context& context, const KN_Feature& feature,
                                 KN_Status status);

// After the last zone: writes the inputs that have no buffer to the buffer log, and counts them.
// Planar buffers do not tell their inputs: there only those count that are in ids.without_output.
int32_t KN_Buffer_Log_Drop_Outs(KN_BufferOperation& op);

// While logging is on. Uses up a number of the circle counter.
void KN_Buffer_Print_Stats(const KN_BufferOperation& op, const KN_BufferZoneList& zones,
                           int32_t drop_outs);
