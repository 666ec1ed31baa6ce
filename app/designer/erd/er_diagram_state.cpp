/*
 * Reads the tables and relations of a database or schema, has them laid out on another thread and
 * keeps the painter that draws the result. Control runs from `load` through `read`, `take`,
 * `arrange` and `arrangeWith` to `draw`. Two models can exist at once: m_nextModel, m_shown and
 * the table list follow the newest reading, while m_model, m_layout and m_painter stay with the
 * picture until the new layout is there. A table's number may differ between the two, and `inList`
 * translates from the picture to the list. Models, layouts and painters are shared as const and
 * replaced whole, so a thread or an export can go on using an older one.
 */
#include "designer/erd/er_diagram_state.h"

#include "designer/erd/erd_export.h"
#include "flow/flow.h"
#include "flow/on_worker.h"
#include "ui/app_palette.h"
#include "ui/dialog_service.h"
#include "ui/module_file.h"
#include "ui/settings_notifier.h"

#include <QFileInfo>
#include <QQmlEngine>

using namespace Qt::StringLiterals;

ErDiagramState::~ErDiagramState()
{
    // The layout work holds copies and shared pointers but not this object, so it can outlast it
    // and has to be told to stop.
    m_reading.cancel();
    m_arranging.cancel();
}

QString ErDiagramState::scopeLabel() const
{
    return m_schema.isEmpty() ? u"Database"_s : u"Schema"_s;
}

QString ErDiagramState::baseName() const
{
    if (!m_schema.isEmpty())
        return m_schema;
    // Here the profile's database is taken as a path: `/data/shop.db` gives `shop.db`.
    if (m_database.isEmpty() && m_session)
        return QFileInfo(m_session->profile().database).fileName();
    return m_database;
}

void ErDiagramState::open()
{
    // The appearance has to be set before `load`, since `draw` builds the painter from it. Each
    // call connects the signals again, so one call per object is enough. The object needs its QML
    // engine by now.
    const auto *settings = engineObject<SettingsNotifier>(qmlEngine(this));
    m_isDark = settings->darkMode();
    m_appearance = ErdAppearance::stored(settings->preferences(), m_isDark);
    connect(settings, &SettingsNotifier::changed, this, &ErDiagramState::followDarkMode);
    connect(engineObject<AppPalette>(qmlEngine(this)), &AppPalette::presetChanged, this,
            &ErDiagramState::draw);
    load();
}

void ErDiagramState::followDarkMode()
{
    const bool isDark = engineObject<SettingsNotifier>(qmlEngine(this))->darkMode();
    // The signal comes for other settings too, so only a real switch goes on. It replaces the
    // chosen theme by the standard one of the new mode and does not store that.
    if (std::exchange(m_isDark, isDark) == isDark)
        return;
    m_appearance = ErdAppearance::standard(isDark);
    draw();
}

void ErDiagramState::applyAppearance(const QString &background, const QString &themeId)
{
    m_appearance = {themeId, background};
    m_appearance.store(engineObject<SettingsNotifier>(qmlEngine(this))->preferences());
    draw();
}

QColor ErDiagramState::canvas() const
{
    const QQmlEngine *engine = qmlEngine(this);
    return engine
        ? m_appearance.canvas(engineObject<AppPalette>(const_cast<QQmlEngine *>(engine))->preset())
        : QColor();
}

void ErDiagramState::load()
{
    // A second reading is not started beside the first, but one may start while a layout is still
    // under way.
    if (!m_isLoading)
        startFlow("Reading a diagram failed", read());
}

QCoro::Task<void> ErDiagramState::read()
{
    m_isLoading = true;
    Q_EMIT changed();
    QString error;
    try {
        const QPointer<DatabaseAdapter> adapter = m_session ? m_session->adapter() : nullptr;
        if (!adapter)
            throw notConnectedError();
        // The one schema of a file has no other name.
        const ErdScope scope{m_database.isEmpty() ? u"main"_s : m_database, m_schema};
        const auto read = [scope](const EngineCatalog &catalog, EngineSession &session) {
            return readErdModel(catalog, session, scope);
        };
        ErdModel model
            = co_await whileAlive(this, adapter->readCatalog(m_database, read, m_reading));
        if (!model.relationsError.isEmpty())
            error = u"The foreign keys could not be read: "_s + model.relationsError;
        // Lines that are there are worth more than the news about columns.
        if (error.isEmpty() || !m_model || m_model->relations.isEmpty())
            take(std::move(model));
    } catch (const EngineError &failure) {
        error = failure.message;
    }
    // Reached after success and failure alike; an empty text also clears the message of an earlier
    // attempt.
    m_isLoading = false;
    m_errorText = error;
    Q_EMIT changed();
}

void ErDiagramState::take(ErdModel model)
{
    // m_shown counts by the model read last, which need not be the one drawn. The two lists must
    // keep the same length.
    const std::shared_ptr<const ErdModel> before = m_nextModel;
    QHash<std::pair<QString, QString>, bool> shown;
    for (int table = 0; before && table < before->tables.size(); ++table)
        shown.insert({before->tables[table].schema, before->tables[table].name}, m_shown[table]);
    m_shown.clear();
    // Tables are matched by schema and name, and unknown ones start visible: with `a` shown and
    // `b` hidden, a reading that finds a, b and c gives true, false, true.
    for (const ErdTable &table : std::as_const(model.tables))
        m_shown.append(shown.value({table.schema, table.name}, true));
    // Translated while the old model is still at hand and before the new one is moved away. A
    // wanted table implies an earlier model, as `find` accepts only numbers within m_shown.
    if (m_wantedTable >= 0)
        m_wantedTable = model.placeOf(before->tables[m_wantedTable]);
    m_nextModel = std::make_shared<const ErdModel>(std::move(model));
    m_tables.show(m_nextModel, m_shown);
    arrange(false);
}

// The newest wish counts; what was asked for before it is part of it.
void ErDiagramState::arrange(bool anew)
{
    if (!m_nextModel)
        return;
    // A run that is cancelled here may have been asked to start afresh. Without this,
    // `resetLayout` followed by hiding a card would lose the reset.
    m_isArrangingAnew = anew || (m_isArranging && m_isArrangingAnew);
    m_isArranging = true;
    m_arranging.cancel();
    // The cancelled run keeps its own copy of the old token and so still sees the cancellation;
    // the new run needs one that is not cancelled.
    m_arranging = CancelToken();
    startFlow("Laying out a diagram failed", arrangeWith(m_isArrangingAnew, m_arranging));
}

struct ArrangedDiagram
{
    std::shared_ptr<const ErdLayout> layout;
    bool isNew = false;
};

QCoro::Task<void> ErDiagramState::arrangeWith(bool anew, CancelToken cancel)
{
    // Everything is captured by value, because the members may change while the thread works.
    const auto work = [anew, cancel, shown = m_shown, model = m_nextModel, before = m_model,
                       layout = m_layout] {
        ErdLayout old;
        // The same model keeps its layout as it is; after a new reading the places are first
        // carried over to the new table numbers. With no layout at all, `old` stays empty and the
        // diagram is laid out anew.
        if (layout)
            old = before == model ? *layout : erdBroughtOver(*before, *layout, *model);
        const bool isNew = anew || !layout || erdMayLayOutAnew(*model, old, shown);
        const ErdLayout next
            = isNew ? erdLaidOut(*model, shown, cancel) : erdWithShown(*model, old, shown);
        return ArrangedDiagram{std::make_shared<const ErdLayout>(next), isNew};
    };
    const ArrangedDiagram arranged = co_await whileAlive(this, onOwnThread(work));
    // A cancelled run must leave the members alone, m_isArranging included: they belong to the run
    // that replaced it.
    if (cancel.isCancelled())
        co_return;
    m_isArranging = false;
    // Has to come before m_model is replaced, because `inList` needs both models to translate the
    // number.
    if (m_model && m_model != m_nextModel && m_currentTable >= 0)
        m_currentTable = inList(m_currentTable);
    m_model = m_nextModel;
    m_layout = arranged.layout;
    draw();
    Q_EMIT changed();
    if (arranged.isNew)
        Q_EMIT laidOutAnew();
    // Only now, with m_isArranging off, can `find` go to the table instead of waiting again. The
    // wish is cleared first, so that it is not carried out twice.
    if (const int table = std::exchange(m_wantedTable, -1); table >= 0)
        find(table);
}

void ErDiagramState::draw()
{
    // Makes a new painter each time instead of changing the old one, which an export may still
    // hold. The signal goes out even without a model, as canvas and theme are announced by it too.
    if (m_model) {
        const ThemePreset &preset = engineObject<AppPalette>(qmlEngine(this))->preset();
        const ErdLook look{m_appearance.theme(preset.accent), m_appearance.canvas(preset),
                           m_search};
        m_painter = std::make_shared<const ErdPainter>(m_model, m_layout, look);
    }
    Q_EMIT pictureChanged();
}

void ErDiagramState::setTableShown(int table, bool isShown)
{
    if (table < 0 || table >= m_shown.size() || m_shown[table] == isShown)
        return;
    m_shown[table] = isShown;
    m_tables.show(m_nextModel, m_shown);
    Q_EMIT changed();
    arrange(false);
}

// While tables that were read again are laid out, the picture still shows the others.
int ErDiagramState::inList(int card) const
{
    // Where the models differ, `card` must be a valid place in m_model.
    return m_model == m_nextModel ? card : m_nextModel->placeOf(m_model->tables[card]);
}

void ErDiagramState::hideCard(int table)
{
    setTableShown(inList(table), false);
}

void ErDiagramState::toggleTable(int table)
{
    // A number out of range reads as hidden here and is then turned away by `setTableShown`.
    setTableShown(table, !m_shown.value(table));
}

void ErDiagramState::setAllShown(bool isShown)
{
    if (m_shown.count(!isShown) == 0)
        return;
    m_shown.fill(isShown);
    m_tables.show(m_nextModel, m_shown);
    Q_EMIT changed();
    arrange(false);
}

void ErDiagramState::resetLayout()
{
    arrange(true);
}

void ErDiagramState::setSearch(const QString &search)
{
    if (m_search == search)
        return;
    m_search = search;
    draw();
}

void ErDiagramState::findNext()
{
    if (!m_painter || m_search.isEmpty())
        return;
    const int count = int(m_layout->cards.size());
    // Starts behind the current card and comes back to it last: with 4 cards and card 2 current
    // the order is 3, 0, 1, 2, and with none current 0, 1, 2, 3. An empty layout never reaches the
    // division.
    for (int step = 1; step <= count; ++step) {
        const int table = (std::max(-1, m_currentTable) + step) % count;
        if (m_painter->isFound(table) && m_layout->cards[table].isInSight()) {
            // The search goes by the picture's numbers, but `find` expects those of the list.
            find(inList(table));
            return;
        }
    }
}

void ErDiagramState::find(int table)
{
    if (table < 0 || table >= m_shown.size())
        return;
    // The wish is noted before the table is shown. If it is shown already and a layout is under
    // way, `setTableShown` does nothing and that run carries out the wish when it ends.
    if (m_isArranging || !m_shown[table]) {
        m_wantedTable = table;
        setTableShown(table, true);
        return;
    }
    // With no layout under way both models are the same, so the list's number also fits the
    // picture.
    setCurrentTable(table);
    Q_EMIT tableWanted(table);
}

int ErDiagramState::currentTable() const
{
    // m_currentTable keeps its number while its card is hidden, so the card is current again once
    // it is back in sight.
    return m_currentTable >= 0 && m_layout && m_layout->cards[m_currentTable].isInSight()
        ? m_currentTable
        : -1;
}

void ErDiagramState::setCurrentTable(int table)
{
    if (m_currentTable == table)
        return;
    m_currentTable = table;
    Q_EMIT pictureChanged();
}

QString ErDiagramState::currentName() const
{
    const int table = currentTable();
    return table < 0 ? QString() : m_model->tables[table].name;
}

QString ErDiagramState::currentText() const
{
    const int table = currentTable();
    if (table < 0)
        return {};
    QStringList others;
    for (const ErdRelation &relation : m_model->relations) {
        if (relation.fromTable != table && relation.toTable != table)
            continue;
        // A table that refers to itself is named among the others; several relations to one table
        // name it once.
        const int other = relation.fromTable == table ? relation.toTable : relation.fromTable;
        if (m_layout->cards[other].isInSight() && !others.contains(m_model->tables[other].name))
            others.append(m_model->tables[other].name);
    }
    const QString name = currentName();
    return others.isEmpty() ? name + u", joined to no table"_s
                            : name + u", joined to "_s + others.join(u", "_s);
}

void ErDiagramState::moveTable(int table, QPointF way)
{
    if (!m_layout || table < 0 || table >= m_layout->cards.size())
        return;
    // Replaces the layout instead of changing it, since the current painter and a running layout
    // may still read the old one.
    m_layout = std::make_shared<const ErdLayout>(
        erdWithMovedCard(*m_model, *m_layout, table, m_layout->cards[table].area.topLeft() + way));
    draw();
    // What is under way does not know of it.
    if (m_isArranging)
        arrange(false);
}

void ErDiagramState::moveCurrent(double x, double y)
{
    if (const int table = currentTable(); table >= 0)
        moveTable(table, {x, y});
}

void ErDiagramState::exportDiagram()
{
    if (m_painter && !m_model->tables.isEmpty())
        startFlow("Exporting a diagram failed", askAndExport());
}

// With all tables: hidden ones have their places back or stand below the others.
static ErdExport fileOf(const ErdPainter &shown, bool isEntire, const QString &format)
{
    ErdLook look = shown.look();
    look.search.clear();
    look.isFile = true;
    if (format == "png"_L1)
        look.canvas = Qt::transparent;
    const auto model = std::make_shared<const ErdModel>(shown.model());
    ErdLayout layout = shown.layout();
    // The flags here are all true and concern only the copy; what the page shows stays unchanged.
    if (isEntire)
        layout = erdWithShown(*model, layout, QList<bool>(model->tables.size(), true));
    return {std::make_shared<const ErdPainter>(
                model, std::make_shared<const ErdLayout>(std::move(layout)), look),
            {},
            format};
}

static bool isReadable(const ErdExport &what)
{
    constexpr double letters = 11, readable = 8; // pixels
    // Readable means a scale of at least 8/11, about 0.73. An area of 8,000 by 8,000 gets scale 1
    // and passes with 11 pixels; 12,000 by 12,000 gets 0.67, which leaves 7.3 pixels and fails.
    return erdImageScale(erdExportArea(what.painter->layout()).size()) * letters >= readable;
}

QCoro::Task<void> ErDiagramState::askAndExport()
{
    // The picture of this moment, whatever is read meanwhile.
    const std::shared_ptr<const ErdPainter> shown = m_painter;
    const QString image = u"png"_s;
    // Asking with one format is enough, as the scale depends on the layout alone.
    const QVariantMap properties{
        {u"baseName"_s, baseName()},
        {u"tableCount"_s, tableCount()},
        {u"shownCount"_s, shownCount()},
        {u"isEntireReadable"_s, isReadable(fileOf(*shown, true, image))},
        {u"isSelectionReadable"_s, isReadable(fileOf(*shown, false, image))}};
    QQmlEngine *engine = qmlEngine(this);
    const QVariant answer
        = co_await whileAlive(this,
                              engineObject<DialogService>(engine)->open(
                                  moduleFile(u"Designer", u"ErdExportOptionsDialog"), properties));
    if (!answer.isValid())
        co_return;
    const QVariantMap options = answer.toMap();
    ErdExport what = fileOf(*shown, options.value(u"exportEntire"_s).toBool(),
                            options.value(u"format"_s).toString());
    what.baseName = baseName();
    // Lives in this coroutine, so `run` has to be awaited and not merely started.
    ErdExportRunner runner(engine);
    co_await runner.run(what);
}
