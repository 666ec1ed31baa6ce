#!/usr/bin/python3
"""Makes the fonts of this folder from those of the packages fonts-inter, fonts-jetbrains-mono and
fonts-material-design-icons-iconfont (needs python3-fonttools).

The text fonts lose their contextual forms, which would draw ">=" and "->" as one sign: a name or a
statement must look like what is stored and sent. Their families get names of their own, so that an
installed font of the same name never takes their place.
"""
import os

from fontTools import subset
from fontTools.ttLib import TTFont

FOLDER = os.path.dirname(os.path.abspath(__file__))
SOURCES = "/usr/share/fonts"
TEXT_FONTS = [
    ("opentype/inter/Inter-%s.otf", "Korvel Inter", ["Regular", "Medium", "SemiBold", "Bold"]),
    ("truetype/jetbrains-mono/JetBrainsMono-%s.ttf", "Korvel JetBrains Mono", ["Regular", "Bold"]),
]
ICON_FONT = "truetype/material-design-icons-iconfont/MaterialIcons-Regular.ttf"


def rename(font, family, weight):
    values = {1: family, 2: weight, 4: f"{family} {weight}", 16: family, 17: weight,
              6: f"{family} {weight}".replace(" ", "")}
    for record in list(font["name"].names):
        if record.nameID in values:
            font["name"].setName(values[record.nameID], record.nameID, record.platformID,
                                 record.platEncID, record.langID)


def prepare(path, family, weight):
    font = TTFont(path)
    options = subset.Options(layout_features=["ccmp", "locl", "kern", "mark", "mkmk"],
                             name_IDs=["*"], name_languages=["*"], notdef_outline=True,
                             hinting=True, glyph_names=False)
    subsetter = subset.Subsetter(options)
    subsetter.populate(unicodes=font.getBestCmap())
    subsetter.subset(font)
    rename(font, family, weight)
    font.save(os.path.join(FOLDER, os.path.basename(path)))


for pattern, family, weights in TEXT_FONTS:
    for weight in weights:
        prepare(os.path.join(SOURCES, pattern % weight), family, weight)
icons = TTFont(os.path.join(SOURCES, ICON_FONT))
rename(icons, "Korvel Icons", "Regular")
icons.save(os.path.join(FOLDER, os.path.basename(ICON_FONT)))
