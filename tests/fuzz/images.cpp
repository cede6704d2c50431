// libFuzzer's way into the readers of title images, patches and modules; images.sh builds and runs it.
#include "base/bytes.h"
#include "base/environment.h"
#include "base/text.h"
#include "fs/cro_format.h"
#include "fs/read_everything.h"
#include "fuzz/link_module.h"

namespace {

std::filesystem::path mod_folder;

} // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    mod_folder = base::text_to_path(base::environment_variable("FUZZ_MOD_FOLDER").value());
    make_mod_to_read_with(mod_folder);
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    if (fs::cro::is_magic(base::ByteReader({data, size}).at<u32>(fs::cro::magic_at)))
        link_module({data, size});
    else
        read_everything({data, size}, mod_folder);
    return 0;
}
