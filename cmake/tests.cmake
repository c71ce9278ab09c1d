# tests/ mirrors the source folders. Each folder below is one binary and one test, so that working on one subsystem
# builds only its own tests; a binary for each test case would spend its time on starting.
enable_testing()
find_package(GTest REQUIRED)
find_package(benchmark REQUIRED)

file(GLOB support_sources CONFIGURE_DEPENDS tests/support/*.cpp)
list(FILTER support_sources EXCLUDE REGEX "/main\\.cpp$")   # benchmarks have a main() of their own
add_level(test_support ${support_sources})
offer_headers(test_support tests/support)
target_link_libraries(test_support PUBLIC aiselkwin_core GTest::gtest GTest::gmock PRIVATE OpenSSL::SSL OpenSSL::Crypto)

# add_tests(<name> <folder> <library>...): everything in tests/<folder>, run in a private home.
function(add_tests name folder)
  file(GLOB sources CONFIGURE_DEPENDS tests/${folder}/*.cpp)
  if(NOT sources)
    return()
  endif()
  add_executable(${name}_test ${sources} tests/support/main.cpp)
  target_link_libraries(${name}_test PRIVATE test_support ${ARGN})
  target_precompile_headers(${name}_test REUSE_FROM precompiled)
  add_test(NAME ${name} COMMAND ${CMAKE_SOURCE_DIR}/tests/support/session.sh $<TARGET_FILE:${name}_test> --gtest_brief=1)
  set_tests_properties(${name} PROPERTIES TIMEOUT 900)
endfunction()

add_test(NAME format COMMAND ${CMAKE_SOURCE_DIR}/cmake/format.sh)

add_tests(base core/base)
add_tests(platform core/platform)
add_tests(core core core_assets)
foreach(module ffmpeg providers chat jobs player media subtitles whisper net vision legacy)
  add_tests(${module} core/${module})
endforeach()
# The player's tests wait for ffmpeg to start, again and again: two halves wait at the same time.
set_tests_properties(player PROPERTIES ENVIRONMENT GTEST_FILTER=-Sync.*)
add_test(NAME player_sync
  COMMAND ${CMAKE_SOURCE_DIR}/tests/support/session.sh $<TARGET_FILE:player_test> --gtest_brief=1 --gtest_filter=Sync.*)
set_tests_properties(player_sync PROPERTIES TIMEOUT 900)
file(GLOB prompt_files CONFIGURE_DEPENDS tests/core/chat/prompts/*.txt)   # what the model is told, word for word
embed_files(chat_test prompts ${prompt_files})
pkg_check_modules(AVUTIL REQUIRED IMPORTED_TARGET libavutil)   # ffmpeg's own reading of what the gate read
add_tests(gate core/gate PkgConfig::AVUTIL)
add_tests(gui app/gui gui gui_assets Qt6::Gui Qt6::Widgets)
# A real window on a virtual display, used by mouse, keyboard and screen reader.
add_executable(gui_window_sample tests/app/gui/window/sample.cpp)
target_link_libraries(gui_window_sample PRIVATE gui)
target_precompile_headers(gui_window_sample REUSE_FROM precompiled)
add_test(NAME gui_window
  COMMAND ${CMAKE_SOURCE_DIR}/tests/support/session.sh ${CMAKE_SOURCE_DIR}/tests/app/gui/window/check.py $<TARGET_FILE:gui_window_sample>)
set_tests_properties(gui_window PROPERTIES TIMEOUT 900)
add_tests(app app app)
add_tests(app_session app/session session)
foreach(module ui shell script)
  add_tests(app_${module} app/${module} app)
endforeach()
add_tests(app_platform app/platform app Qt6::DBus)   # the test plays the desktop

add_test(NAME scenarios COMMAND ${CMAKE_SOURCE_DIR}/tests/support/session.sh
  ${CMAKE_SOURCE_DIR}/tests/app/scenarios.sh $<TARGET_FILE:AiSelkwin>)
set_tests_properties(scenarios PROPERTIES TIMEOUT 900)

file(GLOB bench_sources CONFIGURE_DEPENDS bench/*.cpp)
add_custom_target(benchmarks)
foreach(source IN LISTS bench_sources)
  cmake_path(GET source STEM name)
  add_executable(${name} EXCLUDE_FROM_ALL ${source})
  target_link_libraries(${name} PRIVATE test_support benchmark::benchmark)
  target_precompile_headers(${name} REUSE_FROM precompiled)
  add_dependencies(benchmarks ${name})
endforeach()
target_link_libraries(gui_bench PRIVATE gui)
target_link_libraries(chat_panel_bench PRIVATE app)
target_link_libraries(files_bench PRIVATE app)
