// How an exported operation travels. Its client half, the function that an application calls, sends a message, and the
// core runs the server half with it: that one checks the arguments and does the work, or calls the worker. So it is
// inside a served call, too, but there the arguments come unchecked.
#pragma once

#include "core/buffer_object.h"
#include "core/call.h"

namespace pelx::pim {

// The message of a client half: arguments are added in public order, then it runs.
class CallMessage {
public:
    CallMessage(const char *operation, std::uint32_t functionCode, void (*server)(CallObject *))
        : call_{functionCode, operation, server, &currentThread()}
    {
    }

    CallMessage &object(std::uint64_t kinds, Identifier identifier)
    {
        call_.add(Argument::identifier(identifier, kinds));
        return *this;
    }
    CallMessage &image(Identifier identifier) { return object(ImageKind, identifier); }
    CallMessage &optionalImage(Identifier identifier) { return identifier != 0 ? image(identifier) : value(0); }
    CallMessage &value(std::int32_t number) { return add(Argument::of(number)); }
    CallMessage &value(std::uint32_t word) { return value(static_cast<std::int32_t>(word)); }
    CallMessage &value(double number) { return add(Argument::of(number)); }
    CallMessage &memory(void *address) { return add(Argument::memory(address)); } // to be read or written

    void run() { deliver(call_); }

private:
    CallMessage &add(const Argument &argument)
    {
        call_.add(argument);
        return *this;
    }

    CallObject call_;
};

// What a server half reads from its message.
class ServedCall {
public:
    explicit ServedCall(const CallObject *call) : call_(*call) {}

    ThreadContext &context() const { return *call_.context; }

    // An argument that may be an identifier or a constant is told by its tag; both can be read as a double.
    bool isDouble(std::int32_t index) const { return call_[index].tag == Argument::Tag::Double; }
    double number(std::int32_t index) const
    {
        return isDouble(index) ? call_[index].number : static_cast<double>(call_[index].integer);
    }
    std::int32_t integer(std::int32_t index) const { return static_cast<std::int32_t>(call_[index].integer); }
    std::uint32_t word(std::int32_t index) const { return static_cast<std::uint32_t>(call_[index].integer); }
    Identifier identifier(std::int32_t index) const { return static_cast<Identifier>(call_[index].integer); }

    template <class T>
    T *memory(std::int32_t index) const
    {
        return static_cast<T *>(call_[index].pointer);
    }

    // The object of a class that an argument names, or null. The core has found it already, unless the arguments come
    // unchecked.
    template <class T>
    T *find(std::int32_t index) const
    {
        Object *const found = call_[index].object;
        return found != nullptr ? dynamic_cast<T *>(found) : findObject<T>(context(), identifier(index));
    }
    // The same where nothing else will do: then a failure is thrown.
    template <class T>
    T &object(std::int32_t index, const Failure &otherwise) const
    {
        if (T *const found = find<T>(index))
            return *found;
        throw otherwise;
    }
    BufferObject &buffer(std::int32_t index) const
    {
        Object *const found = call_[index].object;
        return found != nullptr ? *found->asBuffer() : CoreBufferFromId(context(), identifier(index));
    }
    BufferObject *optionalBuffer(std::int32_t index) const { return identifier(index) != 0 ? &buffer(index) : nullptr; }

    // The rules are tested only while the thread's check mode is on, and not inside another call.
    bool checking() const { return !call_.direct && context().checking; }

private:
    const CallObject &call_;
};

// Ends the call with the rule that it breaks, if there is one.
inline void throwIf(const Failure *brokenRule)
{
    if (brokenRule != nullptr)
        throw *brokenRule;
}

// The image that an argument names when it may also be a constant.
inline Identifier identifierFrom(double argument) { return static_cast<Identifier>(TruncateToInt(argument)); }

} // namespace pelx::pim
