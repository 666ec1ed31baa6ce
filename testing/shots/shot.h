#pragma once

#include "shell/app_context.h"

#include <QQuickView>

#include <functional>

// The window that a screen is drawn in, and the whole program as on its first day behind it.
class ShotStage
{
public:
    explicit ShotStage(AppContext &program)
        : program(program)
        , holders(program.ui)
    { }

    // Fills the window with a page; the root of the file is any item.
    void showPage(const QUrl &file, const QVariantMap &properties = {});
    // The whole window as the program starts it, with a section of the side menu.
    void showHome(HomeSections::Index section);
    // Lives until the picture is taken: files, servers, answers.
    template <typename Thing> Thing &keep(std::shared_ptr<Thing> thing)
    {
        m_kept.append(thing);
        return *thing;
    }
    // Presses what goes by this name for screen readers.
    void press(const QString &name);
    // Goes to the input that has the focus.
    void type(const QString &text);
    // Lets timers and flows run on, for screens that need more than their first moments.
    void wait(int milliseconds);
    bool hasFailed() const { return m_failed; }

    AppContext &program;
    UiHolders &holders;

private:
    QList<std::shared_ptr<void>> m_kept;
    bool m_failed = false;

public:
    QQuickView view; // goes before what it shows
};

// A file of a room adds one of its screens to `./dev shot` by one static object of this type.
struct ShotSource
{
    ShotSource(const char *name, std::function<void(ShotStage &)> screen);
};
