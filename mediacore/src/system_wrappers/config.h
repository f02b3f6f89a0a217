#pragma once

#include <map>
#include <memory>
#include <typeindex>
#include <typeinfo>
#include <utility>

namespace VoctaRTC {

// Options found by their type: at most one object of each.
class Config {
 public:
  // Returns the default object when none is set.
  template <typename T>
  const T& Get() const {
    const auto option = options_.find(typeid(T));
    if (option == options_.end() || !option->second) return default_value<T>();
    return *static_cast<const T*>(option->second.get());
  }

  template <typename T>
  void Set(std::unique_ptr<T> option) {
    options_[typeid(T)] = std::shared_ptr<const T>(std::move(option));
  }

  // The process has one such object.
  template <typename T>
  static const T& default_value() {
    static const T value{};
    return value;
  }

 private:
  std::map<std::type_index, std::shared_ptr<const void>> options_;
};

}  // namespace VoctaRTC
