// The growable array of the module's records and texts. It grows in steps. Where there is no memory to grow, it stays as
// it was and throws std::bad_alloc.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <string_view>

namespace pelx {

// Scratch memory, which `free` releases. Throws std::bad_alloc.
void *allocateScratch(std::size_t bytes);

// Elements are plain values, moved as bytes. `step` is the granularity of the next growth; every growth multiplies it
// by `factor`.
template <class T>
class GrowableArray {
    static_assert(std::is_trivially_copyable_v<T>);

public:
    explicit GrowableArray(std::int32_t step = 1, std::int32_t factor = 1)
        : step_(step), defaultStep_(step), factor_(factor)
    {
    }
    virtual ~GrowableArray() = default;
    GrowableArray(const GrowableArray &) = delete;
    GrowableArray &operator=(const GrowableArray &) = delete;

    // Sets count and capacity to exactly n. When n is the capacity already, only the count changes.
    virtual void SetSize(std::int32_t n, bool keep)
    {
        if (n == capacity_) {
            count_ = n;
            return;
        }
        Storage storage;
        if (n > 0) {
            storage.reset(static_cast<T *>(allocateScratch(sizeof(T) * static_cast<std::size_t>(n))));
            if (keep)
                std::copy_n(elements_.get(), std::min(count_, n), storage.get());
        } else {
            step_ = defaultStep_;
        }
        elements_ = std::move(storage);
        count_ = capacity_ = std::max(n, 0);
    }

    // Sets the count, growing the capacity by whole steps where it doesn't suffice.
    void grow(std::int32_t count)
    {
        if (count > capacity_) {
            SetSize((step_ + count - 1) / step_ * step_, true);
            step_ *= factor_;
        }
        count_ = count;
    }

    void append(const T &element)
    {
        const T value = element; // it may lie in this array
        grow(count_ + 1);
        elements_[static_cast<std::size_t>(count_ - 1)] = value;
    }

    std::int32_t count() const { return count_; }
    std::int32_t capacity() const { return capacity_; }
    T &operator[](std::int32_t index) { return elements_[static_cast<std::size_t>(index)]; }
    const T &operator[](std::int32_t index) const { return elements_[static_cast<std::size_t>(index)]; }
    T *begin() { return elements_.get(); }
    T *end() { return elements_.get() + count_; }

private:
    struct Free {
        void operator()(T *block) const { std::free(block); }
    };
    using Storage = std::unique_ptr<T[], Free>;

    Storage elements_;
    std::int32_t count_ = 0, capacity_ = 0;
    std::int32_t step_, defaultStep_, factor_;
};

// A text of 16-bit characters; the count includes the terminating 0.
class WideString : public GrowableArray<char16_t> {
public:
    WideString() : GrowableArray(32) { append(u'\0'); }

    WideString &Assign(std::u16string_view text) { return put(0, text); }
    WideString &Append(std::u16string_view text) { return put(std::max(count() - 1, 0), text); }

private:
    WideString &put(std::int32_t position, std::u16string_view text)
    {
        grow(position + static_cast<std::int32_t>(text.size()) + 1);
        std::copy(text.begin(), text.end(), begin() + position);
        end()[-1] = u'\0';
        return *this;
    }
};

} // namespace pelx
