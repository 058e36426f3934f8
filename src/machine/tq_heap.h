// The ids of heap variables. Interpreter thread only.
#pragma once
#include <cstdint>
#include <memory>
#include <vector>

namespace tq {

// For each id that has been given out the slot of its cell, and above it marks; 0 once it is gone. Ids are never used
// again. They lie on pages, and one without any in use takes no memory and no time in searches.
class c_heap_ids {
public:
  static constexpr uint32_t slot_bits = 0x1fffffff;

  uint64_t next_id() const { return m_next; }
  uint32_t operator[](uint32_t id) const {
    const size_t page = id / page_size;
    return page < m_pages.size() && m_pages[page] ? m_pages[page]->entries[id % page_size] : 0;
  }
  uint32_t& in_use(uint32_t id) { return m_pages[id / page_size]->entries[id % page_size]; }  // which it must be
  uint32_t slot(uint32_t id) const { return (*this)[id] & slot_bits; }

  uint32_t add(uint32_t slot);
  void remove(uint32_t id);         // one in use
  void skip(uint64_t next_id) { m_next = next_id; }  // those below are gone
  void clear();

  uint32_t after(uint32_t id) const;  // the next one in use, 0 when there is none
  uint32_t of_slot(uint32_t slot) const;

private:
  static constexpr uint32_t page_size = 4096;
  struct s_page {
    uint32_t n_in_use = 0;
    uint32_t entries[page_size] = {};
  };

  std::vector<std::unique_ptr<s_page>> m_pages;
  uint64_t m_next = 1;  // 0 is null
};

}  // namespace tq
