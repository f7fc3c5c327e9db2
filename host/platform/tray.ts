import { spawn } from "node:child_process";
import { join } from "node:path";
import { createInterface } from "node:readline";
import type { Notice } from "./page-bridge.ts";
import { commandEnvironment, powerShell } from "./system-command.ts";

interface TrayOptions {
  texts: { tooltip: string; open: string; quit: string };
  onOpen: () => void;
  onQuit: () => void;
  /** The balloon of this notice was clicked. */
  onNotice: (id: string) => void;
  /** The icon is gone without having been removed. */
  onLost: () => void;
}

export interface TrayIcon {
  /** Shows a balloon in place of the one before. */
  showNotice: (notice: Notice) => void;
  remove: () => void;
}

// The script prints what the user chose, and shows each line of its input as a balloon. It ends when its
// input does: also when the host dies.
const SCRIPT = [
  "$icon = New-Object Windows.Forms.NotifyIcon -Property @{ Text = $env:TRAY_TOOLTIP; Icon = [Drawing.SystemIcons]::Application; ContextMenuStrip = (New-Object Windows.Forms.ContextMenuStrip); Visible = $true }",
  "$icon.Icon = [Drawing.Icon]::FromHandle((New-Object Drawing.Bitmap $env:TRAY_ICON).GetHicon())",
  "$items = $icon.ContextMenuStrip.Items",
  "[void]$items.Add($env:TRAY_OPEN, $null, { [Console]::WriteLine('open') })",
  "[void]$items.Add('-')",
  "[void]$items.Add($env:TRAY_QUIT, $null, { [Console]::WriteLine('quit') })",
  "$icon.add_MouseClick({ if ($_.Button -eq 'Left') { [Console]::WriteLine('open') } })",
  "$icon.add_BalloonTipClicked({ [Console]::WriteLine('notice') })",
  "$reader = New-Object IO.StreamReader ([Console]::OpenStandardInput())",
  "$next = @{ line = $reader.ReadLineAsync() }",
  "$timer = New-Object Windows.Forms.Timer -Property @{ Interval = 250; Enabled = $true }",
  "$timer.add_Tick({ if (-not $next.line.IsCompleted) { return }; $line = $next.line.Result; if ($null -eq $line) { [Windows.Forms.Application]::Exit(); return }; $next.line = $reader.ReadLineAsync(); $notice = ConvertFrom-Json $line; $icon.ShowBalloonTip(8000, $notice.title, $notice.body, 'None') })",
  "[Windows.Forms.Application]::Run()",
  "$icon.Dispose()",
].join("; ");

/** Puts an icon into the Windows tray. */
export function showTrayIcon({ texts, onOpen, onQuit, onNotice, onLost }: TrayOptions): TrayIcon {
  const variables = {
    TRAY_ICON: join(import.meta.dirname, "tray-icon.png"),
    TRAY_TOOLTIP: texts.tooltip,
    TRAY_OPEN: texts.open,
    TRAY_QUIT: texts.quit,
  };
  const [program, args, env] = powerShell(SCRIPT, variables);
  const child = spawn(program, args, {
    stdio: ["pipe", "pipe", "ignore"],
    env: commandEnvironment(env),
    windowsHide: true,
  });
  child.on("error", () => {}).once("close", onLost);
  child.stdin.on("error", () => {});
  let shownId = "";
  createInterface(child.stdout).on("line", (line) => {
    if (line === "open") onOpen();
    if (line === "quit") onQuit();
    if (line === "notice") onNotice(shownId);
  });
  return {
    showNotice({ id, title, body }) {
      shownId = id;
      child.stdin.write(`${JSON.stringify({ title, body: body || " " })}\n`);
    },
    remove() {
      child.off("close", onLost);
      child.stdin.end();
    },
  };
}
