#pragma once

// Operations as a host calls them: on classes of the memory host, whose features have their name as
// attribute.

#include "glenvor/operations.h"
#include "tests/writers/writer_fixture.h"

using memory_host::MemoryHost;

class OperationTest : public HostSession {
 protected:
  // Opens the graph, and notes from then on which features are asked for, added, updated and
  // deleted, and which classes are closed.
  void start() {
    open_graph();
    host.before_callback = [this](const std::string& callback) {
      if (callback == "Fid_Get_New") events += '?';
      if (callback == "Class_Add_Feature") events += '+';
      if (callback == "Class_Update_Feature") events += '*';
      if (callback == "Class_Delete_Feature") events += '-';
      if (callback == "Class_Close") events += 'x';
      return KN_OK;
    };
  }

  // What has happened since the last time.
  std::string news() { return std::exchange(events, {}); }

  std::string events;
};

inline Drawings drawings(const Class& cls) {
  Drawings drawn;
  for (const auto& [id, feature] : cls.features)
    drawn.push_back(std::to_string(id) + ' ' + draw(feature));
  return drawn;
}
