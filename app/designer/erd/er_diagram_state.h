#pragma once

#include "designer/erd/erd_painter.h"
#include "designer/erd/erd_table_list.h"
#include "sessions/database_session.h"

// What a diagram page shows and what its controls do. Once it has read the schema it needs no
// server.
class ErDiagramState : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(DatabaseSession *session MEMBER m_session REQUIRED)
    Q_PROPERTY(QString database MEMBER m_database) // empty where the session has but one
    Q_PROPERTY(QString schema MEMBER m_schema) // empty: the whole database
    Q_PROPERTY(QString scopeLabel READ scopeLabel NOTIFY changed)
    Q_PROPERTY(QString baseName READ baseName NOTIFY changed)
    Q_PROPERTY(bool loading READ isLoading NOTIFY changed)
    // Of a diagram that could not be read, or not be read again.
    Q_PROPERTY(QString errorText READ errorText NOTIFY changed)
    Q_PROPERTY(bool hasDiagram READ hasDiagram NOTIFY changed)
    Q_PROPERTY(ErdTableList *tables READ tables CONSTANT)
    Q_PROPERTY(int tableCount READ tableCount NOTIFY changed)
    Q_PROPERTY(int shownCount READ shownCount NOTIFY changed)
    Q_PROPERTY(bool hasMovedCards READ hasMovedCards NOTIFY pictureChanged)
    Q_PROPERTY(QString search READ search WRITE setSearch NOTIFY pictureChanged)
    Q_PROPERTY(QString currentText READ currentText NOTIFY pictureChanged)
    Q_PROPERTY(QString currentName READ currentName NOTIFY pictureChanged)
    Q_PROPERTY(QColor canvas READ canvas NOTIFY pictureChanged)
    Q_PROPERTY(QString themeId READ themeId NOTIFY pictureChanged)
    Q_PROPERTY(QString background READ background NOTIFY pictureChanged)

public:
    using QObject::QObject;
    ~ErDiagramState() override;

    QString scopeLabel() const;
    QString baseName() const; // of the diagram, as titles and files have it
    // Until there is something to show, laying out belongs to it.
    bool isLoading() const { return m_isLoading || (m_isArranging && !m_painter); }
    QString errorText() const { return m_errorText; }
    bool hasDiagram() const { return m_painter != nullptr; }
    ErdTableList *tables() { return &m_tables; }
    int tableCount() const { return int(m_shown.size()); }
    int shownCount() const { return int(m_shown.count(true)); }
    bool hasMovedCards() const { return m_layout && m_layout->hasMovedCards(); }
    QString search() const { return m_search; }
    void setSearch(const QString &search);
    int currentTable() const; // last clicked or found, in sight; -1: none
    QString currentName() const;
    QString currentText() const; // with the tables that it is joined to
    QColor canvas() const;
    QString themeId() const { return m_appearance.themeId; }
    QString background() const { return m_appearance.background; }
    // None before something was read.
    const std::shared_ptr<const ErdPainter> &painter() const { return m_painter; }

    // With the stored appearance.
    Q_INVOKABLE void open();
    Q_INVOKABLE void load();
    void setTableShown(int table, bool isShown); // as the list counts them
    void hideCard(int table); // as the picture counts them, which may be older
    Q_INVOKABLE void toggleTable(int table);
    Q_INVOKABLE void setAllShown(bool isShown);
    Q_INVOKABLE void resetLayout();
    Q_INVOKABLE void findNext();
    // Shows the table, if need be, and brings it into the middle.
    Q_INVOKABLE void find(int table);
    void setCurrentTable(int table);
    void moveTable(int table, QPointF way);
    Q_INVOKABLE void moveCurrent(double x, double y);
    Q_INVOKABLE void applyAppearance(const QString &background, const QString &themeId);
    Q_INVOKABLE void exportDiagram();

Q_SIGNALS:
    void changed();
    void pictureChanged();
    void laidOutAnew();
    void tableWanted(int table);

private:
    QCoro::Task<void> read();
    void take(ErdModel model);
    void arrange(bool anew);
    QCoro::Task<void> arrangeWith(bool anew, CancelToken cancel);
    int inList(int card) const;
    void draw();
    void followDarkMode();
    QCoro::Task<void> askAndExport();

    QPointer<DatabaseSession> m_session;
    QString m_database;
    QString m_schema;
    CancelToken m_reading;
    bool m_isLoading = false;
    QString m_errorText;

    // What is drawn, and what it becomes as soon as its lay-out is there.
    std::shared_ptr<const ErdModel> m_model;
    std::shared_ptr<const ErdLayout> m_layout;
    std::shared_ptr<const ErdModel> m_nextModel;
    QList<bool> m_shown; // of the next model
    CancelToken m_arranging;
    bool m_isArranging = false;
    bool m_isArrangingAnew = false;
    int m_wantedTable = -1; // once it has a place

    std::shared_ptr<const ErdPainter> m_painter;
    ErdTableList m_tables;
    QString m_search;
    int m_currentTable = -1;
    ErdAppearance m_appearance;
    bool m_isDark = true;
};
