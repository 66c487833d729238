// The registry: which object an identifier names.
#pragma once

#include "core/thread_context.h"
#include "pelx/pelx.h"

#include <memory>

namespace pelx {

// What an identifier can name. A kind is one bit, so that an operation can say which kinds it takes.
constexpr std::uint64_t ImageKind = 0x4;
constexpr std::uint64_t LookUpTableKind = 0x40000;
constexpr std::uint64_t DigitizerKind = 0x100000;
constexpr std::uint64_t KernelKind = 0x400000;
constexpr std::uint64_t GraphicsKind = 0x1000000;
constexpr std::uint64_t StructuringElementKind = 0x8000000;
constexpr std::uint64_t MatrixKind = 0x10000000;
constexpr std::uint64_t BufferKinds =
    ImageKind | LookUpTableKind | KernelKind | StructuringElementKind | MatrixKind; // what holds pixels

class BufferObject;

class Object {
public:
    explicit Object(std::uint64_t kind = 0) : kind(kind) {}
    virtual ~Object() = default;
    virtual BufferObject *asBuffer() { return nullptr; }

    const std::uint64_t kind;
    Identifier identifier = 0; // 0 while unregistered
};

// Identifiers lie between these two: small numbers are constants that stand in the wrong place, and operations put
// flags into the bits above. A freed one is given out again as late as possible, so that whoever still uses it gets an
// error, not somebody else's object.
constexpr Identifier FirstIdentifier = 0x10000, LastIdentifier = 0x3FFFF;

constexpr Failure TooManyObjects{CORE_ERROR_FULL, 1, "too many objects exist at once"};

// Names an object and owns it from then on. When all identifiers are taken, the failure is thrown.
Identifier registerObject(std::unique_ptr<Object> object, const Failure &whenFull = TooManyObjects);
bool unregisterObject(Identifier identifier);

// The object behind an identifier, or null. It stays alive until the running call ends, which gives it back.
Object *findObject(ThreadContext &context, Identifier identifier);
void giveBackObject(Identifier identifier);

// The same for objects of one class; null for any other.
template <class T>
T *findObject(ThreadContext &context, Identifier identifier)
{
    return dynamic_cast<T *>(findObject(context, identifier));
}

// The same where nothing else will do: then the failure is thrown.
template <class T>
T &findObject(ThreadContext &context, Identifier identifier, const Failure &otherwise)
{
    if (T *const object = findObject<T>(context, identifier))
        return *object;
    throw otherwise;
}

} // namespace pelx
