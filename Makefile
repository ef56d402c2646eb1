# make run   build Zuno (installing what is missing) and start it
# make test  build it and run every test
# make scenarios  the program tests itself: every scenario, one after the other (make test runs the steady ones)
# make show MINUTES=120  operators run a long show while things break; 600 minutes when none are given
# make debug the build with address and undefined-behaviour sanitizers, in build/debug
# make fuzz  five minutes of damaged files for the readers, under the same sanitizers
JOBS := $(shell nproc)
# The program brings its helper; tests and benchmarks are built for those who run them.
TARGETS := zuno
TESTS := all test_main
export CCACHE_SLOPPINESS := pch_defines,time_macros
# Without it, every file that is compiled has the precompiled header of 100 MB read and summed up anew.
export CCACHE_INODECACHE := true

.PHONY: build run test scenarios show debug fuzz clean
build:
	@mkdir -p build
	@tools/install-packages
	@cmake -G Ninja -S . -B build/release -DCMAKE_BUILD_TYPE=Release -DZUNO_SOURCE_LINES=ON $(CMAKE_FLAGS) >build/cmake.log 2>&1 || { cat build/cmake.log; exit 1; }
	@cmake --build build/release -j $(JOBS) --target $(TARGETS)

run: build
	build/release/zuno

test:
	@tools/install-packages test
	@$(MAKE) --no-print-directory build TARGETS="$(TESTS)"
	ctest --test-dir build/release --output-on-failure -j $(JOBS)

scenarios:
	@tools/install-packages test
	@$(MAKE) --no-print-directory build TARGETS="$(TESTS)"
	node tests/scenarios/run.mjs $(SCENARIOS) || [ $$? = 77 ]

show:
	@tools/install-packages test
	@$(MAKE) --no-print-directory build TARGETS="zuno standin_ndi test_plugins"
	node tests/show/show.mjs $(or $(MINUTES),600)

debug:
	@tools/install-packages test
	cmake -G Ninja -S . -B build/debug -DCMAKE_BUILD_TYPE=Debug -DZUNO_SANITIZE=ON
	cmake --build build/debug -j $(JOBS)

fuzz: build
	@cmake --build build/release -j $(JOBS) --target fuzz_readers
	@cd build && seq $(JOBS) | xargs -P $(JOBS) -I{} release/tests/fuzz_readers 300 {} $(CURDIR)/tests/model/data/*

clean:
	rm -rf build
