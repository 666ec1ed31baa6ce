#include "ui/fonts.h"

#include <QFontDatabase>
#include <QFontInfo>
#include <QGuiApplication>
#include <QResource>
#include <QSignalBlocker>

#include <utility>

static void addFont(const char *file)
{
    const QResource font(QStringLiteral("/qt/qml/Korvel/Ui/fonts/") + QLatin1String(file));
    if (QFontDatabase::addApplicationFontFromData(font.uncompressedData()) < 0)
        qWarning("The font %s cannot be read", file);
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
    QFont font(QStringLiteral("Korvel Inter"));
    font.setPixelSize(14);
    QGuiApplication::setFont(font);
    // The first look-up reads the list of the system's fonts: better now, while the engine reads
    // its files in another thread, than at the first text.
    QFontInfo(font).family();
}
