pragma Singleton
import QtQuick
import Korvel.Grid
import Korvel.Ui

// The grounds of the grid's rows, which two lists beside each other draw.
QtObject {
    function ground(state: int, selected: bool, row: int): color {
        if (state === ResultModel.FailedRow)
            return AppPalette.faded(AppPalette.danger, 0.2);
        if (state === ResultModel.EditedRow)
            return AppPalette.faded(AppPalette.amber, 0.15);
        if (selected)
            return AppPalette.faded(AppPalette.accent, 0.1);
        return row % 2 ? AppPalette.faded(AppPalette.secondaryText, 0.05) : "transparent";
    }
}
