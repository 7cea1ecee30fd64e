// sniffer.h: the node that finds out which language a job is in.
//
// It reads the first bytes, asks every language for its opinion, requests a job for the winner and
// puts the bytes back.
#pragma once

int installsniffer();
