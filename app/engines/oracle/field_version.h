#pragma once

// Client and server agree on a version of the fields. From each of these on, messages hold more.
namespace FieldVersion {
enum {
    Oldest = 7, // of release 12.1
    SecondRelease = 8, // 12.2: one field in columns, five in execute requests
    TwoMoreInRequests = 9, // execute requests
    TwoMoreInErrors = 14,
    Domains = 17, // in columns
    Token = 18, // in the head of each call
    Annotations = 20, // in columns
    Vectors = 24, // likewise
    MarkedEnds = 24, // of answers
    Newest = 24
};
}
