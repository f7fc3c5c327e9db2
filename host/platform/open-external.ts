import { dirname, win32 } from "node:path";
import { pathToFileURL } from "node:url";
import { launch, runFirst } from "./system-command.ts";

/** Opens a web or mail address, which the caller has checked, with the system's program for it. */
export function openExternal(address: string, platform = process.platform): Promise<void> {
  if (platform === "darwin") return launch(["open", [address]]);
  if (platform === "win32") return launch(["rundll32", ["url.dll,FileProtocolHandler", address]]);
  return launch(["xdg-open", [address]]);
}

/** Shows a file, given by its absolute path, in the system's file manager. The file is never opened. */
export async function showItemInFolder(path: string, platform = process.platform): Promise<void> {
  if (platform === "darwin") return launch(["open", ["-R", path]]);
  if (platform === "win32") return launch(["explorer", [`/select,"${win32.normalize(path)}"`]]);
  const service = "org.freedesktop.FileManager1";
  // A comma would end the list's one item.
  const item = pathToFileURL(path).href.replaceAll(",", "%2C");
  const call = [
    "/org/freedesktop/FileManager1",
    `${service}.ShowItems`,
    `array:string:${item}`,
    "string:",
  ];
  const shown = await runFirst([["dbus-send", ["--print-reply", `--dest=${service}`, ...call]]]);
  return shown?.code === 0 ? undefined : launch(["xdg-open", [`${dirname(path)}/`]]);
}
