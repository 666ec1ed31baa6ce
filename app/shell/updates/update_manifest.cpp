/*
 * Turns the JSON text of an update manifest into an UpdateManifest and compares its versions with
 * the running one. UpdateManifest::read fetches the fields through small helpers that let a
 * missing value pass as empty and throw std::runtime_error for a wrong type. isNewer and
 * isOutlived then both rest on isBelow, which compares the version first and the build just at a
 * tie.
 */
#include "shell/updates/update_manifest.h"

#include "platform/safe_address.h"
#include "shell/updates/update_log.h"

#include <QJsonDocument>
#include <QJsonObject>

#include <cmath>
#include <stdexcept>

using namespace Qt::StringLiterals;

// A value of another type means that somebody else has written the text.
static QJsonValue valueOf(const QJsonObject &object, const QString &key, QJsonValue::Type type)
{
    // A missing key gives an undefined value, which the callers turn into an empty text, 0 or
    // false. A null in the JSON is present and has another type, so it throws.
    const QJsonValue value = object.value(key);
    if (!value.isUndefined() && value.type() != type)
        throw std::runtime_error("The value of " + key.toStdString() + " has a wrong type");
    return value;
}

static QString textOf(const QJsonObject &object, const QString &key)
{
    return valueOf(object, key, QJsonValue::String).toString();
}

static int wholeNumberOf(const QJsonObject &object, const QString &key)
{
    const double number = valueOf(object, key, QJsonValue::Double).toDouble();
    // Refuses 57.5 and numbers beyond the range of int, for which the cast below would be
    // undefined. Negative whole numbers pass.
    if (number != std::floor(number) || std::abs(number) > std::numeric_limits<int>::max())
        throw std::runtime_error(key.toStdString() + " is no whole number");
    return int(number);
}

// Takes a plain text or an object with one text for each language. A text is no object, so it
// gives an empty one and is returned as it is. Without English the first key is taken, and in a
// QJsonObject the keys are sorted.
static QString releaseNotesOf(const QJsonValue &notes)
{
    const QJsonObject languages = notes.toObject();
    if (languages.isEmpty())
        return notes.toString();
    const QString english = u"en"_s;
    return languages.contains(english) ? textOf(languages, english)
                                       : languages.begin()->toVariant().toString();
}

static QUrl downloadUrlOf(const QJsonObject &urls)
{
#ifdef Q_OS_MACOS
    const QString system = urls.contains(u"macos"_s) ? u"macos"_s : u"ios"_s;
#else
    const QString system = u"linux"_s;
#endif
    const QString text = textOf(urls, system);
    const QUrl address(text, QUrl::StrictMode);
    // An empty text gives an empty address without a warning, since a manifest may leave it out.
    if (text.isEmpty() || isSafeAddress(address))
        return address;
    qCWarning(updateLog, "The address of the new version is not safe to open: %ls",
              qUtf16Printable(text.left(200)));
    return {};
}

UpdateManifest UpdateManifest::read(const QByteArray &json)
{
    const QJsonDocument document = QJsonDocument::fromJson(json);
    // Broken JSON gives a null document, so it ends here as well.
    if (!document.isObject())
        throw std::runtime_error("The answer is no JSON object");
    const QJsonObject object = document.object();
    UpdateManifest manifest;
    manifest.latestVersion = textOf(object, u"latest_version"_s);
    manifest.buildNumber = wholeNumberOf(object, u"build_number"_s);
    manifest.minSupportedVersion = textOf(object, u"min_supported_version"_s);
    manifest.minSupportedBuild = wholeNumberOf(object, u"min_supported_build"_s);
    manifest.forceUpdate = valueOf(object, u"force_update"_s, QJsonValue::Bool).toBool();
    manifest.releaseNotes = releaseNotesOf(object.value(u"release_notes"_s));
    manifest.downloadUrl = downloadUrlOf(valueOf(object, u"urls"_s, QJsonValue::Object).toObject());
    return manifest;
}

// Cuts off what follows a plus sign: "2.4.0+99" gives 2, 4 and 0. An empty text gives a single 0.
static QList<qulonglong> numbersOf(const QString &version)
{
    QList<qulonglong> numbers;
    for (const QString &piece : version.section(u'+', 0, 0).split(u'.'))
        numbers.append(piece.toULongLong()); // 0 for what is none
    return numbers;
}

int compareVersions(const QString &version, const QString &other)
{
    const QList<qulonglong> numbers = numbersOf(version);
    const QList<qulonglong> others = numbersOf(other);
    // Beyond the end of the shorter list value() gives 0, so "2.4" equals "2.4.0". The first
    // difference decides: "2.10" is above "2.4.0" because 10 is above 4.
    for (qsizetype i = 0; i < std::max(numbers.size(), others.size()); ++i) {
        const qulonglong number = numbers.value(i);
        const qulonglong otherNumber = others.value(i);
        if (number != otherNumber)
            return number > otherNumber ? 1 : -1;
    }
    return 0;
}

static bool isBelow(const RunningVersion &running, const QString &version, int build)
{
    // An empty version counts as lower than the running one, so its build is not looked at. With
    // 2.4.0 and build 17 running, "2.4" with build 18 gives true and "2.3.9" with build 99 gives
    // false.
    const int order = version.isEmpty() ? -1 : compareVersions(version, running.version);
    return order > 0 || (order == 0 && running.build < build);
}

bool isNewer(const UpdateManifest &manifest, const RunningVersion &running)
{
    return isBelow(running, manifest.latestVersion, manifest.buildNumber);
}

bool isOutlived(const UpdateManifest &manifest, const RunningVersion &running)
{
    // Does not look at the latest version, so a set forceUpdate gives true even for a manifest
    // older than the running program.
    return manifest.forceUpdate
        || isBelow(running, manifest.minSupportedVersion, manifest.minSupportedBuild);
}
