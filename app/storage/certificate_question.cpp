/*
 * Shows the details of an unknown server certificate in a dialog and waits, as a coroutine, for
 * the user's yes or no.
 */
#include "storage/certificate_question.h"

#include "ui/dialog_service.h"
#include "ui/module_file.h"

#include <QLocale>

using namespace Qt::StringLiterals;

QCoro::Task<bool> askToTrust(DialogService &dialogs, UnknownCertificate certificate)
{
    const QVariantMap properties{
        {u"name"_s, certificate.name},
        {u"endDate"_s, certificate.endDate.toString(u"yyyy-MM-dd"_s)},
        {u"sha256"_s, certificate.sha256},
        {u"isChanged"_s, certificate.isChanged},
        {u"problem"_s, certificate.problem},
    };
    auto asked = dialogs.open(moduleFile(u"Storage", u"UnknownCertificateDialog"), properties);
    const QVariant answer = co_await std::move(asked);
    // An empty QVariant turns into false and so counts as a no.
    co_return answer.toBool();
}
