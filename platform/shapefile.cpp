#include "platform/shapefile.h"

#include <shapefil.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <memory>
#include <new>
#include <string_view>
#include <utility>

namespace {

// --- The files under the library ---
//
// The library seeks before every record, which empties a stream's buffer each time, and overlooks
// most failures. These streams seek only when they must move, and remember a failure.

constexpr std::size_t kBufferBytes = 1 << 16;

struct Stream {
  FILE* file;
  bool* failed;
  SAOffset position = 0;
  bool is_writing = false;
  char buffer[kBufferBytes];

  bool check(bool done) {
    if (!done) *failed = true;
    return done;
  }
  bool move(SAOffset offset, int whence) {
    const bool moved = fseeko(file, static_cast<off_t>(offset), whence) == 0;
    position = static_cast<SAOffset>(ftello(file));
    return check(moved);
  }
  // A stream must seek between reading and writing.
  void turn(bool writing) {
    if (std::exchange(is_writing, writing) != writing) move(position, SEEK_SET);
  }
};

// The library hands the hook that opens a file nothing but its name.
thread_local bool* failed_of_new_streams = nullptr;

// Closing answers nothing, and leaves the index empty when there is no memory to write it.
thread_local bool library_complained = false;

Stream& stream_of(SAFile file) {
  return *reinterpret_cast<Stream*>(file);
}

// From release 1.6 on the library also passes a user's pointer, and writes from constant data.
template <class... User>
SAFile open_stream(const char* name, const char* access, User...) {
  if (access == std::string_view("r")) return nullptr;  // the code page, but no text is read
  std::unique_ptr<Stream> stream(new (std::nothrow) Stream);
  char mode[8];
  std::snprintf(mode, sizeof mode, "%se", access);  // not inherited by the host's children
  if (!stream || !(stream->file = std::fopen(name, mode))) {
    // Without a table no feature is deleted, but one that cannot be read must not pass for none.
    if (access == std::string_view("rb") && !(stream && errno == ENOENT))
      *failed_of_new_streams = true;
    return nullptr;
  }
  stream->failed = failed_of_new_streams;
  std::setvbuf(stream->file, stream->buffer, _IOFBF, kBufferBytes);
  return reinterpret_cast<SAFile>(stream.release());
}

SAOffset read_stream(void* data, SAOffset size, SAOffset count, SAFile file) {
  Stream& stream = stream_of(file);
  stream.turn(false);
  const SAOffset bytes = std::fread(data, 1, size * count, stream.file);
  stream.position += bytes;
  stream.check(!std::ferror(stream.file));
  return size ? bytes / size : 0;
}

template <class Data>
SAOffset write_stream(Data* data, SAOffset size, SAOffset count, SAFile file) {
  if (!data) return 0;  // the columns of a table that has none yet
  Stream& stream = stream_of(file);
  stream.turn(true);
  const SAOffset bytes = std::fwrite(data, 1, size * count, stream.file);
  stream.position += bytes;
  return stream.check(bytes == size * count) ? count : 0;
}

SAOffset seek_stream(SAFile file, SAOffset offset, int whence) {
  Stream& stream = stream_of(file);
  const bool is_there = whence == SEEK_SET && offset == stream.position;
  return !is_there && !stream.move(offset, whence);
}

int flush_stream(SAFile file) {
  Stream& stream = stream_of(file);
  return !stream.check(std::fflush(stream.file) == 0);
}

int close_stream(SAFile file) {
  const std::unique_ptr<Stream> stream(&stream_of(file));
  return !stream->check(std::fclose(stream->file) == 0);
}

SAHooks hooks_that_report_to(bool* failed) {
  failed_of_new_streams = failed;
  SAHooks hooks;
  SASetupDefaultHooks(&hooks);
  hooks.FOpen = open_stream;
  hooks.FRead = read_stream;
  hooks.FWrite = write_stream;
  hooks.FSeek = seek_stream;
  hooks.FTell = [](SAFile file) { return stream_of(file).position; };
  hooks.FFlush = flush_stream;
  hooks.FClose = close_stream;
  hooks.Error = [](const char*) { library_complained = true; };
  return hooks;
}

using Object = std::unique_ptr<SHPObject, decltype(&SHPDestroyObject)>;

// --- What a foreign file claims ---

// The format counts words of 16 bits, in four bytes with the highest first.
int64_t length_in_bytes(const unsigned char* bytes) {
  int64_t words = 0;
  for (const unsigned char byte : std::span(bytes, 4)) words = words * 256 + byte;
  return 2 * words;
}

// The library goes by the header: it overlooks the entries that a writer added before it died, and
// takes an index of more than a million records that is cut short for a shorter one.
bool index_is_whole(const std::string& name, int32_t records) {
  constexpr long kLengthAt = 24, kHeaderBytes = 100, kEntryBytes = 8;
  std::unique_ptr<FILE, int (*)(FILE*)> index(std::fopen((name + ".shx").c_str(), "rbe"),
                                              std::fclose);
  if (!index) index.reset(std::fopen((name + ".SHX").c_str(), "rbe"));
  unsigned char length[4];
  if (!index || std::fseek(index.get(), kLengthAt, SEEK_SET) ||
      !std::fread(length, sizeof length, 1, index.get()) || std::fseek(index.get(), 0, SEEK_END))
    return false;
  const auto holds_all = [&](int64_t bytes) {
    return (bytes - kHeaderBytes) / kEntryBytes == records;
  };
  return holds_all(length_in_bytes(length)) && holds_all(std::ftell(index.get()));
}

// An index entry that points astray mostly finds zeros, which pass for a null shape.
bool is_where_index_says(const SHPInfo& file, int32_t record) {
  constexpr int kLengthAt = 4;
  const int64_t bytes = length_in_bytes(file.pabyRec + kLengthAt);
  return bytes > 0 && bytes <= file.panRecSize[record];
}

bool is_range(double low, double high) {
  return std::isfinite(low) && std::isfinite(high) && low <= high;
}

// Without regard to Z and M; a null shape for a type that is none.
int plain_type(int type) {
  constexpr int kFamilies[][3] = {{SHPT_POINT, SHPT_POINTZ, SHPT_POINTM},
                                  {SHPT_MULTIPOINT, SHPT_MULTIPOINTZ, SHPT_MULTIPOINTM},
                                  {SHPT_ARC, SHPT_ARCZ, SHPT_ARCM},
                                  {SHPT_POLYGON, SHPT_POLYGONZ, SHPT_POLYGONM},
                                  {SHPT_MULTIPATCH}};
  for (const auto& family : kFamilies)
    if (type != SHPT_NULL && std::ranges::count(family, type)) return family[0];
  return SHPT_NULL;
}

bool is_sound(const SHPObject& object, int file_type) {
  if (object.nSHPType == SHPT_NULL) return true;
  const int type = plain_type(object.nSHPType);
  if (type == SHPT_NULL || type != plain_type(file_type)) return false;
  if (type == SHPT_POINT || type == SHPT_MULTIPOINT || object.nVertices == 0) return true;
  const std::span starts(object.panPartStart, object.nParts);
  return !starts.empty() && starts.front() == 0 && starts.back() < object.nVertices &&
         std::ranges::adjacent_find(starts, std::greater_equal()) == starts.end();
}

// --- Numbers as text ---

bool append_number(std::string& row, double value, const ShapefileColumn& column) {
  if (!std::isfinite(value)) return false;
  row.append(column.width, ' ');
  char* const end = row.data() + row.size();
  char* const begin = end - column.width;
  for (int32_t decimals = column.decimals; decimals >= 0; --decimals) {
    const auto [last, error] = std::to_chars(begin, end, value, std::chars_format::fixed, decimals);
    if (error != std::errc()) continue;
    std::fill(begin, std::copy_backward(begin, last, end), ' ');
    return true;
  }
  return false;
}

}  // namespace

KN_Mbr ShapefileShape::box(KN_Mbr around) const {
  for (int32_t i = 0; i < points(); ++i)
    around = {std::min(around.xmin, x[i]), std::min(around.ymin, y[i]), std::max(around.xmax, x[i]),
              std::max(around.ymax, y[i])};
  return around;
}

ShapefileReader::ShapefileReader(const std::string& name) {
  SAHooks hooks = hooks_that_report_to(&read_failed_);
  std::unique_ptr<SHPInfo, decltype(&SHPClose)> shapes(
      SHPOpenLL((name + ".shp").c_str(), "rb", &hooks), SHPClose);
  if (!shapes) return;
  int type;
  double low[4], high[4];
  SHPGetInfo(shapes.get(), &records_, &type, low, high);
  if (!index_is_whole(name, records_)) return;
  if (records_ > 0 && is_range(low[0], high[0]) && is_range(low[1], high[1]))
    extent_ = {low[0], low[1], high[0], high[1]};
  type_ = static_cast<ShapefileType>(type);
  SHPSetFastModeReadObject(shapes.get(), true);
  table_ = DBFOpenLL((name + ".dbf").c_str(), "rb", &hooks);
  if (!read_failed_) shapes_ = shapes.release();
}

ShapefileReader::~ShapefileReader() {
  if (shapes_) SHPClose(static_cast<SHPHandle>(shapes_));
  if (table_) DBFClose(static_cast<DBFHandle>(table_));
}

bool ShapefileReader::read(int32_t record, ShapefileShape& shape) {
  const auto file = static_cast<SHPHandle>(shapes_);
  const Object object(SHPReadObject(file, record), SHPDestroyObject);
  if (!object || !is_where_index_says(*file, record) || !is_sound(*object, file->nShapeType))
    return false;
  shape.clear();
  const auto table = static_cast<DBFHandle>(table_);
  const bool is_deleted =
      table && record < DBFGetRecordCount(table) && DBFIsRecordDeleted(table, record);
  if (read_failed_) return false;
  if (object->nVertices == 0 || is_deleted) return true;
  shape.x.assign(object->padfX, object->padfX + object->nVertices);
  shape.y.assign(object->padfY, object->padfY + object->nVertices);
  shape.part_starts.assign(object->panPartStart, object->panPartStart + object->nParts);
  return true;
}

int32_t ShapefileWriter::create(const std::string& name, ShapefileType type,
                                std::span<const ShapefileColumn> columns) {
  finish();
  name_ = name;
  type_ = type;
  columns_ = columns;
  extent_ = KN_EMPTY_MBR;
  if (!draft_.begin(name)) return OV_SHAPEFILE_OPEN;
  // Whoever finds the new shapes finds the others too.
  const std::string rows = draft_.add(".dbf");
  draft_.add(".shx");
  const std::string shapes = draft_.add(".shp");
  SAHooks hooks = hooks_that_report_to(&write_failed_);
  shapes_ = SHPCreateLL(shapes.c_str(), static_cast<int>(type), &hooks);
  if (write_failed_) return OV_SHAPEFILE_WRITE;
  if (!shapes_) return OV_SHAPEFILE_OPEN;

  const DBFHandle table = DBFCreateLL(rows.c_str(), nullptr, &hooks);
  table_ = table;
  if (write_failed_) return OV_SHAPEFILE_WRITE;
  if (!table) return OV_SHAPEFILE_COLUMNS;
  // Else the mark is written behind every row, and each row seeks back over it.
  DBFSetWriteEndOfFileChar(table, false);
  for (const ShapefileColumn& column : columns)
    if (DBFAddNativeFieldType(table, column.name, 'N', column.width, column.decimals) < 0)
      return OV_SHAPEFILE_COLUMNS;
  return 0;
}

int32_t ShapefileWriter::write(const ShapefileShape& shape, std::initializer_list<double> values) {
  row_.assign(1, ' ');  // not deleted
  const ShapefileColumn* column = columns_.data();
  for (const double value : values)
    if (!append_number(row_, value, *column++)) return OV_SHAPEFILE_VALUE;

  const Object object(
      SHPCreateObject(shape.points() ? static_cast<int>(type_) : SHPT_NULL, -1,
                      static_cast<int>(shape.part_starts.size()), shape.part_starts.data(), nullptr,
                      shape.points(), shape.x.data(), shape.y.data(), nullptr, nullptr),
      SHPDestroyObject);
  extent_ = shape.box(extent_);
  const int record = SHPWriteObject(static_cast<SHPHandle>(shapes_), -1, object.get());
  if (record < 0 || !DBFWriteTuple(static_cast<DBFHandle>(table_), record, row_.data()))
    write_failed_ = true;
  return write_failed_ ? OV_SHAPEFILE_WRITE : 0;
}

int32_t ShapefileWriter::finish() {
  library_complained = false;
  if (const auto shapes = static_cast<SHPHandle>(std::exchange(shapes_, nullptr))) {
    // The library's own extent forgets a first point at the origin.
    if (extent_.xmin <= extent_.xmax) {
      shapes->adBoundsMin[0] = extent_.xmin;
      shapes->adBoundsMin[1] = extent_.ymin;
      shapes->adBoundsMax[0] = extent_.xmax;
      shapes->adBoundsMax[1] = extent_.ymax;
    }
    SHPClose(shapes);
  }
  if (const auto table = static_cast<DBFHandle>(std::exchange(table_, nullptr))) {
    DBFSetWriteEndOfFileChar(table, true);
    DBFClose(table);
  }
  write_failed_ |= library_complained;
  return write_failed_ ? OV_SHAPEFILE_WRITE : 0;
}

int32_t ShapefileWriter::save() {
  write_failed_ |= draft_.save() != nullptr;
  return write_failed_ ? OV_SHAPEFILE_WRITE : 0;
}

int32_t ShapefileWriter::close() {
  if (const int32_t status = finish()) return status;
  if (!draft_.has_begun()) return 0;
  write_failed_ = draft_.put_in_place();
  if (write_failed_) return OV_SHAPEFILE_WRITE;
  // Other programs would look the new shapes up in the indexes of the old ones.
  for (const char* suffix : {".qix", ".sbn", ".sbx", ".idm", ".ind"}) remove_file({name_, suffix});
  return 0;
}
