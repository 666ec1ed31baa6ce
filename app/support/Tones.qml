pragma Singleton
import QtQuick
import Korvel.Ui

// The colours behind the tones that the state names.
QtObject {
    function color(tone: string): color {
        switch (tone) {
        case "": return AppPalette.secondaryText;
        case "accent": return AppPalette.accentInk;
        case "danger": return AppPalette.dangerInk;
        default: return AppPalette.isDark ? tone : AppPalette.iconInk(tone);
        }
    }
}
