/*
 * Builds the settings of the account service from the environment. A caller gets either settings
 * whose address passed the check or nothing, so no half-filled settings leave here.
 */
#include "account/backend_settings.h"

#include "account/account_log.h"
#include "platform/app_environment.h"
#include "platform/safe_address.h"

using namespace Qt::StringLiterals;

std::optional<BackendSettings> BackendSettings::from(const AppEnvironment &environment)
{
    if (!environment.hasBackend())
        return std::nullopt;
    // A variable that is set but empty counts as not set: an empty BACKEND_AUTH_PATH still gives
    // /auth.
    const auto setting = [&environment](const QString &key, const QString &otherwise) {
        const QString value = environment.value(key).value_or(QString());
        return value.isEmpty() ? otherwise : value;
    };
    BackendSettings settings;
    // StrictMode leaves a malformed address invalid instead of repairing it by guesswork.
    settings.address = QUrl(setting(u"BACKEND_URL"_s, {}), QUrl::StrictMode);
    settings.key = setting(u"BACKEND_KEY"_s, {});
    settings.authPath = setting(u"BACKEND_AUTH_PATH"_s, settings.authPath);
    settings.tablesPath = setting(u"BACKEND_TABLES_PATH"_s, settings.tablesPath);
    settings.terms = setting(u"TERMS_URL"_s, {});
    settings.privacy = setting(u"PRIVACY_URL"_s, {});
    if (isSafeOrHere(settings.address))
        return settings;
    qCWarning(accountLog,
              "BACKEND_URL is neither https nor http on 127.0.0.1: there is no account "
              "service");
    return std::nullopt;
}
