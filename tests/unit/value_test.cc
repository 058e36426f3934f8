// What programs can't see of the value cell: whose storage moves and whose is copied, what failures leave behind, and
// when storage serves again.
#include "machine/tq_place.h"

#include <gtest/gtest.h>

using tq::c_data;
using tq::c_error;

namespace {

// The copy assigns to existing strings, so it relies on create_vector constructing the elements
// even with no_zero.
c_data strings(c_data::e_segment segment, std::initializer_list<const char*> texts) {
  c_data v(segment);
  v.create_vector(c_data::STRING, int(texts.size()), c_data::no_zero);
  std::copy(texts.begin(), texts.end(), v.elems<std::string>());
  return v;
}

TEST(Value, AssignmentMovesTemporariesAndCopiesTheRest) {
  // At 100 characters the text lies outside the string object, while "a" is short enough to be
  // kept inside it, so both kinds go through the move and the copy.
  const std::string long_text(100, 'x');
  for (auto segment : {c_data::seg_temp, c_data::seg_var, c_data::seg_const}) {
    const bool moves = segment == c_data::seg_temp;
    c_data source = strings(segment, {"a", long_text.c_str()});
    // A nonzero count in the source shows that the target starts with its own count of 0, even
    // where it takes over the storage.
    source.desc->cc = 1;
    const void* storage = source.data();
    c_data target(c_data::seg_var);
    target.set_sg("old");
    target.assign(&source);
    EXPECT_EQ(target.data() == storage, moves);
    EXPECT_EQ(source.is_defined(), !moves);
    EXPECT_EQ(target.elems<std::string>()[1], long_text);
    EXPECT_EQ(target.segment, c_data::seg_var);
    EXPECT_EQ(target.desc->cc, 0u);
    target.check();
  }
}

TEST(Value, SelectionsOfFieldsPassTheCheck) {
  c_data variable(c_data::seg_var), selection(c_data::seg_temp);
  // The second round fills the same selection again, so it also covers a cell that is already in
  // use.
  for (bool is_whole : {true, false}) {
    ASSERT_TRUE(tq::fast_set_place(&selection, &variable, {.is_whole = is_whole}));
    selection.check();
  }
}

TEST(Value, MarksRefuseBeforeAnythingChanges) {
  struct s_case {
    int marks;
    tq::e_errno scalar_of_same_type, scalar_of_other_type, array;
  };
  // err_last stands for success here, as got keeps this value when assign doesn't throw.
  const tq::e_errno ok = tq::err_last;
  const s_case cases[] = {
      {0, ok, ok, ok},
      {c_data::SYSVAR, ok, ok, ok},
      {c_data::FIXED_TYPE, ok, tq::err_fixed_type, ok},
      {c_data::FIXED_SIZE, ok, ok, tq::err_fixed_size},
      {c_data::FIXED_TYPE | c_data::FIXED_SIZE, ok, tq::err_fixed_type, tq::err_fixed_size},
      {c_data::READ_ONLY, tq::err_fixed_value, tq::err_fixed_value, tq::err_fixed_value},
  };
  c_data text, number;
  text.set_sg("new");
  number.set_f8(1);
  // These are strings like the target's old value, so FIXED_TYPE alone lets the array through, and
  // FIXED_SIZE is what stops it.
  c_data array = strings(c_data::seg_var, {"a", "b"});
  for (const s_case& c : cases) {
    const std::pair<c_data*, tq::e_errno> sources[] = {
        {&text, c.scalar_of_same_type}, {&number, c.scalar_of_other_type}, {&array, c.array}};
    for (auto [source, expected] : sources) {
      // Each source gets a fresh target, since a successful assignment would change the type or
      // size that the next one is judged by.
      c_data target(c_data::seg_var);
      target.set_sg("old");
      target.access = c.marks;
      tq::e_errno got = ok;
      try {
        target.assign(source);
      } catch (const c_error& e) {
        got = e.code;
        // A refusal must come before the old string is released, or this would read a dead value.
        EXPECT_EQ(*target.value.sg, "old");
      }
      EXPECT_EQ(got, expected) << "marks " << c.marks;
      EXPECT_EQ(target.access, c.marks);
    }
  }
}

TEST(Value, StorageServesAgainWhileItFits) {
  c_data v;
  v.create_vector(c_data::LONG, 100000, c_data::zero);
  void* storage = v.data();
  v.elems<int>()[7] = 1;
  // 99990 floats need 399960 of the 400000 bytes, so the storage is kept. The 1 written before
  // must still be cleared.
  v.create_vector(c_data::FLOAT, 99990, c_data::zero);
  EXPECT_EQ(v.data(), storage);
  EXPECT_EQ(v.elems<int>()[7], 0);
  v.create_vector(c_data::LONG, 50000, c_data::no_zero);
  EXPECT_FALSE(v.fits(c_data::LONG, 100000, 4));
  EXPECT_FALSE(v.fits(c_data::STRING, 50000, sizeof(std::string)));
  // Storage that is much too large is refused as well: 40000 elements need 160000 bytes where
  // 50000 took 200000.
  EXPECT_FALSE(v.fits(c_data::LONG, 40000, 4));
}

TEST(Value, TooLargeArraysLeaveTheCellAlone) {
  c_data v;
  v.set_sg("old");
  // The product is 2^32, which would wrap to 0 in 32 bits. In the vector below the count fits an
  // int, but its 2^33 bytes don't.
  const int extents[] = {65536, 65536};
  EXPECT_THROW(v.create_array(c_data::BYTE, 2, extents, c_data::no_zero), c_error);
  EXPECT_THROW(v.create_vector(c_data::DOUBLE, 1 << 30, c_data::no_zero), c_error);
  EXPECT_EQ(*v.value.sg, "old");
}

TEST(Value, CopiesKeepWhereACellComesFrom) {
  c_data source = strings(c_data::seg_temp, {"a"});
  source.access = c_data::SYSVAR;
  // Unlike assign, the copy constructor leaves a temporary its storage. It takes over segment and
  // marks, whereas clone keeps the target's own segment and no marks.
  c_data copy(source);
  EXPECT_EQ(copy.segment, c_data::seg_temp);
  EXPECT_EQ(copy.access, c_data::SYSVAR);
  EXPECT_NE(copy.data(), source.data());

  c_data clone(c_data::seg_var);
  clone.clone(&source);
  EXPECT_EQ(clone.segment, c_data::seg_var);
  EXPECT_EQ(clone.access, 0);
}

}  // namespace
