// Has Windows Hello check who sits at the computer, for the application that starts this: "check" tells whether it can,
// "verify" and a reason ask the user. It writes one word and ends.
// Windows brings the compiler along, in its C# of 2012, which has to be told what Windows Hello looks like.

using System;
using System.Diagnostics;
using System.IO;
using System.Runtime.InteropServices;
using System.Text;
using System.Threading;

static class Program {
  /// <summary>After 120 seconds, whoever has started this ends it, and the dialog would stay.</summary>
  const int PatienceMs = 115000;
  const int ClosesInMs = 1000;

  const int Started = 0, Completed = 1, Failed = 3;

  static readonly string[] Checked = {
    "available", "device-not-present", "not-configured", "disabled-by-policy", "device-busy",
  };
  static readonly string[] Verified = {
    "verified", "device-not-present", "not-configured", "disabled-by-policy", "device-busy", "retries-exhausted", "canceled",
  };

  [MTAThread]
  static int Main(string[] asked) {
    string command = asked.Length == 0 ? "" : asked[0];
    try {
      if (command == "check") Say(Checked[Check()]);
      else if (command == "verify" && asked.Length == 2) Say(Verified[Verify(asked[1])]);
      else throw new ArgumentException("Say \"check\", or \"verify\" and a reason.");
      return 0;
    }
    catch (Exception error) {
      if (command == "verify") {
        Say("error:" + error.Message);
        return 0;
      }
      Console.Error.WriteLine(error.Message);
      return 1;
    }
  }

  static void Say(string word) {
    byte[] line = new UTF8Encoding(false).GetBytes(word + "\n");
    using (Stream output = Console.OpenStandardOutput()) output.Write(line, 0, line.Length);
  }

  static int Check() {
    object check = Factory<IVerifier>().CheckAvailabilityAsync();
    WaitFor((IOperation)check);
    return ((ICheck)check).GetResults();
  }

  static int Verify(string reason) {
    object verification = Ask(Text(reason));
    IOperation operation = (IOperation)verification;
    WaitFor(operation);
    return operation.GetStatus() == Completed
      ? ((IVerification)verification).GetResults()
      : Array.IndexOf(Verified, "canceled");
  }

  /// <summary>Without a window that it belongs to, the dialog may open behind the others.</summary>
  static object Ask(IntPtr reason) {
    IntPtr window = GetForegroundWindow();
    int process;
    GetWindowThreadProcessId(window, out process);
    if (process == Parent()) {
      Guid wanted = typeof(IVerification).GUID;
      try { return Factory<IVerifierForWindow>().RequestVerificationForWindowAsync(window, reason, ref wanted); }
      // Older systems don't know this way. Where neither works, the other one says why.
      catch (Exception) { }
    }
    return Factory<IVerifier>().RequestVerificationAsync(reason);
  }

  static void WaitFor(IOperation operation) {
    Stopwatch clock = Stopwatch.StartNew();
    while (operation.GetStatus() == Started) {
      Thread.Sleep(50);
      if (clock.ElapsedMilliseconds < PatienceMs) continue;
      operation.Cancel();
      Thread.Sleep(ClosesInMs);
      return;
    }
    if (operation.GetStatus() != Failed) return;
    throw new ExternalException("Windows Hello failed (0x" + operation.GetErrorCode().ToString("X8") + ").");
  }

  static T Factory<T>() {
    RoInitialize(1);
    Guid wanted = typeof(T).GUID;
    object factory;
    Marshal.ThrowExceptionForHR(
      RoGetActivationFactory(Text("Windows.Security.Credentials.UI.UserConsentVerifier"), ref wanted, out factory));
    return (T)factory;
  }

  /// <summary>As Windows' newer interfaces take it.</summary>
  static IntPtr Text(string text) {
    IntPtr made;
    Marshal.ThrowExceptionForHR(WindowsCreateString(text, text.Length, out made));
    return made;
  }

  static int Parent() {
    ProcessInformation found;
    int length;
    NtQueryInformationProcess(new IntPtr(-1), 0, out found, Marshal.SizeOf(typeof(ProcessInformation)), out length);
    return found.Parent.ToInt32();
  }

  [StructLayout(LayoutKind.Sequential)]
  struct ProcessInformation {
    public IntPtr ExitCode, Environment, Processors, Priority, Id, Parent;
  }

  [DllImport("ntdll.dll")]
  static extern int NtQueryInformationProcess(
    IntPtr process, int which, out ProcessInformation found, int size, out int length);

  [DllImport("user32.dll")]
  static extern IntPtr GetForegroundWindow();

  [DllImport("user32.dll")]
  static extern int GetWindowThreadProcessId(IntPtr window, out int process);

  [DllImport("combase.dll")]
  static extern int RoInitialize(int threading);

  [DllImport("combase.dll")]
  static extern int WindowsCreateString([MarshalAs(UnmanagedType.LPWStr)] string text, int length, out IntPtr made);

  [DllImport("combase.dll")]
  static extern int RoGetActivationFactory(
    IntPtr name, ref Guid wanted, [MarshalAs(UnmanagedType.IUnknown)] out object factory);
}

// Their methods stand in the order of the system's own table, which begins with three that nobody needs here.

[ComImport, Guid("AF4F3F91-564C-4DDC-B8B5-973447627C65"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
interface IVerifier {
  void GetIids(); void GetRuntimeClassName(); void GetTrustLevel();
  [return: MarshalAs(UnmanagedType.IUnknown)] object CheckAvailabilityAsync();
  [return: MarshalAs(UnmanagedType.IUnknown)] object RequestVerificationAsync(IntPtr reason);
}

[ComImport, Guid("39E050C3-4E74-441A-8DC0-B81104DF949C"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
interface IVerifierForWindow {
  void GetIids(); void GetRuntimeClassName(); void GetTrustLevel();
  [return: MarshalAs(UnmanagedType.IUnknown)]
  object RequestVerificationForWindowAsync(IntPtr window, IntPtr reason, ref Guid wanted);
}

[ComImport, Guid("00000036-0000-0000-C000-000000000046"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
interface IOperation {
  void GetIids(); void GetRuntimeClassName(); void GetTrustLevel();
  int GetId();
  int GetStatus();
  int GetErrorCode();
  void Cancel();
  void Close();
}

[ComImport, Guid("DDD384F3-D818-5D83-AB4B-32119C28587C"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
interface ICheck {
  void GetIids(); void GetRuntimeClassName(); void GetTrustLevel();
  void SetCompleted(IntPtr completed);
  IntPtr GetCompleted();
  int GetResults();
}

[ComImport, Guid("FD596FFD-2318-558F-9DBE-D21DF43764A5"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
interface IVerification {
  void GetIids(); void GetRuntimeClassName(); void GetTrustLevel();
  void SetCompleted(IntPtr completed);
  IntPtr GetCompleted();
  int GetResults();
}
