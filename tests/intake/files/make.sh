#!/bin/sh
# Made the other files of this folder from table.csv, once; form.pdf and blanks.pdf are written by hand. The tests need
# no such program.
# On Debian: libreoffice-writer, libreoffice-calc, poppler-utils, imagemagick, img2pdf.
set -e
cd "$(dirname "$0")"
work=$(mktemp -d)
trap 'rm -r "$work"' EXIT
office() { soffice "-env:UserInstallation=file://$work/profile" --headless "$@"; }

{
  echo '<html><body style="font-family: sans-serif"><h2>Request for office supplies</h2>'
  echo '<table border="1" cellspacing="0" cellpadding="6" width="100%">'
  sed 's|,|</td><td>|g; s|.*|<tr><td>&</td></tr>|; 1s|<td>|<td bgcolor="#dddddd">|g' table.csv
  echo '</table></body></html>'
} >"$work/table.html"
for format in doc 'docx:MS Word 2007 XML' pdf; do
  office --infilter='HTML (StarWriter)' --convert-to "$format" "$work/table.html"
done
for format in xls xlsx; do office --convert-to $format table.csv; done

pdftoppm -r 200 -gray -H 800 -singlefile table.pdf "$work/page"
convert "$work/page.pgm" -rotate 0.6 -blur 0x0.7 -seed 1 -attenuate 0.3 +noise Gaussian -density 200 -quality 50 scan.jpg
img2pdf --imgsize 200dpi scan.jpg -o scan.pdf
convert scan.jpg -threshold 80% -compress Group4 "$work/fax.tiff"
img2pdf --imgsize 200dpi "$work/fax.tiff" -o fax.pdf
# Lighter, so that the rules fall apart into dots.
convert "$work/page.pgm" -rotate 0.6 -blur 0x0.7 -seed 1 -attenuate 0.3 +noise Gaussian -threshold 60% -compress Group4 "$work/dotted.tiff"
img2pdf --imgsize 200dpi "$work/dotted.tiff" -o dotted.pdf

# A column as narrow as its numbers, and a second page that is too large to be read.
{
  echo '<html><body style="font-family: sans-serif"><h2>Request for office supplies</h2>'
  echo '<table border="1" cellspacing="0" cellpadding="2" width="650">'
  echo '<col width="38"><col width="330"><col width="80"><col width="90"><col width="110">'
  awk '{ print (NR == 1 ? "No" : NR - 1) "," $0 }' table.csv | sed 's|,|</td><td>|g; s|.*|<tr><td>&</td></tr>|'
  echo '</table></body></html>'
} >"$work/narrow.html"
office --infilter='HTML (StarWriter)' --convert-to pdf --outdir "$work" "$work/narrow.html"
pdftoppm -r 200 -gray -H 800 -singlefile "$work/narrow.pdf" "$work/narrow"
convert "$work/narrow.pgm" -threshold 70% -compress Group4 "$work/narrow.tiff"
convert -size 3400x4700 xc:white -compress Group4 "$work/large.tiff"
img2pdf --imgsize 200dpi "$work/narrow.tiff" "$work/large.tiff" -o narrow.pdf
img2pdf --imgsize 400dpi "$work/large.tiff" -o large.pdf

# The engine sees "~~" between these two headings.
convert -size 1000x150 xc:white -font Liberation-Sans -pointsize 28 \
  -annotate +40+50 Quantity -annotate +195+50 Unit -annotate +500+50 Item \
  -annotate +40+100 35 -annotate +195+100 packet -annotate +500+100 'Envelopes C4 brown' -threshold 60% gap.png
