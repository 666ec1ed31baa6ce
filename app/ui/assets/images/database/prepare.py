#!/usr/bin/python3
"""Draws the pictures of this folder: two letters for each kind of profile (needs python3-fonttools
and librsvg2-bin).

Those named "_dark" have colours for dark themes; a light theme draws them in the badge's own.
"""
import os
import subprocess

from fontTools.pens.boundsPen import BoundsPen
from fontTools.pens.svgPathPen import SVGPathPen
from fontTools.pens.transformPen import TransformPen
from fontTools.ttLib import TTFont

FOLDER = os.path.dirname(os.path.abspath(__file__))
FONT = os.path.join(FOLDER, "../../../fonts/Inter-Bold.otf")
PICTURES = {
    "postgresql_dark.svg": ("Pg", "#8ab0f5"),
    "mysql_dark.svg": ("My", "#5cc8dc"),
    "mariadb_dark.svg": ("Ma", "#f0956a"),
    "sqlite.svg": ("Sq", "#2399bd"),
    "microsoft-sql-server_dark.svg": ("Ms", "#ff8a80"),
    "oracle_dark.svg": ("Or", "#ff7d73"),
    "cockroachdb_dark.svg": ("Cr", "#6fd694"),
    "yugabytedb-logo.svg": ("Yb", "#f0622f"),
    "amazon-redshift.png": ("Rs", "#9a6bff"),
    "amazon-aurora.svg": ("Au", "#c87400"),
    "s3.svg": ("S3", "#e05243"),
    "sftp-icon.svg": ("Sf", "#0a9bdc"),
}
SIZE = 24
CAPITAL_HEIGHT = 13


def letters(font, text):
    """The outline of a text, centred in the picture."""
    glyphs = font.getGlyphSet()
    scale = CAPITAL_HEIGHT / font["OS/2"].sCapHeight

    def draw(pen, x, y):
        for name in (font.getBestCmap()[ord(letter)] for letter in text):
            glyphs[name].draw(TransformPen(pen, (scale, 0, 0, -scale, x, y)))
            x += glyphs[name].width * scale

    bounds = BoundsPen(glyphs)
    draw(bounds, 0, 0)
    left, _, right, _ = bounds.bounds
    path = SVGPathPen(glyphs, ntos=lambda number: f"{number:.2f}".rstrip("0").rstrip("."))
    draw(path, (SIZE - left - right) / 2, (SIZE + CAPITAL_HEIGHT) / 2)
    return path.getCommands()


font = TTFont(FONT)
for name, (text, color) in PICTURES.items():
    path = os.path.join(FOLDER, os.path.splitext(name)[0] + ".svg")
    with open(path, "w") as file:
        file.write(f'<svg xmlns="http://www.w3.org/2000/svg" width="{SIZE}" height="{SIZE}" '
                   f'viewBox="0 0 {SIZE} {SIZE}">\n'
                   f'  <path fill="{color}" d="{letters(font, text)}"/>\n</svg>\n')
    if name.endswith(".png"):
        subprocess.run(["rsvg-convert", "--zoom=8", "--output", os.path.join(FOLDER, name), path],
                       check=True)
        os.remove(path)
