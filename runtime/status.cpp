/*
 * Rethrows the exception being handled and lets the catch clauses turn its type into a status;
 * with none in flight, the bare throw would end the program.
 */
#include "runtime/status.h"

#include <new>

KN_Status KN_Exception_Status(int32_t allocation_code) noexcept {
  try {
    throw;
  } catch (const KN_STATUS code) {
    return {KN_KIND_ENGINE, code};
  } catch (const KN_Status& status) {
    return status;
  } catch (const OvprocStatEnum code) {
    return {KN_KIND_PROCESSOR, code};
  } catch (const KN_RunEnd& end) {
    return {KN_KIND_PROCESSOR, end.status};
  } catch (const std::bad_alloc&) {
    return {KN_KIND_ENGINE, allocation_code};
  } catch (...) {
    return {KN_KIND_ENGINE, KN_STATUS_OUT_OF_MEMORY};
  }
}
