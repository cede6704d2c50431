// The module with objects of its own. The executable gets the address of the function that constructs them,
// and that of `open_doors`.
extern "C" {
unsigned open_doors;
void* __dso_handle;
}

namespace {

class Door {
public:
    Door() { ++open_doors; }
    ~Door() { --open_doors; }
};

Door front, back;

} // namespace
