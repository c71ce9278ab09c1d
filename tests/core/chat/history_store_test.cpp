#include "core/media/video_key.h"

#include "core/base/text.h"
#include "core/chat/history_store/store.h"
#include "tests/support/log_lines.h"
#include "tests/support/small_disk.h"
#include "tests/support/temporary_folder.h"

#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace aiselkwin_core::chat::history_store {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
using testing::VariantWith;

std::vector<StoredMessage> conversation(std::string question = "Cut it") {
    return {{StoredRole::User, std::move(question), 1'700'000'000},
            {StoredRole::Assistant, "Done é \"`\n", 1'700'000'001},
            {StoredRole::Action, "cut.mp4", -1}};
}

class HistoryStoreTest : public testing::Test {
protected:
    std::vector<std::string> names() const {
        std::vector<std::string> list;
        for (auto const& entry : fs::directory_iterator(folder))
            list.push_back(entry.path().filename().native().substr(64)); // after the hash
        std::ranges::sort(list);
        return list;
    }
    // Everything handed over so far is on the disk afterwards.
    std::vector<WriteReport> finish(HistoryStore& store) {
        store.stop_writer(std::chrono::steady_clock::now() + std::chrono::seconds(30));
        return store.drain_write_reports();
    }

    aiselkwin_tests::TemporaryFolder temporary;
    fs::path folder = temporary.path() / "history";
    fs::path video = temporary.file("film.mkv");
    std::string key = video_key(video);
    fs::path file = file_name_for(folder, key);
};

TEST_F(HistoryStoreTest, KeepsAConversationBetweenRuns) {
    HistoryStore first(folder, {});
    EXPECT_EQ(first.load(key).receive(), std::vector<StoredMessage>());
    first.save(key, conversation("Old"));
    first.save(key, conversation());
    EXPECT_EQ(first.load(key).receive(), conversation());
    auto const late = conversation("And then?").front();
    first.add(video, late);
    EXPECT_THAT(finish(first), IsEmpty());
    EXPECT_EQ(aiselkwin_tests::read_file(file).substr(0, 13), R"({"version":1,)");
    first.save(key, conversation("Too late"));

    HistoryStore second(folder, {});
    auto grown = conversation();
    grown.push_back(late);
    EXPECT_EQ(second.load(key).receive(), grown);
    second.clear(key);
    EXPECT_EQ(second.load(key).receive(), std::vector<StoredMessage>());
    EXPECT_THAT(finish(second), IsEmpty());
    EXPECT_FALSE(fs::exists(file));
}

TEST_F(HistoryStoreTest, GoesWithFilmsThatMove) {
    auto const films = temporary.file("films/day 1/one.mkv").parent_path().parent_path();
    auto const gone = temporary.path() / "gone.mkv";
    HistoryStore store(folder, {});
    store.save(key, conversation("Of the film"));
    store.save(video_key(films / "day 1/one.mkv"), conversation("Of the first"));
    store.save(video_key(gone), conversation("Of one that is gone"));

    auto const tour = temporary.path() / "tour";
    fs::rename(films, tour);
    store.follow_move(films, tour); // while what was said still waits to be written
    EXPECT_EQ(store.load(video_key(tour / "day 1/one.mkv")).receive(), conversation("Of the first"));
    auto const moved = tour / "film.mkv";
    fs::rename(video, moved);
    store.follow_move(video, moved);
    EXPECT_EQ(store.load(video_key(moved)).receive(), conversation("Of the film"));
    EXPECT_FALSE(fs::exists(file));

    fs::rename(moved, gone);
    store.follow_move(moved, gone);
    store.follow_move(gone, gone);
    auto both = conversation("Of one that is gone");
    std::ranges::copy(conversation("Of the film"), std::back_inserter(both));
    EXPECT_EQ(store.load(video_key(gone)).receive(), both) << "nothing that was said is lost";
    EXPECT_THAT(finish(store), IsEmpty());
    EXPECT_THAT(names(), SizeIs(2));
}

TEST_F(HistoryStoreTest, KeepsInMemoryWhatTheDiskRefuses) {
    temporary.file("history"); // a file where the folder belongs
    HistoryStore store(folder, {});
    store.save(key, conversation());
    EXPECT_EQ(store.load(key).receive(), conversation());
    fs::remove(folder);
    store.add(video, conversation("And then?").front());
    EXPECT_THAT(store.load(key).receive(), testing::Optional(SizeIs(4)));
    EXPECT_THAT(finish(store), ElementsAre(VariantWith<WriteFailed>(testing::_)));
    EXPECT_THAT(HistoryFiles(folder).load(key), SizeIs(4));
}

TEST_F(HistoryStoreTest, MovesOnAFullDiskWhatItWritesLater) {
    fs::create_directory(folder);
    aiselkwin_tests::SmallDisk const disk(folder, "size=64k");
    if (!disk.mounted) GTEST_SKIP() << "only root may make a small disk";
    auto const was = temporary.file("films/old.mkv").parent_path(), now = temporary.path() / "tour";
    temporary.file("films/new.mkv");
    HistoryStore store(folder, {});
    store.save(video_key(was / "old.mkv"), conversation("Of yesterday"));
    EXPECT_TRUE(store.load(key).receive());
    std::ofstream(folder / "film") << std::string(100'000, 'x');

    auto const said = conversation("Of today");
    store.save(video_key(was / "old.mkv"), said);
    store.save(video_key(was / "new.mkv"), said);
    EXPECT_EQ(store.load(video_key(was / "new.mkv")).receive(), said);
    fs::rename(was, now);
    store.follow_move(was, now);
    EXPECT_EQ(store.load(video_key(now / "old.mkv")).receive(), said);

    // Killed now, the program shows at its next start what was saved, also when the folder moves again.
    auto const saved = conversation("Of yesterday");
    EXPECT_EQ(HistoryFiles(folder).load(video_key(now / "old.mkv")), saved);
    for (auto const& [from, to] : {std::pair(now, was), std::pair(was, now)}) {
        HistoryStore next(folder, {});
        fs::rename(from, to);
        next.follow_move(from, to);
        finish(next);
        EXPECT_EQ(HistoryFiles(folder).load(video_key(to / "old.mkv")), saved);
    }

    fs::remove(folder / "film");
    EXPECT_THAT(finish(store), SizeIs(4)) << "it could not be written, under either name";
    for (auto const* const name : {"old.mkv", "new.mkv"}) {
        EXPECT_EQ(HistoryFiles(folder).load(video_key(now / name)), said);
        EXPECT_FALSE(fs::exists(file_name_for(folder, video_key(was / name)))) << name;
    }
}

TEST_F(HistoryStoreTest, ErasesWhatAnInterruptedWriteLeft) {
    temporary.file("history" / file.filename(), "broken");
    temporary.file("history" / fs::path(file.filename().native() + ".123.4.tmp"));
    temporary.file("history" / fs::path(file.filename().native() + ".unreadable-100"));
    temporary.file("history" / fs::path(std::string(64, 'a') + ".json.123.4.tmp")); // another film's
    EXPECT_EQ(HistoryFiles(folder).clear_history(key), 2U);
    EXPECT_THAT(names(), ElementsAre(".json.123.4.tmp", ".json.unreadable-100",
                                     testing::StartsWith(".json.unreadable-1")));
}

TEST_F(HistoryStoreTest, SetsUnusableFilesAsideBeforeItWrites) {
    std::string const start = R"({"version":1,"video":")" + key + R"(","messages":[)";
    std::string const unusable[] = {
        "",
        "{",
        R"({"version":2,"video":")" + key + R"(","messages":[]})",
        start + R"({"role":"system","text":"","at":1}]})",
        start + "]}" + std::string(524'289, ' '),
    };
    for (std::string const& content : unusable) {
        fs::remove_all(folder);
        temporary.file("history" / file.filename(), content);
        HistoryStore store(folder, {});
        EXPECT_EQ(store.load(key).receive(), std::vector<StoredMessage>());
        store.save(key, conversation());
        EXPECT_EQ(store.load(key).receive(), conversation()) << content.substr(0, 80);
        EXPECT_THAT(finish(store), ElementsAre(VariantWith<SetAside>(testing::_)));
        ASSERT_THAT(names(), SizeIs(2));
        EXPECT_EQ(aiselkwin_tests::read_file(file.native() + names()[1].substr(5)), content);
    }
}

TEST_F(HistoryStoreTest, ReadsTheValuesWithoutTheirNames) {
    temporary.file("history" / file.filename(),
                   R"([1,")" + key + R"(",[{"at":5,"more":0,"role":"user","text":"Hi"}]])");
    EXPECT_THAT(HistoryFiles(folder).load(key), ElementsAre(StoredMessage{StoredRole::User, "Hi", 5}));
}

TEST_F(HistoryStoreTest, LogsNothingOfWhatWasSaid) {
    temporary.file("history" / file.filename(), R"({"messages":[{"text":"Between us)");
    aiselkwin_tests::LogLines log;
    HistoryFiles(folder).load(key);
    EXPECT_THAT(log.take(), ElementsAre(testing::AllOf(testing::HasSubstr("chat history corrupt"),
                                                       testing::Not(testing::HasSubstr("Between")))));
}

TEST_F(HistoryStoreTest, KeepsTheThreeNewestCopies) {
    for (char const* const copy : {"100", "200", "300", "300-1", "text"})
        temporary.file("history" / fs::path(file.filename().native() + ".unreadable-" + copy));
    temporary.file("history" / file.filename(), "broken");
    HistoryStore store(folder, {});
    EXPECT_TRUE(store.load(key).receive());
    store.save(key, conversation());
    EXPECT_THAT(finish(store), ElementsAre(VariantWith<SetAside>(testing::_)));
    EXPECT_THAT(names(),
                ElementsAre(".json", testing::StartsWith(".json.unreadable-1"), ".json.unreadable-300",
                            ".json.unreadable-300-1", ".json.unreadable-text"));

    HistoryStore clearing(folder, {});
    clearing.clear(key);
    auto const reports = finish(clearing);
    ASSERT_THAT(reports, ElementsAre(VariantWith<CopiesKept>(testing::Field(&CopiesKept::count, 3))));
}

TEST_F(HistoryStoreTest, KeepsTheCopyJustMadeWhateverTheClockSaid) {
    for (char const* const copy : {"99999999997", "99999999998", "99999999999"}) // a clock that was set back
        temporary.file("history" / fs::path(file.filename().native() + ".unreadable-" + copy));
    temporary.file("history" / file.filename(), "broken");
    HistoryStore store(folder, {});
    EXPECT_TRUE(store.load(key).receive());
    store.save(key, conversation());
    EXPECT_THAT(finish(store), ElementsAre(VariantWith<SetAside>(testing::_)));
    EXPECT_THAT(names(), ElementsAre(".json", testing::StartsWith(".json.unreadable-1"),
                                     ".json.unreadable-99999999998", ".json.unreadable-99999999999"));
}

TEST_F(HistoryStoreTest, TellsOnceThatItCannotWrite) {
    HistoryStore store(temporary.path() / "iaselkwin" / "history", {}); // the older edition's folder
    store.save(key, conversation());
    store.save(key, conversation());
    store.clear(key);
    EXPECT_THAT(finish(store),
                ElementsAre(VariantWith<WriteFailed>(testing::_), VariantWith<NotCleared>(testing::_)));
    EXPECT_FALSE(fs::exists(temporary.path() / "iaselkwin"));
}

TEST(HistoryLimits, DropTheOldest) {
    std::vector<StoredMessage> many;
    for (int i = 0; i < 250; i++)
        many.push_back({i % 3 == 0 ? StoredRole::User : StoredRole::Action, std::to_string(i), i});
    auto const fitted = fit_to_limits(many, "key");
    EXPECT_EQ(fitted.front().at, 50);
    EXPECT_THAT(fitted, SizeIs(200));

    std::vector<StoredMessage> const large(3, {StoredRole::User, std::string(200'000, 'x'), 1});
    EXPECT_THAT(fit_to_limits(large, "key"), SizeIs(2));

    std::vector<StoredMessage> long_answer = conversation("Why?");
    for (std::string const piece : {"x", "é", "\x01", "\n"}) { // escapes make some texts longer
        long_answer[1].text.clear();
        while (long_answer[1].text.size() < 530'000)
            long_answer[1].text += piece;
        auto const kept = fit_to_limits(long_answer, "key");
        ASSERT_THAT(kept, SizeIs(3));
        EXPECT_EQ(kept[0], long_answer[0]);
        EXPECT_GT(kept[1].text.size(), 25'000U);
        EXPECT_TRUE(text::is_valid_utf8(kept[1].text) && kept[1].text.ends_with("…"));
    }
}

} // namespace
} // namespace aiselkwin_core::chat::history_store
