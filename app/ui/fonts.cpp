#include "ui/fonts.h"

#include <QFontDatabase>
#include <QFontMetrics>
#include <QGuiApplication>
#include <QResource>
#include <QSignalBlocker>

#include <utility>

using namespace Qt::StringLiterals;

static void addFont(const char *file)
{
    const QResource font(u"/qt/qml/Korvel/Ui/fonts/"_s + QLatin1String(file));
    if (QFontDatabase::addApplicationFontFromData(font.uncompressedData()) < 0)
        qWarning("The font %s cannot be read", file);
}

static QFont fontOf(const QString &family, int pixels, QFont::Weight weight = QFont::Normal)
{
    QFont font(family);
    font.setPixelSize(pixels);
    font.setWeight(weight);
    return font;
}

void loadFonts()
{
    static bool isDone = false;
    if (std::exchange(isDone, true))
        return;
    // A window that hears of a new font throws away all that is known of the others by its first
    // frame, and there is no text yet that would have to change.
    const QSignalBlocker noWindowToTell(qGuiApp);
    for (const char *file :
         {"Inter-Regular.otf", "Inter-Medium.otf", "Inter-SemiBold.otf", "Inter-Bold.otf",
          "JetBrainsMono-Regular.ttf", "JetBrainsMono-Bold.ttf", "MaterialIcons-Regular.ttf"})
        addFont(file);
    // Qt asks for the default font here and there; this one is open anyway.
    const QString uiFont = u"Korvel Inter"_s;
    const QString iconFont = u"Korvel Icons"_s;
    QGuiApplication::setFont(fontOf(uiFont, 14));
    // Each size and weight takes half a millisecond to open. The home screen's are opened now,
    // while the engine reads its files in another thread, and not at the first text.
    for (const QFont &font :
         {fontOf(uiFont, 14), fontOf(uiFont, 13, QFont::DemiBold), fontOf(uiFont, 13, QFont::Bold),
          fontOf(uiFont, 14, QFont::Bold), fontOf(uiFont, 16, QFont::Bold),
          fontOf(uiFont, 18, QFont::Bold), fontOf(uiFont, 20, QFont::Bold), fontOf(iconFont, 20),
          fontOf(iconFont, 22), fontOf(iconFont, 24)})
        QFontMetrics(font).height();
}
