import QtQuick
import Korvel.Store
import Korvel.Ui

// A section of the home with saved data.
StoreGate {
    signal finished(var result)

    section: 0

    ConnectionCardSkeleton {
        x: Theme.spaceXl
        y: Theme.spaceM
        width: 380
        height: 160
    }
}
