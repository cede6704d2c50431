// The desktop's clipboard. Main thread only, while the `EventLoop` lives.
#pragma once

#include <string>

namespace platform {

/// Empty when it holds no text.
std::string clipboard_text();

void set_clipboard_text(const std::string& text);

} // namespace platform
