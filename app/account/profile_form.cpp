/*
 * Lets the user edit name and avatar in a copy, which reaches the service only with save(). The
 * avatar is a preset or a photo, and choosing one clears the other. A picked photo is read on a
 * thread of its own and then kept in m_photo as an address, just like the one the account already
 * had. After saving, the account takes over the user from the service's answer, not the form's
 * values.
 */
#include "account/profile_form.h"

#include "account/auth_session_controller.h"
#include "account/avatars.h"
#include "flow/flow.h"
#include "flow/on_worker.h"
#include "ui/ui_holders.h"

#include <QFile>

using namespace Qt::StringLiterals;

static constexpr qint64 largestFile = 1024 * 1024;

QVariantList ProfileForm::presets() const
{
    return avatarPresets();
}

// Replaces edits that were not saved by what the account holds.
void ProfileForm::load()
{
    if (!account().isSignedIn())
        return;
    const AuthUser &user = account().session()->user;
    m_name = user.shownName();
    m_presetId = user.avatarPreset;
    m_photo = user.avatarAddress;
    // A user with neither sees this preset chosen, and saving then stores it.
    if (m_presetId.isEmpty() && m_photo.isEmpty())
        m_presetId = u"db_admin"_s;
    Q_EMIT edited();
}

void ProfileForm::choosePreset(const QString &id)
{
    m_presetId = id;
    m_photo.clear();
    Q_EMIT edited();
}

void ProfileForm::complain(const QString &text) const
{
    account().ui().snackBar.show(text, SnackBar::Danger);
}

void ProfileForm::pickAvatar()
{
    startFlow("Failed to pick avatar", pick());
}

struct ReadPhoto
{
    QString address;
    QString error; // empty for a file that is no picture, too
    bool isTooLarge = false;
};

static ReadPhoto readPhoto(const QString &path)
{
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly))
        return {.error = file.errorString()};
    // One byte beyond the limit is enough to know that a file is too large, without reading the
    // rest. A file of exactly 1048576 bytes passes; of one of 5 MiB, 1048577 bytes are read.
    const QByteArray bytes = file.read(largestFile + 1);
    if (bytes.size() > largestFile)
        return {.isTooLarge = true};
    return {.address = avatarFromPhoto(bytes)};
}

QCoro::Task<void> ProfileForm::pick()
{
    const FileDialogRequest request{.extensions
                                    = {u"png"_s, u"jpg"_s, u"jpeg"_s, u"gif"_s, u"bmp"_s}};
    const FileDialogAnswer chosen
        = co_await whileAlive(this, account().ui().filePicker.pick(request));
    const QString path = chosen.paths.value(0);
    // Neither a path nor an error means that nothing was picked, so the present avatar stays
    // without a message.
    if (path.isEmpty() && chosen.error.isEmpty())
        co_return;
    ReadPhoto photo{.error = chosen.error};
    // Holds its own copy of the path and touches no member, so the thread does not depend on the
    // form being alive.
    const auto read = [path] { return readPhoto(path); };
    if (!path.isEmpty())
        photo = co_await whileAlive(this, onOwnThread(read));
    // Has to be asked first: a file that is too large has no address either, and would otherwise
    // be reported as no picture.
    if (photo.isTooLarge) {
        complain(translate(u"image_size_limit"_s));
    } else if (photo.address.isEmpty()) {
        const QString reason = photo.error.isEmpty() ? translate(u"not_a_picture"_s) : photo.error;
        complain(translate(u"failed_load_image"_s) + u": "_s + reason);
    } else {
        m_photo = photo.address;
        m_presetId.clear();
        Q_EMIT edited();
    }
}

void ProfileForm::save()
{
    // The checks and the request use the trimmed name, so one of spaces alone counts as empty.
    const QString name = m_name.trimmed();
    if (name.isEmpty())
        setError(translate(u"name_empty"_s));
    else if (name.size() > longestName) // from before there was a limit
        setError(
            account().ui().translator.translate(u"name_too_long"_s, {{u"count"_s, longestName}}));
    else
        run([this, name] { return send(name); });
}

QCoro::Task<void> ProfileForm::send(QString name)
{
    // A default QJsonValue is null, not an empty text. After picking a photo, avatar_preset is
    // sent as null and avatar_url with the photo, which removes the old preset.
    const auto textOrNull
        = [](const QString &text) { return text.isEmpty() ? QJsonValue() : QJsonValue(text); };
    // All three, always: null takes away what was there.
    const QJsonObject data{{u"full_name"_s, name},
                           {u"avatar_preset"_s, textOrNull(m_presetId)},
                           {u"avatar_url"_s, textOrNull(m_photo)}};
    const QJsonObject user = co_await whileAlive(this, account().requests().updateMetadata(data));
    co_await whileAlive(this, account().replaceUser(user));
    account().ui().snackBar.show(translate(u"profile_updated"_s), SnackBar::Success);
    Q_EMIT done();
}
