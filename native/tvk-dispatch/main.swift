// Moves the pointer, presses keys and works on the controls of other applications, for the application that starts it.
// It reads one JSON object a line and answers each with one of the same id. It ends when its input does.

import AppKit
import ApplicationServices
import Carbon

typealias Fields = [String: Any]

/// A sentence for the user, in place of an answer.
struct Refusal: Error {
  let words: String
  /// Nobody knows: the application hasn't answered.
  let mayBeDone: Bool
  init(_ words: String, mayBeDone: Bool = false) {
    self.words = words
    self.mayBeDone = mayBeDone
  }
}

/// In seconds: whoever asks waits for 5 or more.
let patience = 4.5
/// When the request under way has to be through.
var deadline = Date()

/// Requests wait for each other and for applications, and somebody may have tried again by now.
func refuseLate() throws {
  if Date() > deadline { throw Refusal("Applications took too long to answer. Nothing was done. Try again.") }
}

/// The application that has started this. Nothing is pressed or typed in its windows: it could approve there.
let ours = getppid()

func number(_ fields: Fields, _ name: String) throws -> Double {
  guard let value = fields[name] as? Double else { throw Refusal("\(name) is missing") }
  return value
}

func text(_ fields: Fields, _ name: String) -> String { fields[name] as? String ?? "" }

func point(_ fields: Fields, _ x: String = "x", _ y: String = "y") throws -> CGPoint {
  try CGPoint(x: number(fields, x), y: number(fields, y))
}

/// Without the permission, macOS drops what is posted, and says nothing.
func requireAccessibility() throws {
  if AXIsProcessTrusted() { return }
  throw Refusal(
    "macOS doesn’t let DuvevOV use other applications. Allow it under System Settings → Privacy & Security → Accessibility.")
}

// MARK: Pointer

func pointer() -> CGPoint { CGEvent(source: nil)?.location ?? .zero }

func post(_ event: CGEvent?) throws {
  guard let event else { throw Refusal("macOS made no event of this.") }
  event.post(tap: .cghidEventTap)
  usleep(8000)
}

let buttons: [String: (CGMouseButton, CGEventType, CGEventType)] = [
  "left": (.left, .leftMouseDown, .leftMouseUp),
  "right": (.right, .rightMouseDown, .rightMouseUp),
  "middle": (.center, .otherMouseDown, .otherMouseUp),
]

func mouse(_ type: CGEventType, _ at: CGPoint, _ button: CGMouseButton = .left, count: Int = 0) throws {
  let event = CGEvent(mouseEventSource: nil, mouseType: type, mouseCursorPosition: at, mouseButton: button)
  if count > 0 { event?.setIntegerValueField(.mouseEventClickState, value: Int64(count)) }
  try post(event)
}

func windowList(_ which: CGWindowListOption) -> [Fields] {
  CGWindowListCopyWindowInfo([which, .excludeDesktopElements], kCGNullWindowID) as? [Fields] ?? []
}

func isOurs(_ window: Fields) -> Bool { window[kCGWindowOwnerPID as String] as? pid_t == ours }

func details(_ window: Int) -> Fields {
  (CGWindowListCopyWindowInfo(.optionIncludingWindow, CGWindowID(window)) as? [Fields])?.first ?? [:]
}

func covers(_ window: Fields, _ at: CGPoint) -> Bool {
  guard let bounds = window[kCGWindowBounds as String] as? NSDictionary else { return false }
  return CGRect(dictionaryRepresentation: bounds as CFDictionary)?.contains(at) ?? false
}

/// The window that a click would reach, which isn't always the topmost: the Dock has one above all others that can't be
/// seen, and lets clicks through. 0 if there is none. Points count from the top here, and from the bottom there.
func windowReached(at: CGPoint, below: Int) -> Int {
  let height = CGDisplayBounds(CGMainDisplayID()).height
  return NSWindow.windowNumber(at: NSPoint(x: at.x, y: height - at.y), belowWindowWithWindowNumber: below)
}

/// The application names those of its own windows that let the pointer through.
func refuseOwnWindow(at: CGPoint, _ fields: Fields) throws {
  let passed = fields["through"] as? [Int] ?? []
  var reached = windowReached(at: at, below: 0)
  while reached > 0 && passed.contains(reached) { reached = windowReached(at: at, below: reached) }
  // Where macOS names none, any of ours counts.
  let isInTheWay =
    reached > 0
    ? isOurs(details(reached))
    : windowList(.optionOnScreenOnly).contains {
      isOurs($0) && covers($0, at) && !passed.contains($0[kCGWindowNumber as String] as? Int ?? 0)
    }
  if isInTheWay {
    throw Refusal("A window of DuvevOV lies at this point, and nothing is pressed in it. Move it, then try again.")
  }
}

func click(_ fields: Fields) throws {
  guard let (button, down, up) = buttons[text(fields, "button")] else { throw Refusal("unknown button") }
  let at = try point(fields)
  try refuseOwnWindow(at: at, fields)
  try mouse(.mouseMoved, at)
  let clicks = try Int(number(fields, "count"))
  for count in 1...max(1, min(3, clicks)) {
    try mouse(down, at, button, count: count)
    try mouse(up, at, button, count: count)
  }
}

func drag(_ fields: Fields) throws {
  let from = try point(fields, "x1", "y1")
  let to = try point(fields, "x2", "y2")
  try refuseOwnWindow(at: from, fields)
  try refuseOwnWindow(at: to, fields)
  try mouse(.mouseMoved, from)
  try mouse(.leftMouseDown, from, count: 1)
  // Applications take a single leap for no drag.
  for step in 1...10 {
    let part = Double(step) / 10
    try mouse(.leftMouseDragged, CGPoint(x: from.x + (to.x - from.x) * part, y: from.y + (to.y - from.y) * part))
  }
  try mouse(.leftMouseUp, to, count: 1)
}

/// For macOS plus is left and up; here it is right and up.
func scroll(_ fields: Fields) throws {
  let at = try point(fields)
  try mouse(.mouseMoved, at)
  let right = try Int32(number(fields, "dx"))
  let up = try Int32(number(fields, "dy"))
  try post(
    CGEvent(scrollWheelEvent2Source: nil, units: .line, wheelCount: 2, wheel1: up, wheel2: -right, wheel3: 0))
}

// MARK: Keys

func refuseOwnFront() throws {
  if NSWorkspace.shared.frontmostApplication?.processIdentifier == ours {
    throw Refusal("DuvevOV itself is in front, and nothing is typed in its windows. Bring the other application to the front.")
  }
}

/// An event carries at most 20 characters. Line ends and tabs are keys.
func typeText(_ fields: Fields) throws {
  var piece: [UniChar] = []
  func flush() throws {
    if piece.isEmpty { return }
    try refuseOwnFront()
    try tap(0, [], piece)
    piece = []
  }
  for character in text(fields, "text") {
    let key: Int? = character.isNewline ? kVK_Return : character == "\t" ? kVK_Tab : nil
    if let key {
      try flush()
      try press(CGKeyCode(key), [])
      continue
    }
    let units = Array(String(character).utf16)
    if piece.count + units.count > 20 { try flush() }
    piece += units
  }
  try flush()
}

/// The keys that are held for a shortcut, with their flags.
let modifiers: [(CGKeyCode, CGEventFlags)] = [
  (0x3B, CGEventFlags(rawValue: 0x40000)),  // Control
  (0x3A, CGEventFlags(rawValue: 0x80000)),  // Option
  (0x38, CGEventFlags(rawValue: 0x20000)),  // Shift
  (0x37, CGEventFlags(rawValue: 0x100000)),  // Command
  (0x3F, CGEventFlags(rawValue: 0x800000)),  // Fn
]

/// Applications that are only told of a modifier, and never see its key released, take it as held from then on.
func press(_ key: CGKeyCode, _ flags: CGEventFlags) throws {
  try refuseOwnFront()
  var held: CGEventFlags = []
  defer {
    for (modifier, flag) in modifiers.reversed() where held.contains(flag) {
      held.remove(flag)
      try? turn(modifier, isDown: false, held)
    }
  }
  for (modifier, flag) in modifiers where flags.contains(flag) {
    held.insert(flag)
    try turn(modifier, isDown: true, held)
  }
  try refuseOwnFront()
  try tap(key, flags)
}

/// Whatever the key has brought to the front, it is released.
func tap(_ key: CGKeyCode, _ flags: CGEventFlags, _ text: [UniChar] = []) throws {
  try turn(key, isDown: true, flags, text)
  try turn(key, isDown: false, flags, text)
}

func turn(_ key: CGKeyCode, isDown: Bool, _ flags: CGEventFlags, _ text: [UniChar] = []) throws {
  let event = CGEvent(keyboardEventSource: nil, virtualKey: key, keyDown: isDown)
  event?.flags = flags
  if !text.isEmpty { event?.keyboardSetUnicodeString(stringLength: text.count, unicodeString: text) }
  try post(event)
}

/// What stands at the numbers of an American keyboard.
let american: [Int: String] = [
  kVK_ANSI_A: "a", kVK_ANSI_B: "b", kVK_ANSI_C: "c", kVK_ANSI_D: "d", kVK_ANSI_E: "e", kVK_ANSI_F: "f",
  kVK_ANSI_G: "g", kVK_ANSI_H: "h", kVK_ANSI_I: "i", kVK_ANSI_J: "j", kVK_ANSI_K: "k", kVK_ANSI_L: "l",
  kVK_ANSI_M: "m", kVK_ANSI_N: "n", kVK_ANSI_O: "o", kVK_ANSI_P: "p", kVK_ANSI_Q: "q", kVK_ANSI_R: "r",
  kVK_ANSI_S: "s", kVK_ANSI_T: "t", kVK_ANSI_U: "u", kVK_ANSI_V: "v", kVK_ANSI_W: "w", kVK_ANSI_X: "x",
  kVK_ANSI_Y: "y", kVK_ANSI_Z: "z", kVK_ANSI_0: "0", kVK_ANSI_1: "1", kVK_ANSI_2: "2", kVK_ANSI_3: "3",
  kVK_ANSI_4: "4", kVK_ANSI_5: "5", kVK_ANSI_6: "6", kVK_ANSI_7: "7", kVK_ANSI_8: "8", kVK_ANSI_9: "9",
  kVK_ANSI_Minus: "-", kVK_ANSI_Equal: "=", kVK_ANSI_LeftBracket: "[", kVK_ANSI_RightBracket: "]",
  kVK_ANSI_Backslash: "\\", kVK_ANSI_Semicolon: ";", kVK_ANSI_Quote: "'", kVK_ANSI_Comma: ",",
  kVK_ANSI_Period: ".", kVK_ANSI_Slash: "/", kVK_ANSI_Grave: "`",
]

/// The key that gives a character on the user's own keyboard, and whether Shift is needed: numbers mean places, so on a
/// French one, the American A with Command would quit the application.
func placeOf(_ wanted: String) -> (CGKeyCode, CGEventFlags)? {
  guard let source = TISCopyCurrentASCIICapableKeyboardLayoutInputSource()?.takeRetainedValue(),
    let property = TISGetInputSourceProperty(source, kTISPropertyUnicodeKeyLayoutData)
  else { return nil }
  let data = Unmanaged<CFData>.fromOpaque(property).takeUnretainedValue() as Data
  return data.withUnsafeBytes { (bytes: UnsafeRawBufferPointer) -> (CGKeyCode, CGEventFlags)? in
    guard let layout = bytes.baseAddress?.assumingMemoryBound(to: UCKeyboardLayout.self) else { return nil }
    for shift in [UInt32(0), UInt32(shiftKey >> 8)] {
      for key in UInt16(0)..<UInt16(128) {
        var dead: UInt32 = 0
        var length = 0
        var characters = [UniChar](repeating: 0, count: 4)
        let status = UCKeyTranslate(
          layout, key, UInt16(kUCKeyActionDown), shift, UInt32(LMGetKbdType()),
          OptionBits(kUCKeyTranslateNoDeadKeysMask), &dead, characters.count, &length, &characters)
        if status == noErr, length > 0, String(utf16CodeUnits: characters, count: length) == wanted {
          return (CGKeyCode(key), shift == 0 ? [] : .maskShift)
        }
      }
    }
    return nil
  }
}

func pressKey(_ fields: Fields) throws {
  let code = try Int(number(fields, "keycode"))
  let flags = try CGEventFlags(rawValue: UInt64(number(fields, "flags")))
  guard let character = american[code] else { return try press(CGKeyCode(code), flags) }
  guard let (place, shift) = placeOf(character) else {
    throw Refusal("This keyboard has no key for “\(character)”. Nothing was pressed.")
  }
  try press(place, flags.union(shift))
}

// MARK: Displays and windows

func topology() -> Fields {
  var ids = [CGDirectDisplayID](repeating: 0, count: 32)
  var count: UInt32 = 0
  CGGetActiveDisplayList(UInt32(ids.count), &ids, &count)
  let displays = ids.prefix(Int(count)).map { id -> Fields in
    let bounds = CGDisplayBounds(id)
    return [
      "id": id, "isMain": CGDisplayIsMain(id) != 0,
      "x": bounds.minX, "y": bounds.minY, "width": bounds.width, "height": bounds.height,
    ]
  }
  return ["displays": displays]
}

/// Those on the screen from front to back, then the others: only a list of the former has an order.
func windows() -> Fields {
  let shown = windowList(.optionOnScreenOnly)
  let hidden = windowList(.optionAll).filter { $0[kCGWindowIsOnscreen as String] as? Bool != true }
  let found = (shown + hidden).compactMap { window -> Fields? in
    guard let bounds = window[kCGWindowBounds as String] as? Fields else { return nil }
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
  return ["windows": found]
}

// MARK: Controls

/// In seconds. An application that hangs mustn't keep the others waiting.
let answersIn: Float = 2

let silence = Refusal("The application doesn’t answer. Wait until it does, then try again.")

/// Ends the request at the first question that isn't answered: each further one would take as long again. Some controls
/// refuse in the same words, but at once.
@discardableResult
func asked(_ question: () -> AXError) throws -> AXError {
  let start = Date()
  let status = question()
  if status == .cannotComplete && Date().timeIntervalSince(start) > Double(answersIn) / 2 { throw silence }
  return status
}

func attribute(_ element: AXUIElement, _ name: String) throws -> CFTypeRef? {
  var value: CFTypeRef?
  return try asked { AXUIElementCopyAttributeValue(element, name as CFString, &value) } == .success ? value : nil
}

func words(_ element: AXUIElement, _ name: String) throws -> String { try attribute(element, name) as? String ?? "" }

func element(_ value: CFTypeRef?) -> AXUIElement? {
  guard let value, CFGetTypeID(value) == AXUIElementGetTypeID() else { return nil }
  return (value as! AXUIElement)
}

let listed: Set<String> = [
  "AXButton", "AXCheckBox", "AXColorWell", "AXComboBox", "AXDateField", "AXDisclosureTriangle", "AXIncrementor",
  "AXLink", "AXMenuButton", "AXPopUpButton", "AXRadioButton", "AXSearchField", "AXSlider", "AXSwitch", "AXTab",
  "AXTextArea", "AXTextField", "AXTimeField",
]

let most = 400

struct Control {
  let element: AXUIElement
  let role: String
  let name: String
  let isEnabled: Bool
}

func isEnabled(_ control: AXUIElement) throws -> Bool { try attribute(control, kAXEnabledAttribute) as? Bool ?? true }

/// What a control is called, never what it holds: a button's title, a field's label.
func nameOf(_ control: AXUIElement) throws -> String {
  let label = try element(attribute(control, kAXTitleUIElementAttribute))
  let sources = [
    (control, kAXTitleAttribute), (control, kAXDescriptionAttribute), (label, kAXValueAttribute),
    (label, kAXTitleAttribute), (control, kAXPlaceholderValueAttribute), (control, kAXHelpAttribute),
  ]
  for case let (source?, attribute) in sources {
    let name = try words(source, attribute)
    if !name.isEmpty { return name }
  }
  return ""
}

func runningApplication(_ bundleId: String) throws -> NSRunningApplication {
  let running = NSRunningApplication.runningApplications(withBundleIdentifier: bundleId)
  guard let application = running.first else {
    throw Refusal("\(bundleId) isn’t running. Open it, then try again.")
  }
  if application.processIdentifier == ours || application.bundleIdentifier == ourBundleId {
    throw Refusal("That is DuvevOV itself, and only the user presses anything there.")
  }
  return application
}

let ourBundleId = NSRunningApplication(processIdentifier: ours)?.bundleIdentifier ?? "-"

func controls(_ bundleId: String) throws -> [Control] {
  try requireAccessibility()
  let application = AXUIElementCreateApplication(try runningApplication(bundleId).processIdentifier)
  // Applications made of web pages build their controls only when asked, a moment later.
  let status = try asked {
    AXUIElementSetAttributeValue(application, "AXManualAccessibility" as CFString, kCFBooleanTrue)
  }
  var found = try list(application)
  if status == .success && found.count < 10 {
    usleep(700_000)
    found = try list(application)
  }
  return found
}

func list(_ application: AXUIElement) throws -> [Control] {
  var value: CFTypeRef?
  let status = AXUIElementCopyAttributeValue(application, kAXFocusedWindowAttribute as CFString, &value)
  if status == .cannotComplete { throw silence }
  let first = try (attribute(application, kAXWindowsAttribute) as? [AXUIElement])?.first
  guard let window = try element(value) ?? element(attribute(application, kAXMainWindowAttribute)) ?? first else {
    throw Refusal("The application has no open window.")
  }
  var found: [Control] = []
  func visit(_ node: AXUIElement, _ depth: Int) throws {
    // A tree can be endless.
    if found.count >= most || depth > 60 || Date() > deadline { return }
    let role = try words(node, kAXRoleAttribute)
    if listed.contains(role) {
      found.append(try Control(element: node, role: role, name: nameOf(node), isEnabled: isEnabled(node)))
    }
    for child in try attribute(node, kAXChildrenAttribute) as? [AXUIElement] ?? [] { try visit(child, depth + 1) }
  }
  try visit(window, 0)
  return found
}

/// As it was listed last, by application: a number means the control that stood there then.
var snapshots: [String: [Control]] = [:]

func axSnapshot(_ fields: Fields) throws -> Fields {
  let bundleId = text(fields, "bundleId")
  let found = try controls(bundleId)
  snapshots[bundleId] = found
  return [
    "elements": found.enumerated().map { index, control -> Fields in
      ["ref": index, "role": control.role, "name": control.name, "enabled": control.isEnabled]
    }
  ]
}

func axPerform(_ fields: Fields) throws -> Fields {
  try requireAccessibility()
  let bundleId = text(fields, "bundleId")
  _ = try runningApplication(bundleId)
  let ref = try Int(number(fields, "ref"))
  guard let found = snapshots[bundleId], found.indices.contains(ref) else {
    throw Refusal("There is no control \(ref) in this window. List it anew.")
  }
  let control = found[ref].element
  if try words(control, kAXRoleAttribute).isEmpty {
    throw Refusal("the window changed — that control is gone. Nothing was done.")
  }
  // Read anew: the same button may be called something else by now.
  let name = try nameOf(control)
  if let expected = fields["expect"] as? String, name != expected {
    throw Refusal("the window changed — control \(ref) is now '\(name)', not '\(expected)'. Nothing was done.")
  }
  if try !isEnabled(control) { throw Refusal("'\(name)' is disabled at the moment. Nothing was done.") }
  let (status, done) = try act(control, text(fields, "action"), text(fields, "text"))
  switch status {
  case .success: return ["performed": "\(done) \(name)"]
  // Whoever presses "Send" closes its window, and then there is no control that could answer.
  case .invalidUIElement: throw Refusal("The control was gone afterwards.", mayBeDone: true)
  case .actionUnsupported, .attributeUnsupported: throw Refusal("'\(name)' can’t be used like this. Nothing was done.")
  // It may have opened a question that the user has to answer first.
  case .cannotComplete: throw Refusal("The application hasn’t answered yet.", mayBeDone: true)
  default: throw Refusal("'\(name)' refused this (\(status.rawValue)).")
  }
}

/// What a click at a point would reach, by its name. A text or a picture in a button stands for the button.
func axNameAt(_ fields: Fields) throws -> Fields {
  try requireAccessibility()
  let pid = try runningApplication(text(fields, "bundleId")).processIdentifier
  let at = try point(fields)
  var found: AXUIElement?
  try asked { AXUIElementCopyElementAtPosition(AXUIElementCreateApplication(pid), Float(at.x), Float(at.y), &found) }
  while let node = found {
    let role = try words(node, kAXRoleAttribute)
    if listed.contains(role) || role == kAXMenuItemRole { return ["name": try nameOf(node)] }
    found = try element(attribute(node, kAXParentAttribute))
  }
  return [:]
}

func act(_ element: AXUIElement, _ action: String, _ value: String) throws -> (AXError, String) {
  switch action {
  case "press":
    try refuseLate()
    return (AXUIElementPerformAction(element, kAXPressAction as CFString), "pressed")
  case "focus":
    return (AXUIElementSetAttributeValue(element, kAXFocusedAttribute as CFString, kCFBooleanTrue), "went to")
  case "setValue":
    try asked { AXUIElementSetAttributeValue(element, kAXFocusedAttribute as CFString, kCFBooleanTrue) }
    // What a password field holds can't be read.
    let isSecret = try words(element, kAXSubroleAttribute) == kAXSecureTextFieldSubrole
    let before = try words(element, kAXValueAttribute)
    try refuseLate()
    let status = AXUIElementSetAttributeValue(element, kAXValueAttribute as CFString, value as CFString)
    if status != .success || isSecret || before == value { return (status, "filled in") }
    // Some fields take a text only in appearance.
    let after = try? words(element, kAXValueAttribute)
    return (after == before ? .failure : status, "filled in")
  default: return (.actionUnsupported, action)
  }
}

// MARK: Lines

func carryOut(_ fields: Fields) throws -> Fields {
  let command = text(fields, "cmd")
  // `exit` would wait for the thread that reads.
  if command == "quit" { _exit(0) }
  try refuseLate()
  if ["move", "click", "drag", "scroll", "type", "key"].contains(command) { try requireAccessibility() }
  switch command {
  case "move": try mouse(.mouseMoved, try point(fields))
  case "click": try click(fields)
  case "drag": try drag(fields)
  case "scroll": try scroll(fields)
  case "type": try typeText(fields)
  case "key": try pressKey(fields)
  case "cursor":
    let at = pointer()
    return ["observed": ["x": at.x, "y": at.y]]
  case "topology": return topology()
  case "windows": return windows()
  case "axSnapshot": return try axSnapshot(fields)
  case "axPerform": return try axPerform(fields)
  case "axNameAt": return try axNameAt(fields)
  default: throw Refusal("unknown command \(command)")
  }
  return [:]
}

func answer(_ line: String, until end: Date) {
  guard let fields = (try? JSONSerialization.jsonObject(with: Data(line.utf8))) as? Fields else { return }
  deadline = end
  var reply: Fields = ["id": fields["id"] ?? NSNull()]
  do {
    reply.merge(try carryOut(fields)) { _, new in new }
    reply["ok"] = true
  } catch {
    reply["ok"] = false
    reply["error"] = (error as? Refusal)?.words ?? String(describing: error)
    if (error as? Refusal)?.mayBeDone == true { reply["mayBeDone"] = true }
  }
  guard let data = try? JSONSerialization.data(withJSONObject: reply) else { return }
  FileHandle.standardOutput.write(data + Data("\n".utf8))
}

// Only an application is told of windows.
_ = NSApplication.shared
AXUIElementSetMessagingTimeout(AXUIElementCreateSystemWide(), answersIn)

// What macOS tells about other applications arrives on the main thread, which therefore may not wait for lines.
DispatchQueue.global().async {
  while let line = readLine() {
    let end = Date().addingTimeInterval(patience)
    DispatchQueue.main.async { answer(line, until: end) }
  }
  // After what is under way: no key stays pressed.
  DispatchQueue.main.async { exit(0) }
}
RunLoop.main.run()
