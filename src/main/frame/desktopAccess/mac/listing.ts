/**
 * A script for `swift -e` that lists all windows. The helper program `tvk-dispatch` is asked first: it is faster, and
 * `swift` only comes with Apple's developer tools.
 */
export const MAC_SWIFT_SCRIPT = `import AppKit
let all = CGWindowListCopyWindowInfo([.optionAll, .excludeDesktopElements], kCGNullWindowID) as? [[String: Any]] ?? []
let found = all.compactMap { window -> [String: Any]? in
  guard let bounds = window[kCGWindowBounds as String] as? [String: Any] else { return nil }
  let pid = window[kCGWindowOwnerPID as String] as? Int ?? 0
  let bundleId = NSRunningApplication(processIdentifier: pid_t(pid))?.bundleIdentifier
  return [
    "ownerName": window[kCGWindowOwnerName as String] as? String ?? "",
    "bundleId": bundleId.map { $0 as Any } ?? NSNull(),
    "pid": pid,
    "title": window[kCGWindowName as String] as? String ?? "",
    "x": bounds["X"] ?? 0, "y": bounds["Y"] ?? 0, "width": bounds["Width"] ?? 0, "height": bounds["Height"] ?? 0,
    "isOnscreen": window[kCGWindowIsOnscreen as String] as? Bool ?? false,
    "layer": window[kCGWindowLayer as String] as? Int ?? -1,
  ]
}
print(String(data: try! JSONSerialization.data(withJSONObject: found), encoding: .utf8)!)`
