// Captures what one application plays, and tells when somebody speaks in it, for the application that starts this. It
// reads one JSON object a line, and ends when its input does. It writes lines of JSON, and between them frames of sound:
// "AUD ", the number of bytes, a line end, and that many bytes of 16-bit samples, one channel, 16,000 a second.

import CoreGraphics
import CoreMedia
import Foundation
import ScreenCaptureKit

typealias Fields = [String: Any]

let rate = 16_000

/// Everything is written here, so that nothing comes between a frame and its length.
let output = DispatchQueue(label: "output")

func write(_ data: Data) { FileHandle.standardOutput.write(data) }

func tell(_ fields: Fields) {
  guard let line = try? JSONSerialization.data(withJSONObject: fields) else { return }
  write(line + Data([10]))
}

/// A reason that the application that has started this knows.
struct Refusal: LocalizedError {
  let errorDescription: String?
}

// MARK: Speech

/// Sends sound in frames of a tenth of a second, and tells from its loudness when speech begins and ends. What a call
/// plays has no noise of a room.
struct Ear {
  let frame = rate / 10
  /// Of a full scale of 1: -50 dB.
  let quietest: Float = 0.00001
  var waiting: [Int16] = []
  var sent = 0
  var spoken = 0
  var quiet = 0
  var isSpeech = false

  mutating func hear(_ samples: some Sequence<Float>) {
    waiting.append(contentsOf: samples.map { Int16(max(-1, min(1, $0)) * 32_767) })
    while waiting.count >= frame {
      send(Array(waiting.prefix(frame)))
      waiting.removeFirst(frame)
    }
  }

  private mutating func send(_ samples: [Int16]) {
    let power = samples.reduce(Float(0)) { $0 + pow(Float($1) / 32_768, 2) } / Float(samples.count)
    quiet = power > quietest ? 0 : quiet + 1
    if quiet == 0 && !isSpeech {
      isSpeech = true
      spoken = 0
      edge("speechStart")
    }
    write(Data("AUD \(samples.count * 2)\n".utf8) + samples.withUnsafeBytes { Data($0) })
    sent += samples.count
    spoken += 1
    // Long speech ends at a breath, or it would be cut in the middle of a word.
    if isSpeech && quiet >= (spoken < 200 ? 8 : 2) {
      isSpeech = false
      edge("speechEnd")
    }
  }

  private func edge(_ name: String) { tell(["evt": name, "atMs": sent * 1000 / rate]) }
}

// MARK: Capture

/// What went wrong, in the user's language. That the display has gone (-3815), or that macOS itself has ended the stream
/// (-3821), the application that has started this has to know in any language.
func reason(_ error: Error) -> String {
  [-3815, -3821].contains((error as NSError).code) ? "NO_DISPLAY" : error.localizedDescription
}

final class Capture: NSObject, SCStreamOutput, SCStreamDelegate {
  private var ear = Ear()
  private var stream: SCStream?
  private var clock: DispatchSourceTimer?
  private var heard = 0

  func start(_ bundleId: String) async throws {
    let content = try await SCShareableContent.excludingDesktopWindows(false, onScreenWindowsOnly: false)
    guard let display = content.displays.first else { throw Refusal(errorDescription: "NO_DISPLAY") }
    let applications = content.applications.filter { $0.bundleIdentifier == bundleId }
    if applications.isEmpty { throw Refusal(errorDescription: "app-quit") }
    let settings = SCStreamConfiguration()
    settings.capturesAudio = true
    settings.sampleRate = rate
    settings.channelCount = 1
    // There is no sound without a picture, so it is a small one, and nobody takes it.
    settings.width = 2
    settings.height = 2
    settings.minimumFrameInterval = CMTime(value: 10, timescale: 1)
    let filter = SCContentFilter(display: display, including: applications, exceptingWindows: [])
    let stream = SCStream(filter: filter, configuration: settings, delegate: self)
    try stream.addStreamOutput(self, type: .audio, sampleHandlerQueue: output)
    try await stream.startCapture()
    self.stream = stream
    output.async { self.passTime() }
  }

  /// While nothing is played, nothing may come, and time passes all the same. Sound can still come a little later.
  private func passTime() {
    let start = DispatchTime.now().uptimeNanoseconds
    let clock = DispatchSource.makeTimerSource(queue: output)
    clock.schedule(deadline: .now(), repeating: 0.1)
    clock.setEventHandler { [self] in
      let passed = Double(DispatchTime.now().uptimeNanoseconds - start) / 1_000_000_000
      let missing = Int((passed - 0.3) * Double(rate)) - heard
      if missing > 0 { hear(repeatElement(0, count: missing)) }
    }
    clock.resume()
    self.clock = clock
  }

  private func hear(_ samples: some Collection<Float>) {
    heard += samples.count
    ear.hear(samples)
  }

  func stream(_ stream: SCStream, didOutputSampleBuffer buffer: CMSampleBuffer, of type: SCStreamOutputType) {
    guard type == .audio else { return }
    try? buffer.withAudioBufferList { list, _ in
      guard let sound = list.first, let samples = sound.mData else { return }
      let count = Int(sound.mDataByteSize) / MemoryLayout<Float>.size
      hear(UnsafeBufferPointer(start: samples.assumingMemoryBound(to: Float.self), count: count))
    }
  }

  func stream(_ stream: SCStream, didStopWithError error: Error) {
    output.async { tell(["evt": "streamStopped", "error": reason(error)]) }
  }
}

// MARK: Requests

let capture = Capture()

func start(_ asked: Fields) {
  Task {
    var reply: Fields = ["id": asked["id"] ?? 0, "ok": true]
    do {
      try await capture.start(asked["bundleId"] as? String ?? "")
    } catch {
      reply["ok"] = false
      reply["error"] = reason(error)
    }
    let answer = reply
    output.async { tell(answer) }
  }
}

/// The first request has macOS ask the user; later ones only answer. To a program that another one has started it can say
/// no although the user allows it, which only shows when the screen is looked at.
func probe() {
  if CGPreflightScreenCaptureAccess() || CGRequestScreenCaptureAccess() { return answer(true) }
  Task {
    let content = try? await SCShareableContent.excludingDesktopWindows(false, onScreenWindowsOnly: false)
    answer(content != nil)
  }
  // While macOS asks the user, nothing is answered there.
  output.asyncAfter(deadline: .now() + 5) { answer(false) }
}

func answer(_ isGranted: Bool) {
  output.async { tell(["permission": isGranted ? "granted" : "denied"]) }
}

func carryOut(_ line: String) {
  guard let asked = try? JSONSerialization.jsonObject(with: Data(line.utf8)) as? Fields else { return }
  switch asked["cmd"] as? String {
  case "start": start(asked)
  case "probe": probe()
  // `exit` would wait for the thread that reads.
  case "stop": _exit(0)
  default: break
  }
}

// Without this first call, a program without windows can't use the screen's services.
_ = CGMainDisplayID()

// What macOS answers may arrive on the main thread, which therefore may not wait for lines.
DispatchQueue.global().async {
  while let line = readLine() { DispatchQueue.main.async { carryOut(line) } }
  DispatchQueue.main.async { exit(0) }
}
RunLoop.main.run()
