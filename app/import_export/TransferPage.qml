import QtQuick
import Korvel.ImportExport
import Korvel.Sessions
import Korvel.Ui

// The frame of every import and export: its form, the run with its log, and two buttons of which
// only "Cancel" ends what runs.
SqlPreviewDialog {
    id: root

    required property DatabaseSession session
    property string database
    property string schema
    property string table
    property string runningText // for whoever tries to leave during a run

    readonly property TransferJob job: TransferJobs.jobOf(session)

    cancelText: busy || !job?.logSize ? "Cancel" : "Close"
    showsPreview: false
    busy: job?.running ?? false
    cancelling: job?.cancelling ?? false
    waitingNote: job?.waitingNote ?? ""
    canConfirm: job !== null // else the tab is closed, and its session with it

    // Forms begin their run here.
    function start() { }

    function confirm() {
        if (canConfirm && !busy)
            start();
    }
    // A slip of the hand stops nothing.
    function requestClose() {
        if (busy)
            SnackBar.show(runningText);
        else
            finished(undefined);
    }
    function pressCancel() {
        if (busy)
            job.cancel();
        else
            requestClose();
    }

    details: TransferProgress {
        width: parent.width
        job: root.job
    }
}
