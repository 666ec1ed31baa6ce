#pragma once

#include <QPointer>

// Shows on a form that its work goes on, as long as the form is there.
template <typename Form> class BusyMark
{
public:
    using SetBusy = void (Form::*)(bool);

    BusyMark(Form *form, SetBusy setBusy)
        : m_form(form)
        , m_setBusy(setBusy)
    {
        (form->*setBusy)(true);
    }
    ~BusyMark()
    {
        if (m_form)
            (m_form->*m_setBusy)(false);
    }
    Q_DISABLE_COPY_MOVE(BusyMark)

private:
    const QPointer<Form> m_form;
    const SetBusy m_setBusy;
};
