// Objects with several owners. Each class has a reference type named after it, such as `CIndexFileRef`.
//
//     class CIndexFile : public ztcore::CSharedObject { ... };
//     using CIndexFileRef = ztcore::Ref<CIndexFile>;
//
//     const CIndexFileRef file(new CIndexFile(path));      // deleted with the last reference
//     file->flush();                                       // throws a CException when the reference is null
//
// References may be copied and released on several threads at once; the object's own data need their own lock.
#pragma once

#include <atomic>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <utility>

namespace ztcore {

class CSharedObject {
public:
    CSharedObject() = default;
    CSharedObject(const CSharedObject&) = delete;
    CSharedObject& operator=(const CSharedObject&) = delete;
    // Logs an error if the object is destroyed while there are still references.
    virtual ~CSharedObject();

    // Called by Ref in pairs. The last release deletes the object; a surplus release throws a CException.
    void addReference() const { m_references.fetch_add(1, std::memory_order_relaxed); }
    void releaseReference() const;

    // ---- Offered: Corvina does not call these ----

    int32_t referenceCount() const { return m_references; }

private:
    mutable std::atomic<int32_t> m_references {0};
};

// Throws the CException "INVOKING METHOD OR ACCESSING MEMBER FOR NULL REFERENCE".
[[noreturn]] void throwNullReference();

template <typename T>
class Ref {
public:
    Ref() = default;
    Ref(std::nullptr_t) {}
    // Takes a new object, or one that other references hold already.
    explicit Ref(T* object) : m_object(object)
    {
        if (m_object)
            m_object->addReference();
    }
    Ref(const Ref& other) : Ref(other.m_object) {}
    Ref(Ref&& other) noexcept : m_object(std::exchange(other.m_object, nullptr)) {}
    // A reference to a derived class.
    template <typename U>
    requires std::convertible_to<U*, T*> Ref(const Ref<U>& other) : Ref(static_cast<T*>(other.get())) {}
    ~Ref()
    {
        if (m_object)
            m_object->releaseReference();
    }
    Ref& operator=(Ref other) noexcept
    {
        std::swap(m_object, other.m_object);
        return *this;
    }

    T* get() const { return m_object; }
    T& operator*() const { return m_object ? *m_object : (throwNullReference(), *m_object); }
    T* operator->() const { return &**this; }
    explicit operator bool() const { return m_object; }
    friend bool operator==(const Ref& a, const Ref& b) { return a.m_object == b.m_object; }

private:
    T* m_object = nullptr;
};

// makeRef<CIndexFile>(path): a new object and its first reference.
template <typename T, typename... Arguments>
Ref<T> makeRef(Arguments&&... arguments)
{
    return Ref<T>(new T(std::forward<Arguments>(arguments)...));
}

}  // namespace ztcore
