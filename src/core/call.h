// Call messages: how an exported operation reaches its server half, and an elementary operation another system.
#pragma once

#include "core/host_buffer.h"
#include "core/thread_context.h"

#include <array>

namespace pelx {

class Object;

struct Argument {
    enum class Tag : std::uint8_t { Integer, Identifier, Double, Pointer };

    Tag tag = Tag::Integer;
    std::uint64_t kinds = 0; // of an identifier: the kinds of object that it may name
    union {
        std::int64_t integer = 0; // also an identifier
        double number;
        void *pointer;
    };
    Object *object = nullptr;          // what an identifier names, once the message is delivered
    const HostBuffer *piece = nullptr; // of a kernel-level record: the pixels of that buffer

    static Argument of(std::int32_t value)
    {
        Argument result;
        result.integer = value;
        return result;
    }
    static Argument of(double value)
    {
        Argument result;
        result.tag = Tag::Double;
        result.number = value;
        return result;
    }
    static Argument of(const HostBuffer *piece)
    {
        Argument result;
        result.tag = Tag::Identifier;
        result.piece = piece;
        return result;
    }
    static Argument memory(void *address)
    {
        Argument result;
        result.tag = Tag::Pointer;
        result.pointer = address;
        return result;
    }
    static Argument identifier(Identifier identifier, std::uint64_t kinds)
    {
        Argument result;
        result.tag = Tag::Identifier;
        result.kinds = kinds;
        result.integer = identifier;
        return result;
    }
};

} // namespace pelx

struct CallObject {
    std::uint32_t functionCode = 0;
    const char *operation = ""; // its name, for error texts
    void (*server)(CallObject *) = nullptr;
    pelx::ThreadContext *context = nullptr; // under which the server half runs
    bool direct = false;                    // made inside another call: its arguments come as they are
    std::int32_t count = 0;
    std::array<pelx::Argument, 12> arguments{};

    void add(const pelx::Argument &argument) { arguments[static_cast<std::size_t>(count++)] = argument; }
    const pelx::Argument &operator[](std::int32_t index) const { return arguments[static_cast<std::size_t>(index)]; }
};

namespace pelx {

// What an identifier among the arguments names. Nothing, or an object of a kind that the argument with this index
// doesn't take, is a failure.
Object &findArgument(ThreadContext &context, Identifier identifier, std::uint64_t kinds, std::int32_t index);

// Runs the server half on this thread. An identifier that names nothing, or an object of a kind that the argument
// doesn't take, is an error, and the server half doesn't run. Of a direct call nothing is looked up before.
void deliver(CallObject &call);

} // namespace pelx
