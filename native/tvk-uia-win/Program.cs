// Lists the controls of other applications and works on them, for the application that starts it. It reads one JSON
// object a line and answers each with one of the same id. It ends when its input does.
// Windows brings the compiler along, in its C# of 2012.

using System;
using System.Collections;
using System.Collections.Generic;
using System.IO;
using System.Linq;
using System.Runtime.InteropServices;
using System.Text;
using System.Threading;
using System.Web.Script.Serialization;
using System.Windows.Automation;

using Fields = System.Collections.Generic.Dictionary<string, object>;

/// <summary>A sentence for the user, in place of an answer.</summary>
class Refusal : Exception {
  public Refusal(string words) : base(words) { }
}

/// <summary>An error after the act had begun, so that nobody knows whether it was done.</summary>
class Doubt : Exception {
  public Doubt(Exception error) : base("Windows answered with an error: " + error.Message) { }
}

/// <summary>Decides between acting and giving up: whoever takes it first does so, and the other doesn't.</summary>
class Turn {
  int taken;
  public bool Take() { return Interlocked.Exchange(ref taken, 1) == 0; }
}

static class Program {
  const int Most = 400;
  /// <summary>An application that hangs would keep a request for up to 20 seconds.</summary>
  const int PatienceMs = 7000;
  const string Silent = "The application doesn’t answer. Wait until it does, then try again.";
  const string Gone = "the window changed — that control is gone. Nothing was done.";

  static readonly ControlType[] Listed = {
    ControlType.Button, ControlType.CheckBox, ControlType.ComboBox, ControlType.Document, ControlType.Edit,
    ControlType.Hyperlink, ControlType.RadioButton, ControlType.Slider, ControlType.Spinner, ControlType.SplitButton,
    ControlType.TabItem,
  };

  /// <summary>As it was listed last, by application: a number means the control that stood there then.</summary>
  static readonly Dictionary<string, List<AutomationElement>> Snapshots =
    new Dictionary<string, List<AutomationElement>>();

  static readonly UTF8Encoding Utf8 = new UTF8Encoding(false);
  static readonly StreamWriter Output = new StreamWriter(Console.OpenStandardOutput(), Utf8) { AutoFlush = true };

  [DllImport("user32.dll")]
  static extern bool SetProcessDpiAwarenessContext(IntPtr context);

  [DllImport("user32.dll")]
  static extern void keybd_event(byte key, byte place, uint flags, UIntPtr more);

  [DllImport("user32.dll")]
  static extern uint MapVirtualKey(uint key, uint wanted);

  static void Main() {
    // Points count in pixels, whatever the display's scale. Older systems have one scale only.
    try { SetProcessDpiAwarenessContext(new IntPtr(-4)); }
    catch (EntryPointNotFoundException) { }
    StreamReader input = new StreamReader(Console.OpenStandardInput(), Utf8);
    string line;
    while ((line = input.ReadLine()) != null) {
      Fields asked = Parsed(line);
      if (asked == null) continue;
      if (Text(asked, "cmd") == "quit") return;
      // One application that hangs must not keep the others waiting.
      new Thread(() => Answer(asked)) { IsBackground = true }.Start();
    }
  }

  static Fields Parsed(string line) {
    try { return new JavaScriptSerializer().Deserialize<Fields>(line); }
    catch (ArgumentException) { return null; }
    catch (InvalidOperationException) { return null; }
  }

  static void Answer(Fields asked) {
    Fields done = null;
    Turn turn = new Turn();
    Thread work = new Thread(() => { done = CarryOut(asked, turn); }) { IsBackground = true };
    work.Start();
    Fields reply;
    if (work.Join(PatienceMs)) reply = done;
    else if (turn.Take()) reply = Failed(Silent);
    else reply = Doubtful("The application hasn’t answered yet.");
    reply["id"] = asked["id"];
    string written = new JavaScriptSerializer { MaxJsonLength = int.MaxValue }.Serialize(reply);
    lock (Output) { Output.Write(written + "\n"); }
  }

  static Fields Failed(string words) {
    return new Fields { { "ok", false }, { "error", words } };
  }

  static Fields Doubtful(string words) {
    Fields reply = Failed(words);
    reply["mayBeDone"] = true;
    return reply;
  }

  static Fields CarryOut(Fields asked, Turn turn) {
    try {
      string command = Text(asked, "cmd");
      if (command == "snapshot") return new Fields { { "ok", true }, { "elements", Snapshot(Text(asked, "appId")) } };
      if (command == "address") return new Fields { { "ok", true }, { "address", AddressIn(WindowOf(Text(asked, "appId"))) } };
      if (command == "nameAt") return new Fields { { "ok", true }, { "name", NameAt(asked) } };
      if (command == "perform") return new Fields { { "ok", true }, { "performed", Perform(asked, turn) } };
      if (command == "keys") return PressKeys((IEnumerable)asked["keys"], turn);
      return Failed("unknown command " + command);
    }
    catch (Refusal refusal) { return Failed(refusal.Message); }
    catch (Doubt doubt) { return Doubtful(doubt.Message); }
    catch (ElementNotAvailableException) { return Failed(Gone); }
    catch (ElementNotEnabledException) { return Failed("That control is disabled at the moment. Nothing was done."); }
    catch (Exception error) { return Failed("Windows refused this: " + error.Message); }
  }

  const byte WindowsKey = 0x5B;
  const uint Extended = 1;
  const uint Up = 2;

  /// <summary>Holds all keys but the last, and presses that. They are numbered as Windows does on every keyboard.</summary>
  static Fields PressKeys(IEnumerable numbers, Turn turn) {
    byte[] keys = numbers.Cast<object>().Select(Convert.ToByte).ToArray();
    if (!turn.Take()) return Failed(Silent);
    foreach (byte key in keys) Send(key, 0);
    foreach (byte key in keys.Reverse()) Send(key, Up);
    return new Fields { { "ok", true } };
  }

  static void Send(byte key, uint flags) {
    keybd_event(key, (byte)MapVirtualKey(key, 0), key == WindowsKey ? flags | Extended : flags, UIntPtr.Zero);
  }

  static string Text(Fields fields, string name) {
    object value;
    return fields.TryGetValue(name, out value) ? value as string ?? "" : "";
  }

  static List<Fields> Snapshot(string appId) {
    List<AutomationElement> found = new List<AutomationElement>();
    List<Fields> shown = new List<Fields>();
    AutomationElement window = WindowOf(appId);
    bool isKnown;
    lock (Snapshots) { isKnown = Snapshots.ContainsKey(appId); }
    int began = Environment.TickCount;
    IEnumerable<AutomationElement> controls = Controls(window);
    // Outlook, Teams and others make most of their controls only after somebody has asked for them. Who has taken long has
    // many already, and no time is left to ask twice.
    if (!isKnown && Environment.TickCount - began < 2000) {
      Thread.Sleep(500);
      controls = Controls(window);
    }
    foreach (AutomationElement control in controls) {
      try {
        shown.Add(new Fields {
          { "ref", found.Count },
          { "role", control.Cached.ControlType.ProgrammaticName.Replace("ControlType.", "") },
          { "name", NameOf(control.Cached) },
          { "enabled", control.Cached.IsEnabled },
        });
        found.Add(control);
      }
      // It has vanished meanwhile: what was read of it is an error.
      catch (Exception) { }
    }
    lock (Snapshots) { Snapshots[appId] = found; }
    return shown;
  }

  /// <summary>As it can be written: some names are cut off within a character.</summary>
  static string NameOf(AutomationElement.AutomationElementInformation control) {
    return Utf8.GetString(Utf8.GetBytes(control.Name ?? ""));
  }

  /// <summary>The front window of a process. Those of Store applications belong to another process, and hold its.</summary>
  static AutomationElement WindowOf(string appId) {
    int pid;
    if (!int.TryParse(appId.Substring(appId.LastIndexOf(':') + 1), out pid)) throw new Refusal("Invalid appId: " + appId);
    AutomationElement[] all = AutomationElement.RootElement.FindAll(TreeScope.Children, Condition.TrueCondition)
      .Cast<AutomationElement>().ToArray();
    // Asked one by one: a search for the process would wait for each application that hangs.
    AutomationElement[] own = all.Where(each => ProcessOf(each) == pid).ToArray();
    // The taskbar, a pane, belongs to the file manager, and lies in front of its windows.
    if (own.Length > 1 && appId.StartsWith("explorer:")) {
      return own.FirstOrDefault(each => each.Current.ControlType == ControlType.Window) ?? own[0];
    }
    if (own.Length > 0) return own[0];
    Condition owned = new PropertyCondition(AutomationElement.ProcessIdProperty, pid);
    foreach (AutomationElement each in all) {
      AutomationElement inner = each.FindFirst(TreeScope.Children, owned);
      if (inner != null) return inner;
    }
    throw new Refusal("The application has no open window.");
  }

  /// <summary>0 if the window has just been closed.</summary>
  static int ProcessOf(AutomationElement window) {
    try { return window.Current.ProcessId; }
    catch (ElementNotAvailableException) { return 0; }
  }

  /// <summary>Names only, never what a field holds.</summary>
  static IEnumerable<AutomationElement> Controls(AutomationElement window) {
    CacheRequest request = new CacheRequest();
    request.Add(AutomationElement.NameProperty);
    request.Add(AutomationElement.ControlTypeProperty);
    request.Add(AutomationElement.IsEnabledProperty);
    Condition[] types = Listed.Select(type => (Condition)new PropertyCondition(AutomationElement.ControlTypeProperty, type)).ToArray();
    Condition shown = new PropertyCondition(AutomationElement.IsOffscreenProperty, false);
    using (request.Activate()) {
      return window.FindAll(TreeScope.Descendants, new AndCondition(shown, new OrCondition(types)))
        .Cast<AutomationElement>().Take(Most);
    }
  }

  /// <summary>What stands in a browser's address field: the first field outside of the page. Null without one.</summary>
  static string AddressIn(AutomationElement parent) {
    TreeWalker walker = TreeWalker.ControlViewWalker;
    for (AutomationElement child = walker.GetFirstChild(parent); child != null; child = walker.GetNextSibling(child)) {
      ControlType type = child.Current.ControlType;
      if (type == ControlType.Document) continue;
      object pattern;
      if (type == ControlType.Edit && child.TryGetCurrentPattern(ValuePattern.Pattern, out pattern)) {
        return ((ValuePattern)pattern).Current.Value;
      }
      string found = AddressIn(child);
      if (found != null) return found;
    }
    return null;
  }

  /// <summary>
  /// What a click at a point would reach, by its name. A text or a picture in a button stands for the button. Null where
  /// another application's window lies.
  /// </summary>
  static string NameAt(Fields asked) {
    int pid = WindowOf(Text(asked, "appId")).Current.ProcessId;
    AutomationElement control = AutomationElement.FromPoint(
      new System.Windows.Point(Convert.ToDouble(asked["x"]), Convert.ToDouble(asked["y"])));
    while (control != null && control.Current.ProcessId == pid) {
      ControlType type = control.Current.ControlType;
      if (Listed.Contains(type) && type != ControlType.Document || type == ControlType.MenuItem) return control.Current.Name;
      control = TreeWalker.ControlViewWalker.GetParent(control);
    }
    return null;
  }

  static string Perform(Fields asked, Turn turn) {
    string appId = Text(asked, "appId");
    int index = Convert.ToInt32(asked["ref"]);
    List<AutomationElement> found;
    lock (Snapshots) { Snapshots.TryGetValue(appId, out found); }
    if (found == null || index < 0 || index >= found.Count) {
      throw new Refusal("There is no control " + index + " in this window. List it anew.");
    }
    AutomationElement control = found[index];
    // Read anew: the same button may be called something else by now.
    string name = NameOf(control.Current);
    string expected = Text(asked, "expect");
    if (asked.ContainsKey("expect") && name != expected) {
      throw new Refusal("the window changed — control " + index + " is now '" + name + "', not '" + expected + "'. Nothing was done.");
    }
    if (!control.Current.IsEnabled) throw new Refusal("'" + name + "' is disabled at the moment. Nothing was done.");
    Action act;
    string done;
    switch (Text(asked, "action")) {
      case "press": act = Press(control, name); done = "pressed "; break;
      case "focus": act = control.SetFocus; done = "went to "; break;
      case "setValue": act = Fill(control, name, Text(asked, "text")); done = "filled in "; break;
      default: throw new Refusal("unknown action");
    }
    // An application that hung comes so far once it wakes, when somebody may have tried again.
    if (!turn.Take()) throw new Refusal(Silent);
    try { act(); }
    catch (ElementNotEnabledException) { throw; }
    // Whoever presses "Send" closes its window, and Windows then finds no control that could answer.
    catch (Exception error) { throw new Doubt(error); }
    return done + name;
  }

  static Action Press(AutomationElement control, string name) {
    object pattern;
    if (control.TryGetCurrentPattern(InvokePattern.Pattern, out pattern)) return ((InvokePattern)pattern).Invoke;
    if (control.TryGetCurrentPattern(TogglePattern.Pattern, out pattern)) return ((TogglePattern)pattern).Toggle;
    if (control.TryGetCurrentPattern(SelectionItemPattern.Pattern, out pattern)) return ((SelectionItemPattern)pattern).Select;
    if (control.TryGetCurrentPattern(ExpandCollapsePattern.Pattern, out pattern)) return ((ExpandCollapsePattern)pattern).Expand;
    throw new Refusal("'" + name + "' can’t be pressed. Nothing was done.");
  }

  static Action Fill(AutomationElement control, string name, string text) {
    object pattern;
    if (!control.TryGetCurrentPattern(ValuePattern.Pattern, out pattern) || ((ValuePattern)pattern).Current.IsReadOnly) {
      throw new Refusal("'" + name + "' takes no text. Nothing was typed.");
    }
    return () => ((ValuePattern)pattern).SetValue(text);
  }
}
