import { basename, dirname } from "node:path";
import { powerShell, runFirst, type Command } from "./system-command.ts";

/** The files that a dialog shows. Its texts are the program's own. */
export type FileKind = { name: string; extension: string };

/** The chosen path; "cancelled"; or "unavailable" on a system that has no working program for dialogs. */
export type PathChoice = { path: string } | "cancelled" | "unavailable";

/** The exit code of a dialog that the user has cancelled; with a higher one it was never shown. */
const CANCELLED = 1;

async function choose(commands: Command[]): Promise<PathChoice> {
  for (const command of commands) {
    const outcome = await runFirst([command]);
    if (!outcome || (outcome.code ?? 0) > CANCELLED) continue;
    return outcome.code === 0 && outcome.output ? { path: outcome.output } : "cancelled";
  }
  return "unavailable";
}

/** Keeps a Windows dialog in front of the browser, which belongs to another process. */
const IN_FRONT = "(New-Object Windows.Forms.Form -Property @{ TopMost = $true })";

/** Asks where a file is to be saved. The dialog itself asks before an existing file is replaced. */
export function chooseFileToSave(
  title: string,
  suggested: string,
  platform = process.platform,
  kind?: FileKind,
): Promise<PathChoice> {
  const [folder, name] = [dirname(suggested), basename(suggested)];
  const filter = filterOf(kind);
  if (platform === "darwin") {
    const script =
      "on run {heading, place, proposal}\nPOSIX path of (choose file name with prompt heading default name proposal default location (POSIX file place))\nend run";
    return choose([["osascript", ["-e", script, title, folder, name]]]);
  }
  if (platform === "win32") {
    const script = `$dialog = New-Object Windows.Forms.SaveFileDialog -Property @{ Title = $env:DIALOG_TITLE; InitialDirectory = $env:DIALOG_FOLDER; FileName = $env:DIALOG_NAME; Filter = $env:DIALOG_FILTER }; if ($dialog.ShowDialog(${IN_FRONT}) -eq 'OK') { $dialog.FileName }`;
    return choose([
      powerShell(script, {
        DIALOG_TITLE: title,
        DIALOG_FOLDER: folder,
        DIALOG_NAME: name,
        DIALOG_FILTER: filter.windows,
      }),
    ]);
  }
  const texts = [`--title=${title}`, `--filename=${suggested}`];
  return choose([
    ["zenity", ["--file-selection", "--save", "--confirm-overwrite", ...texts, ...filter.zenity]],
    ["kdialog", ["--title", title, "--getsavefilename", suggested, ...filter.kdialog]],
  ]);
}

export function chooseFileToOpen(
  title: string,
  kind: FileKind,
  platform = process.platform,
): Promise<PathChoice> {
  const filter = filterOf(kind);
  if (platform === "darwin") {
    const script =
      "on run {heading, ending}\nPOSIX path of (choose file with prompt heading of type {ending})\nend run";
    return choose([["osascript", ["-e", script, title, kind.extension]]]);
  }
  if (platform === "win32") {
    const script = `$dialog = New-Object Windows.Forms.OpenFileDialog -Property @{ Title = $env:DIALOG_TITLE; Filter = $env:DIALOG_FILTER }; if ($dialog.ShowDialog(${IN_FRONT}) -eq 'OK') { $dialog.FileName }`;
    return choose([powerShell(script, { DIALOG_TITLE: title, DIALOG_FILTER: filter.windows })]);
  }
  return choose([
    ["zenity", ["--file-selection", `--title=${title}`, ...filter.zenity]],
    ["kdialog", ["--title", title, "--getopenfilename", ".", ...filter.kdialog]],
  ]);
}

function filterOf(kind: FileKind | undefined) {
  if (!kind) return { windows: "", zenity: [], kdialog: [] };
  const { name, extension } = kind;
  return {
    windows: `${name}|*.${extension}`,
    zenity: [`--file-filter=${name} | *.${extension}`],
    kdialog: [`${name} (*.${extension})`],
  };
}

export function chooseFolder(title: string, platform = process.platform): Promise<PathChoice> {
  if (platform === "darwin") {
    const script = "on run {heading}\nPOSIX path of (choose folder with prompt heading)\nend run";
    return choose([["osascript", ["-e", script, title]]]);
  }
  if (platform === "win32") {
    const script = `$dialog = New-Object Windows.Forms.FolderBrowserDialog -Property @{ Description = $env:DIALOG_TITLE }; if ($dialog.ShowDialog(${IN_FRONT}) -eq 'OK') { $dialog.SelectedPath }`;
    return choose([powerShell(script, { DIALOG_TITLE: title })]);
  }
  return choose([
    ["zenity", ["--file-selection", "--directory", `--title=${title}`]],
    ["kdialog", ["--title", title, "--getexistingdirectory"]],
  ]);
}
