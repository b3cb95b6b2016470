// Captures what one application plays, and tells when somebody speaks in it, for the application that starts this. It
// reads one JSON object a line, and ends when its input does. It writes lines of JSON, and between them frames of sound:
// "AUD ", the number of bytes, a line end, and that many bytes of 16-bit samples, one channel, 16,000 a second.
// Windows brings the compiler along, in its C# of 2012.

using System;
using System.Collections.Generic;
using System.Diagnostics;
using System.IO;
using System.Linq;
using System.Runtime.InteropServices;
using System.Text;
using System.Threading;
using System.Web.Script.Serialization;

using Fields = System.Collections.Generic.Dictionary<string, object>;

static class Program {
  static readonly UTF8Encoding Utf8 = new UTF8Encoding(false);
  static readonly Stream Output = Console.OpenStandardOutput();

  static void Main() {
    StreamReader input = new StreamReader(Console.OpenStandardInput(), Utf8);
    string line;
    while ((line = input.ReadLine()) != null) {
      Fields asked = Parsed(line);
      switch (asked == null ? "" : Text(asked, "cmd")) {
        // Windows has no such permission.
        case "probe": Tell(new Fields { { "permission", "granted" } }); break;
        case "start": new Thread(() => Capture(asked)) { IsBackground = true }.Start(); break;
        case "stop": return;
      }
    }
  }

  static Fields Parsed(string line) {
    try { return new JavaScriptSerializer().Deserialize<Fields>(line); }
    catch (ArgumentException) { return null; }
    catch (InvalidOperationException) { return null; }
  }

  static string Text(Fields fields, string name) {
    object value;
    return fields.TryGetValue(name, out value) ? value as string ?? "" : "";
  }

  public static void Tell(Fields message) { Write(Utf8.GetBytes(new JavaScriptSerializer().Serialize(message) + "\n")); }

  public static void Write(byte[] bytes) {
    // Nothing comes between a frame and its length.
    lock (Output) { Output.Write(bytes, 0, bytes.Length); Output.Flush(); }
  }

  static void Capture(Fields asked) {
    bool isCapturing = false;
    try {
      Sound sound = new Sound(ProcessOf(Text(asked, "bundleId"), Text(asked, "windowTitleHint")));
      Tell(new Fields { { "id", asked["id"] }, { "ok", true } });
      isCapturing = true;
      sound.Send(new Ear());
    }
    catch (Exception error) {
      Tell(isCapturing
        ? new Fields { { "evt", "streamStopped" }, { "error", error.Message } }
        : new Fields { { "id", asked["id"] }, { "ok", false }, { "error", error.Message } });
    }
  }

  /// <summary>The one with the window. Browsers and Teams play sound in its children.</summary>
  static int ProcessOf(string name, string title) {
    Process[] all = Process.GetProcessesByName(name);
    Process found = all.FirstOrDefault(each => title != "" && each.MainWindowTitle == title)
      ?? all.FirstOrDefault(each => each.MainWindowHandle != IntPtr.Zero);
    if (found == null) throw new InvalidOperationException("app-quit");
    return found.Id;
  }
}

/// <summary>
/// Sends sound in frames of a tenth of a second, and tells from its loudness when speech begins and ends. What a call
/// plays has no noise of a room.
/// </summary>
class Ear {
  public const int Frame = Sound.Rate / 10;
  /// <summary>Of a full scale of 1: -50 dB.</summary>
  const double Quietest = 0.00001;

  long sent;
  int spoken;
  int quiet;
  bool isSpeech;

  public void Send(byte[] frame) {
    double power = 0;
    for (int at = 0; at < frame.Length; at += 2) power += Math.Pow(BitConverter.ToInt16(frame, at) / 32768.0, 2);
    quiet = power / Frame > Quietest ? 0 : quiet + 1;
    if (quiet == 0 && !isSpeech) {
      isSpeech = true;
      spoken = 0;
      Edge("speechStart");
    }
    Program.Write(Encoding.ASCII.GetBytes("AUD " + frame.Length + "\n").Concat(frame).ToArray());
    sent += Frame;
    spoken += 1;
    // Long speech ends at a breath, or it would be cut in the middle of a word.
    if (isSpeech && quiet >= (spoken < 200 ? 8 : 2)) {
      isSpeech = false;
      Edge("speechEnd");
    }
  }

  void Edge(string name) { Program.Tell(new Fields { { "evt", name }, { "atMs", sent * 1000 / Sound.Rate } }); }
}

/// <summary>What a process and its children play.</summary>
class Sound {
  public const int Rate = 16000;
  const int Loopback = 0x00020000;
  const int Convert = unchecked((int)0x88000000);
  const long OneSecond = 10000000;
  const int SilentFlag = 2;
  /// <summary>So late, sound can still come.</summary>
  const int LateMs = 300;

  readonly IAudioClient client;
  readonly IAudioCaptureClient packets;

  public Sound(int process) {
    client = Activate(process);
    // Such a client can't tell a format of its own.
    WaveFormat format = new WaveFormat {
      Tag = 1, Channels = 1, Rate = Rate, BytesPerSecond = Rate * 2, BytesPerSample = 2, Bits = 16,
    };
    Check(client.Initialize(0, Loopback | Convert, OneSecond, 0, ref format, IntPtr.Zero));
    Guid wanted = typeof(IAudioCaptureClient).GUID;
    object service;
    Check(client.GetService(ref wanted, out service));
    packets = (IAudioCaptureClient)service;
    Check(client.Start());
  }

  public void Send(Ear ear) {
    Stopwatch clock = Stopwatch.StartNew();
    List<byte> waiting = new List<byte>();
    long taken = 0;
    while (true) {
      Thread.Sleep(50);
      byte[] next = Read();
      waiting.AddRange(next);
      taken += next.Length;
      // While nothing is played, nothing comes, and time passes all the same.
      long missing = (clock.ElapsedMilliseconds - LateMs) * Rate / 1000 * 2 - taken;
      if (missing > 0) {
        waiting.AddRange(new byte[missing]);
        taken += missing;
      }
      while (waiting.Count >= Ear.Frame * 2) {
        ear.Send(waiting.GetRange(0, Ear.Frame * 2).ToArray());
        waiting.RemoveRange(0, Ear.Frame * 2);
      }
    }
  }

  byte[] Read() {
    MemoryStream all = new MemoryStream();
    int count;
    while (true) {
      Check(packets.GetNextPacketSize(out count));
      if (count == 0) return all.ToArray();
      IntPtr data;
      int flags;
      long position, time;
      Check(packets.GetBuffer(out data, out count, out flags, out position, out time));
      byte[] packet = new byte[count * 2];
      if ((flags & SilentFlag) == 0) Marshal.Copy(data, packet, 0, packet.Length);
      all.Write(packet, 0, packet.Length);
      Check(packets.ReleaseBuffer(count));
    }
  }

  static void Check(int status) { Marshal.ThrowExceptionForHR(status); }

  static IAudioClient Activate(int process) {
    Target target = new Target { IsLoopback = 1, Process = process, WithoutChildren = 0 };
    IntPtr content = Marshal.AllocHGlobal(Marshal.SizeOf(target));
    try {
      Marshal.StructureToPtr(target, content, false);
      Blob blob = new Blob { Type = 65, Size = Marshal.SizeOf(target), Content = content };
      Activated activated = new Activated();
      Guid wanted = typeof(IAudioClient).GUID;
      IActivation activation;
      Check(ActivateAudioInterfaceAsync("VAD\\Process_Loopback", ref wanted, ref blob, activated, out activation));
      if (!activated.IsDone.WaitOne(5000)) throw new TimeoutException("Windows doesn’t open the sound.");
      int status;
      object client;
      Check(activation.GetActivateResult(out status, out client));
      Check(status);
      return (IAudioClient)client;
    }
    finally { Marshal.FreeHGlobal(content); }
  }

  [DllImport("Mmdevapi.dll", ExactSpelling = true)]
  static extern int ActivateAudioInterfaceAsync(
    [MarshalAs(UnmanagedType.LPWStr)] string device, ref Guid wanted, ref Blob target, IActivated whenDone,
    out IActivation activation);
}

[StructLayout(LayoutKind.Sequential)]
struct Target {
  public int IsLoopback;
  public int Process;
  public int WithoutChildren;
}

/// <summary>A variant that holds bytes.</summary>
[StructLayout(LayoutKind.Sequential)]
struct Blob {
  public short Type;
  public short Reserved1, Reserved2, Reserved3;
  public int Size;
  public IntPtr Content;
}

[StructLayout(LayoutKind.Sequential, Pack = 1)]
struct WaveFormat {
  public short Tag;
  public short Channels;
  public int Rate;
  public int BytesPerSecond;
  public short BytesPerSample;
  public short Bits;
  public short More;
}

class Activated : IActivated, IAgile {
  public readonly ManualResetEvent IsDone = new ManualResetEvent(false);
  public void ActivateCompleted(IActivation activation) { IsDone.Set(); }
}

/// <summary>Marks what may be called from any thread. Windows accepts nothing else here.</summary>
[ComImport, Guid("94EA2B94-E9CC-49E0-C0FF-EE64CA8F5B90"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
interface IAgile { }

[ComImport, Guid("41D949AB-9862-444A-80F6-C261334DA5EB"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
interface IActivated {
  void ActivateCompleted(IActivation activation);
}

[ComImport, Guid("72A22D78-CDE4-431D-B8CC-843A71199B6D"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
interface IActivation {
  [PreserveSig] int GetActivateResult(out int status, [MarshalAs(UnmanagedType.IUnknown)] out object client);
}

// Their methods stand in the order of the system's own table.

[ComImport, Guid("1CB9AD4C-DBFA-4C32-B178-C2F568A703B2"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
interface IAudioClient {
  [PreserveSig] int Initialize(int mode, int flags, long buffer, long period, ref WaveFormat format, IntPtr session);
  [PreserveSig] int GetBufferSize(out int frames);
  [PreserveSig] int GetStreamLatency(out long latency);
  [PreserveSig] int GetCurrentPadding(out int frames);
  [PreserveSig] int IsFormatSupported(int mode, ref WaveFormat format, out IntPtr closest);
  [PreserveSig] int GetMixFormat(out IntPtr format);
  [PreserveSig] int GetDevicePeriod(out long usual, out long least);
  [PreserveSig] int Start();
  [PreserveSig] int Stop();
  [PreserveSig] int Reset();
  [PreserveSig] int SetEventHandle(IntPtr handle);
  [PreserveSig] int GetService(ref Guid wanted, [MarshalAs(UnmanagedType.IUnknown)] out object service);
}

[ComImport, Guid("C8ADBD64-E71E-48A0-A4DE-185C395CD317"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
interface IAudioCaptureClient {
  [PreserveSig] int GetBuffer(out IntPtr data, out int frames, out int flags, out long position, out long time);
  [PreserveSig] int ReleaseBuffer(int frames);
  [PreserveSig] int GetNextPacketSize(out int frames);
}
