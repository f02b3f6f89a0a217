# make call   two people talk over servers on this machine; options: make call ARGS="..."
# make test   builds and runs all tests
# make bench  times the libraries beside their peers
# make deps   installs what the others need; they call it themselves

.PHONY: call test bench deps

# The compiler and its tools; then what the libraries link; then what judges them in tests and benchmarks.
PACKAGES := clang libclang-rt-dev llvm cmake ninja-build pkg-config \
  libevent-dev libssl-dev libcjson-dev libthrift-dev thrift-compiler zlib1g-dev libboost-dev \
  libopus-dev libfdk-aac-dev libspeex-dev libyuv-dev libavcodec-dev libavformat-dev libavutil-dev \
  libgtest-dev libgmock-dev libbenchmark-dev libspeexdsp-dev libfftw3-dev openssl python3

SUDO := $(if $(filter 0,$(shell id -u)),,sudo)
APT := $(SUDO) env DEBIAN_FRONTEND=noninteractive apt-get
SOURCES := /etc/apt/sources.list.d

call: deps
	cmake --preset release
	cmake --build --preset release --target voice_call
	build/release/examples/voice_call/voice_call $(ARGS)

# The thread sanitizer takes only what runs on several threads; the other sanitizers take everything.
test: deps
	cmake --preset tsan
	cmake --build --preset tsan --target threaded_tests
	ctest --preset tsan -j$$(nproc)
	cmake --preset asan
	cmake --build --preset asan
	ctest --preset asan -j$$(nproc)

bench: deps
	cmake --preset release
	cmake --build --preset release --target benchmarks
	for program in build/release/benchmarks/*_benchmark; do echo "== $$(basename $$program)"; $$program $(ARGS) || exit 1; done

# libfdk-aac stands in Debian's component non-free: the machine's own package source serves it too.
deps:
	@if dpkg-query -W -f='$${db:Status-Status}\n' $(PACKAGES) 2>&1 | grep -qv '^installed$$'; then set -e; \
	  if [ -f $(SOURCES)/debian.sources ]; then \
	    sed 's/^Components:.*/Components: non-free/' $(SOURCES)/debian.sources \
	      | $(SUDO) tee $(SOURCES)/debian-non-free.sources >/dev/null; \
	  else \
	    sed -n 's/^\(deb .*\) main.*/\1 non-free/p' /etc/apt/sources.list \
	      | $(SUDO) tee $(SOURCES)/debian-non-free.list >/dev/null; \
	  fi; \
	  $(APT) update -q; $(APT) install -y --no-install-recommends $(PACKAGES); \
	fi
