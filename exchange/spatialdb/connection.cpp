/*
 * A run's database login is read from a text file of keywords and values, and the connection made
 * with it is kept in the work area. Connecting also creates the graph tables, so later steps can
 * count on them. A database error is printed, the connection dropped and the error passed on as a
 * status of the run.
 */
#include "exchange/spatialdb/connection.h"

#include <algorithm>
#include <fstream>
#include <string>
#include <string_view>
#include <utility>

#include "runtime/log.h"

namespace {

constexpr std::size_t kLongestValue = 255;
constexpr std::string_view kNoTablespace = "DEFAULTS";

using Field = std::string KN_SpatialDbConnection::*;

// Null for a word that is no keyword.
Field KN_Control_Keyword_Token(std::string_view word) {
  using Connection = KN_SpatialDbConnection;
  // Words are compared exactly, so a keyword in lower case is not found.
  static constexpr std::pair<std::string_view, Field> kKeywords[] = {
      {"SERVER", &Connection::server},     {"INSTANCE", &Connection::instance},
      {"DATABASE", &Connection::database}, {"USERNAME", &Connection::user},
      {"PASSWORD", &Connection::password}, {"CONFIG", &Connection::tablespace}};
  for (const auto& [keyword, field] : kKeywords)
    if (word == keyword) return field;
  return nullptr;
}

// Empty at the end of the line.
std::string_view take_word(std::string_view& line) {
  constexpr std::string_view kSeparators = " =,;'";
  // With nothing but separators left the search gives npos, which the minimum turns into the whole
  // length; remove_prefix must not go beyond that.
  line.remove_prefix(std::min(line.find_first_not_of(kSeparators), line.size()));
  const std::string_view word = line.substr(0, line.find_first_of(kSeparators));
  line.remove_prefix(word.size());
  return word;
}

}  // namespace

void KN_SpatialDb_Read_Connection_File(const char* name, KN_SpatialDbConnection& connection) {
  std::ifstream file(name);
  connection = {};
  for (std::string text; std::getline(file, text);) {
    std::string_view line = text;
    if (line.ends_with('\r')) line.remove_suffix(1);
    // The keyword has to be taken first, as each call shortens the line. "SERVER = 'alpha'" gives
    // SERVER and alpha; further words are ignored, so a value cannot hold a space.
    const std::string_view keyword = take_word(line), value = take_word(line);
    // A blank line ends the reading, and whatever follows it has no effect.
    if (keyword.empty()) break;
    const Field field = KN_Control_Keyword_Token(keyword);
    if (!field || value.empty() || value.size() > kLongestValue) throw OV_CONNECTION_KEYWORD;
    // Copies the characters, which the next getline overwrites. Of a keyword given twice, the
    // later value stays.
    connection.*field = value;
  }
  if (connection.tablespace == kNoTablespace) connection.tablespace.clear();
  // A file that did not open yields no lines and so gets here as well. Reaching the end of the
  // file does not set bad.
  if (!file.is_open() || file.bad()) throw OV_CONNECTION_FILE;
}

void KN_SpatialDb_Connect(OvWorkArea& work) {
  if (!work.params->outputs.database) return;
  KN_SpatialDbConnection connection;
  KN_SpatialDb_Read_Connection_File(work.params->request.ConnectionFile, connection);
  work.database = std::make_shared<KN_SpatialDbState>();
  try {
    // The callback refers to the work area, which must therefore outlive the connection.
    work.database->database =
        SpatialDatabase::connect(connection, [&work] { KN_RecordPool_Poll(work.pools); });
  } catch (const DatabaseError& error) {
    // The error is handed over here, since nothing has reported it yet; KN_SpatialDb_Attempt
    // reports first and then aborts without one.
    KN_SpatialDb_Abort(work, &error);
    throw OV_DATABASE;
  }
  KN_SpatialDb_Attempt(work, OV_DATABASE_TABLES, KN_SpatialDb_Create_Graph_Tables);
}

void KN_SpatialDb_Disconnect(OvWorkArea& work) {
  work.database.reset();
}

void KN_SpatialDb_Report_Error(const DatabaseError& error) {
  KN_Log_Print(stdout, "Rovan Error %d:\n%s\n", error.code, error.text);
  if (error.code == DatabaseError::kOfServer)
    KN_Log_Print(stdout, "Extended error code: %d:\n%s\n", error.extended_code,
                 error.extended_text.c_str());
}

void KN_SpatialDb_Abort(OvWorkArea& work, const DatabaseError* error) {
  KN_Log_Print(stdout, "Disconnecting from Rovan\n");
  if (error) KN_Log_Print(stdout, "encountered a %d error:\n%s\n", error->code, error->text);
  KN_SpatialDb_Disconnect(work);
}
