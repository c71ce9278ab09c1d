/*
 * Feeds single lines to parse_json_line, which appends a value or the kind of failure to a list.
 */
#include "core/net/json_line.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

namespace aiselkwin_core::net::client {
namespace {

TEST(JsonLine, GivesAValueOrSaysWhereItBreaks) {
    std::vector<JsonLine> results;
    for (std::string_view const line : {" {\"a\":1} \r", "  ", "[1, x]", "\"\xFF\"", "{"})
        parse_json_line(line, results);
    // Five lines give four results because the blank one adds nothing; "[1, x]" is therefore at
    // index 1, and its x is column 5.
    ASSERT_EQ(results.size(), 4U);
    EXPECT_EQ(std::get<Json>(results[0]), Json({{"a", 1}}));
    EXPECT_THAT(std::get<NotJson>(results[1]).detail, testing::EndsWith(" at line 1 column 5"));
    EXPECT_TRUE(std::holds_alternative<NotUtf8>(results[2]));
    EXPECT_THAT(std::get<NotJson>(results[3]).detail, testing::EndsWith(" at line 1 column 2"));
}

} // namespace
} // namespace aiselkwin_core::net::client
