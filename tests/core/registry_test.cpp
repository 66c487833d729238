// How long objects live, when there are too many, and how threads and forked processes get on with that.
#include "core/digitizer.h"
#include "support/error.h"
#include "support/image.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <thread>

#include <pthread.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

using test::Image;
using Pixels = std::vector<test::Value>;

// Keeps something that the test can see, until it is destroyed.
struct Watched : pelx::Digitizer {
    // The test holds one reference and the object the other, so a use count of 2 means that the
    // object lives, and 1 that it has been destroyed.
    std::shared_ptr<int> kept;

    explicit Watched(std::shared_ptr<int> kept, CoreGrabFunction grab = nullptr)
        : Digitizer(grab, nullptr), kept(std::move(kept))
    {
    }
};

// Unregistering hides an object at once, but its destruction waits for the end of the call that
// found it.
TEST(Registry, KeepsAnObjectForTheCallThatUsesIt)
{
    const auto watched = std::make_shared<int>();
    const CoreIdentifier identifier = pelx::registerObject(std::make_unique<Watched>(watched));
    pelx::ThreadContext &context = pelx::currentThread();
    {
        const pelx::CallScope call(context, "a call");
        EXPECT_NE(pelx::findObject<Watched>(context, identifier), nullptr);
        // Joining here makes the order certain: the object is unregistered before the checks
        // below, while the call is still open.
        std::thread([=] { pelx::unregisterObject(identifier); }).join();
        EXPECT_EQ(watched.use_count(), 2);
        EXPECT_EQ(pelx::findObject(context, identifier), nullptr);
    }
    // With the scope gone nothing uses the object, and only the test's own reference is left.
    EXPECT_EQ(watched.use_count(), 1);
}

TEST(Registry, GetsBackWhatACancelledThreadUsed)
{
    // As a C program's: the thread ends while the library waits for its function.
    static std::atomic<bool> waits;
    // Set again here because a static variable keeps its value if the test is repeated in one
    // process. It is static so that the lambda can use it without a capture and still convert to a
    // plain function pointer.
    waits = false;
    const auto watched = std::make_shared<int>();
    CoreIdentifier digitizer = pelx::registerObject(std::make_unique<Watched>(watched, [](CoreIdentifier, void *) {
        waits = true;
        // pause() is a cancellation point, so the thread can end here; the loop goes back to
        // waiting if a signal handler returns.
        for (;;)
            pause();
    }));
    pthread_t thread;
    const auto search = [](void *digitizer) -> void * {
        const Image image(CORE_UNSIGNED_8, 64, 64);
        PdigFocus(*static_cast<CoreIdentifier *>(digitizer), image, PIM_DEFAULT, nullptr, nullptr, 0, 0, 0, 1,
                  PIM_FOCUS_SCORE_ONLY, nullptr);
        return nullptr;
    };
    ASSERT_EQ(pthread_create(&thread, nullptr, search, &digitizer), 0);
    // Cancelling earlier could end the thread before the library has called the function, and then
    // no use of the digitizer would be tested.
    while (!waits)
        std::this_thread::yield();
    pthread_cancel(thread);
    void *result = nullptr;
    pthread_join(thread, &result);
    EXPECT_EQ(result, PTHREAD_CANCELED);
    // If the cancelled call still counted as a user, the object would outlive this and the use
    // count would stay at 2.
    CoreDigitizerFree(digitizer);
    EXPECT_EQ(watched.use_count(), 1);
}

// Fills the registry, then frees one place after each attempt until the operation finds enough
// room for its own objects.
TEST(Registry, ThatIsFullFailsOperationsThatNeedMoreObjects)
{
    const test::Bands bands{5};
    const Image image(bands, CORE_ONE_BIT, 8, 3, Pixels(120, 1)), result(bands, CORE_ONE_BIT, 8, 3);
    std::vector<CoreIdentifier> others;
    try {
        for (;;)
            others.push_back(pelx::registerObject(std::make_unique<pelx::Object>()));
    } catch (const pelx::Failure &failure) {
        EXPECT_EQ(failure.number, CORE_ERROR_FULL);
    }
    // The last round succeeds but is counted as well, so starting at -1 leaves the number of
    // failed rounds.
    int failures = -1;
    do {
        // Checked before every attempt, so it also shows that the failed one before it wrote
        // nothing into the result.
        EXPECT_EQ(result.pixels(), Pixels(120, 0));
        PimMorphic(image, result, PIM_SQUARE_3, PIM_MORPHIC_AREA_OPEN, 5, PIM_GREY);
        pelx::unregisterObject(others.back());
        others.pop_back();
        ++failures;
    } while (CoreGetError(nullptr) == CORE_ERROR_FULL);
    EXPECT_EQ(test::errorText(), "");
    // Each band is one region of 8 * 3 = 24 set pixels, more than the area of 5, so the opening
    // changes nothing.
    EXPECT_EQ(result.pixels(), image.pixels());
    EXPECT_GT(failures, 0);
    EXPECT_LT(failures, 12) << "each band gives back what it took";
    for (const CoreIdentifier other : others)
        pelx::unregisterObject(other);
}

// --- Run under ThreadSanitizer, too ---

TEST(Threads, MayFreeWhatOthersUse)
{
    // Starts as 0, which names no image, so users may get an identifier error even before the
    // first round.
    std::atomic<CoreIdentifier> shared{0};
    std::atomic<bool> ends{false};
    std::vector<std::thread> users;
    std::atomic<int> wrong{0};
    for (int user = 0; user < 3; ++user)
        users.emplace_back([&] {
            const Image sum(CORE_UNSIGNED_8, 64, 64);
            while (!ends) {
                PimArith(shared.load(), 1, sum, PIM_ADD_CONST);
                const int error = CoreGetError(nullptr);
                // A user may find the image or come too late for it; both are right, and any other
                // error counts as wrong.
                wrong += error != 0 && error != CORE_ERROR_IDENTIFIER;
            }
        });
    const Image own(CORE_UNSIGNED_8, 64, 64);
    for (int round = 0; round < 500; ++round) {
        const Image image(CORE_UNSIGNED_8, 64, 64);
        shared = image;
        PimArith(image, 1, own, PIM_ADD_CONST); // gives the others some time
    }
    ends = true;
    for (std::thread &user : users)
        user.join();
    EXPECT_EQ(wrong, 0);
}

// Returns 0 if a valid operation gives the right pixels and an invalid system gives the right
// error, so that the result can serve as the exit status of a process.
int useEverything()
{
    const Image mask(CORE_ONE_BIT, 16, 16, Pixels(256, 1)), filtered(CORE_ONE_BIT, 16, 16);
    PimMorphic(mask, filtered, PIM_SQUARE_3, PIM_MORPHIC_AREA_OPEN, 3, PIM_BINARY);
    const bool right = CoreGetError(nullptr) == 0 && filtered.pixels() == mask.pixels();
    const CoreIdentifier noSystem = 17;
    CoreBufAlloc2d(noSystem, 1, 1, CORE_UNSIGNED_8, CORE_IMAGE);
    return right && CoreGetError(nullptr) == CORE_ERROR_IDENTIFIER ? 0 : 1;
}

// A forked process has only the thread that called fork(). A lock that one of the four others held
// at that moment would never be released there, so the child's own calls would hang.
TEST(Threads, LeaveTheLibraryToForkedProcesses)
{
#if defined(__SANITIZE_ADDRESS__)
    GTEST_SKIP() << "AddressSanitizer's own allocator hangs in such processes";
#endif
    std::atomic<bool> ends{false};
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([&] {
            while (!ends)
                useEverything();
        });
    int ended = 0;
    constexpr int children = 50;
    for (int child = 0; child < children; ++child) {
        const pid_t process = fork();
        if (process == 0) {
            alarm(20); // ends it where it hangs
            // Leaves without the exit handlers and static destructors that the child has copied
            // from the test program.
            _exit(useEverything());
        }
        // Stays -1, and so counts as a failure, if waitpid() fails and writes no status.
        int status = -1;
        waitpid(process, &status, 0);
        ended += status == 0;
        // After child k, counted from 0, k + 1 must have ended well. Stopping at the first that
        // did not saves waiting 20 seconds for each further one that hangs.
        if (ended <= child)
            break;
    }
    ends = true;
    for (std::thread &thread : threads)
        thread.join();
    EXPECT_EQ(ended, children);
}

} // namespace
