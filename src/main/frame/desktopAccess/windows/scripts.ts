import type { ScreenPoint } from '../../../../contract/index.ts'

/**
 * Code that the scripts share. It has to know that all Store applications have their windows in one process,
 * "ApplicationFrameHost", and that sleeping ones count as visible. PowerShell compiles only the C# of 2012.
 */
const WINDOWS = `Add-Type -TypeDefinition @'
using System;
using System.Diagnostics;
using System.Runtime.InteropServices;
using System.Text;
public static class TvkWindows {
  public delegate bool Visit(IntPtr window, IntPtr state);
  [StructLayout(LayoutKind.Sequential)] struct Point { public int X; public int Y; }
  [StructLayout(LayoutKind.Sequential)] public struct Rect { public int Left; public int Top; public int Right; public int Bottom; }
  [DllImport("user32.dll")] public static extern bool EnumWindows(Visit visit, IntPtr state);
  [DllImport("user32.dll")] static extern bool EnumChildWindows(IntPtr parent, Visit visit, IntPtr state);
  [DllImport("user32.dll")] static extern bool IsWindowVisible(IntPtr window);
  [DllImport("user32.dll")] public static extern bool IsIconic(IntPtr window);
  [DllImport("user32.dll")] public static extern bool ShowWindow(IntPtr window, int command);
  [DllImport("user32.dll")] public static extern IntPtr GetForegroundWindow();
  [DllImport("user32.dll")] public static extern bool SetForegroundWindow(IntPtr window);
  [DllImport("user32.dll")] static extern IntPtr WindowFromPoint(Point point);
  [DllImport("user32.dll")] static extern IntPtr GetAncestor(IntPtr window, uint which);
  [DllImport("user32.dll")] static extern uint GetWindowThreadProcessId(IntPtr window, out uint pid);
  [DllImport("user32.dll", CharSet = CharSet.Unicode)] static extern int GetWindowText(IntPtr window, StringBuilder text, int length);
  [DllImport("user32.dll")] static extern bool GetWindowRect(IntPtr window, out Rect rect);
  [DllImport("dwmapi.dll")] static extern int DwmGetWindowAttribute(IntPtr window, int attribute, out int value, int size);
  [DllImport("dwmapi.dll")] static extern int DwmGetWindowAttribute(IntPtr window, int attribute, out Rect value, int size);
  const int ExtendedFrameBounds = 9;
  const int Cloaked = 14;
  const uint Root = 2;
  public static bool IsShown(IntPtr window) {
    int cloaked;
    return IsWindowVisible(window) && (DwmGetWindowAttribute(window, Cloaked, out cloaked, 4) != 0 || cloaked == 0);
  }
  public static string Title(IntPtr window) {
    StringBuilder text = new StringBuilder(256);
    GetWindowText(window, text, text.Capacity);
    return text.ToString();
  }
  public static Rect Bounds(IntPtr window) {
    Rect rect;
    if (DwmGetWindowAttribute(window, ExtendedFrameBounds, out rect, 16) != 0) GetWindowRect(window, out rect);
    return rect;
  }
  public static IntPtr At(int x, int y) {
    Point point;
    point.X = x;
    point.Y = y;
    return GetAncestor(WindowFromPoint(point), Root);
  }
  public static Process Owner(IntPtr window) {
    uint pid;
    GetWindowThreadProcessId(window, out pid);
    Process owner = Find(pid);
    if (owner == null || owner.ProcessName != "ApplicationFrameHost") return owner;
    uint inner = pid;
    EnumChildWindows(window, delegate(IntPtr child, IntPtr state) {
      GetWindowThreadProcessId(child, out inner);
      return inner == pid;
    }, IntPtr.Zero);
    return Find(inner);
  }
  static Process Find(uint pid) {
    try { return Process.GetProcessById((int)pid); } catch (ArgumentException) { return null; }
  }
}
'@
`

/** All windows that are shown and have a title, from front to back, in pixels. */
export const WINDOW_LISTING = `${WINDOWS}
$found = New-Object System.Collections.ArrayList
[void][TvkWindows]::EnumWindows({
  param($window, $state)
  if ([TvkWindows]::IsShown($window)) {
    $title = [TvkWindows]::Title($window)
    $owner = if ($title) { [TvkWindows]::Owner($window) }
    if ($owner) {
      $rect = [TvkWindows]::Bounds($window)
      [void]$found.Add(@{
        processName = $owner.ProcessName; pid = $owner.Id; title = $title; visible = $true
        x = $rect.Left; y = $rect.Top; width = $rect.Right - $rect.Left; height = $rect.Bottom - $rect.Top
      })
    }
  }
  return $true
}, [IntPtr]::Zero)
ConvertTo-Json -Compress -InputObject @($found)`

export const FOREGROUND_WINDOW_SCRIPT = `${WINDOWS}
$window = [TvkWindows]::GetForegroundWindow()
$owner = if ($window -ne [IntPtr]::Zero) { [TvkWindows]::Owner($window) }
if ($owner) {
  @{ pid = $owner.Id; processName = $owner.ProcessName; title = [TvkWindows]::Title($window) } | ConvertTo-Json -Compress
} else { '{}' }`

/** Finds the process whose window a click at this place would reach. The place is in pixels. */
export const ownerAtScript = ({ x, y }: ScreenPoint): string => `${WINDOWS}
$owner = [TvkWindows]::Owner([TvkWindows]::At(${x}, ${y}))
@{ pid = if ($owner) { $owner.Id } else { 0 } } | ConvertTo-Json -Compress`

const RESTORE = 9

/**
 * Brings an application's window to the front; the taskbar, which belongs to the file manager, has no title. Only a
 * minimised one is restored, since that would shrink a maximised one.
 */
export const SET_FOREGROUND_SCRIPT_TEMPLATE = (pid: number): string => `${WINDOWS}
$script:target = [IntPtr]::Zero
[void][TvkWindows]::EnumWindows({
  param($window, $state)
  if (-not [TvkWindows]::IsShown($window) -or -not [TvkWindows]::Title($window)) { return $true }
  $owner = [TvkWindows]::Owner($window)
  if (-not $owner -or $owner.Id -ne ${pid}) { return $true }
  $script:target = $window
  return $false
}, [IntPtr]::Zero)
if ($script:target -eq [IntPtr]::Zero) { '{"ok":false,"reason":"no visible window for pid"}'; exit }
if ([TvkWindows]::IsIconic($script:target)) { [void][TvkWindows]::ShowWindow($script:target, ${RESTORE}) }
@{ ok = [TvkWindows]::SetForegroundWindow($script:target) } | ConvertTo-Json -Compress`

/**
 * Takes a picture of a display. That is found by its place in pixels, since the system numbers displays in an order of
 * its own.
 */
export const captureScript = (left: number, top: number, path: string): string => `
Add-Type -AssemblyName System.Windows.Forms, System.Drawing
$screen = [System.Windows.Forms.Screen]::AllScreens | Where-Object { $_.Bounds.Left -eq ${left} -and $_.Bounds.Top -eq ${top} } | Select-Object -First 1
if (-not $screen) { throw 'no such display' }
$area = $screen.Bounds
$bitmap = New-Object System.Drawing.Bitmap $area.Width, $area.Height
$graphics = [System.Drawing.Graphics]::FromImage($bitmap)
try {
  $graphics.CopyFromScreen($area.Location, [System.Drawing.Point]::Empty, $area.Size)
  $bitmap.Save(${path}, [System.Drawing.Imaging.ImageFormat]::Png)
} finally {
  $graphics.Dispose()
  $bitmap.Dispose()
}`
