#pragma once

#include <algorithm>
#include <array>
#include <concepts>
#include <cstdint>
#include <cstring>
#include <functional>
#include <map>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <unordered_map>
#include <vector>

#include "common/socket_address.h"

// The framing of every signalling message, all little-endian:
//
//   [u16 total length][u16 service][u16 uri][body]
//
// A message is its fields; writing and reading both follow from them:
//
//   struct VosLogout : Message<VosLogout, kMediaService, 3> {
//     uint32_t cid = 0;
//     uint32_t uid = 0;
//
//     static auto fields(auto& m) { return std::tie(m.cid, m.uid); }
//   };
//
// Field types: integers, enumerations and bool; std::string; std::array of bytes (no count); vectors, sets
// and maps (u16 count, then the elements); and records that have `fields` of their own.
namespace vocta::rtc {

constexpr size_t kFrameHeaderSize = 6;
constexpr size_t kMaxFrameSize = 65535;

template <class T>
concept Record = requires(T& record) {
  T::fields(record);
};

template <class T>
concept Scalar = std::integral<T> || std::is_enum_v<T>;

// Appends fields behind the length, which `finish` fills in. A value that a frame can't hold makes the packer
// fail for good: `ok` turns false and `message` stays empty, so that nothing cut or wrapped is ever sent.
class Packer {
 public:
  Packer() = default;
  Packer(const Packer&) = delete;
  Packer& operator=(const Packer&) = delete;

  template <Scalar T>
  void put(T value) {
    uint8_t* to = reserve(sizeof(T));
    if (!to) return;
    for (size_t i = 0; i < sizeof(T); ++i)
      to[i] = static_cast<uint8_t>(static_cast<uint64_t>(value) >> (8 * i));
  }

  void put(std::string_view text) {
    putCount(text.size());
    putRaw(text.data(), text.size());
  }
  void put(const std::string& text) { put(std::string_view(text)); }
  void put(const char* text) { put(std::string_view(text)); }

  template <size_t N>
  void put(const std::array<uint8_t, N>& bytes) {
    putRaw(bytes.data(), N);
  }

  template <class T>
  void put(const std::vector<T>& list) {
    putCount(list.size());
    if constexpr (sizeof(T) == 1 && std::integral<T>) {
      putRaw(list.data(), list.size());
    } else {
      for (const T& element : list) put(element);
    }
  }

  template <class T>
  void put(const std::set<T>& elements) {
    putCount(elements.size());
    for (const T& element : elements) put(element);
  }

  template <class K, class V>
  void put(const std::map<K, V>& pairs) {
    putCount(pairs.size());
    for (const auto& [key, value] : pairs) {
      put(key);
      put(value);
    }
  }

  template <Record T>
  void put(const T& record) {
    std::apply([this](const auto&... field) { (this->put(field), ...); }, T::fields(record));
  }

  void putRaw(const void* bytes, size_t size) {
    if (uint8_t* to = reserve(size); to && size) std::memcpy(to, bytes, size);
  }

  // Writes the total length into the first two bytes; answers the whole frame, empty when a value did not
  // fit.
  std::span<const uint8_t> finish();

  bool ok() const { return !m_failed; }
  size_t position() const { return m_position; }
  std::span<const uint8_t> message() const {
    return m_failed ? std::span<const uint8_t>() : std::span(m_data, m_position);
  }

 private:
  static constexpr size_t kInlineSize = 1500;  // whatever fits a datagram

  void putCount(size_t count) {
    if (count > UINT16_MAX) m_failed = true;
    put(static_cast<uint16_t>(count));
  }

  // Room for `size` more bytes, or null when the frame would become too long.
  uint8_t* reserve(size_t size) {
    if (size > m_capacity - m_position && !grow(size)) return nullptr;
    uint8_t* to = m_data + m_position;
    m_position += size;
    return to;
  }
  bool grow(size_t size);

  std::array<uint8_t, kInlineSize> m_inline;
  std::vector<uint8_t> m_large;
  uint8_t* m_data = m_inline.data();
  size_t m_capacity = kInlineSize;
  size_t m_position = 2;
  bool m_failed = false;
};

// Reads fields in place from bytes that it doesn't own. A read past the end makes the unpacker fail for good:
// it and every later read give zero or empty, and the message must be dropped.
class Unpacker {
 public:
  Unpacker() = default;
  explicit Unpacker(std::span<const uint8_t> data, size_t position = 0)
      : m_data(data), m_position(position) {}
  Unpacker(const void* data, size_t size) : Unpacker(std::span(static_cast<const uint8_t*>(data), size)) {}

  // On a fresh unpacker: verifies the frame's length, yields service and uri, and leaves the position behind
  // the length, where the message's own `unmarshal` starts. Bytes beyond the frame's length stay readable.
  bool checkHeader(uint16_t& service, uint16_t& uri);

  template <Scalar T>
  void get(T& value) {
    const uint8_t* from = take(sizeof(T));
    uint64_t bits = 0;
    for (size_t i = 0; from && i < sizeof(T); ++i) bits |= static_cast<uint64_t>(from[i]) << (8 * i);
    if constexpr (std::same_as<T, bool>) {
      value = bits != 0;
    } else {
      value = static_cast<T>(bits);
    }
  }

  void get(std::string& text) {
    const std::span<const uint8_t> bytes = takeCounted();
    text.assign(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  }

  // The same string, read without a copy.
  void get(std::string_view& text) {
    const std::span<const uint8_t> bytes = takeCounted();
    text = {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
  }

  template <size_t N>
  void get(std::array<uint8_t, N>& bytes) {
    const uint8_t* from = take(N);
    if (from) {
      std::copy_n(from, N, bytes.begin());
    } else {
      bytes.fill(0);
    }
  }

  template <class T>
  void get(std::vector<T>& list) {
    list.clear();
    forEach([&] { get(list.emplace_back()); });
  }

  template <class T>
  void get(std::set<T>& elements) {
    elements.clear();
    forEach([&] { elements.insert(read<T>()); });
  }

  template <class K, class V>
  void get(std::map<K, V>& pairs) {
    pairs.clear();
    forEach([&] {
      K key = read<K>();
      pairs.emplace(std::move(key), read<V>());  // of a repeated key the first value stays
    });
  }

  template <Record T>
  void get(T& record) {
    std::apply([this](auto&... field) { (this->get(field), ...); }, T::fields(record));
  }

  template <class T>
  T read() {
    T value{};
    get(value);
    return value;
  }

  bool ok() const { return !m_failed; }
  size_t position() const { return m_position; }
  size_t size() const { return m_data.size(); }
  std::span<const uint8_t> data() const { return m_data; }
  std::span<const uint8_t> rest() const { return m_data.subspan(m_position); }

 private:
  const uint8_t* take(size_t size) {
    if (m_failed || size > m_data.size() - m_position) {
      m_failed = true;
      return nullptr;
    }
    const uint8_t* from = m_data.data() + m_position;
    m_position += size;
    return from;
  }

  std::span<const uint8_t> takeCounted() {
    const size_t size = read<uint16_t>();
    const uint8_t* from = take(size);
    return from ? std::span(from, size) : std::span<const uint8_t>();
  }

  // A count costs nothing until its elements are really there.
  template <class ReadElement>
  void forEach(ReadElement readElement) {
    for (uint16_t left = read<uint16_t>(); left && ok(); --left) readElement();
  }

  std::span<const uint8_t> m_data;
  size_t m_position = 0;
  bool m_failed = false;
};

// A message of any kind. As it stands it is a header-only message.
class Packet {
 public:
  Packet() = default;
  Packet(uint16_t service, uint16_t uri) : service(service), uri(uri) {}
  virtual ~Packet() = default;

  virtual void unmarshal(Unpacker& unpacker) {
    unpacker.get(service);
    unpacker.get(uri);
  }
  virtual void marshal(Packer& packer) const {
    packer.put(service);
    packer.put(uri);
  }

  // The framed message, inside the packer; empty when it is too long for a frame.
  std::span<const uint8_t> pack(Packer& packer) const {
    marshal(packer);
    return packer.finish();
  }

  // The same, for a message that is kept or travels inside another.
  std::string packed() const {
    Packer packer;
    const std::span<const uint8_t> bytes = pack(packer);
    return {bytes.begin(), bytes.end()};
  }

  uint16_t service = 0;
  uint16_t uri = 0;
};

template <class Derived, uint16_t kService, uint16_t kUri>
class Message : public Packet {
 public:
  static constexpr uint16_t kMessageService = kService;
  static constexpr uint16_t kMessageUri = kUri;

  Message() : Packet(kService, kUri) {}

  void unmarshal(Unpacker& unpacker) override {
    Packet::unmarshal(unpacker);
    if constexpr (Record<Derived>) unpacker.get(static_cast<Derived&>(*this));
  }
  void marshal(Packer& packer) const override {
    Packet::marshal(packer);
    if constexpr (Record<Derived>) packer.put(static_cast<const Derived&>(*this));
  }
};

// Routes the messages of one endpoint by their uri; the endpoint implies the service. Filled when the
// endpoint is built, then only read.
class PacketDispatcher {
 public:
  // `handle` is called as handle(const M&, const SocketAddress& sender, uint8_t context); the message lives
  // for the call. A uri keeps its first handler.
  template <class M, class Handle>
  void registerHandler(Handle handle) {
    registerHandler<M>(M::kMessageUri, std::move(handle));
  }

  // For one message class that serves several uris.
  template <class M, class Handle>
  void registerHandler(uint16_t uri, Handle handle) {
    m_handlers.try_emplace(
        uri, [handle = std::move(handle)](Unpacker& unpacker, const SocketAddress& sender, uint8_t context) {
          M message;
          message.unmarshal(unpacker);
          if (!unpacker.ok()) return false;
          handle(message, sender, context);
          return true;
        });
  }

  // Calls the uri's handler with the message; a message without handler, or with fields missing, is dropped.
  void dispatch(const SocketAddress& sender, Unpacker& unpacker, uint16_t service, uint16_t uri,
                uint8_t context = 0) const;

 private:
  // Answers false for a message that ends before its last field.
  using PacketHandler = std::function<bool(Unpacker&, const SocketAddress&, uint8_t)>;

  std::unordered_map<uint16_t, PacketHandler> m_handlers;
};

}  // namespace vocta::rtc
