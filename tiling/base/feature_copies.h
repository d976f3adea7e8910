#pragma once

// Whole copies of features, with shapes, parentage and rows. They lie one behind the other in
// memory that is used again after clear(), so that copying many allocates little.

#include <memory>
#include <memory_resource>
#include <vector>

#include "glenvor/records.h"

class KN_FeatureCopies {
 public:
  // More than `room` bytes are taken as well, but given back with clear().
  explicit KN_FeatureCopies(std::size_t room);
  KN_FeatureCopies(const KN_FeatureCopies&) = delete;
  KN_FeatureCopies& operator=(const KN_FeatureCopies&) = delete;

  // Throws KN_STATUS_NO_SHAPE for a feature without a shape, and std::bad_alloc.
  void add(const KN_Feature& feature);
  void clear();

  std::vector<KN_Feature>& features() { return features_; }
  std::size_t bytes() const { return bytes_; }  // of the copies

 private:
  template <class Item>
  Item* copy(const Item* items, std::size_t count);
  char* copy_text(const char* text);
  KN_Attribute* copy_attribute(const KN_Attribute& attribute);
  KN_AttributeRow** copy_rows(KN_AttributeRow* const* rows);

  std::unique_ptr<std::byte[]> room_;
  std::pmr::monotonic_buffer_resource memory_;
  std::vector<KN_Feature> features_;
  std::size_t bytes_ = 0;
};
