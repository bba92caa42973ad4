"""The stage's pictures, as SVG. Texture coordinates count from the lower left corner."""
import math
from typing import NamedTuple

from paints import (AMBER, BACKGROUND, BLACK, BLUE, EBONY_SHEEN, HIGHLIGHT_FILL, IVORY, PLATE, RED, RIM, STEEL, UNLIT,
                    WELL, WHITE)


class Picture(NamedTuple):
    width: int  # in pixels, as the renderer asks for it
    height: int
    elements: str
    view: str = ''  # the SVG view box, where it is not the pixels

    def svg(self):
        view = self.view or f'0 0 {self.width} {self.height}'
        return (f'<svg xmlns="http://www.w3.org/2000/svg" width="{self.width}" height="{self.height}" '
                f'viewBox="{view}" preserveAspectRatio="none">{self.elements}</svg>')


def _gradient(kind, place, *stops):
    """The gradient "shade", of (offset, paint, opacity)."""
    colours = ''.join(f'<stop offset="{offset}" stop-color="{paint}" stop-opacity="{opacity}"/>'
                      for offset, paint, opacity in stops)
    return f'<{kind}Gradient id="shade" {place}>{colours}</{kind}Gradient>'


def _rect(x, y, width, height, fill, radius=0):
    return f'<rect x="{x}" y="{y}" width="{width}" height="{height}" rx="{radius}" fill="{fill}"/>'


def _circle(x, y, radius, fill):
    return f'<circle cx="{x}" cy="{y}" r="{radius}" fill="{fill}"/>'


def _stroke(path, width, paint):
    return f'<path d="{path}" fill="none" stroke="{paint}" stroke-width="{width}" stroke-linecap="round"/>'


SHADE = 'url(#shade)'
DOWNWARDS = 'x2="0" y2="1"'


def background():
    top, darkest, bottom = BACKGROUND
    return Picture(16, 512, _gradient('linear', DOWNWARDS, (0, top, 1), (0.65, darkest, 1), (1, bottom, 1))
                   + _rect(0, 0, 16, 512, SHADE))


def close_box():
    return Picture(40, 40, _circle(20, 20, 12, RIM) + _circle(20, 20, 11, PLATE)
                   + _stroke('M16 16l8 8m0-8l-8 8', 2, WHITE.shaded(0.7)))


def _badge(paint):
    """A plus: this control moves nothing yet. That is no fault."""
    return Picture(32, 32, _circle(16, 16, 15, WELL) + _circle(16, 16, 13, paint)
                   + _stroke('M16 10v12M10 16h12', 3.2, WELL))


def badge_unmapped():
    return _badge(STEEL.shaded(1.5))


def badge_unmapped_selected():
    return _badge(BLUE)


def badge_mapping():
    return _badge(RED)


def white_key():
    return Picture(32, 32, _rect(0, 0, 32, 32, IVORY))


def black_key():
    return Picture(256, 256, _rect(0, 0, 256, 256, EBONY_SHEEN))


def patch_highlight():
    """The rim on the left, the fill on the right."""
    return Picture(512, 128, _rect(0, 0, 256, 128, WHITE) + _rect(256, 0, 256, 128, HIGHLIGHT_FILL))


def knob_gloss():
    return Picture(256, 256, _gradient('radial', 'cx=".36" cy=".28" r=".5"', (0, WHITE, 0.1), (1, WHITE, 0))
                   + _rect(0, 0, 256, 256, SHADE))


LAMP_VIEW = '-10 -10 20 20'


def lamp():
    return Picture(1024, 1024, _gradient('linear', DOWNWARDS, (0, WELL, 1), (1, RIM, 1)) + _circle(0, 0, 9.8, SHADE)
                   + _circle(0, 0, 9.2, WELL) + _circle(0, 0, 7, UNLIT), LAMP_VIEW)


def lamp_mask():
    return Picture(1024, 1024, _circle(0, 0, 7, WHITE), LAMP_VIEW)


def lamp_cover():
    """Darkens the lamp towards its lower edge, which makes it a dome."""
    return Picture(1024, 1024, _gradient('radial', 'cx=".42" cy=".36" r=".7"', (0.45, BLACK, 0), (1, BLACK, 0.3))
                   + _circle(0, 0, 7, SHADE), LAMP_VIEW)


# The VU meter's picture is its face of 6 x 3 with a strip below it, which holds the colour of the needle.
VU_STRIP = 0.4
VU_NEEDLE_SWATCH = 0, -1.5 - VU_STRIP / 2


def vu_coordinates(x, y):
    return (x + 3) / 6, (y + 1.5 + VU_STRIP) / (3 + VU_STRIP)


def vu_face():
    def at(position, radius):
        """Where the needle points at a position from 0 to 1."""
        angle = math.radians(90 * position - 45)
        return f'{radius * math.sin(angle) - 0.03:.4f} {2.07 - radius * math.cos(angle):.4f}'

    red_from = 16
    ticks = ''.join(_stroke(f'M{at(i / 20, 2.8)}L{at(i / 20, 3 if i % 4 else 3.16)}', 0.03 if i % 4 else 0.045,
                            RED if i >= red_from else WHITE.shaded(0.55 if i % 4 else 0.9)) for i in range(21))
    scale = (_stroke(f'M{at(0, 2.66)}A2.66 2.66 0 0 1 {at(red_from / 20, 2.66)}', 0.07, UNLIT)
             + _stroke(f'M{at(red_from / 20, 2.66)}A2.66 2.66 0 0 1 {at(1, 2.66)}', 0.07, RED))
    x, y = VU_NEEDLE_SWATCH
    return Picture(1024, 512, _rect(-3, -1.5, 6, 3 + VU_STRIP, RIM) + _rect(-2.97, -1.47, 5.94, 2.94, WELL, 0.21)
                   + scale + ticks + _rect(x - 0.05, -y - 0.05, 0.1, 0.1, AMBER), f'-3 -1.5 6 {3 + VU_STRIP}')


def looper():
    """From the left: the play line, the marks above and below it (2.5 to 82.5 %), and the corners (from 85 %)."""
    return Picture(256, 128, _rect(0, 0, 256, 128, BLACK) + _rect(0, 0, 3, 128, WHITE)
                   + f'<path d="M81 0h56L109 64l28 64H81l28-64z" fill="{WHITE}"/>' + _rect(216, 0, 40, 128, RIM))


def looper_gradient():
    """The shade around the play line (up to 80 %), and that at the tape's ends (from 90 %)."""
    shades = (0, 0), (0.4, 0.35), (0.8, 0), (0.9, 0), (1, 0.8)
    return Picture(256, 8, _gradient('linear', '', *((offset, BLACK, opacity) for offset, opacity in shades))
                   + _rect(0, 0, 256, 8, SHADE) + _rect(98.4, 0, 8, 8, WHITE))


PLATE_SIZE, PLATE_MARGIN = 64, 8  # pixels
PLATE_BORDER = 0.4  # what the margin is on the stage, in blocks


def plate(paint):
    """Like the mesh of the glass plate."""
    rim, size = PLATE_MARGIN / 3, PLATE_SIZE
    edge = RIM.mixed(paint, 0.5).shaded(1.3)
    return Picture(size, size, _gradient('linear', DOWNWARDS, (0, paint.shaded(1.12), 1), (1, paint.shaded(0.88), 1))
                   + _rect(0, 0, size, size, edge, PLATE_MARGIN)
                   + _rect(rim, rim, size - 2 * rim, size - 2 * rim, SHADE, PLATE_MARGIN - rim))
