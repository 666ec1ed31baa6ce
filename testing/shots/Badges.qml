import QtQuick
import Korvel.Ui

// The badge of each kind of profile, as cards and lists show it.
AppPage {
    title: "Badges"

    Grid {
        anchors.fill: parent
        anchors.margins: Theme.spaceXl
        columns: 4
        spacing: Theme.spaceL

        Repeater {
            model: [
                "PostgreSQL", "MySQL", "MariaDB", "SQLite", "MSSQL", "Oracle", "CockroachDB", "YugabyteDB",
                "AWS Redshift", "Amazon Aurora PostgreSQL", "Amazon Aurora MySQL", "aurora", "MongoDB",
                "Redis", "Amazon S3", "SFTP", "FTP / FTPS", "ssh", "key"
            ]

            Row {
                required property string modelData

                width: 170
                spacing: Theme.spaceS

                EngineBadge { typeKey: parent.modelData; framed: true }
                EngineBadge { typeKey: parent.modelData; iconSize: 18; y: 13 }
                AppText {
                    y: 13
                    width: 90
                    text: parent.modelData
                    size: Theme.fontSmall
                }
            }
        }
    }
}
