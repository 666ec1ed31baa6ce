#pragma once

#include "ui/engine_objects.h"

#include <QList>
#include <QObject>
#include <QUrl>
#include <QtQml/qqmlregistration.h>

// One section of the home screen.
struct HomeSection
{
    Q_GADGET
    QML_VALUE_TYPE(homeSection)
    Q_PROPERTY(int index MEMBER index CONSTANT)
    Q_PROPERTY(QString titleKey MEMBER titleKey CONSTANT)
    Q_PROPERTY(QString menuKey MEMBER menuKey CONSTANT)
    Q_PROPERTY(QString iconName MEMBER iconName CONSTANT)
    Q_PROPERTY(QUrl page MEMBER page CONSTANT)
    Q_PROPERTY(QUrl newItemPage MEMBER newItemPage CONSTANT)
    Q_PROPERTY(QString newItemKey MEMBER newItemKey CONSTANT)

public:
    int index = 0;
    QString titleKey; // of the bar above the page; empty for a page that has its own
    QString menuKey;
    QString iconName;
    QUrl page;
    QUrl newItemPage; // what the add button opens; none: no such button
    QString newItemKey; // the add button's name
};

// The sections of the home screen and which of them is shown.
class HomeSections : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON
    Q_PROPERTY(QList<HomeSection> all READ all CONSTANT)
    Q_PROPERTY(QList<int> profileEntries READ profileEntries CONSTANT)
    Q_PROPERTY(QList<int> fixedEntries READ fixedEntries CONSTANT)
    Q_PROPERTY(int current READ current NOTIFY currentChanged)

public:
    // Stored and named elsewhere by these numbers, which are not the order of the side menu.
    enum Index {
        Databases,
        SshTerminals,
        SshKeys,
        Storage,
        Settings,
        Support,
        Account,
        KnownHosts,
        CloudSync
    };
    Q_ENUM(Index)

    explicit HomeSections(QObject *parent);
    static HomeSections *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<HomeSections>(engine);
    }

    const QList<HomeSection> &all() const { return m_sections; }
    // The side menu from top to bottom: what scrolls, and what stays below it.
    QList<int> profileEntries() const;
    QList<int> fixedEntries() const;
    int current() const { return m_current; }
    const QUrl &currentPage() const { return m_sections[m_current].page; }
    Q_INVOKABLE void selectSection(int index);

Q_SIGNALS:
    void currentChanged();
    // Also when the section was shown already.
    void selected(int index, int previous);

private:
    QList<HomeSection> m_sections;
    int m_current = Databases;
};
