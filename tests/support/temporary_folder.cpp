/*
 * Makes a uniquely named folder under the system's temporary directory, fills it with files and
 * shell scripts on request, and deletes it on destruction.
 */
#include "tests/support/temporary_folder.h"

#include <cstdlib>
#include <fstream>
#include <iterator>

namespace aiselkwin_tests {

namespace fs = std::filesystem;

TemporaryFolder::TemporaryFolder() {
    std::string name = fs::temp_directory_path() / "aiselkwin-test-XXXXXX";
    // mkdtemp overwrites the X's in name itself.
    if (!mkdtemp(name.data())) std::abort();
    path_ = fs::canonical(name);
}

TemporaryFolder::~TemporaryFolder() {
    // With an error_code, a failed removal cannot throw out of the destructor.
    std::error_code ignored;
    fs::remove_all(path_, ignored);
}

fs::path TemporaryFolder::file(fs::path const& name, std::string_view content) const {
    fs::path const path = path_ / name;
    fs::create_directories(path.parent_path());
    // The unnamed stream closes with this statement, so the file can be read or run at once.
    std::ofstream(path, std::ios::binary) << content;
    return path;
}

fs::path TemporaryFolder::program(fs::path const& name, std::string_view script) const {
    auto const path = file(name, "#!/bin/sh\n" + std::string(script) + "\n");
    fs::permissions(path, fs::perms::owner_all);
    return path;
}

std::string read_file(fs::path const& path) {
    std::ifstream file(path, std::ios::binary);
    // A file that cannot be opened reads as empty.
    return {std::istreambuf_iterator<char>(file), {}};
}

} // namespace aiselkwin_tests
