// Functions that a module calls when something happens. It has no lock: it belongs to one task, or
// its owner copies it under the scheduler lock and calls the copy.
//     constinit struct { ListenerList<4, BusyState> listeners; } self{};
//     listenerList_Add(self.listeners, function);  listenerList_Call(self.listeners, BUSY_FREE);
#pragma once
#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "platform/sysErr.h"

template <size_t Capacity, class... Arguments>
struct ListenerList {
    struct {
        void (*function)(Arguments...);
        uint8_t rank;
    } entries[Capacity];
    size_t count;
};

// Lower ranks are called first, equal ones in the order they came. False: it is in the list
// already. A full list stops the radio.
template <size_t Capacity, class... Arguments>
[[gnu::always_inline]] inline bool listenerList_Add(
    ListenerList<Capacity, Arguments...>& list,
    std::type_identity_t<void (*)(Arguments...)> function, uint8_t rank = 0) {
    for (size_t i = 0; i < list.count; i++) {
        if (list.entries[i].function == function) return false;
    }
    if (list.count == Capacity) sysErr_FatalStop(list.count, Capacity);
    size_t place = list.count++;
    for (; place > 0 && list.entries[place - 1].rank > rank; place--) {
        list.entries[place] = list.entries[place - 1];
    }
    list.entries[place] = {function, rank};
    return true;
}

// False: it was not in the list.
template <size_t Capacity, class... Arguments>
bool listenerList_Remove(ListenerList<Capacity, Arguments...>& list,
                         std::type_identity_t<void (*)(Arguments...)> function) {
    for (size_t i = 0; i < list.count; i++) {
        if (list.entries[i].function != function) continue;
        list.count--;
        for (; i < list.count; i++) list.entries[i] = list.entries[i + 1];
        return true;
    }
    return false;
}

// Works on a copy: a listener may add and remove listeners.
template <size_t Capacity, class... Arguments>
void listenerList_Call(ListenerList<Capacity, Arguments...> list,
                       std::type_identity_t<Arguments>... arguments) {
    for (size_t i = 0; i < list.count; i++) list.entries[i].function(arguments...);
}
