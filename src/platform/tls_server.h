#pragma once

#include <filesystem>
#include <memory>

#include "platform/sockets.h"

namespace zuno {

// Encrypted connections for browsers that come to this computer. Nobody vouches for its certificate: a visitor has to
// accept it once, as that of a printer or a router.

class TlsIdentity;  // a certificate with its key
using TlsIdentityPtr = std::shared_ptr<TlsIdentity>;

// The one in this folder, made when there is none yet; its key is readable by the user alone.
Result<TlsIdentityPtr> load_tls_identity(const std::filesystem::path& folder);

// The same connection, encrypted from now on.
Result<ConnectionPtr> accept_tls(ConnectionPtr connection, const TlsIdentityPtr& identity, std::chrono::milliseconds limit);

}  // namespace zuno
