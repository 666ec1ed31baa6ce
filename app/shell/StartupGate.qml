import QtQuick
import Korvel.Shell
import Korvel.Store
import Korvel.Ui

// Shows the one page that the window needs now; the others are not even loaded.
FocusScope {
    id: root

    readonly property int page: StartupGateState.page

    focus: true

    Loader {
        anchors.fill: parent
        focus: active
        active: root.page === StartupGateState.Home
        sourceComponent: HomeScreen { }
    }

    Loader {
        id: other

        anchors.fill: parent
        focus: root.page !== StartupGateState.Home
        source: {
            switch (root.page) {
            case StartupGateState.Waiting: return "LoadingIndicatorPage.qml";
            case StartupGateState.Onboarding: return "OnboardingScreen.qml";
            case StartupGateState.LocalWelcome: return "../Store/LocalVaultWelcomeScreen.qml";
            case StartupGateState.VaultSetup: return "../Store/VaultSetupScreen.qml";
            case StartupGateState.VaultUnlock: return "../Store/VaultUnlockScreen.qml";
            default: return "";
            }
        }
        onLoaded: {
            if (root.page === StartupGateState.VaultUnlock)
                item.hasBack = false;
        }
    }

    Connections {
        target: other.item
        ignoreUnknownSignals: true

        function onFinished(result: var) {
            if (root.page === StartupGateState.Onboarding)
                StartupGateState.finishOnboarding();
            else if (root.page === StartupGateState.VaultSetup && result !== true)
                VaultActions.continueWithoutVault();
        }
    }
}
