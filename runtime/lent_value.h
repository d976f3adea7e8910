#pragma once

// Gives a variable another value for as long as it lives.
template <class Value>
class KN_LentValue {
 public:
  KN_LentValue(Value& variable, Value value) : variable_(variable), before_(variable) {
    variable = value;
  }
  ~KN_LentValue() { variable_ = before_; }
  KN_LentValue(const KN_LentValue&) = delete;
  KN_LentValue& operator=(const KN_LentValue&) = delete;

 private:
  Value& variable_;
  const Value before_;
};
