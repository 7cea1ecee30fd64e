// plotting.h: PCL 5's side of HP-GL/2: the picture frame, and the switch between the languages.
#pragma once

// Around each job. False without memory.
bool HPBeginGL2();
void HPEndGL2();

// Who runs PCL 5, for the trace of the switches between the languages.
void HPsetCaller(const char *name);

// Interprets HP-GL/2 until it hands back. With `atCursor` its pen starts at PCL's cursor.
void HPRunGL2(bool atCursor);

// HP-GL/2 learns of these when it is entered next.
void HPResetGL2();
void HPDefaultPictureFrame();       // the frame is the text area of a new logical page
void HPMarkPictureFrameDefaults();  // the plot has the size of the frame
void HPMarkOffsetsChanged();        // the registration has changed

// Around a macro call or an overlay, `depth` below HP_SAVED_ENVIRONMENTS.
void HPSaveGL2(int depth);
void HPRestoreGL2(int depth);

void HPStartGL2Definition();  // a macro definition begins
