// PimAllocResult, PimGetResult and PimGetResult1d: result objects and how they are read.
#include "api/result_object.h"

#include "layers/measurement_layers.h"

#include <span>

using namespace pelx;
using namespace pelx::pim;

namespace {

// Creates result objects and reads their values back. A read without an array is put off by
// queuing a record on the result object; the next read that brings an array sends the queue in one
// message, its own record last. The server half then writes the values of the matching records one
// behind the other into that array. A caller must therefore size the array for all reads put off
// through the same function, and keep their order in mind.
constexpr Failure NoSystem{CORE_ERROR_IDENTIFIER, 1, "an identifier names no system"};
constexpr Failure BadResult{6, 1, "there is no such kind of result, or it can't have so many entries"};
constexpr Failure NoResultMemory{8, 8, "there isn't enough memory for a result"};
constexpr Failure BadWord{6, 1, "a result of this kind has no such values, or can't give them in this form"};
constexpr Failure BadRange{6, 2, "the result doesn't have all of these values"};
constexpr Failure NoResult{6, 4, "an identifier names no result, or one of another kind"};

// The number of elements of a new result; 0 when there is no such kind.
std::int64_t elementsOf(std::uint32_t kind, std::int32_t entries)
{
    // The product is taken in 64 bits, so that a large count can't wrap before the caller compares
    // it with the 32-bit limit. An event result for 1000 entries has 3001 elements.
    switch (kind) {
    case PIM_STAT_RESULT: return StatResultEntries;
    case PIM_DIFFERENCE_RESULT: return 1;
    case PIM_EVENT_RESULT:
    case PIM_EVENT_RESULT_FLOAT: return std::int64_t{3} * entries + 1;
    case PIM_HISTOGRAM_RESULT:
    case PIM_PROJECTION_RESULT:
    case PIM_PROJECTION_RESULT_FLOAT:
    case PIM_EXTREME_RESULT:
    case PIM_EXTREME_RESULT_FLOAT: return entries;
    default: return 0;
    }
}

std::unique_ptr<ResultObject> makeResult(Identifier systemId, std::int32_t entries, std::uint32_t kind)
{
    SystemObject *const system = systemFromId(systemId == PIM_DEFAULT ? HostSystemIdentifier : systemId);
    if (system == nullptr)
        throw NoSystem;
    const std::int64_t elements = elementsOf(kind, entries);
    // A count below 1 is refused even for kinds of a fixed size. 800,000,000 events would need
    // 2,400,000,001 elements, more than a 32-bit width can hold, so that is refused too.
    if (entries < 1 || elements < 1 || elements > std::numeric_limits<std::int32_t>::max())
        throw BadResult;

    // The float flags live on in the pixel type alone. The stored kind loses them, so one kind bit
    // matches both forms of a result.
    const PixelType type = (kind & FloatFlags) == FloatFlags ? PixelType::F32 : PixelType::U32;
    const auto makeOn = [&](SystemObject &owner) {
        return std::make_unique<ResultObject>(owner, 1, static_cast<std::int32_t>(elements), 1, type,
                                              kind & ~FloatFlags);
    };
    // When the chosen system has no memory left, the result goes to the host system. A second
    // bad_alloc isn't caught here and leaves the function.
    try {
        return makeOn(*system);
    } catch (const std::bad_alloc &) {
        return makeOn(hostSystem());
    }
}

// --- Reading ---

constexpr std::uint32_t ReadAll = 0x181205, ReadRange = 0x181204; // function codes

// Returns the number of bytes read.
std::size_t readResult(const HostBuffer &result, const DeferredCallRecord &read, void *values)
{
    const std::optional<Entries> selected = selectedEntries(result, read.word);
    if (!selected)
        throw BadWord;
    const bool all = read.code == ReadAll;
    // The sum is formed in 64 bits because first + count could overflow 32. With 256 values, first
    // 250 and count 6 pass, but count 7 fails.
    if (!all && (read.first < 0 || read.count < 0 || std::int64_t{read.first} + read.count > selected->count))
        throw BadRange;
    // This follows the checks, so a read without an array still fails on a bad word or range when
    // it is served.
    if (values == nullptr)
        return 0;
    const auto word = static_cast<std::int32_t>(read.word);
    if (all)
        GetResultOverPieces.onPiece(result, word, values);
    else
        GetResult1dOverPieces.onPiece(result, read.first, read.count, word, values);
    return static_cast<std::size_t>(all ? selected->count : read.count) * entryBytes(result, read.word);
}

// The client half of both functions.
void getResult(const char *operation, void (*server)(CallObject *), Identifier identifier,
               const DeferredCallRecord &read, void *values)
{
    ThreadContext &context = currentThread();
    reportingFailures(context, NoTemporaryMemory, [&] {
        const CallScope scope(context, operation);
        // The message carries the reads that were put off; this one comes last. Where there are none the result itself
        // isn't touched, so that several threads may read it at once. Inside another call no read is put off.
        auto *const result = context.callsDirectly() ? nullptr : findObject<ResultObject>(context, identifier);
        // True when the message needs just this one read: no result object was taken, or there is
        // an array and nothing is waiting. In the second case another thread's read of the same
        // result finds its queue unchanged.
        const bool onTheirOwn = result == nullptr || (values != nullptr && result->deferred.count() == 0);
        DeferredCallList own, &reads = onTheirOwn ? own : result->deferred;
        reads.append(read);
        // The read is queued and nothing is sent. Its word and range are first checked when a
        // later read with an array is served.
        if (result != nullptr && values == nullptr)
            return;
        CallMessage(operation, read.code, server)
            .object(AnyResultKind, identifier)
            .memory(values)
            .value(reads.count())
            .memory(reads.begin())
            .run();
        // Only the reads of this function are done. Those queued through the other one were
        // skipped by the server half and keep waiting for a call of their own kind.
        reads.RemoveAll(read.code);
    });
}

void serveReads(const CallObject *call, std::uint32_t code)
{
    const ServedCall served(call);
    auto *values = served.memory<std::byte>(1);
    const std::span reads(served.memory<const DeferredCallRecord>(3), static_cast<std::size_t>(served.integer(2)));
    const HostBuffer &result = resultOf(served, 0, AnyResultKind).band(0);
    // Each read moves the write position on by the bytes it delivered. Two reads of 10 entries at
    // 4 bytes each put the second one's values at byte 40.
    for (const DeferredCallRecord &read : reads)
        if (read.code == code)
            values += readResult(result, read, values); // after a failure nobody knows where the next one belongs
}

} // namespace

ResultObject &pelx::pim::resultOf(const ServedCall &served, std::int32_t index, std::uint64_t kinds)
{
    auto &result = served.object<ResultObject>(index, NoResult);
    // The mask may hold several kinds; sharing one bit with it is enough.
    if ((result.kind & kinds) == 0)
        throw NoResult;
    return result;
}

CoreIdentifier PimAllocResult(CoreIdentifier system, int32_t entries, uint32_t kind, CoreIdentifier *result)
{
    // Starts at 0, so that is what the caller gets if the server half registers no object.
    Identifier identifier = 0;
    CallMessage("PimAllocResult", 0x91201, PimAllocResultUnpack)
        .value(system)
        .value(entries)
        .value(kind)
        .memory(&identifier)
        .run();
    if (result != nullptr)
        *result = identifier;
    return identifier;
}

void PimAllocResultUnpack(CallObject *call)
{
    const ServedCall served(call);
    reportingFailures(served.context(), NoResultMemory, [&] {
        *served.memory<Identifier>(3) =
            registerObject(makeResult(served.identifier(0), served.integer(1), served.word(2)), NoResultMemory);
    });
}

void PimGetResult(CoreIdentifier result, uint32_t what, void *values)
{
    getResult("PimGetResult", PimGetResultUnpack, result, {ReadAll, 0, 0, what}, values);
}

void PimGetResultUnpack(CallObject *call) { serveReads(call, ReadAll); }

void PimGetResult1d(CoreIdentifier result, int32_t first, int32_t count, uint32_t what, void *values)
{
    getResult("PimGetResult1d", PimGetResult1dUnpack, result, {ReadRange, first, count, what}, values);
}

void PimGetResult1dUnpack(CallObject *call) { serveReads(call, ReadRange); }
