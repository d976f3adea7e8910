/*
 * Copies features so deeply that they no longer need their source. Each copy starts as a plain
 * copy of a struct, whose pointers are then replaced one by one with copies of what they point to.
 * All of it lies in one growing buffer and is given up together by clear().
 */
#include "tiling/base/feature_copies.h"

#include <cstring>

#include "host/shape_buffer.h"
#include "request/result_writer.h"

KN_FeatureCopies::KN_FeatureCopies(std::size_t room)
    : room_(std::make_unique_for_overwrite<std::byte[]>(room)), memory_(room_.get(), room) {}

void KN_FeatureCopies::add(const KN_Feature& feature) {
  KN_Feature made = feature;
  made.shape = copy(feature.shape, KN_Shape_Read_Layout(feature.shape).words);
  if (const int32_t* const parentage = feature.parentage)
    made.parentage = copy(parentage, KN_Parentage_Words(*parentage));
  if (feature.rows) made.rows = copy_rows(feature.rows);
  // Entered last, so a copy that fails halfway never shows up in the list.
  features_.push_back(made);
}

void KN_FeatureCopies::clear() {
  features_.clear();
  // Ends the life of everything the features pointed to, and the next copies start at the
  // beginning of `room_` again.
  memory_.release();
  bytes_ = 0;
}

// Copies bytes and runs no destructors, so Item must be trivially copyable.
template <class Item>
Item* KN_FeatureCopies::copy(const Item* items, std::size_t count) {
  const std::size_t size = count * sizeof(Item);
  void* const place = memory_.allocate(size, alignof(Item));
  bytes_ += size;
  return static_cast<Item*>(std::memcpy(place, items, size));
}

char* KN_FeatureCopies::copy_text(const char* text) {
  return text ? copy(text, std::strlen(text) + 1) : nullptr;
}

KN_Attribute* KN_FeatureCopies::copy_attribute(const KN_Attribute& attribute) {
  KN_Attribute* const made = copy(&attribute, 1);
  KN_AttributeValue& value = made->value;
  made->name = copy_text(attribute.name);
  if (attribute.type == KN_ATTRIBUTE_TEXT) value.text = copy_text(value.text);
  if (attribute.type == KN_ATTRIBUTE_TIME && value.time) value.time = copy(value.time, 1);
  if (attribute.type == KN_ATTRIBUTE_BLOB && value.blob) {
    value.blob = copy(value.blob, 1);
    // `value.blob` is already the copy here, so the source keeps its own pointer.
    value.blob->bytes = copy(static_cast<const std::byte*>(value.blob->bytes), value.blob->length);
  }
  return made;
}

KN_AttributeRow** KN_FeatureCopies::copy_rows(KN_AttributeRow* const* rows) {
  std::size_t count = 0;
  while (rows[count]) ++count;
  // Takes the closing null along: two rows make three pointers.
  KN_AttributeRow** const made = copy(rows, count + 1);
  for (std::size_t i = 0; i < count; ++i) {
    made[i] = copy(rows[i], 1);
    made[i]->attributes = copy(rows[i]->attributes, rows[i]->count + std::size_t{1});
    for (int16_t k = 0; k < rows[i]->count; ++k)
      made[i]->attributes[k] = copy_attribute(*rows[i]->attributes[k]);
  }
  return made;
}
