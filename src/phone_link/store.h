// The files of the phone link: who this machine is to phones, which phones are paired, and the
// captures that they have sent or are still sending. docs/phone-link.md tells of the folders.
//
// Every function may be called from any thread. Readers find a document as it was before a change
// or after it, always whole.
#pragma once

#include <functional>
#include <map>
#include <mutex>

#include "base/result.h"
#include "net/tls_identity.h"
#include "phone_link/pairing_code.h"
#include "phone_link/records.h"

namespace torvane::phone_link {

struct LinkFolders {
  Path link;         // identity and paired phones
  Path captures;     // a folder for each capture
  Path models = {};  // networks that look at photos

  // In the user's local data and in their Documents. Creates nothing.
  static Result<LinkFolders> of_user();
};

class LinkStore {
 public:
  using Captured = std::function<void(const CaptureSession&)>;
  explicit LinkStore(LinkFolders folders, Captured captured = {},
                     PairingCode::Clock clock = std::chrono::steady_clock::now);

  const LinkFolders folders;
  const Captured captured;  // called once for each capture that is complete
  PairingCode pairing_code;

  Result<LinkState> load_or_create_phone_link_state();
  Result<> change_link_state(const std::function<void(LinkState&)>& change);

  // Phones know the machine by it, so it is made anew only where it is missing or broken.
  Result<net::TlsIdentity> load_or_create_link_certificate();

  // A folder that isn't created yet.
  Path new_session_folder(std::string_view title, std::string_view session_id) const;
  Result<> save_capture_session(const CaptureSession& session);
  // Newest first. What can't be read is left out.
  std::vector<CaptureSession> list_capture_sessions() const;
  std::optional<CaptureSession> find_capture_session(std::string_view session_id) const;

  // Held by whoever changes a capture or its files.
  std::unique_lock<std::mutex> lock_session(const std::string& session_id);

 private:
  Result<LinkState> load_state();  // under the mutex
  // Where the user has renamed its folder or taken it elsewhere, it lies there.
  static Result<CaptureSession> read_capture_session(const Path& folder);

  std::mutex mutex_;                            // state.json and the identity
  std::mutex sessions_mutex_;                   // the map alone
  std::map<std::string, std::mutex> sessions_;  // one for each capture of this run
};

// Holds what has been received of the file with this position.
Path part_file_path(const CaptureSession& session, size_t index);

}  // namespace torvane::phone_link
