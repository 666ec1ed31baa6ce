#pragma once

#include <QObject>
#include <QtQml/qqmlregistration.h>

// How one step of a test stands; a TestStepRow shows it.
namespace TestStep {
Q_NAMESPACE
QML_ELEMENT

enum Status { Pending, Running, Success, Failed };
Q_ENUM_NS(Status)
} // namespace TestStep
