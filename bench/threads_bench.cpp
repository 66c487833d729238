// What threads cost each other though each has images of its own: as multiples of the time that one takes alone.
#include "bench.h"

#include <atomic>
#include <thread>

namespace {

constexpr int Threads = 4, Calls = 100000;

CoreIdentifier smallImage() { return CoreBufAlloc2d(CORE_HOST_SYSTEM, 16, 16, CORE_UNSIGNED_8, CORE_IMAGE); }

void addSmallImages()
{
    const CoreIdentifier a = smallImage(), b = smallImage(), sum = smallImage();
    for (int call = 0; call < Calls; ++call)
        PimArith(a, b, sum, PIM_ADD);
    for (const CoreIdentifier image : {a, b, sum})
        CoreBufFree(image);
}

void makeSmallImages()
{
    for (int call = 0; call < Calls; ++call)
        CoreBufFree(smallImage());
}

// Threads that all do the same until this ends.
class Company {
public:
    Company(int count, void (*work)())
    {
        for (int thread = 0; thread < count; ++thread)
            threads_.emplace_back([this, work] {
                while (!ends_)
                    work();
            });
    }
    ~Company()
    {
        ends_ = true;
        for (std::thread &thread : threads_)
            thread.join();
    }

private:
    std::atomic<bool> ends_{false};
    std::vector<std::thread> threads_;
};

// Tells how much longer the work takes beside threads that add small images.
bool inCompany(const char *name, double limit, void (*work)())
{
    return bench::inMultiples(name, limit, [=] {
        const double alone = bench::shortest(work);
        const Company others(Threads - 1, addSmallImages);
        return std::pair{bench::shortest(work) / Calls, alone / Calls};
    });
}

const bool registered[] = {
    inCompany("small additions beside three threads", 1.5, addSmallImages),
    inCompany("small images made and freed beside three threads", 1.5, makeSmallImages),
};

} // namespace
