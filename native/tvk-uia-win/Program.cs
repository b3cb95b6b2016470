// Lists the controls of other applications and works on them, for the application that starts it. It reads one JSON
// object a line and answers each with one of the same id. It ends when its input does.
// Windows brings the compiler along, in its C# of 2012.

using System;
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

static class Program {
  const int Most = 400;
  /// <summary>An application that hangs would keep a request for up to 20 seconds.</summary>
  const int PatienceMs = 7000;
  const string Gone = "the window changed — that control is gone. Nothing was done.";

  static readonly ControlType[] Listed = {
    ControlType.Button, ControlType.CheckBox, ControlType.ComboBox, ControlType.Document, ControlType.Edit,
    ControlType.Hyperlink, ControlType.RadioButton, ControlType.Slider, ControlType.Spinner, ControlType.SplitButton,
    ControlType.TabItem,
  };

  /// <summary>As it was listed last, by application: a number means the control that stood there then.</summary>
  static readonly Dictionary<string, AutomationElement[]> Snapshots = new Dictionary<string, AutomationElement[]>();

  static readonly UTF8Encoding Utf8 = new UTF8Encoding(false);
  static readonly StreamWriter Output = new StreamWriter(Console.OpenStandardOutput(), Utf8) { AutoFlush = true };

  [DllImport("user32.dll")]
  static extern bool SetProcessDpiAwarenessContext(IntPtr context);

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
    Thread work = new Thread(() => { done = CarryOut(asked); }) { IsBackground = true };
    work.Start();
    Fields reply;
    if (work.Join(PatienceMs)) reply = done;
    else {
      reply = Failed("The application doesn’t answer. Wait until it does, then try again.");
      reply["mayBeDone"] = Text(asked, "cmd") == "perform";
    }
    reply["id"] = asked["id"];
    string written = new JavaScriptSerializer { MaxJsonLength = int.MaxValue }.Serialize(reply);
    lock (Output) { Output.Write(written + "\n"); }
  }

  static Fields Failed(string words) {
    return new Fields { { "ok", false }, { "error", words } };
  }

  static Fields CarryOut(Fields asked) {
    try {
      string command = Text(asked, "cmd");
      if (command == "snapshot") return new Fields { { "ok", true }, { "elements", Snapshot(Text(asked, "appId")) } };
      if (command == "address") return new Fields { { "ok", true }, { "address", AddressIn(WindowOf(Text(asked, "appId"))) } };
      if (command == "nameAt") return new Fields { { "ok", true }, { "name", NameAt(asked) } };
      if (command == "perform") return new Fields { { "ok", true }, { "performed", Perform(asked) } };
      return Failed("unknown command " + command);
    }
    catch (Refusal refusal) { return Failed(refusal.Message); }
    catch (ElementNotAvailableException) { return Failed(Gone); }
    catch (ElementNotEnabledException) { return Failed("That control is disabled at the moment. Nothing was done."); }
    catch (Exception error) { return Failed("Windows refused this: " + error.Message); }
  }

  static string Text(Fields fields, string name) {
    object value;
    return fields.TryGetValue(name, out value) ? value as string ?? "" : "";
  }

  static List<Fields> Snapshot(string appId) {
    AutomationElement[] found = Controls(WindowOf(appId));
    lock (Snapshots) { Snapshots[appId] = found; }
    return found.Select((control, index) => new Fields {
      { "ref", index },
      { "role", control.Cached.ControlType.ProgrammaticName.Replace("ControlType.", "") },
      { "name", control.Cached.Name ?? "" },
      { "enabled", control.Cached.IsEnabled },
    }).ToList();
  }

  /// <summary>The front window of a process. Those of Store applications belong to another process, and hold its.</summary>
  static AutomationElement WindowOf(string appId) {
    int pid;
    if (!int.TryParse(appId.Substring(appId.LastIndexOf(':') + 1), out pid)) throw new Refusal("Invalid appId: " + appId);
    Condition owned = new PropertyCondition(AutomationElement.ProcessIdProperty, pid);
    AutomationElement own = AutomationElement.RootElement.FindFirst(TreeScope.Children, owned);
    if (own != null) return own;
    foreach (AutomationElement window in AutomationElement.RootElement.FindAll(TreeScope.Children, Condition.TrueCondition)) {
      AutomationElement inner = window.FindFirst(TreeScope.Children, owned);
      if (inner != null) return inner;
    }
    throw new Refusal("The application has no open window.");
  }

  /// <summary>Names only, never what a field holds.</summary>
  static AutomationElement[] Controls(AutomationElement window) {
    CacheRequest request = new CacheRequest();
    request.Add(AutomationElement.NameProperty);
    request.Add(AutomationElement.ControlTypeProperty);
    request.Add(AutomationElement.IsEnabledProperty);
    Condition[] types = Listed.Select(type => (Condition)new PropertyCondition(AutomationElement.ControlTypeProperty, type)).ToArray();
    Condition shown = new PropertyCondition(AutomationElement.IsOffscreenProperty, false);
    using (request.Activate()) {
      return window.FindAll(TreeScope.Descendants, new AndCondition(shown, new OrCondition(types)))
        .Cast<AutomationElement>().Take(Most).ToArray();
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

  static string Perform(Fields asked) {
    string appId = Text(asked, "appId");
    int index = Convert.ToInt32(asked["ref"]);
    AutomationElement[] found;
    lock (Snapshots) { Snapshots.TryGetValue(appId, out found); }
    if (found == null) found = Controls(WindowOf(appId));
    if (index < 0 || index >= found.Length) throw new Refusal("There is no control " + index + " in this window. List it anew.");
    AutomationElement control = found[index];
    // Read anew: the same button may be called something else by now.
    string name = control.Current.Name ?? "";
    string expected = Text(asked, "expect");
    if (asked.ContainsKey("expect") && name != expected) {
      throw new Refusal("the window changed — control " + index + " is now '" + name + "', not '" + expected + "'. Nothing was done.");
    }
    if (!control.Current.IsEnabled) throw new Refusal("'" + name + "' is disabled at the moment. Nothing was done.");
    switch (Text(asked, "action")) {
      case "press": Press(control, name); return "pressed " + name;
      case "focus": control.SetFocus(); return "went to " + name;
      case "setValue": Fill(control, name, Text(asked, "text")); return "filled in " + name;
      default: throw new Refusal("unknown action");
    }
  }

  static void Press(AutomationElement control, string name) {
    object pattern;
    if (control.TryGetCurrentPattern(InvokePattern.Pattern, out pattern)) ((InvokePattern)pattern).Invoke();
    else if (control.TryGetCurrentPattern(TogglePattern.Pattern, out pattern)) ((TogglePattern)pattern).Toggle();
    else if (control.TryGetCurrentPattern(SelectionItemPattern.Pattern, out pattern)) ((SelectionItemPattern)pattern).Select();
    else if (control.TryGetCurrentPattern(ExpandCollapsePattern.Pattern, out pattern)) ((ExpandCollapsePattern)pattern).Expand();
    else throw new Refusal("'" + name + "' can’t be pressed. Nothing was done.");
  }

  static void Fill(AutomationElement control, string name, string text) {
    object pattern;
    if (!control.TryGetCurrentPattern(ValuePattern.Pattern, out pattern) || ((ValuePattern)pattern).Current.IsReadOnly) {
      throw new Refusal("'" + name + "' takes no text. Nothing was typed.");
    }
    ((ValuePattern)pattern).SetValue(text);
  }
}
