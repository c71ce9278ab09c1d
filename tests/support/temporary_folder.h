#pragma once

// A folder of a test's own, gone with everything in it when the test ends.

#include <filesystem>
#include <string>
#include <string_view>

namespace aiselkwin_tests {

class TemporaryFolder {
public:
    TemporaryFolder();
    ~TemporaryFolder();
    TemporaryFolder(TemporaryFolder const&) = delete;
    TemporaryFolder& operator=(TemporaryFolder const&) = delete;
    [[nodiscard]] std::filesystem::path const& path() const { return path_; }
    // Writes a file, with the folders that it needs, and gives its path.
    std::filesystem::path file(std::filesystem::path const& name, std::string_view content = "") const;
    // A program, in the place of one that the code starts: a shell script without its first line.
    std::filesystem::path program(std::filesystem::path const& name, std::string_view script) const;

private:
    std::filesystem::path path_;
};

std::string read_file(std::filesystem::path const& path);

} // namespace aiselkwin_tests
