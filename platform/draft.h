#pragma once

// New files that take the place of old ones only when they are whole.

#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

// Deletes the file whose path is these pieces joined, and allocates nothing: so what a run has
// begun goes away also when the run has failed for want of memory.
void remove_file(std::initializer_list<std::string_view> pieces);

// The files of a draft grow in a folder of their own beside their targets: no two writers meet in
// one, and no file of the user's lies in the way. A draft that ends before it is put in place
// leaves nothing. Only a process that is killed leaves such a folder, "NAME" and six letters.
// Neither putting it in place nor discarding it needs memory.
class Draft {
 public:
  Draft() = default;
  ~Draft() { discard(); }
  Draft(const Draft&) = delete;
  Draft& operator=(const Draft&) = delete;

  // Begins files that will be named `name` and a suffix each, and drops what was begun before.
  // False when there can be no such folder.
  bool begin(const std::string& name);
  bool has_begun() const { return !folder_.empty(); }

  // Where the file with that suffix is to be written. The suffix must outlive the draft.
  std::string add(const char* suffix);

  // A disk may refuse bytes long after it has taken them, and a power cut loses what it has not
  // written. So before old files are replaced, those of the draft, which must be closed, are saved.
  // Where there are none it costs nothing. Answers null, or the suffix of the first that could not.
  const char* save() const;

  // Ends the draft. Its files, which must be closed, take their places in the order in which they
  // were added. Answers null, or the suffix of the first that could not: then the old files are
  // back, unless the system allows no hard links to them. A process that is killed meanwhile leaves
  // those that it has replaced in the draft's folder.
  const char* put_in_place();

  void discard();

 private:
  struct File {
    const char* suffix;
    std::string draft, target;
    std::string old;  // a second name for the target that is replaced, until all are in place
    bool is_kept = false, is_first = false;  // the old target; the new one, where there was none

    bool has_target() const;
    bool save() const;
    bool replace();
    void restore();
  };
  std::string name_, folder_;  // no folder while nothing is begun
  std::vector<File> files_;
};
