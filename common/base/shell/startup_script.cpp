// startup_script.cpp: the shell's own procedures, in Tcl. Beware: "list" isn't Tcl's here, but
// lists commands, and "puts" prints through the context. A line that begins with "#HELP " is a
// procedure's help text. Names that begin with "_" are internal.
#include "common/base/shell/startup_script.h"

const char cmd_startup_script[] = R"tcl(

proc _bt_fmt {level} {
    set call [info level $level]
    if {[lindex $call 0] in {unknown ::unknown}} {
        set call [lrange $call 1 end]
    }
    return "\[$call\]"
}

proc backtrace {} {
    #HELP Tell which procedures called each other to come here
    set text ""
    for {set l [expr {[info level] - 1}]} {$l > 0} {incr l -1} {
        append text "$l: [_bt_fmt $l] called by "
        if {$l > 1} {
            append text "[_bt_fmt [expr {$l - 1}]]\n"
        } else {
            append text "<<top level>>"
        }
    }
    return $text
}

proc unknown {args} {
    #HELP Refuse a command that doesn't exist
    error "Invalid Command \"$args\"\n[backtrace]\n"
}

proc _procshow {procname {indent ""} {showhidden 1}} {
    set args {}
    foreach arg [info args $procname] {
        if {[info default $procname $arg default]} {
            set arg "{$arg \"$default\"}"
        }
        set args [concat $args $arg]
    }
    puts $indent "proc $procname { $args } {"
    foreach line [split [string trim [info body $procname] "\n"] "\n"] {
        if {$showhidden || ![regexp {^[ \t]*#HELP } $line]} {
            puts $indent $line
        }
    }
    puts $indent "}"
}

proc _usage {procname} {
    set parts {}
    foreach arg [info args $procname] {
        if {![info default $procname $arg default]} {
            lappend parts "<$arg>"
        } elseif {$default eq ""} {
            lappend parts "\[<$arg>\]"
        } else {
            lappend parts "\[<$arg> = $default\]"
        }
    }
    return [join $parts " "]
}

proc _prochelpstr {procname} {
    if {[info procs $procname] eq ""} {
        error "I don't think $procname is a procedure"
    }
    set texts {}
    foreach line [split [info body $procname] "\n"] {
        if {[regexp {^[ \t]*#HELP (.*)} $line whole text]} {
            lappend texts $text
        }
    }
    return $texts
}

proc _prochelp {procname {verbose 0} {cols 80}} {
    set texts [_prochelpstr $procname]
    puts "$procname [_usage $procname] -- [lindex $texts 0]"
    if {$verbose > 0} {
        flowtext $cols "  " [join $texts " "]
    }
    if {$verbose == 2} {
        _procshow $procname "  :  " 0
    }
}

proc prochelp {{srch ""} {verbose 0} {cols 80}} {
    #HELP Describe the procedures whose names match a regular expression
    set srch [string tolower $srch]
    foreach procname [lsort [info procs]] {
        if {![string match "_*" $procname] && [regexp -nocase -- $srch $procname]} {
            _prochelp $procname $verbose $cols
        }
    }
}

proc show {_a_Thing_} {
    #HELP Show what a name stands for: a procedure, a command or a global variable
    if {[info procs $_a_Thing_] ne ""} {
        _procshow $_a_Thing_
    } elseif {[info commands $_a_Thing_] ne ""} {
        puts "$_a_Thing_ is a command (try 'help $_a_Thing_')"
    } elseif {[info globals $_a_Thing_] ne ""} {
        upvar #0 $_a_Thing_ _value_
        if {[array exists _value_]} {
            puts "$_a_Thing_ == [array get _value_]"
        } else {
            puts "$_a_Thing_ == $_value_"
        }
    } else {
        puts "I don't know what $_a_Thing_ is"
    }
}

proc grep {srch stuff} {
    #HELP Keep the lines of a text that match a regular expression
    set found ""
    foreach line [split $stuff "\n"] {
        if {![string match "_*" $line] && [regexp -- $srch $line]} {
            append found "$line\n"
        }
    }
    return $found
}

)tcl";
