# The two commands of a new user, `make run` and `make test`, and a few more, in front of CMake and Ninja.
# SANITIZE=1 builds and tests with the address and undefined-behaviour sanitizers, in a folder of its own.
# JOBS=n limits the compilers that run at once.

PREFIX   ?= /opt/tanqor
BUILD    := $(if $(SANITIZE),build-san,build)
ROOT     := $(if $(filter-out 0,$(shell id -u)),sudo)
APT      := $(ROOT) env DEBIAN_FRONTEND=noninteractive apt-get -q -y -o DPkg::Lock::Timeout=600

.PHONY: build run test bench install packages packages-test clean
.NOTPARALLEL:  # the work is Ninja's; of two installations at once, one would fail

build: $(BUILD)/build.ninja
	@ninja -C $(BUILD) $(if $(JOBS),-j$(JOBS))

run: build
	@$(BUILD)/bin/tq

test: packages-test build
	@tests/run --tq $(BUILD)/bin/tq

bench: packages-test build
	@bench/run $(BUILD)/bin/tq

install: build
	@rm -f $(BUILD)/install_manifest.txt  # another user may have left it
	@umask 022; cmake --install $(BUILD) --prefix "$(PREFIX)"

clean:
	rm -rf build build-san

# Only what the machine lacks is installed, so that nothing here needs a network once everything is there. What is new
# may add to the build.
packages: packages.txt
packages-test: packages.txt packages-test.txt
packages packages-test:
	@missing=$$(dpkg-query -W -f='$${db:Status-Status} $${Package}\n' $$(cat $^) 2>/dev/null \
	  | sed -n 's/^installed //p' | cat $^ - | sort | uniq -u); \
	if [ -z "$$missing" ]; then exit; fi; \
	if [ -n "$(ROOT)" ] && ! command -v sudo >/dev/null; then \
	  echo "These packages are missing, and there is no sudo to install them:" $$missing; exit 1; fi; \
	$(APT) update && $(APT) install --no-install-recommends $$missing </dev/null && rm -f build*/build.ninja

$(BUILD)/build.ninja: | packages
	@cmake -S . -B $(BUILD) -G Ninja -DSANITIZE=$(if $(SANITIZE),ON,OFF)
