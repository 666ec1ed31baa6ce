/*
 * Hands web links and local folders to the system's launcher. Both methods end the same way: a
 * missing launcher or a refusal shows the text that was to be opened in a snack bar.
 */
#include "ui/external_links.h"

#include "platform/url_launcher.h"
#include "ui/snack_bar.h"
#include "ui/translator.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;

ExternalLinks::ExternalLinks(UrlLauncher *launcher, SnackBar &snackBar,
                             const Translator &translator, QObject *parent)
    : QObject(parent)
    , m_launcher(launcher)
    , m_snackBar(snackBar)
    , m_translator(translator)
{ }

void ExternalLinks::openExternalUrl(const QString &link)
{
    // Strict parsing leaves a malformed link without a scheme, so it fails the next test and is
    // reported.
    const QUrl address(link, QUrl::StrictMode);
    const bool isWeb = address.scheme() == "http"_L1 || address.scheme() == "https"_L1;
    if (isWeb && !address.host().isEmpty() && m_launcher && m_launcher->open(address))
        return;
    m_snackBar.show(m_translator.translate(u"link_not_opened"_s, {{u"link"_s, link}}),
                    SnackBar::Danger);
}

void ExternalLinks::openFolderOf(const QString &path)
{
    // The path is only cut, not looked up: "/home/a/b.sql" gives "/home/a" even when the file is
    // gone.
    const QString folder = QFileInfo(path).absolutePath();
    if (m_launcher && m_launcher->open(QUrl::fromLocalFile(folder)))
        return;
    m_snackBar.show(m_translator.translate(u"link_not_opened"_s, {{u"link"_s, folder}}),
                    SnackBar::Danger);
}
