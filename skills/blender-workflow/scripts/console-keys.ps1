# Pastes one line into the Python Console of a Blender window, and prints a code.
# The line is pasted, never typed: in a 3D view its letters would be shortcuts that change the scene.
Add-Type -AssemblyName System.Windows.Forms
Add-Type -Namespace Desk -Name Window -MemberDefinition @'
[DllImport("user32.dll")] public static extern IntPtr GetForegroundWindow();
[DllImport("user32.dll")] public static extern bool SetForegroundWindow(IntPtr window);
[DllImport("user32.dll")] public static extern bool IsIconic(IntPtr window);
[DllImport("user32.dll")] public static extern bool ShowWindow(IntPtr window, int command);
[DllImport("user32.dll")] public static extern bool GetWindowRect(IntPtr window, [Out] int[] sides);
'@

function Find-Blenders {
  @(Get-Process -Name blender -ErrorAction SilentlyContinue |
    Where-Object { $_.Path -eq $env:WEXO_BLENDER_APP -and $_.MainWindowHandle -ne 0 })
}

$until = (Get-Date).AddSeconds(6)
while (@(Find-Blenders).Count -eq 0 -and (Get-Date) -lt $until) { Start-Sleep -Milliseconds 250 }
$found = @(Find-Blenders)
if ($found.Count -eq 0) { return 'window_not_found' }
if ($found.Count -gt 1) { return 'ambiguous_running_instances' }
$window = $found[0].MainWindowHandle

if ([Desk.Window]::IsIconic($window)) { [void][Desk.Window]::ShowWindow($window, 9) }
[void](New-Object -ComObject WScript.Shell).AppActivate($found[0].Id)
[void][Desk.Window]::SetForegroundWindow($window)

$pointer = [Windows.Forms.Cursor]::Position
$kept = New-Object Windows.Forms.DataObject
$copied = [Windows.Forms.Clipboard]::GetDataObject()
if ($copied) {
  foreach ($format in $copied.GetFormats($false)) { try { $kept.SetData($format, $copied.GetData($format)) } catch {} }
}

try {
  # Shift+F4 turns the area under the pointer into the console; a fresh window's splash would swallow it.
  $sides = New-Object int[] 4
  [void][Desk.Window]::GetWindowRect($window, $sides)
  [Windows.Forms.Cursor]::Position = New-Object Drawing.Point ([int](($sides[0] + $sides[2]) / 2)), ([int](($sides[1] + $sides[3]) / 2))
  [Windows.Forms.Clipboard]::SetText($env:WEXO_BLENDER_LINE)
  $keys = @('+{F4}', '^v', '{ENTER}')
  if ($env:WEXO_BLENDER_LAUNCHED -eq 'true') { $keys = @('{ESC}') + $keys }
  foreach ($key in $keys) {
    Start-Sleep -Milliseconds 400
    if ([Desk.Window]::GetForegroundWindow() -ne $window) { return 'window_not_foreground' }
    [Windows.Forms.SendKeys]::SendWait($key)
  }
  Start-Sleep -Milliseconds 400
  'console_dispatched'
} finally {
  [Windows.Forms.Cursor]::Position = $pointer
  [Windows.Forms.Clipboard]::SetDataObject($kept, $true)
}
