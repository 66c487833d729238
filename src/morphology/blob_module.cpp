// The blob-analysis module: loading it, and its use for area filters.
#include "morphology/blob_module.h"

#include "blob/pelxblob.h"
#include "core/buffer_object.h"
#include "core/lasting.h"
#include "pelxim/pelxim.h"

#include <dlfcn.h>
#include <pthread.h>

#include <atomic>
#include <climits>
#include <mutex>
#include <string>

namespace pelx::pim {

namespace {

// Its functions.
struct BlobModule {
    decltype(&PblobAllocFeatureList) allocFeatureList = nullptr;
    decltype(&PblobAllocResult) allocResult = nullptr;
    decltype(&PblobCalculate) calculate = nullptr;
    decltype(&PblobControl) control = nullptr;
    decltype(&PblobDraw) draw = nullptr;
    decltype(&PblobFree) free = nullptr;
    decltype(&PblobSelect) select = nullptr;
    decltype(&PblobSelectFeature) selectFeature = nullptr;

    // Whether the library holds them all.
    bool find(void *library)
    {
        const auto find = [=](auto &function, const char *name) {
            function = reinterpret_cast<std::remove_reference_t<decltype(function)>>(dlsym(library, name));
            return function != nullptr;
        };
        return find(allocFeatureList, "PblobAllocFeatureList") && find(allocResult, "PblobAllocResult") &&
               find(calculate, "PblobCalculate") && find(control, "PblobControl") && find(draw, "PblobDraw") &&
               find(free, "PblobFree") && find(select, "PblobSelect") && find(selectFeature, "PblobSelectFeature");
    }
};

std::atomic<bool> loaded{false}; // it stays so until the process ends
BlobModule blob;
Lasting<std::string> wanted("libpelxblob.so.0");

// Taken to load the module, and until that is done by fork(), too: its child would find a module that is half loaded.
// Its thread may take it again: a signal handler may fork, and what an application does around a fork may filter masks.
// (std::recursive_mutex wouldn't know its thread in the child.)
class LoadingLock {
public:
    void lock()
    {
        if (owner_ != pthread_self()) {
            if (loaded)
                return;
            mutex_.lock();
            owner_ = pthread_self();
        }
        ++depth_;
    }
    void unlock()
    {
        if (owner_ != pthread_self() || --depth_ > 0)
            return;
        owner_ = 0;
        mutex_.unlock();
    }

private:
    std::mutex mutex_;
    std::atomic<pthread_t> owner_{0};
    int depth_ = 0;
};
constinit LoadingLock loading;
constexpr auto openAfterFork = [] { loading.unlock(); };
const int acrossFork = pthread_atfork([] { loading.lock(); }, openAfterFork, openAfterFork);

// The directory from which the loader took this library; another place could hold anything. (The name by which it was
// loaded may count from a directory that the process has left since.)
std::string ownDirectory()
{
    Dl_info own;
    void *library = nullptr;
    char directory[2 * PATH_MAX]; // the process's directory and what follows it
    if (dladdr1(&loading, &own, &library, RTLD_DL_LINKMAP) == 0 || dlinfo(library, RTLD_DI_ORIGIN, directory) != 0)
        return {};
    return directory;
}

// An identifier for the pixels of a piece, which it frees again.
struct Named {
    Identifier identifier;

    explicit Named(const HostBuffer &piece) : identifier(registerObject(std::make_unique<BufferObject>(piece))) {}
    ~Named() { unregisterObject(identifier); }
    Named(const Named &) = delete;
    Named &operator=(const Named &) = delete;
};

void filterByBlobs(const HostBuffer &destination, const HostBuffer &source, std::int32_t area, std::int32_t word,
                   bool opening)
{
    const CallScope scope(currentThread(), "PimMorphic"); // gives back what the module finds for this band
    const Named from(source), to(destination);
    const CoreIdentifier graphics = CoreGraphicsAlloc(CORE_HOST_SYSTEM, 0);
    const CoreIdentifier features = blob.allocFeatureList(CORE_HOST_SYSTEM, 0);
    const CoreIdentifier result = blob.allocResult(CORE_HOST_SYSTEM, 0);
    CoreGraphicsControl(graphics, CORE_DRAWING_VALUE, opening ? 1 : 0);
    const bool sides = static_cast<std::uint32_t>(word) == PIM_CROSS_3;
    blob.control(result, PBLOB_CONNECTIVITY, sides ? PIM_FOUR_NEIGHBOURS : PIM_EIGHT_NEIGHBOURS);
    if (!opening)
        blob.control(result, PBLOB_REGIONS, PBLOB_OF_ZEROS);
    blob.selectFeature(features, PBLOB_AREA);
    blob.calculate(from.identifier, 0, features, result);
    blob.select(result, PBLOB_KEEP_ONLY, PBLOB_AREA, PBLOB_AT_LEAST, area, 0);
    if (!currentThread().failed()) {
        CoreBufClear(to.identifier, opening ? 0 : 1);
        blob.draw(graphics, result, to.identifier, PBLOB_DRAW_PIXELS, PBLOB_SELECTED, PBLOB_DEFAULT);
    }
    CoreGraphicsFree(graphics);
    blob.free(features);
    blob.free(result);
    if (currentThread().failed()) // ends the walk, so that nothing is stored
        throw currentThread().pending;
}

} // namespace

bool LoadBlobModule(const char *fileName)
{
    if (fileName != nullptr && wanted.value != fileName) {
        wanted.value = fileName;
        loaded = false;
    }
    const std::lock_guard lock(loading);
    if (loaded)
        return true;
    const std::string directory = ownDirectory();
    void *const library =
        directory.empty() ? nullptr : dlopen((directory + "/" + wanted.value).c_str(), RTLD_NOW | RTLD_LOCAL);
    loaded = library != nullptr && blob.find(library);
    return loaded;
}

void AreaOpenBinaryByBlob(const HostBuffer &destination, const HostBuffer &source, std::int32_t area, std::int32_t word)
{
    filterByBlobs(destination, source, area, word, true);
}

void AreaCloseBinaryByBlob(const HostBuffer &destination, const HostBuffer &source, std::int32_t area,
                           std::int32_t word)
{
    filterByBlobs(destination, source, area, word, false);
}

} // namespace pelx::pim
