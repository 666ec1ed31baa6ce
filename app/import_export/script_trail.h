#pragma once

#include "engines/engine_error.h"
#include "import_export/script_look.h"

// What a script has made, dropped and failed to do on its way: it tells whether the next statement
// would hit what was there before the script.
class ScriptTrail
{
public:
    // `place`: where names without a schema lead at first.
    ScriptTrail(const ScriptLook &look, const QString &place)
        : m_look(look)
        , m_objects(place)
    { }

    // Whether the statement that ends at this byte of the script may delete or change something
    // old. What it drops and makes anew is not lost, as long as no rows were to be copied.
    bool changesOld(const StatementEffect &effect, qint64 end) const;
    // Whether it adds rows to a table that has kept its old ones.
    bool fillsOld(const StatementEffect &effect) const;
    // Whether something has failed that the script may rely on.
    bool isBroken() const { return m_isBroken; }
    // Whether rows may lie in a temporary table alone, which would not outlast the run, or the
    // script has yet to make anew what it has dropped, or a view for which it has made a stand-in.
    bool mustGoOn() const { return !m_emptied.isEmpty() || !m_owed.isEmpty(); }

    void noteRun(const StatementEffect &effect, qint64 end);
    void noteFilled(const QString &written);
    void noteFailure(const StatementEffect &effect);
    void forgetOwn() { m_objects.forgetOwn(); }
    // `place`: as above. `isEmpty`: no table was there before the script.
    void enterDatabase(const QString &place, bool isEmpty);

    // By its name alone, in whatever schema.
    bool hasTouched(const QString &table) const { return m_touched.contains(table.toLower()); }
    bool hasMade(const QString &table) const { return m_made.contains(table.toLower()); }

    const ScriptObjects &objects() const { return m_objects; }

private:
    QSet<QString> keysOf(const StatementEffect &effect) const;
    bool isNew(const NamedObject &object) const;
    bool altersNew(const StatementEffect &effect) const;

    const ScriptLook &m_look;
    ScriptObjects m_objects;
    std::optional<QString> m_newPlace; // whose tables all came by the script
    bool m_isBroken = false;
    bool m_copiesRows = false; // so old ones may lie anywhere
    bool m_lacksCopy = false; // of old rows, since the statement that was to make it has failed
    bool m_hasTemporary = false;
    QSet<QString> m_emptied; // since then, and not filled again; by ScriptObjects
    QSet<QString> m_owed; // likewise
    QSet<QString> m_touched;
    QSet<QString> m_made;
};

// Of a DROP that has failed: then it has what it wanted. Scripts drop in front of what they make.
bool isNotThere(const Dialect &dialect, const EngineError &error);
