#pragma once

#include <QDBusConnection>
#include <QProcess>
#include <QRect>

#include <functional>

// The steps of a walk check for themselves; a failed one ends it.
#define STEP(step) \
    do { \
        step; \
        if (QTest::currentTestFailed()) \
            return; \
    } while (false)

// The process korvel and somebody who sits in front of it: reads its windows as a screen reader
// does, and uses a mouse and a keyboard that the display server knows.
class ProgramProcess
{
public:
    explicit ProgramProcess(const QString &program);
    ~ProgramProcess();

    enum User { New, Known };
    // Until its window can be read and has the keyboard. A known user is past the program's
    // introduction.
    bool start(User user = Known);
    // By the window manager's key. False unless the program ends well and had nothing to warn of.
    bool closeWindow();
    void kill() { m_program.kill(); }
    QString log() const { return m_log; }
    qint64 id() const { return m_program.processId(); }
    // Whether it has a socket that leads to a network, this machine's own included.
    bool usesNetwork() const;

    // These wait until the window shows, or no longer shows, an item whose name is the text.
    // A "*" stands for any text.
    bool shows(const QString &name);
    bool hides(const QString &name);
    bool focuses(const QString &name);
    // The text in a field.
    bool holds(const QString &field, const QString &text);

    // With the mouse, where `within` can tell one of several items of that name.
    bool click(const QString &name, const QString &within = {});
    bool tripleClick(const QString &name);
    bool openMenu(const QString &name);
    bool pointAt(const QString &name);
    bool scrollDown(const QString &over, int notches);
    bool drag(const QString &name, const QString &onto);
    // With a key that moves the focus on.
    bool tabTo(const QString &name) { return moveTo(name, "Tab"); }
    bool arrowTo(const QString &name) { return moveTo(name, "Down"); }
    static void press(const QStringList &keys);
    static void type(const QString &text);

    // On the screen, once the item rests; else null.
    QRect placeOf(const QString &name, const QRect &within = {});
    QStringList names() const; // all that is in sight, from top to bottom of its tree
    // What every object says that was ever met here, in sight or not: its name and its text.
    QStringList sayings();

private:
    struct Item
    {
        QString service;
        QString path;
        QString name;
        bool focused = false;
    };
    enum class Walk { On, Stop };
    using Visit = std::function<Walk(const Item &)>;

    QVariantList ask(const Item &item, const char *interface, const char *method,
                     const QVariantList &arguments = {}) const;
    QString nameOf(const Item &item) const;
    QList<Item> childrenOf(const Item &item) const;
    Walk walk(const Item &item, const Visit &visit) const;
    void meetAllBelow(const Item &item);
    QRect extentsOf(const Item &item) const;
    QStringList namesAtFocus() const;
    bool moveTo(const QString &name, const QString &key);
    QRect find(const QString &name, const QRect &within = {}) const;
    bool use(const QRect &place, const QStringList &events) const;

    QProcess m_launcher; // of the bus on which programs tell screen readers what they show
    QProcess m_program;
    QString m_bus;
    Item m_root;
    QHash<QString, Item> m_met; // by path
    QString m_log;
};
