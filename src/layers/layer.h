// The frame of an elementary operation: layer A walks the pieces of its buffers, layer B runs each piece through the
// operation's dispatcher on the host, or sends it as a record to the system that owns it.
#pragma once

#include "core/call.h"
#include "core/pieces.h"

#include <tuple>

namespace pelx::pim {

// What stands at a position of a record: an operand, counted from 0, or a number that is always the same.
struct Place {
    enum class Holds : std::uint8_t { Nothing, Operand, Constant };

    constexpr Place() = default; // behind the last position
    constexpr Place(int number, Holds holds = Holds::Operand) : number(number), holds(holds) {}

    std::int32_t number = 0;
    Holds holds = Holds::Nothing;
};
constexpr Place always(std::uint32_t number) { return {static_cast<int>(number), Place::Holds::Constant}; }

// One elementary operation, as a row of a table that is called like a function. Operands are images (BufferObject &, or
// BufferObject * for one that may be missing), the destinations first; constants (double), words (std::int32_t),
// whether results are clamped (Saturation), and a pointer to plain settings. A dispatcher receives the current piece in
// place of an image.
template <class... Operands>
struct PieceLayer {
    template <class T>
    using PieceOf = std::conditional_t<std::is_same_v<T, BufferObject &>, const HostBuffer &,
                                       std::conditional_t<std::is_same_v<T, BufferObject *>, const HostBuffer *, T>>;

    std::uint32_t code; // names the operation in records
    WalkRule rule;
    Conversion storing; // how results come home, unless a Saturation clamps them
    void (*dispatch)(PieceOf<Operands>...);
    std::array<Place, 10> record;

    // Layer A.
    void operator()(Operands... operands) const { (*this)(rule, operands...); }

    // The same where the way to show the buffers follows from their types or settings.
    void operator()(const WalkRule &walkRule, Operands... operands) const
    {
        std::array<BufferObject *, (isImage<Operands> + ...)> buffers{};
        std::size_t count = 0;
        (addBuffer(buffers, count, operands), ...);
        const Conversion conversion = (asksForSaturation(operands) || ...) ? Conversion::Clamp : storing;
        for (PieceIterator pieces(walkRule, buffers); pieces.next(); pieces.store(conversion)) {
            std::size_t image = 0;
            // Braces: the pieces must be taken from left to right.
            const std::tuple<PieceOf<Operands>...> current{pieceOf<Operands>(pieces, image, operands)...};
            std::apply([&](auto &&...operand) { onPiece(operand...); }, current);
        }
    }

    // Layer B: on the system of the first image that isn't missing.
    void onPiece(PieceOf<Operands>... operands) const
    {
        SystemObject *system = nullptr;
        ((system = system != nullptr ? system : systemOf(operands)), ...);
        if (system == nullptr || system->isHost())
            return dispatch(operands...);
        const std::array<Argument, sizeof...(Operands)> parameters{argumentOf(operands)...};
        CallObject message;
        message.functionCode = code;
        message.context = &currentThread();
        for (const auto &[number, holds] : record)
            if (holds != Place::Holds::Nothing)
                message.add(holds == Place::Holds::Operand ? parameters[number] : Argument::of(number));
        system->receive(message);
    }

    // What the receiving system does with such a record.
    void serve(const CallObject &message) const
    {
        const Argument zero{}; // stands for an operand that the record leaves out
        std::array<const Argument *, sizeof...(Operands)> parameters;
        parameters.fill(&zero);
        for (std::size_t position = 0; position < record.size(); ++position)
            if (record[position].holds == Place::Holds::Operand)
                parameters[record[position].number] = &message.arguments[position];
        std::size_t next = 0;
        const auto take = [&]<class T>(std::type_identity<T>) -> T { return valueOf<T>(*parameters[next++]); };
        const std::tuple<PieceOf<Operands>...> operands{take(std::type_identity<PieceOf<Operands>>{})...};
        std::apply([&](auto &&...operand) { dispatch(operand...); }, operands);
    }

private:
    template <class T>
    static constexpr std::size_t isImage = std::is_same_v<T, BufferObject &> || std::is_same_v<T, BufferObject *>;

    template <class Buffers, class T>
    static void addBuffer(Buffers &buffers, std::size_t &count, T &operand)
    {
        if constexpr (std::is_same_v<T, BufferObject>)
            buffers[count++] = &operand;
        else if constexpr (std::is_same_v<T, BufferObject *>)
            buffers[count++] = operand;
    }

    template <class T>
    static bool asksForSaturation(const T &operand)
    {
        if constexpr (std::is_same_v<T, Saturation>)
            return storingBy(operand) == Conversion::Clamp;
        else
            return false;
    }

    template <class Operand, class T>
    static PieceOf<Operand> pieceOf(PieceIterator &pieces, std::size_t &image, T &operand)
    {
        if constexpr (std::is_same_v<T, BufferObject>)
            return pieces[image++];
        else if constexpr (std::is_same_v<T, BufferObject *>)
            return operand != nullptr ? &pieces[image++] : (++image, nullptr);
        else
            return operand;
    }

    template <class T>
    static SystemObject *systemOf(const T &operand)
    {
        if constexpr (std::is_same_v<T, HostBuffer>)
            return operand.system;
        else if constexpr (std::is_same_v<T, const HostBuffer *>)
            return operand != nullptr ? operand->system : nullptr;
        else
            return nullptr;
    }

    static Argument argumentOf(const HostBuffer &piece) { return Argument::of(&piece); }
    static Argument argumentOf(const HostBuffer *piece) { return Argument::of(piece); }
    static Argument argumentOf(double value) { return Argument::of(value); }
    static Argument argumentOf(std::int32_t value) { return Argument::of(value); }
    static Argument argumentOf(Saturation value) { return Argument::of(static_cast<std::int32_t>(value)); }
    template <class Settings>
    static Argument argumentOf(const Settings *settings)
    {
        return Argument::memory(const_cast<Settings *>(settings));
    }

    template <class T>
    static T valueOf(const Argument &argument)
    {
        if constexpr (std::is_same_v<T, const HostBuffer &>)
            return *argument.piece;
        else if constexpr (std::is_same_v<T, const HostBuffer *>)
            return argument.piece;
        else if constexpr (std::is_pointer_v<T>)
            return static_cast<T>(argument.pointer);
        else if constexpr (std::is_same_v<T, double>)
            return argument.number;
        else
            return static_cast<T>(argument.integer);
    }
};

// For a table row: a dispatcher that takes the first operands of its layer only. The others just travel in records.
template <auto dispatch>
struct Leading;
template <class... Taken, void (*dispatch)(Taken...)>
struct Leading<dispatch> {
    template <class... Operands>
    using Dispatcher = void (*)(Operands...);

    template <class... Operands>
    constexpr operator Dispatcher<Operands...>() const
    {
        return [](Operands... operands) {
            const std::tuple<Operands...> all(operands...);
            [&]<std::size_t... k>(std::index_sequence<k...>) { dispatch(std::get<k>(all)...); }
            (std::index_sequence_for<Taken...>{});
        };
    }
};
template <auto dispatch>
constexpr Leading<dispatch> leading{};

// For records that carry whole images: these as images of this computer.
inline HostBuffer onHost(HostBuffer image)
{
    image.system = &hostSystem();
    return image;
}

// Runs a record on the pieces that it carries when it is one of these layers', else returns false.
template <class... Layers>
bool serveOneOf(const CallObject &record, const Layers &...layers)
{
    return ((record.functionCode == layers.code && (layers.serve(record), true)) || ...);
}

} // namespace pelx::pim
