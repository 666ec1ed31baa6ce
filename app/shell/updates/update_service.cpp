/*
 * Fetches the manifest, compares it with the running version and keeps the result as one state.
 * checkForUpdates() waits for fetch() and hands the parsed answer to judge(), which chooses the
 * outcome; a fetch or a parse that throws becomes the outcome Failed. New states go through
 * setState(), so listeners hear of them by changed(). skipVersion() and openDownloadUrl() work on
 * the manifest in that state and do nothing before a check has found one.
 */
#include "shell/updates/update_service.h"

#include "flow/answer.h"
#include "flow/flow.h"
#include "platform/app_environment.h"
#include "platform/package_information.h"
#include "platform/preferences_store.h"
#include "platform/safe_address.h"
#include "shell/updates/update_log.h"
#include "ui/external_links.h"

#include <QNetworkAccessManager>
#include <QNetworkReply>
#include <QTimer>

#include <stdexcept>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

Q_LOGGING_CATEGORY(updateLog, "korvel.updates")

static const QString skippedKey = u"skipped_app_version"_s;
static constexpr qint64 mostBytes = 1024 * 1024;

static RunningVersion runningVersion(const PackageInformation *package)
{
    return package ? RunningVersion{package->version(), package->buildNumber().toInt()}
                   : RunningVersion();
}

UpdateService::UpdateService(const AppEnvironment &environment, const PackageInformation *package,
                             PreferencesStore &preferences, ExternalLinks &links)
    : m_environment(environment)
    , m_running(runningVersion(package))
    , m_preferences(preferences)
    , m_links(links)
{ }

// Stands here because the header only declares QNetworkAccessManager, and unique_ptr needs the
// whole type to delete it.
UpdateService::~UpdateService() = default;

static QString manifestAddress(const AppEnvironment &environment)
{
    if (!environment.isLoaded())
        return {};
    const QString address = environment.value(u"UPDATE_CONFIG_URL"_s).value_or(QString());
    const QString folder = environment.value(u"BASE_IMG"_s).value_or(QString());
    // An address of its own goes first. The file name is joined to the folder without a slash, so
    // the folder has to end with one.
    return address.isEmpty() && !folder.isEmpty() ? folder + "app_version.json"_L1 : address;
}

QUrl UpdateService::manifestUrl() const
{
    const QUrl address(manifestAddress(m_environment), QUrl::StrictMode);
    return isSafeOrHere(address) ? address : QUrl();
}

QString UpdateService::downloadHost() const
{
    return m_state.manifest.downloadUrl.host(QUrl::FullyEncoded);
}

// One small text from the web. Throws std::runtime_error.
static QCoro::Task<QByteArray> fetch(QNetworkAccessManager &network, QUrl address)
{
    QNetworkRequest request(address);
    // Each redirect waits until redirectAllowed() is emitted, so the handler below sees the next
    // address before it is asked.
    request.setAttribute(QNetworkRequest::RedirectPolicyAttribute,
                         QNetworkRequest::UserVerifiedRedirectPolicy);
    request.setRawHeader("Accept-Encoding", "identity"); // a packed text may be of any size
    // deleteLater(), because the wait below may go on from within the reply's own finished signal,
    // where a direct delete would destroy the sender.
    const std::unique_ptr<QNetworkReply, void (*)(QNetworkReply *)> reply(
        network.get(request), [](QNetworkReply *ended) { ended->deleteLater(); });
    QString problem;
    const auto giveUp = [&problem, &reply](const QString &reason) {
        // Set before abort(), which itself leads to finished: the reason must be there when the
        // wait goes on.
        problem = reason;
        reply->abort();
    };
    QObject::connect(reply.get(), &QNetworkReply::redirected, reply.get(), [&](const QUrl &next) {
        if (isSafeAddress(next))
            Q_EMIT reply->redirectAllowed();
        else
            giveUp(u"The server leads to an address that is not safe"_s);
    });
    QObject::connect(reply.get(), &QNetworkReply::readyRead, reply.get(), [&] {
        // Nothing is read before the end, so this is the whole length so far; exactly 1048576
        // bytes still pass.
        if (reply->bytesAvailable() > mostBytes)
            giveUp(u"The answer is too long"_s);
    });
    // For the whole answer: a transfer time-out begins anew with each byte.
    QTimer patience;
    patience.setSingleShot(true);
    QObject::connect(&patience, &QTimer::timeout, reply.get(),
                     [&] { giveUp(u"The server did not answer within 10 seconds"_s); });
    patience.start(10s);
    const Answer<bool> ended;
    QObject::connect(reply.get(), &QNetworkReply::finished, reply.get(),
                     [ended] { ended.give(true); });
    co_await ended.wait();

    const int status = reply->attribute(QNetworkRequest::HttpStatusCodeAttribute).toInt();
    // A reason from giveUp() comes first, then the status, then Qt's own text: a 404 becomes
    // "Server returned status code 404". Status 0 means that no HTTP status came, and the error
    // below decides.
    if (problem.isEmpty() && status != 0 && status != 200)
        problem = u"Server returned status code %1"_s.arg(status);
    if (problem.isEmpty() && reply->error() != QNetworkReply::NoError)
        problem = reply->errorString();
    if (!problem.isEmpty())
        throw std::runtime_error(problem.toStdString());
    co_return reply->readAll();
}

QCoro::Task<void> UpdateService::checkForUpdates(bool manual)
{
    const QUrl address = manifestUrl();
    if (address.isEmpty()) {
        if (!manifestAddress(m_environment).isEmpty())
            qCWarning(updateLog, "The address of the updates is neither https nor this machine's");
        co_return;
    }
    // With check 1 still waiting, a second call makes m_checks 2. The answer to check 1 then finds
    // 1 != 2 and is dropped, and it is left to check 2 to end isChecking.
    const int check = ++m_checks;
    UpdateCheckState state = m_state;
    state.isChecking = true;
    setState(state);
    if (!m_network)
        m_network = std::make_unique<QNetworkAccessManager>();
    QString problem;
    try {
        const QByteArray answer = co_await whileAlive(this, fetch(*m_network, address));
        if (check == m_checks)
            judge(UpdateManifest::read(answer), manual);
        co_return;
    } catch (const std::runtime_error &error) {
        problem = QString::fromUtf8(error.what());
    }
    if (check != m_checks)
        co_return;
    qCWarning(updateLog, "Error checking for updates: %ls", qUtf16Printable(problem));
    // Taken anew, since skipVersion() may have changed the state during the wait. The manifest of
    // the last good check stays.
    state = m_state;
    state.isChecking = false;
    state.outcome = UpdateCheckState::Failed;
    state.error = problem;
    setState(state);
}

static QString skippedText(const UpdateManifest &manifest)
{
    return manifest.latestVersion + u'+' + QString::number(manifest.buildNumber);
}

void UpdateService::judge(const UpdateManifest &manifest, bool manual)
{
    // Begins from the defaults, which also clears isChecking and an earlier error.
    UpdateCheckState state;
    state.manifest = manifest;
    state.outcome
        = isNewer(manifest, m_running) ? UpdateCheckState::Available : UpdateCheckState::UpToDate;
    // Nobody is forced to what cannot be had.
    state.forceUpdate = state.outcome == UpdateCheckState::Available
        && !manifest.downloadUrl.isEmpty() && isOutlived(manifest, m_running);
    // The build is part of the text: after "2.1.0+45" was skipped, build 46 of 2.1.0 is offered
    // again.
    const bool isSkipped = m_preferences.value(skippedKey) == skippedText(manifest);
    if (state.outcome == UpdateCheckState::Available && !state.forceUpdate && !manual && isSkipped)
        state.outcome = UpdateCheckState::Skipped;
    setState(state);
}

void UpdateService::skipVersion()
{
    if (m_state.outcome != UpdateCheckState::Available || m_state.forceUpdate)
        return;
    // When the choice cannot be stored, the state stays Available, as the next check would offer
    // the version again anyway.
    if (const QString error = m_preferences.store(skippedKey, skippedText(m_state.manifest));
        !error.isEmpty()) {
        qCWarning(updateLog, "Failed to save skipped version: %ls", qUtf16Printable(error));
        return;
    }
    UpdateCheckState state = m_state;
    state.outcome = UpdateCheckState::Skipped;
    setState(state);
}

void UpdateService::openDownloadUrl()
{
    if (!m_state.manifest.downloadUrl.isEmpty())
        m_links.openExternalUrl(m_state.manifest.downloadUrl.toString(QUrl::FullyEncoded));
}

void UpdateService::setState(const UpdateCheckState &state)
{
    m_state = state;
    Q_EMIT changed();
}
