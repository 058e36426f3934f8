// Connections between sessions, with a peer that no program can make behave like this.
#include "distributed/tq_dtq_socket.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <thread>

using tq::c_dtq_socket;

namespace {

// Nothing here closes the two ends, so an end that no c_dtq_socket takes over is closed by the
// test itself.
struct s_pair {
  int fds[2];
  s_pair() { EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, fds), 0); }
};

TEST(DtqSocket, PaddedItemsArriveWholeAndUnreadOnesAreSkipped) {
  const s_pair fds;
  c_dtq_socket a(fds.fds[0]), b(fds.fds[1]);
  std::thread sender([&] {
    // 5 is the first length past a whole word of four bytes and needs padding; 16376 lies eight
    // bytes below 16384, 16377 one further.
    for (const int n : {0, 4, 5, 16376, 16377, 16384, 100000}) a.put_string(std::string(n, 'x'));
    a.put_u32(1);  // an odd number of words, which nobody reads
    a.put_sync_header(tq::OP_EXIT, 7, 3);
    a.put_string("not read either");
    a.put_flush();
  });
  for (const int n : {0, 4, 5, 16376, 16377, 16384, 100000}) EXPECT_EQ(b.get_string(), std::string(n, 'x'));
  const auto header = b.get_sync_header();
  // Joined before has_message() is asked, so that the string behind the header has surely been
  // flushed by then.
  sender.join();
  EXPECT_EQ(header.serial, 1u);
  EXPECT_EQ(header.answered, 3u);
  EXPECT_EQ(header.op, uint32_t(tq::OP_EXIT));
  EXPECT_EQ(header.value, 7u);
  EXPECT_FALSE(b.has_message());  // and nobody waits for one
}

TEST(DtqSocket, HandshakesAreTestedAndMatchToTheByte) {
  const struct { const char* bytes; bool accepted; } cases[] = {
      {"DTQ001L ", true}, {"DTQ001W@", true}, {"DTQ002L ", false}, {"DTQ001X ", false}, {"GET / HT", false}};
  for (const auto& [bytes, accepted] : cases) {
    const s_pair fds;
    c_dtq_socket a(fds.fds[0]);
    ASSERT_EQ(write(fds.fds[1], bytes, 8), 8);
    EXPECT_EQ(a.get_handshake(), accepted) << bytes;
    // No put_flush() follows, yet the bytes are read at once, so the handshake has to leave by
    // itself, also after a refused one.
    a.put_handshake();
    char own[9] = {};
    ASSERT_EQ(read(fds.fds[1], own, 8), 8);
    EXPECT_STREQ(own, "DTQ001L ");
    close(fds.fds[1]);
  }
}

TEST(DtqSocket, BothSidesMayWriteAtOnce) {
  const s_pair fds;
  c_dtq_socket a(fds.fds[0]), b(fds.fds[1]);
  // Far more than a socket buffers: if both sides only wrote until they were done, neither would
  // come to read.
  const std::string text(20000000, 'y');
  const auto talk = [&](c_dtq_socket& socket) {
    socket.put_string(text);
    socket.put_flush();
    // Compared outside EXPECT_EQ, which would print both texts of 20 million bytes on failure.
    EXPECT_TRUE(socket.get_string() == text);
  };
  std::thread other(talk, std::ref(b));
  talk(a);
  other.join();
}

TEST(DtqSocket, APeerThatHasGoneEndsTheConnection) {
  const s_pair fds;
  c_dtq_socket a(fds.fds[0]);
  close(fds.fds[1]);
  EXPECT_THROW(a.get_u32(), tq::c_error);
  EXPECT_TRUE(a.is_broken());
  a.put_u32(1);
  EXPECT_THROW(a.put_flush(), tq::c_error);
}

}  // namespace
