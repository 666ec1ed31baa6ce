#pragma once

struct ssl_ctx_st;

// With the certificate of TestCertificates, for all stand-ins that speak TLS.
ssl_ctx_st *serverTlsContext();
