"""Adds a command to gdb that knows the firmware's kernel:

    gdb -x scripts/gdb.py build/printer/bin/printer
    (gdb) threads

It works in test programs too: docs/architecture.md shows how to run one test.

"threads" lists every kernel thread with its state and who called whom. All of them are contexts of one
host thread, so gdb's own list doesn't know them.
"""
import gdb

gdb.execute("set breakpoint pending on")  # test programs load the firmware as a library


def frames(pointer):
    """Yield the return addresses of a chain of frame pointers."""
    word = gdb.lookup_type("unsigned long")
    while pointer:
        saved = gdb.Value(pointer).cast(word.pointer())
        try:
            caller, address = int(saved[0]), int(saved[1])
        except gdb.MemoryError:
            return
        if not address:
            return
        yield address
        if caller <= pointer:
            return
        pointer = caller


def describe(address):
    """Name the function that holds an address, with its source line."""
    line = gdb.find_pc_line(address - 1)
    block = gdb.block_for_pc(address - 1)
    while block and not block.function:
        block = block.superblock
    name = block.function.name if block else hex(address)
    return f"{name} at {line.symtab.filename}:{line.line}" if line.symtab else name


class Threads(gdb.Command):
    """List the kernel's threads with their backtraces."""

    def __init__(self):
        super().__init__("threads", gdb.COMMAND_STACK)

    def invoke(self, argument, from_tty):
        first = gdb.parse_and_eval("'(anonymous namespace)::created_ring'")
        running = gdb.parse_and_eval("'(anonymous namespace)::kernel'")["running"]
        thread = first
        while thread:
            priority, state = int(thread["priority"]), thread["state"]
            print(f'\n"{thread["name"].string()}", priority {priority}, {state}')
            if thread == running:
                print("  runs: see gdb's own backtrace")
            else:
                context = thread["core"]["context"]["_M_payload"]["_M_payload"]["_M_value"]
                for address in frames(int(context["frame_"])):
                    print(f"  {describe(address)}")
            thread = thread["created_next"]
            if thread == first:
                break


Threads()
