#pragma once

// What the examples share: layers from files of well-known text, opened as the classes of one graph
// in the memory host, and a `main` that says in words what went wrong.

#include <deque>
#include <functional>
#include <string>
#include <vector>

#include "memory_host.h"
#include "well_known_text.h"

namespace example {

using namespace memory_host;

// Throws a failure in words.
void check(KN_Status status);

double number(const std::string& text);

// The path of a file in data/.
std::string sample(const std::string& name);

// The shapes of a file, by the numbers of their lines. Blank lines are passed over but counted.
std::map<int32_t, Shape> read_shapes(const std::string& file);

// The finest grid for data in the extent, and the smallest tolerance on it.
KN_GraphParams grid_for(KN_Mbr extent);

// A class as the host keeps it and, once the scene is open, as the engine knows it.
struct Layer {
  Class& data;
  KN_Class* opened = nullptr;

  operator KN_Class*() const { return opened; }
};

class Scene {
 public:
  ~Scene();

  // A feature's identifier is the number of its line, and so is its one attribute, which bears the
  // layer's name. The first shape decides the type of the class.
  Layer& read(const std::string& name, const std::string& file);
  Layer& add(const std::string& name, int32_t type);

  // The box of all features, with a margin for results that reach beyond them.
  KN_Mbr extent(double margin = 0) const;

  // Opens a context, the graph and all layers.
  void open(const KN_GraphParams& params);
  void open() { open(grid_for(extent())); }

  MemoryHost host{KN_EMPTY_MBR};
  void* context = nullptr;
  KN_Graph* graph = nullptr;

 private:
  std::deque<Layer> layers_;
};

// Writes a line for each feature: its shape, then for each of the named layers the numbers of the
// lines that it was made from, or 0.
void print(const Layer& layer, const std::vector<std::string>& sources = {});

struct Command {
  const char* usage;
  std::vector<std::string> samples;  // the arguments when none is given; so many are needed
  std::size_t optional = 0;          // so many more may follow
};

// Runs the body while the engine is started, and answers the program's exit code.
using Arguments = std::vector<std::string>;
int run(int count, char** arguments, const Command& command,
        const std::function<void(const Arguments&)>& body);

// The option of that name; throws with the names that there are.
KN_OPTION choose(const std::string& name, const std::map<std::string, KN_OPTION>& options);

}  // namespace example
