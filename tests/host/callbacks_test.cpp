/*
 * Checks how calls to the engine pass through the callbacks a host has registered, and which
 * status comes back. A callback has a plain form and an extended one that also receives the user
 * pointer. The fixture registers an extended flush; the file-level answers steer both forms, since
 * function pointers cannot capture anything. The other tests remove callbacks, let them throw or
 * call the engine again from inside one.
 */
#include "glenvor/glenvor.h"
#include "runtime/thread_role.h"
#include "tests/support/host_session.h"

namespace {

constexpr KN_Status engine(int32_t code) {
  return {2, code};
}

// Answers of the next call, by form.
KN_Status plain_answer, extended_answer;
void* seen_user;

KN_Status plain_flush(void*) {
  return plain_answer;
}
KN_Status extended_flush(void* user, void*) {
  seen_user = user;
  return extended_answer;
}

class CallingRule : public HostSession {
 protected:
  void SetUp() override {
    HostSession::SetUp();
    memory_host::Class& added = host.add_class("lines", 3);
    open_graph();
    cls = open_class(added);
    KN_Engine_Register_CB_Class_Flush_Ex(context, extended_flush);
  }
  KN_Class* cls = nullptr;
};

TEST_F(CallingRule, PlainFormComesFirst) {
  KN_Engine_Register_CB_Class_Flush(context, plain_flush);
  seen_user = nullptr;
  extended_answer = engine(9);
  // A code of 0 means success whatever the first number is, so {3, 0} becomes KN_OK. Other answers
  // pass through unchanged.
  const std::pair<KN_Status, KN_Status> answers[] = {
      {engine(0), KN_OK}, {{3, 0}, KN_OK}, {engine(7), engine(7)}, {{3, 150}, {3, 150}}};
  for (const auto& [answer, expected] : answers) {
    plain_answer = answer;
    EXPECT_EQ(KN_Class_Flush(cls), expected);
  }
  // Still null, so the extended form was not called while a plain one was registered, not even
  // after a failure.
  EXPECT_EQ(seen_user, nullptr);

  KN_Engine_Register_CB_Class_Flush(context, nullptr);
  EXPECT_EQ(KN_Class_Flush(cls), engine(9));
  EXPECT_EQ(seen_user, &host);
}

TEST_F(CallingRule, AbsentCallbacks) {
  EXPECT_EQ(KN_Engine_UnRegister_Callbacks(context), KN_OK);
  KN_Graph* other = nullptr;
  KN_Class* refused = nullptr;
  KN_Feature feature;
  EXPECT_EQ(KN_Graph_Open(context, host.name, &other), engine(KN_STATUS_NO_CALLBACK));
  EXPECT_EQ(KN_Class_Open(graph, cls->name, &refused), engine(KN_STATUS_NO_CLASS_OPEN_CALLBACK));
  EXPECT_EQ(KN_Class_Flush(cls), engine(KN_STATUS_NO_CALLBACK));
  EXPECT_EQ(KN_Class_Add_Feature(cls, &feature), engine(KN_STATUS_NO_CALLBACK));
  // These two callbacks are optional: without them the call succeeds and does nothing.
  EXPECT_EQ(KN_Class_Transform_Feature(cls, true, &feature), KN_OK);
  EXPECT_EQ(KN_Area_Delete_Feature_Iterator(context, nullptr), KN_OK);

  // What the host never gave out needs no callback to be closed.
  EXPECT_EQ(KN_Class_Close(refused), KN_OK);
  EXPECT_EQ(KN_Graph_Close(other), KN_OK);
  EXPECT_EQ(KN_Class_Close(cls), engine(KN_STATUS_NO_CALLBACK));
}

// A host may be written in a way that lets its own exceptions out.
TEST_F(CallingRule, NothingThrownByTheHostEscapes) {
  // A thrown status code is wrapped as an engine status and a thrown KN_Status is kept whole.
  // Everything else counts as lack of memory, even a bare 5.
  const std::pair<std::function<void()>, KN_Status> throwers[] = {
      {[] { throw KN_STATUS_NOT_IN_LIST; }, engine(KN_STATUS_NOT_IN_LIST)},
      {[] {
         throw KN_Status{3, 150};
       },
       {3, 150}},
      {[] { throw std::bad_alloc(); }, engine(KN_STATUS_OUT_OF_MEMORY)},
      {[] { throw 5; }, engine(KN_STATUS_OUT_OF_MEMORY)}};
  for (const auto& [thrower, expected] : throwers) {
    host.before_callback = [&](const std::string&) {
      thrower();
      return KN_OK;
    };
    KN_Feature feature;
    const KN_RefusalWatch watch;
    EXPECT_EQ(KN_Class_Add_Feature(cls, &feature), expected);
    EXPECT_TRUE(watch.host_refused());
  }
  EXPECT_EQ(inside().counts.features_added, 0);
}

// An operation gives up when the host has refused something, where it would try again otherwise.
TEST_F(CallingRule, WhatIsRefusedInsideACallbackIsNoRefusalOfTheHost) {
  extended_answer = engine(9);
  // extended_flush does not run this hook, so the nested flush cannot enter it again.
  host.before_callback = [&](const std::string&) {
    EXPECT_EQ(KN_Class_Flush(cls), engine(9));
    return KN_OK;
  };
  const KN_RefusalWatch watch;
  int32_t has_z = 0, has_m = 0;
  EXPECT_EQ(KN_Class_HasZM(cls, &has_z, &has_m), KN_OK);
  EXPECT_FALSE(watch.host_refused());
}

}  // namespace
