/*
 * Speaks TLS over a plain Connection, as client or as server, and makes the server's own
 * certificate. OpenSSL gets two memory buffers instead of a socket: take_more fills one with what
 * arrives, and write_pending empties the other into the plain connection. start_tls and accept_tls
 * prepare a session and finish the handshake before they hand the connection out. accept_tls needs
 * the identity that load_tls_identity reads from disk, or creates there first.
 */
#include <fcntl.h>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/rand.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <unistd.h>

#include <memory>
#include <mutex>

#include "base/file_descriptor.h"
#include "base/text.h"
#include "platform/sockets.h"
#include "platform/tls_server.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;
using std::chrono::milliseconds;
using Clock = std::chrono::steady_clock;
using Context = std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)>;
using Session = std::unique_ptr<SSL, decltype(&SSL_free)>;

// Reports the oldest entry of this thread's error queue and drops the rest, or a later failure
// would be blamed on them.
std::string library_error() {
  char text[200] = "TLS error";
  if (const auto code = ERR_get_error()) ERR_error_string_n(code, text, sizeof(text));
  ERR_clear_error();
  return text;
}

// The library works on memory only; bytes go to and from the plain connection outside its lock, so that one thread can
// read while another writes.
class TlsConnection final : public Connection {
 public:
  TlsConnection(ConnectionPtr plain, Session session) : plain_(std::move(plain)), session_(std::move(session)) {}

  Result<> shake_hands(std::string_view host, milliseconds limit) {
    const auto deadline = Clock::now() + limit;
    while (true) {
      // SSL_get_error also looks at the error queue: an old entry would make a mere wait for bytes
      // look like a failure.
      ERR_clear_error();
      const int done = SSL_do_handshake(session_.get());
      const int problem = SSL_get_error(session_.get(), done);
      auto sent = flush(limit);  // also the reason why we refuse
      if (done == 1) return sent;
      // Asked before the general error, to name what is wrong with the certificate. A server's
      // session asks for none, so its verdict stays X509_V_OK.
      if (const long verdict = SSL_get_verify_result(session_.get()); verdict != X509_V_OK) {
        return fail(trf("the certificate of {} is not valid: {}", "chứng chỉ của {} không hợp lệ: {}", host,
                        X509_verify_cert_error_string(verdict)));
      }
      // An empty memory buffer shows up as WANT_READ, the one outcome that more bytes can mend.
      if (problem != SSL_ERROR_WANT_READ) return fail(library_error());
      // A failed send counts only now, since the refusals above say more than a broken connection
      // does.
      TRY(std::move(sent));
      // Rounded up, so that 0.4 ms left still waits 1 ms; past the deadline it is 0, not negative.
      const auto left = std::chrono::ceil<milliseconds>(deadline - Clock::now());
      const ReadState state = TRY(take_more(std::max(left, 0ms)));
      if (state == ReadState::TimedOut) return fail(tr("no answer to TLS", "không trả lời TLS"));
      if (state == ReadState::Ended) {
        return fail(tr("the connection was closed during TLS", "kết nối bị đóng khi bắt đầu TLS"));
      }
    }
  }

  // Asks the library first, because it may still hold decrypted bytes from an earlier chunk;
  // waiting on the plain connection before that could time out with data at hand.
  Result<ReadOutcome> read(std::span<uint8_t> room, milliseconds limit) override {
    const auto deadline = Clock::now() + limit;
    while (true) {
      size_t size = 0;
      bool answers = false;
      {
        std::lock_guard held(lock_);
        ERR_clear_error();
        if (SSL_read_ex(session_.get(), room.data(), room.size(), &size) == 1) {
          return ReadOutcome{ReadState::Data, size};
        }
        const int problem = SSL_get_error(session_.get(), 0);
        if (problem == SSL_ERROR_ZERO_RETURN) return ReadOutcome{ReadState::Ended};
        if (problem != SSL_ERROR_WANT_READ) return fail(library_error());
        // Reading can make the library produce something to send, such as the answer to a key
        // update. Without the flush it would lie there until the next write.
        answers = BIO_pending(SSL_get_wbio(session_.get())) > 0;
      }
      // Only after `lock_` is released: flush takes `writing_` and then `lock_` again.
      if (answers) TRY(flush(5s));
      const auto left = std::chrono::ceil<milliseconds>(deadline - Clock::now());
      const ReadState state = TRY(take_more(std::max(left, 0ms)));
      if (state != ReadState::Data) return ReadOutcome{state};
    }
  }

  Result<> write_all(std::span<const uint8_t> bytes, milliseconds limit) override {
    // Held from encrypting to sending: records are numbered, and the other side refuses those that
    // arrive in another order.
    std::lock_guard in_order(writing_);
    if (!bytes.empty()) {
      std::lock_guard held(lock_);
      size_t size = 0;
      ERR_clear_error();
      if (SSL_write_ex(session_.get(), bytes.data(), bytes.size(), &size) != 1) return fail(library_error());
    }
    return write_pending(limit);
  }

  void stop() override { plain_->stop(); }
  void finish() override {
    {
      std::lock_guard held(lock_);
      // This only puts the closing message into the buffer; the flush sends it, so it must come
      // before the plain connection finishes. The other side's answer is not awaited.
      SSL_shutdown(session_.get());
    }
    (void)flush(500ms);
    plain_->finish();
  }
  void limit_unsent(size_t bytes) override { plain_->limit_unsent(bytes); }
  SocketAddress peer() const override { return plain_->peer(); }
  SocketAddress local() const override { return plain_->local(); }

 private:
  Result<> flush(milliseconds limit) {
    std::lock_guard in_order(writing_);
    return write_pending(limit);
  }

  // What the library has made for the other side. The caller holds `writing_`.
  Result<> write_pending(milliseconds limit) {
    std::vector<uint8_t> pending;
    {
      std::lock_guard held(lock_);
      BIO* made = SSL_get_wbio(session_.get());
      pending.resize(BIO_ctrl_pending(made));
      if (!pending.empty()) BIO_read(made, pending.data(), static_cast<int>(pending.size()));
    }
    return plain_->write_all(pending, limit);
  }

  // The chunk need not be a whole record, as the library keeps a part until the rest comes. Only
  // one thread may read at a time: between the read and BIO_write no lock is held, and two threads
  // could swap their chunks.
  Result<ReadState> take_more(milliseconds limit) {
    std::array<uint8_t, 16384> room;
    const ReadOutcome got = TRY(plain_->read(room, limit));
    if (got.state == ReadState::Data) {
      std::lock_guard held(lock_);
      BIO_write(SSL_get_rbio(session_.get()), room.data(), static_cast<int>(got.size));
    }
    return got.state;
  }

  ConnectionPtr plain_;
  Session session_;
  std::mutex lock_;     // of the session
  std::mutex writing_;  // keeps what goes out in order; taken before `lock_`
};

}  // namespace

Result<ConnectionPtr> start_tls(ConnectionPtr connection, std::string_view host, milliseconds limit) {
  const std::string name(host);
  // The session takes its own reference to the context, so this one may end with the function.
  const Context context(SSL_CTX_new(TLS_client_method()), SSL_CTX_free);
  if (!context) return fail(library_error());
  SSL_CTX_set_min_proto_version(context.get(), TLS1_2_VERSION);
  SSL_CTX_set_default_verify_paths(context.get());
  SSL_CTX_set_verify(context.get(), SSL_VERIFY_PEER, nullptr);

  Session session(SSL_new(context.get()), SSL_free);
  if (!session) return fail(library_error());
  SSL_set_connect_state(session.get());
  // The first buffer is for what arrives, the second for what goes out; the session frees both.
  SSL_set_bio(session.get(), BIO_new(BIO_s_mem()), BIO_new(BIO_s_mem()));
  // A certificate may be for an address in digits; those are not announced by name.
  if (X509_VERIFY_PARAM_set1_ip_asc(SSL_get0_param(session.get()), name.c_str()) != 1) {
    ERR_clear_error();
    // The first call sets the name the certificate must carry, the second tells the server which
    // name is wanted, in case it has several.
    if (SSL_set1_host(session.get(), name.c_str()) != 1 || SSL_set_tlsext_host_name(session.get(), name.c_str()) != 1) {
      return fail(library_error());
    }
  }
  auto secured = std::make_shared<TlsConnection>(std::move(connection), std::move(session));
  TRY(secured->shake_hands(host, limit));
  return secured;
}

// The certificate, key and settings that all sessions accepted with it share.
class TlsIdentity {
 public:
  explicit TlsIdentity(Context context) : context_(std::move(context)) {}
  SSL_CTX* context() const { return context_.get(); }

 private:
  Context context_;
};

namespace {

// Certificate and key in one file, which appears under its name whole or not at all.
Result<> make_identity(const std::filesystem::path& file) {
  const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(EVP_EC_gen("P-256"), EVP_PKEY_free);
  const std::unique_ptr<X509, decltype(&X509_free)> made(X509_new(), X509_free);
  if (!key || !made) return fail(library_error());
  X509* certificate = made.get();
  // Counted from zero: 2 means X.509 version 3.
  X509_set_version(certificate, 2);
  std::array<uint8_t, 8> serial;  // browsers refuse two certificates of one name and number
  RAND_bytes(serial.data(), serial.size());
  // Clears the top bit, so 0xff becomes 0x7f and the number stays positive within its eight bytes.
  serial[0] &= 0x7f;
  const std::unique_ptr<BIGNUM, decltype(&BN_free)> number(BN_bin2bn(serial.data(), serial.size(), nullptr), BN_free);
  BN_to_ASN1_INTEGER(number.get(), X509_get_serialNumber(certificate));
  constexpr long day = 24 * 60 * 60;
  // A day back, for clients whose clocks are behind.
  X509_gmtime_adj(X509_getm_notBefore(certificate), -day);
  X509_gmtime_adj(X509_getm_notAfter(certificate), 3650 * day);
  X509_set_pubkey(certificate, key.get());
  X509_NAME* name = X509_get_subject_name(certificate);
  X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_UTF8, reinterpret_cast<const unsigned char*>("Zuno"), -1, -1, 0);
  X509_set_issuer_name(certificate, name);
  // Comes last, since the signature covers all the fields set above. Subject and issuer are the
  // same: the certificate vouches for itself.
  if (X509_sign(certificate, key.get(), EVP_sha256()) == 0) return fail(library_error());

  // In the same folder, so that rename can replace the file in one step; the process number keeps
  // two processes off one draft.
  const std::filesystem::path draft = file.native() + "." + std::to_string(getpid()) + ".new";
  // Only the owner gets access, because the key is written without a password.
  const FileDescriptor opened(open(draft.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
  if (!opened) return std::unexpected(system_error(errno));
  const std::unique_ptr<BIO, decltype(&BIO_free)> out(BIO_new_fd(opened.get(), BIO_NOCLOSE), BIO_free);
  // Without fsync before the rename, a power cut could leave the final name on a file that lacks
  // its contents.
  const bool written = PEM_write_bio_PrivateKey(out.get(), key.get(), nullptr, nullptr, 0, nullptr, nullptr) == 1 &&
                       PEM_write_bio_X509(out.get(), certificate) == 1 && fsync(opened.get()) == 0;
  if (!written || rename(draft.c_str(), file.c_str()) != 0) {
    // Saved first, since unlink may change errno.
    const int problem = errno;
    unlink(draft.c_str());
    return std::unexpected(system_error(problem));
  }
  return {};
}

}  // namespace

Result<TlsIdentityPtr> load_tls_identity(const std::filesystem::path& folder) {
  const std::filesystem::path file = folder / "certificate.pem";
  const auto load = [&]() -> Result<TlsIdentityPtr> {
    Context context(SSL_CTX_new(TLS_server_method()), SSL_CTX_free);
    if (!context) return fail(library_error());
    SSL_CTX_set_min_proto_version(context.get(), TLS1_2_VERSION);
    // Certificate first: loading the key then also checks that the two belong together.
    if (SSL_CTX_use_certificate_file(context.get(), file.c_str(), SSL_FILETYPE_PEM) != 1 ||
        SSL_CTX_use_PrivateKey_file(context.get(), file.c_str(), SSL_FILETYPE_PEM) != 1) {
      return fail(library_error());
    }
    return std::make_shared<TlsIdentity>(std::move(context));
  };
  // Whatever made loading fail, a missing file or a damaged one, a new identity takes its place,
  // and clients then see another certificate.
  if (auto loaded = load()) return loaded;
  TRY(make_identity(file));
  return load();
}

Result<ConnectionPtr> accept_tls(ConnectionPtr connection, const TlsIdentityPtr& identity, milliseconds limit) {
  Session session(SSL_new(identity->context()), SSL_free);
  if (!session) return fail(library_error());
  SSL_set_accept_state(session.get());
  SSL_set_bio(session.get(), BIO_new(BIO_s_mem()), BIO_new(BIO_s_mem()));
  auto secured = std::make_shared<TlsConnection>(std::move(connection), std::move(session));
  // The host only serves the message about a bad certificate, and here none is asked for.
  TRY(secured->shake_hands("", limit));
  return secured;
}

}  // namespace zuno
