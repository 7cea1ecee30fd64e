// appl.h: the node of the language "BRIVAN", which a job chooses with PJL's ENTER LANGUAGE. It
// prints nothing, but gives the job's data to an application.
//
// The application is the hooks of its node type (STapplicationHooks). Without them the data goes to
// the host's INFwrite().
#pragma once

int installAppl();  // 0, or 1 when memory is lacking
