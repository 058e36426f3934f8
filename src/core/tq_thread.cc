// Threads and locks.
#include "core/tq_thread.h"

namespace tq {

// Wraps pthread mutexes and threads, turning failures into c_error except in join(), which returns
// the error code; c_auto_mutex holds or releases a mutex for a scope, and reverse() flips that
// state.
c_mutex::c_mutex() {
  if (pthread_mutex_init(&m_mutex, nullptr)) throw c_error(err_internal, "mutex init");
}

int c_mutex::lock() {
  if (pthread_mutex_lock(&m_mutex)) throw c_error(err_internal, "mutex lock");
  return 0;
}

int c_mutex::unlock() {
  if (pthread_mutex_unlock(&m_mutex)) throw c_error(err_internal, "mutex unlock");
  return 0;
}

c_auto_mutex::c_auto_mutex(c_mutex* mutex, e_lock mode) : m_mutex(mutex), m_mode(mode), m_locked(mode == LOCK) {
  if (mode == LOCK) mutex->lock();
  else mutex->unlock();
}

// The mutex leaves the scope as it came, whatever reverse() did in between.
c_auto_mutex::~c_auto_mutex() {
  // In LOCK mode this unlocks if still locked; in the other mode it locks again if still unlocked.
  if (m_locked != (m_mode != LOCK)) reverse();
}

void c_auto_mutex::reverse() {
  if (m_locked) m_mutex->unlock();
  else m_mutex->lock();
  // Flipped last, so a call that throws leaves the flag true to the mutex.
  m_locked = !m_locked;
}

int c_thread::run(void* (*fun)(void*), void* arg) {
  if (pthread_create(&m_handle, nullptr, fun, arg)) throw c_error(err_thread_failed);
  return 0;
}

int c_thread::join() { return pthread_join(m_handle, nullptr); }

}  // namespace tq
