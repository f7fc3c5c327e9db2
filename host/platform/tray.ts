import { spawn } from "node:child_process";
import { createInterface } from "node:readline";
import { commandEnvironment, powerShell } from "./system-command.ts";

interface TrayOptions {
  texts: { tooltip: string; open: string; quit: string };
  onOpen: () => void;
  onQuit: () => void;
  /** The icon is gone without having been removed. */
  onLost: () => void;
}

// The script prints what the user chose, and ends when its input does: also when the host dies.
const SCRIPT = [
  "$icon = New-Object Windows.Forms.NotifyIcon -Property @{ Text = $env:TRAY_TOOLTIP; Icon = [Drawing.SystemIcons]::Application; ContextMenuStrip = (New-Object Windows.Forms.ContextMenuStrip); Visible = $true }",
  "$items = $icon.ContextMenuStrip.Items",
  "[void]$items.Add($env:TRAY_OPEN, $null, { [Console]::WriteLine('open') })",
  "[void]$items.Add('-')",
  "[void]$items.Add($env:TRAY_QUIT, $null, { [Console]::WriteLine('quit') })",
  "$icon.add_MouseClick({ if ($_.Button -eq 'Left') { [Console]::WriteLine('open') } })",
  "$ended = (New-Object IO.StreamReader ([Console]::OpenStandardInput())).ReadToEndAsync()",
  "$timer = New-Object Windows.Forms.Timer -Property @{ Interval = 250; Enabled = $true }",
  "$timer.add_Tick({ if ($ended.IsCompleted) { [Windows.Forms.Application]::Exit() } })",
  "[Windows.Forms.Application]::Run()",
  "$icon.Dispose()",
].join("; ");

/** Puts an icon into the Windows tray, until the returned function is called. */
export function showTrayIcon({ texts, onOpen, onQuit, onLost }: TrayOptions): () => void {
  const variables = { TRAY_TOOLTIP: texts.tooltip, TRAY_OPEN: texts.open, TRAY_QUIT: texts.quit };
  const [program, args, env] = powerShell(SCRIPT, variables);
  const child = spawn(program, args, {
    stdio: ["pipe", "pipe", "ignore"],
    env: commandEnvironment(env),
    windowsHide: true,
  });
  child.on("error", () => {}).once("close", onLost);
  child.stdin.on("error", () => {});
  createInterface(child.stdout).on("line", (line) => {
    if (line === "open") onOpen();
    if (line === "quit") onQuit();
  });
  return () => {
    child.off("close", onLost);
    child.stdin.end();
  };
}
