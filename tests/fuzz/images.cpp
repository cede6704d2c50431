// libFuzzer's way into the readers of title images and patches; images.sh builds and runs it.
#include "base/environment.h"
#include "base/text.h"
#include "fs/read_everything.h"

namespace {

std::filesystem::path mod_folder;

} // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    mod_folder = base::text_to_path(base::environment_variable("FUZZ_MOD_FOLDER").value());
    make_mod_to_read_with(mod_folder);
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    read_everything({data, size}, mod_folder);
    return 0;
}
