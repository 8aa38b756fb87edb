// For a program that forks many radios: reads what pages_Default() gives for the first so many of
// them, in processes of their own, then keeps it for itself and the processes to come.
#pragma once
#include <span>
#include <vector>

std::vector<std::span<char>> defaultPages_Read(unsigned radios);
void defaultPages_Keep(const std::vector<std::span<char>>& read);
