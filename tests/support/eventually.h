// Waiting for another thread without counting on how fast it is.
#pragma once

#include <chrono>
#include <thread>

/// Asks until the answer is true; false when five minutes have passed without that. A busy computer has taken
/// two.
bool eventually(auto holds) {
    using namespace std::chrono_literals;
    const auto deadline = std::chrono::steady_clock::now() + 5min;
    while (!holds()) {
        if (std::chrono::steady_clock::now() > deadline) return false;
        std::this_thread::sleep_for(1ms);
    }
    return true;
}
