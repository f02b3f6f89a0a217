# make call   two people talk over servers on this machine; options: make call ARGS="..."
# make test   builds and runs all tests
# make servers  runs a directory and a relay on loopback, where a default build looks for them, until Ctrl-C
# make install  installs the library: make install PREFIX=/opt/rtcsdk
# make bench  times the libraries beside their peers
# make fuzz   lets every fuzzer search at random: make fuzz SECONDS=600, or one alone with FUZZERS=flv_fuzzer
# make soak   calls in which everything keeps failing, for ten minutes, and 20 stories of people who change their
#             minds: make soak SEED=7 LENGTH=120
# make tables  makes the codecs' tables again and compares them with the committed ones
# make deps   installs what the others need; they call it themselves

.PHONY: call servers install test bench fuzz soak tables deps packages

# The compiler and its tools; then what the libraries link; then what judges them in tests and benchmarks.
PACKAGES := clang libclang-rt-dev llvm lld cmake ninja-build pkg-config ccache nasm dpkg-dev \
  libevent-dev libssl-dev libcjson-dev libthrift-dev thrift-compiler zlib1g-dev libboost-dev \
  libopus-dev libfdk-aac-dev libspeex-dev libyuv-dev libavcodec-dev libavformat-dev libavutil-dev \
  libspeexdsp-dev libgnustep-base-dev libblocksruntime-dev libegl-dev libgl1-mesa-dri libpng-dev \
  libgtest-dev libgmock-dev libbenchmark-dev libfftw3-dev libisal-dev libcodec2-dev libgsm1-dev openssl python3

# What only the codecs' tables need: the tools and the recorded speech.
TABLE_PACKAGES := python3-numpy ffmpeg clang-format klettres-data \
  $(foreach language,en fr it ru,asterisk-core-sounds-$(language)-g722)

SUDO := $(if $(filter 0,$(shell id -u)),,sudo)
# A new machine may be updating itself, which may take ten minutes. apt-get waits for dpkg's lock, but not for that of
# the package lists.
APT := $(SUDO) env DEBIAN_FRONTEND=noninteractive apt-get -o DPkg::Lock::Timeout=600
UPDATE := for try in $$(seq 120); do $(APT) update -q 2>&1 | sed '/lists.lock/q1' && break; sleep 5; done
SOURCES := /etc/apt/sources.list.d
BENCH_TABLE := build/release/benchmarks/table.txt
PREFIX := /usr/local
SECONDS := 60
FUZZERS := *_fuzzer

call: deps
	cmake --preset release
	cmake --build --preset release --target call
	build/release/examples/call/call $(ARGS)

servers: deps
	cmake --preset release
	cmake --build --preset release --target servers
	build/release/testing/local_servers/servers

# The path is not in quotes, so that the shell still expands a ~ in it.
install: deps
	cmake --preset release
	cmake --build --preset release --target rtcsdk
	cmake --install build/release --prefix $(subst $() ,\ ,$(PREFIX))

# The thread sanitizer takes only what runs on several threads; the other sanitizers take everything. Some kernels
# spread addresses too far for the former. `setarch -R` prevents that, but not in a container: a small program tells.
NEAR = $(shell setarch -R true 2>/dev/null && echo setarch -R)
PROBE := build/thread_sanitizer_runs

test: deps
	@echo 'int main() {}' | clang -fsanitize=thread -x c -o $(PROBE) -
	@for i in $$(seq 10); do $(NEAR) $(PROBE) || exec rm $(PROBE); done 2>/dev/null
	@if [ -e $(PROBE) ]; then set -ex; \
	  cmake --preset tsan; \
	  cmake --build --preset tsan --target threaded_tests; \
	  $(NEAR) ctest --preset tsan -j$$(nproc); \
	fi
	cmake --preset asan
	cmake --build --preset asan
	ctest --preset asan -j$$(nproc)
	@[ -e $(PROBE) ] || echo "The thread sanitizer was left out, since it can't run in this container." \
	  "It can after \`sysctl vm.mmap_rnd_bits=28\` on the host."

bench: deps
	cmake --preset release
	cmake --build --preset release --target benchmarks
	rm -f $(BENCH_TABLE)
	for program in build/release/benchmarks/*_benchmark; do \
	  echo "== $$(basename $$program)"; RTC_BENCH_TABLE=$(BENCH_TABLE) $$program $(ARGS) || exit 1; done
	@echo; cat $(BENCH_TABLE)

# An input that shows a fault is left in build/asan/fuzzers; the fuzzer takes its path to run it again.
fuzz: deps
	cmake --preset asan
	cmake --build --preset asan --target fuzzers
	cd build/asan/fuzzers && ls $(FUZZERS) | xargs -P $$(nproc) -I {} env ./{} -max_total_time=$(SECONDS) \
	  -timeout=10 -rss_limit_mb=4096 -verbosity=0 -print_funcs=0 -close_fd_mask=3 -artifact_prefix={}-

# LENGTH is in seconds, and of the calls. Without a SEED it takes one, and prints it.
soak: deps
	cmake --preset release
	cmake --build --preset release --target soak --target stories
	build/release/testing/soak/soak $(if $(SEED),--seed $(SEED)) $(if $(LENGTH),--seconds $(LENGTH)) $(ARGS)
	build/release/testing/soak/stories/stories $(if $(SEED),$(SEED) $$(($(SEED) + 19))) --at-once 3

# numpy belongs to Debian's own interpreter. Options: mediacore/src/codecs/training/README.md.
tables: deps
	@if dpkg-query -W -f='$${db:Status-Status}\n' $(TABLE_PACKAGES) 2>&1 | grep -qv '^installed$$'; then \
	  $(UPDATE); $(APT) install -y --no-install-recommends $(TABLE_PACKAGES); \
	fi
	/usr/bin/python3 mediacore/src/codecs/training/make_tables.py $(ARGS)

deps: packages build/sources

# libfdk-aac stands in Debian's component non-free: the machine's own package source serves it too.
packages:
	@if dpkg-query -W -f='$${db:Status-Status}\n' $(PACKAGES) 2>&1 | grep -qv '^installed$$'; then set -e; \
	  if [ -f $(SOURCES)/debian.sources ]; then \
	    sed 's/^Components:.*/Components: non-free/' $(SOURCES)/debian.sources \
	      | $(SUDO) tee $(SOURCES)/debian-non-free.sources >/dev/null; \
	  else \
	    sed -n 's/^\(deb .*\) main.*/\1 non-free/p' /etc/apt/sources.list \
	      | $(SUDO) tee $(SOURCES)/debian-non-free.list >/dev/null; \
	  fi; \
	  $(UPDATE); $(APT) install -y --no-install-recommends $(PACKAGES); \
	fi

# x264 and libvpx are built from Debian's source packages, with the patches of third_party/; the footage of
# the tests comes out of a package too. All are Debian 12's, which the package source of a later machine has as well.
# This needs no root and leaves the machine's package lists alone.
FETCH := apt-get -q -o Dir::Etc::SourceList=/dev/null -o Dir::Etc::SourceParts="$$PWD/apt/parts" \
  -o Dir::State::lists="$$PWD/apt/lists" -o Dir::Cache="$$PWD/apt" -o Dir::State::status=/dev/null \
  -o APT::Default-Release=

build/sources: | packages
	rm -rf $@.new && mkdir -p $@.new/apt/parts $@.new/apt/lists/partial
	. /etc/os-release; suite=" (oldstable|stable|testing|unstable|sid|$$VERSION_CODENAME)(-updates|-security)?[^ ]*"; \
	if [ -f $(SOURCES)/debian.sources ]; then \
	  sed -E "s/^Types:.*/Types: deb deb-src/; /^Suites:/s/$$suite/ bookworm\2/g" $(SOURCES)/debian.sources \
	    > $@.new/apt/parts/src.sources; \
	else \
	  sed -nE "s/^deb (.*)$$suite (.*)/deb \1 bookworm\3 \4\ndeb-src \1 bookworm\3 \4/p" /etc/apt/sources.list \
	    > $@.new/apt/parts/src.list; \
	fi
	cd $@.new && $(FETCH) update && $(FETCH) source x264 libvpx
	cd $@.new && $(FETCH) download python3-imageio && dpkg-deb -x python3-imageio_*.deb footage
	rm -rf $@.new/apt && mv $@.new $@
