#pragma once

// The one way to run work on parallel tracks: tiles, seams, batches and stretches of buffers.
//
// A track works on a context of its own and never reads or sets the current channel cache of the
// operation's context. It reaches what tracks share under a lock (runtime/locks.h). Every callback
// that it makes, through whichever function, takes KN_HostLock by itself.

#include <functional>
#include <map>
#include <optional>

#include "operations/frame.h"
#include "runtime/locks.h"

constexpr int32_t kMostTracks = 10;

// 1, 4, 8 or 10, and no more than there are cores.
int32_t KN_Tracks_For_Cores(int32_t cores);

// 1, 8 or 10: for a machine of that many logical processors, and for this one. Logs the figures.
int32_t KN_Tracks_Get_Count(int32_t processors, bool hyper_threading);
int32_t KN_Tracks_Get_Count();

// For drivers that are given a count, before any output: throws {-1, -1} unless it is 1, 4, 8 or
// 10.
void KN_Tracks_Require_Count(int32_t count);

// How the engine log lists the statuses of the tracks.
enum class KN_TrackReport {
  None,
  Tiles,
  Seams,
  Batches,
  Stretches,  // only when one has failed
};

// Runs body(1) to body(count) side by side, the first on the caller's thread, and waits for all.
// What a body throws ends that track alone; it is logged, but for tiles, whose failures stand in
// the tracks' own logs. Then reports, and throws the whole status of the lowest track that failed.
// The count is from 1 to 10, else {-1, -1} is thrown.
void KN_Tracks_Run(int32_t count, KN_TrackReport report,
                   const std::function<void(int32_t track)>& body);

// A private context with the channel cache of slot 1, which is current. It has the settings, the
// limits, the mapping to the grid and the feature counts of the operation's, and those callbacks
// that a track may make: Fid_Get_New, Class_Add_Feature, Class_HasZM, Interrupt_Call and
// Progress_Call. Throws KN_STATUS_NO_TRACK_MEMORY and KN_STATUS_CHANNEL_OPEN.
class KN_TrackContext {
 public:
  explicit KN_TrackContext(const KN_Context& operation);
  KN_Context& operator*() const { return *context_; }
  KN_Context* operator->() const { return context_.get(); }

 private:
  std::unique_ptr<KN_Context> context_;
  KN_OperationSlot slot_;
};

// Work that tracks share piece by piece, until none is left or one of them has failed. What comes
// of the pieces is taken up in their order, whichever track is done first.
template <class Piece, class Result>
class KN_SharedWork {
 public:
  // Both are called under KN_ActionLock. take() answers nothing when no piece is left.
  KN_SharedWork(std::function<std::optional<Piece>()> take, std::function<void(Result&)> settle)
      : take_(std::move(take)), settle_(std::move(settle)) {}

  // As KN_Tracks_Run. A body prepares its track and calls work_off(work), which calls
  // work(piece) for every piece that the track gets.
  template <class Body>
  void run(int32_t tracks, KN_TrackReport report, Body&& body) {
    KN_Tracks_Run(tracks, report, [&](int32_t track) {
      try {
        body(track, [this](auto&& work) {
          for (int32_t number = 0; std::optional<Piece> piece = next(number);)
            finish(number, work(*piece));
        });
      } catch (...) {
        const KN_LockGuard action(KN_ActionLock);
        failed_ = true;
        throw;
      }
    });
  }

 private:
  std::optional<Piece> next(int32_t& number) {
    const KN_LockGuard action(KN_ActionLock);
    number = taken_;
    std::optional<Piece> piece = failed_ ? std::nullopt : take_();
    taken_ += piece.has_value();
    return piece;
  }

  // Whoever finishes the piece that is due also settles those that have waited for it.
  void finish(int32_t number, Result result) {
    const KN_LockGuard action(KN_ActionLock);
    waiting_.emplace(number, std::move(result));
    for (; auto due = waiting_.extract(settled_); ++settled_) settle_(due.mapped());
  }

  const std::function<std::optional<Piece>()> take_;
  const std::function<void(Result&)> settle_;
  bool failed_ = false;  // a track
  int32_t taken_ = 0, settled_ = 0;
  std::map<int32_t, Result> waiting_;
};
