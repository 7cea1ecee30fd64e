#!/usr/bin/env bash
# raster_seeds.sh pcl5|pclxl FOLDER: writes small jobs with images for that language's fuzzer.
set -euo pipefail
mkdir -p "$2"
cd "$2"

# A gray image, a colour image and a mask; then the same turned and through a clip.
convert() {
    gs -q -dSAFER -dBATCH -dNOPAUSE -g600x600 -r600 "$@" -sOutputFile=- -c '
        /data 48 string def 0 1 47 { data exch dup dup mul 255 and put } for
        /images { gsave 12 12 scale 16 9 8 [16 0 0 9 0 0] {data} image
                  1 0 translate 16 9 8 [16 0 0 9 0 0] {data} false 3 colorimage
                  1 0 translate 0.4 setgray 16 9 true [16 0 0 9 0 0] {data} imagemask grestore } def
        20 20 translate images 90 rotate 0 0 30 8 rectclip images showpage'
}

without_pjl() {
    LC_ALL=C sed -n '/HP-PCL XL/,$p'
}

pclxl() {
    for device in pxlmono pxlcolor; do
        for mode in 1 2 3; do
            convert -sDEVICE=$device -dCompressMode=$mode | without_pjl >$device-$mode
        done
    done
    pgmramp -diagonal 21 7 | pnmtopclxl -quiet -format=a5 -dpi=75 | without_pjl >netpbm-gray
    pbmmake -gray 21 7 | pnmtopclxl -quiet -format=a5 -dpi=600 | without_pjl >netpbm-bits
}

pcl5() {
    convert -sDEVICE=ljet4 -r100 -g100x100 >ljet4
    convert -sDEVICE=pcl3 -sSubdevice=unspec -dCompressionMethod=9 -r75 -g620x877 >pcl3
    ppmmake rgb:20/80/f0 9 5 | ppmtolj -delta >ppmtolj
    ppmmake rgb:20/80/f0 9 5 | ppmtolj -float >ppmtolj-float

    # What no producer here sends.
    rows='\e*b2v\x81\x422v\x18\x332W\x55\xf0\e*b3m1s2v\x00\xaa0W\e*b2y16x1m2W\x03\x66\e*rC'
    printf "\e*r-3U\e*r16s9t1A$rows\e*r3U\e&l1O\e*r0A$rows" >planes
    printf "\e*v6W\x00\x02\x01\x01\x01\x01\e*v1n1O\e*l90O\e*r16s4T\e*t300h200V\e*r3A$rows" >scaled
    printf "\e*v6W\x01\x01\x04\x08\x08\x08\e*v9a99b200c5i5S\e*p0P\e&p3i6c3S\e&a90P\e*r2s2t2A$rows\e*p1P" \
        >palettes
    printf '\e*t600R\e*b5m17W\x00\x00\x01\xc0\x05\x00\x09\x03\x00\x02\x01\x80\x04\x00\x02\x01\x00' \
        >adaptive
    printf "\e*m10W\x00\x01\x00\x02\x00\x02\x01\x40\x80\xc0\e*o4W\x09\x00\x03\x02\e*t3J\e*c2g3P$rows" \
        >dither
    printf "\e&f1y0X\e*v6W\x02\x03\x08\x08\x08\x08\e*r1A$rows\e&f1x3x4X\e*b1W\xff\f" >macro
}

"$1"
