// Constant tables, proved in order while they are compiled.
#pragma once
#include <cstddef>

// Strictly rising in the given column.
template <class Row, class Column, size_t N>
constexpr bool table_IsSortedBy(Column Row::*column, const Row (&rows)[N]) {
    for (size_t i = 1; i < N; i++) {
        if (!(rows[i - 1].*column < rows[i].*column)) return false;
    }
    return true;
}

// The given column is the row's own index.
template <class Row, class Column, size_t N>
constexpr bool table_IsIndexedBy(Column Row::*column, const Row (&rows)[N]) {
    for (size_t i = 0; i < N; i++) {
        if (static_cast<size_t>(rows[i].*column) != i) return false;
    }
    return true;
}
