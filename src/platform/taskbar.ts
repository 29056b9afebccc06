import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { powerShell } from './windows.ts'

/** Never changes: pins and shortcuts are found again by it after an upgrade. */
export const installedIdentity = 'com.orvanta.desktop'

const icon = join(import.meta.dirname, '../../assets/quillmart.ico')
/** Only an installation has it. It starts the application without a console, whose closing would end the till. */
const launcher = join(import.meta.dirname, '../../Orvanta.exe')

/**
 * Windows keeps such properties by the number of their key; 2 to 5 are those of a window's taskbar button. The first
 * three functions are never called: they only keep the others in their places.
 */
const windowProperties = `
using System;
using System.Runtime.InteropServices;

public static class WindowProperties {
  [StructLayout(LayoutKind.Sequential, Pack = 4)]
  public struct Key { public Guid Set; public uint Id; }

  [StructLayout(LayoutKind.Explicit, Size = 24)]
  public struct Value { [FieldOffset(0)] public ushort Type; [FieldOffset(8)] public IntPtr Text; }

  [ComImport, Guid("886D8EEB-8CF2-4446-8D02-CDBA1DBDCF99"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  public interface IPropertyStore {
    void GetCount();
    void GetAt();
    void GetValue();
    void SetValue(ref Key key, ref Value value);
    void Commit();
  }

  [DllImport("shell32.dll", PreserveSig = false)]
  static extern void SHGetPropertyStoreForWindow(IntPtr window, ref Guid type, out IPropertyStore store);

  public static void Set(IntPtr window, string id, string icon, string command, string name) {
    Guid type = typeof(IPropertyStore).GUID;
    IPropertyStore store;
    SHGetPropertyStoreForWindow(window, ref type, out store);
    string[] texts = { command, icon, name, id };
    for (uint i = 0; i < texts.Length; i++) {
      Key key = new Key { Set = new Guid("9F4C2855-9F79-4B39-A8D0-E1D42DE1D5F3"), Id = i + 2 };
      Value value = new Value { Type = 31, Text = Marshal.StringToCoTaskMemUni(texts[i]) };
      store.SetValue(ref key, ref value);
      Marshal.FreeCoTaskMem(value.Text);
    }
    store.Commit();
  }
}`

const script = `
$ErrorActionPreference = 'Stop'
Add-Type -TypeDefinition @'
${windowProperties}
'@
$ask = $env:ORVANTA_TASKBAR | ConvertFrom-Json
for ($try = 0; $try -lt 20; $try++) {
  $window = (Get-Process -Id $ask.process).MainWindowHandle
  if ($window -ne [IntPtr]::Zero) { break }
  Start-Sleep -Milliseconds 250
}
[WindowProperties]::Set($window, $ask.id, $ask.icon, $ask.command, $ask.name)
`

/** `program` is what started the application, with its arguments. */
export function taskbarDetails(packaged: boolean, process: number, program: readonly string[]) {
  const details = {
    process,
    id: packaged ? installedIdentity : `${installedIdentity}.preview`,
    icon: `${icon},0`,
    command: program.map((part) => `"${part}"`).join(' '),
    name: packaged ? 'Orvanta' : 'Orvanta Preview',
  }
  return powerShell(script, { ORVANTA_TASKBAR: JSON.stringify(details) })
}

/**
 * On Windows the window belongs to the browser, whose own button in the taskbar would start the browser when someone
 * pins it. The window works without this, so a failure is only logged.
 */
export async function claimTaskbarButton(packaged: boolean, engineProcess: number): Promise<void> {
  if (process.platform !== 'win32') return
  const start = existsSync(launcher) ? [launcher] : [process.execPath, ...process.argv.slice(1)]
  const { program, args, env } = taskbarDetails(packaged, engineProcess, start)
  try {
    // Where Windows blocks PowerShell, this itself throws.
    const child = spawn(program, args, { env: { ...process.env, ...env }, stdio: 'ignore', windowsHide: true })
    child.unref()
    await once(child, 'spawn')
  } catch (error) {
    console.error('Quillmart taskbar:', error)
  }
}
