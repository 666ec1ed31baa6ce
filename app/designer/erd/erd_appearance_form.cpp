/*
 * Holds a choice of diagram colours and checks typed colour codes, with the palette's current
 * preset as the ground for the preview.
 */
#include "designer/erd/erd_appearance_form.h"

#include "ui/app_palette.h"

#include <QQmlEngine>
#include <QRegularExpression>

using namespace Qt::StringLiterals;

static const ThemePreset &presetOf(const QObject *object)
{
    return engineObject<AppPalette>(qmlEngine(object))->preset();
}

void ErdAppearanceForm::setBackground(const QString &background)
{
    m_background = background;
    m_errorText.clear();
    Q_EMIT changed();
}

QColor ErdAppearanceForm::canvas() const
{
    const QColor ground = presetOf(this).background;
    const QColor color = parseHexColor(m_background).value_or(ground);
    // A translucent colour is mixed with the preset's background by its alpha; text that is no
    // colour shows that background alone.
    return mixedColor(ground, color, color.alphaF());
}

QList<ErdTheme> ErdAppearanceForm::themes() const
{
    return erdThemes(presetOf(this).accent);
}

void ErdAppearanceForm::type(const QString &text)
{
    static const QRegularExpression hexColorPattern(u"^#([A-Fa-f0-9]{6}|[A-Fa-f0-9]{8})$"_s);
    const QString trimmed = text.trimmed();
    // The # may be left out: `ff0000` is kept as `#ff0000`. Eight digits pass as well.
    const QString hex = trimmed.startsWith(u'#') ? trimmed : u'#' + trimmed;
    if (trimmed.isEmpty()) {
        m_errorText = u"HEX code cannot be empty"_s;
    } else if (hexColorPattern.match(hex).hasMatch()) {
        m_errorText.clear();
        m_background = hex;
    } else {
        m_errorText = u"Invalid HEX format (e.g., FFFFFF)"_s;
    }
    Q_EMIT changed();
}
