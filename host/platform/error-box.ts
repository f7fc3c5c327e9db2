import { spawn } from "node:child_process";

/** The ways to show a message, the best first; texts travel as arguments, never inside a script. */
function boxes(title: string, text: string): [string, string[]][] {
  if (process.platform === "darwin")
    return [
      [
        "osascript",
        [
          "-e",
          "on run {heading, body}\ndisplay alert heading message body as critical\nend run",
          title,
          text,
        ],
      ],
    ];
  if (process.platform === "win32")
    return [
      [
        "powershell",
        [
          "-NoProfile",
          "-Command",
          "Add-Type -AssemblyName System.Windows.Forms; [void][Windows.Forms.MessageBox]::Show($env:KESTRILON_BOX_TEXT, $env:KESTRILON_BOX_TITLE, 'OK', 'Error')",
        ],
      ],
    ];
  return [
    ["zenity", ["--error", "--no-markup", "--width=480", `--title=${title}`, `--text=${text}`]],
    ["kdialog", ["--title", title, "--error", text]],
  ];
}

function show(program: string, args: string[], env: NodeJS.ProcessEnv): Promise<boolean> {
  return new Promise((resolve) => {
    const child = spawn(program, args, { stdio: "ignore", env });
    child.once("error", () => resolve(false));
    child.once("exit", () => resolve(true));
  });
}

/** Shows a message and waits until the user has closed it; it stands on the console as well. */
export async function showErrorBox(title: string, text: string): Promise<void> {
  console.error(`${title}\n${text}`);
  if (!hasDisplay()) return;
  const env = { ...process.env, KESTRILON_BOX_TITLE: title, KESTRILON_BOX_TEXT: text };
  for (const [program, args] of boxes(title, text)) if (await show(program, args, env)) return;
}

/** Whether the user sees windows of this process. */
export function hasDisplay(): boolean {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env;
  return process.platform !== "linux" || Boolean(DISPLAY || WAYLAND_DISPLAY);
}
