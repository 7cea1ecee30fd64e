# Shared by usb-host and wifi-host: a real Linux without root or KVM, in QEMU. Its packages are
# unpacked, not installed: a kernel must not land in this machine's /boot.
#
# The caller sets
#     cache      the folder that keeps what is prepared for the next time
#     modules    what the guest's kernel loads, in this order, with what they need
#     packages   beside kernel and busybox
# and defines copy_tools ALL ROOT, which copies from the unpacked packages what the guest needs.
command -v qemu-system-x86_64 >/dev/null ||
    { echo "apt-get install --no-install-recommends qemu-system-x86" >&2; exit 2; }
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT

depends() { LC_ALL=C apt-cache depends "$1" | sed -n 's/^  Depends: //p'; }

guest_prepare() {
    local lock
    mkdir -p "$cache"
    exec {lock}<"$cache"
    flock "$lock"  # others wait, and find it done
    [[ -e $cache/base.cpio ]] || guest_make
    exec {lock}<&-
}

guest_make() {
    local kernel version all root=$work/root module
    version=$(depends linux-image-amd64 | sed -n 's/^linux-image-//p')
    # From Debian 14 on, the kernel's files are in packages that its own depends on.
    all=$("$(dirname "${BASH_SOURCE[0]}")/unpack" "linux-image-$version" \
        $(depends "linux-image-$version" | grep -F -- "-$version") busybox-static $packages)
    kernel=$all/boot/vmlinuz-$version
    [[ -e $kernel ]] || kernel=$all/lib/modules/$version/vmlinuz
    mkdir -p "$root"/{bin,dev,proc,sys,tmp,usr,share,etc,var/lib,run,tools,modules}
    ln -s usr/lib "$root/lib" && ln -s usr/lib64 "$root/lib64" && ln -s ../run "$root/var/run"
    cp "$all/bin/busybox" "$root/bin/"
    copy_tools "$all" "$root"
    needs() {
        local name=${1//[-_]/[-_]}.ko packed file other
        ! grep -q "/$name$" "$all/lib/modules/$version/modules.builtin" || return 0
        packed=$(find "$all/lib/modules/$version" -name "$name" -o -name "$name.xz")
        [[ -n $packed ]] || return 0  # newer kernels have some of them in their libraries
        file=$root/modules/$(basename "$packed" .xz)
        [[ -e $file ]] && return
        xz -dcf "$packed" >"$file"  # which copies what isn't packed
        for other in $(tr '\0' '\n' <"$file" | sed -n 's/^depends=//p' | tr , ' '); do needs "$other"; done
        echo "${file##*/}" >>"$root/modules/order"
    }
    for module in $modules; do needs "$module"; done
    cp "$kernel" "$cache/kernel.$$" && mv "$cache/kernel.$$" "$cache/kernel"
    cp "$root/bin/busybox" "$cache/busybox.$$" && mv "$cache/busybox.$$" "$cache/busybox"
    guest_pack "$root" >"$cache/base.$$"
    mv "$cache/base.$$" "$cache/base.cpio"
    rm -rf "$all"  # 400 MB of modules
}

guest_pack() {
    (cd "$1" && find . | "$cache/busybox" cpio -o -H newc 2>/dev/null)
}

# guest_run FOLDER PARAMETERS [QEMU OPTION...] : the folder's files lie in the guest's /, and its
# `init` runs there. It finds the kernel parameters as variables. This machine is 192.168.251.2.
# What the guest prints is shown, and kept in $work/log.
guest_run() {
    chmod +x "$1/init"
    (cat "$cache/base.cpio"; guest_pack "$1") >"$work/initrd"
    timeout "${LIMIT:-300}" qemu-system-x86_64 -accel tcg -m 1024 -nodefaults -display none -serial stdio \
        -no-reboot -kernel "$cache/kernel" -initrd "$work/initrd" \
        -append "console=ttyS0 loglevel=1 panic=-1 no_timer_check mitigations=off cryptomgr.notests $2" \
        -netdev user,id=net,net=192.168.251.0/24 -device virtio-net-pci,netdev=net,romfile= \
        -virtfs local,path=/usr,mount_tag=usr,security_model=none,readonly=on "${@:3}" </dev/null |
        sed -u 's/\r//g' | tee "$work/log" || true
}

# What every `init` begins with, up to the network.
guest_start='#!/bin/busybox sh
/bin/busybox --install -s /bin
export PATH=/tools:/bin:/usr/bin:/usr/sbin LD_LIBRARY_PATH=/tools
mount -t proc proc /proc; mount -t sysfs sys /sys; mount -t devtmpfs dev /dev
now() { cut -d" " -f1 /proc/uptime; }
for module in $(cat /modules/order); do insmod "/modules/$module" $(cat "/modules/$module.options" 2>/dev/null); done
mount -t 9p -o trans=virtio,ro,cache=loose,msize=512000 usr /usr
ip link set lo up; ip link set eth0 up; ip addr add 192.168.251.15/24 dev eth0
host=192.168.251.2'
