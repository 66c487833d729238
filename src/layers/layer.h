// The frame of an elementary operation: layer A walks the pieces of its buffers, layer B runs each piece through the
// operation's dispatcher on the host, or sends it as a record to the system that owns it.
#pragma once

#include "core/call.h"
#include "core/pieces.h"

#include <tuple>

namespace pelx::pim {

// How a piece goes back into its buffer when it had to be converted.
enum class Store : std::uint8_t {
    Plain,     // values that the buffer can't hold wrap around
    Saturated, // they are clamped when one of the operation's words asks for saturation
    Clamped    // they are clamped
};

// One elementary operation, as a row of a table. Operands are images (BufferObject &, or BufferObject * for one that
// may be missing), constants (double) and words (std::int32_t); a dispatcher receives the current piece in place of an
// image.
template <class... Operands>
struct PieceLayer {
    template <class T>
    using PieceOf = std::conditional_t<std::is_same_v<T, BufferObject &>, const HostBuffer &,
                                       std::conditional_t<std::is_same_v<T, BufferObject *>, const HostBuffer *, T>>;

    std::uint32_t code; // names the operation in records
    WalkRule rule;
    Store storing;
    void (*dispatch)(const HostBuffer &, PieceOf<Operands>...);
    // For each position of the record the operand that stands there; 0 is the destination.
    std::array<std::uint8_t, sizeof...(Operands) + 1> order;

    // Layer A.
    void overPieces(BufferObject &destination, Operands... operands) const
    {
        overPieces(rule, destination, operands...);
    }

    // The same where the way to show the buffers follows from their types.
    void overPieces(const WalkRule &walkRule, BufferObject &destination, Operands... operands) const
    {
        std::array<BufferObject *, sizeof...(Operands) + 1> buffers{&destination};
        std::size_t count = 1;
        (addBuffer(buffers, count, operands), ...);
        const bool clamp =
            storing == Store::Clamped || (storing == Store::Saturated && (asksForSaturation(operands) || ...));
        for (PieceIterator pieces(walkRule, {buffers.data(), count}); pieces.next(); pieces.store(clamp)) {
            std::size_t source = 0;
            // Braces: the pieces must be taken from left to right.
            const std::tuple<PieceOf<Operands>...> current{pieceOf<Operands>(pieces, source, operands)...};
            std::apply([&](auto &&...operand) { onPiece(pieces[0], operand...); }, current);
        }
        destination.markModified();
    }

    // Layer B.
    void onPiece(const HostBuffer &destination, PieceOf<Operands>... operands) const
    {
        if (destination.system->isHost())
            return dispatch(destination, operands...);
        const std::array<Argument, sizeof...(Operands) + 1> parameters{argumentOf(destination),
                                                                       argumentOf(operands)...};
        CallObject record;
        record.functionCode = code;
        record.context = &currentThread();
        for (const std::uint8_t parameter : order)
            record.add(parameters[parameter]);
        destination.system->receive(record);
    }

    // What the receiving system does with such a record.
    void serve(const CallObject &record) const
    {
        std::array<const Argument *, sizeof...(Operands) + 1> parameters{};
        for (std::size_t position = 0; position < order.size(); ++position)
            parameters[order[position]] = &record.arguments[position];
        auto next = parameters.begin();
        const auto take = [&]<class T>(std::type_identity<T>) -> T { return valueOf<T>(**++next); };
        const std::tuple<PieceOf<Operands>...> operands{take(std::type_identity<PieceOf<Operands>>{})...};
        std::apply([&](auto &&...operand) { dispatch(*parameters[0]->piece, operand...); }, operands);
    }

private:
    template <class Buffers, class T>
    static void addBuffer(Buffers &buffers, std::size_t &count, T &operand)
    {
        if constexpr (std::is_same_v<T, BufferObject>)
            buffers[count++] = &operand;
        else if constexpr (std::is_same_v<T, BufferObject *>)
            if (operand != nullptr)
                buffers[count++] = operand;
    }

    template <class T>
    static bool asksForSaturation(const T &operand)
    {
        if constexpr (std::is_same_v<T, std::int32_t>)
            return (operand & 0x2000) != 0;
        else
            return false;
    }

    template <class Operand, class T>
    static PieceOf<Operand> pieceOf(PieceIterator &pieces, std::size_t &source, T &operand)
    {
        if constexpr (std::is_same_v<T, BufferObject>)
            return pieces[++source];
        else if constexpr (std::is_same_v<T, BufferObject *>)
            return operand != nullptr ? &pieces[++source] : nullptr;
        else
            return operand;
    }

    static Argument argumentOf(const HostBuffer &piece) { return Argument::of(&piece); }
    static Argument argumentOf(const HostBuffer *piece) { return Argument::of(piece); }
    static Argument argumentOf(double value) { return Argument::of(value); }
    static Argument argumentOf(std::int32_t value) { return Argument::of(value); }

    template <class T>
    static T valueOf(const Argument &argument)
    {
        if constexpr (std::is_same_v<T, const HostBuffer &>)
            return *argument.piece;
        else if constexpr (std::is_same_v<T, const HostBuffer *>)
            return argument.piece;
        else if constexpr (std::is_same_v<T, double>)
            return argument.number;
        else
            return static_cast<T>(argument.integer);
    }
};

// Runs a record on the pieces that it carries when it is one of these layers', else returns false.
template <class... Layers>
bool serveOneOf(const CallObject &record, const Layers &...layers)
{
    return ((record.functionCode == layers.code && (layers.serve(record), true)) || ...);
}

} // namespace pelx::pim
