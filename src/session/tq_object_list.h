// The objects in a container, by their heap ids. Those near the ends are found and taken out at once, however many there
// are: programs empty their containers from there.
#pragma once
#include <algorithm>
#include <cstdint>
#include <deque>
#include <unordered_map>
#include <vector>

namespace tq {

class c_object_list {
public:
  size_t size() const { return m_ids.size(); }
  bool empty() const { return m_ids.empty(); }
  auto begin() const { return m_ids.begin(); }
  auto end() const { return m_ids.end(); }
  uint32_t operator[](size_t i) const { return m_ids[i]; }

  void push_back(uint32_t id) { insert(size(), id); }
  void insert(size_t place, uint32_t id) {
    m_ids.insert(m_ids.begin() + place, id);
    if (!m_counts.empty()) ++m_counts[id];
  }
  void erase(size_t place) {
    if (!m_counts.empty()) --m_counts[m_ids[place]];
    m_ids.erase(m_ids.begin() + place);
  }
  void move(size_t from, size_t to) {
    const auto first = m_ids.begin() + from, last = m_ids.begin() + to;
    if (from < to) std::rotate(first, first + 1, last + 1);
    else std::rotate(last, first, first + 1);
  }
  // Wherever they are.
  void remove(const std::vector<uint32_t>& sorted_ids) {
    if (sorted_ids.size() == 1) return remove_one(sorted_ids[0]);
    std::erase_if(m_ids, [&](uint32_t id) { return std::binary_search(sorted_ids.begin(), sorted_ids.end(), id); });
    m_counts.clear();
  }
  void clear() {
    m_ids.clear();
    m_counts.clear();
  }

private:
  void remove_one(uint32_t id) {
    if (m_counts.empty())
      for (const uint32_t other : m_ids) ++m_counts[other];
    const auto count = m_counts.find(id);
    if (count == m_counts.end()) return;
    while (count->second > 0) {
      size_t i = 0;
      while (m_ids[i] != id && m_ids[size() - 1 - i] != id) ++i;
      erase(m_ids[i] == id ? i : size() - 1 - i);
    }
    m_counts.erase(count);
  }

  std::deque<uint32_t> m_ids;
  std::unordered_map<uint32_t, size_t> m_counts;  // how often each one is there; kept from the first removal on
};

}  // namespace tq
